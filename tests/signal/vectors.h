// Data for tests of vector operations.
#pragma once

#include <cstdint>
#include <cstring>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <limits>
#include <random>
#include <string>
#include <type_traits>
#include <vector>

inline std::mt19937 random_bits(1);

// Floating-point numbers between -1 and 1; integers anywhere in their range, often at its ends or close to 0.
template <class T> T random_number()
{
    if constexpr (std::is_floating_point_v<T>) return T(std::uniform_real_distribution<double>(-1, 1)(random_bits));
    else if constexpr (std::is_integral_v<T>) {
        using Limits = std::numeric_limits<T>;
        const T extremes[] = {Limits::min(), Limits::max(), T(Limits::min() + 1), T(Limits::max() / 2 + 1)};
        switch (random_bits() % 4) {
        case 0: return extremes[random_bits() % 4];
        case 1: return T(random_bits() % 9 - 4);
        default: return T(random_bits());
        }
    } else {
        T t;
        t.re = random_number<decltype(t.re)>();
        t.im = random_number<decltype(t.im)>();
        return t;
    }
}
template <class T> std::vector<T> random_vector(int n)
{
    std::vector<T> x(n);
    for (T& t : x) t = random_number<T>();
    return x;
}

// Room for n elements at any distance from a 16-byte boundary, with guards that nobody may touch.
template <class T> class Placed {
public:
    Placed(int n, int offset) : bytes(n * sizeof(T) + 64, 0x5a), first(16 + offset), size(n * sizeof(T))
    {
        first += 16 - uintptr_t(bytes.data()) % 16;
    }
    Placed(const std::vector<T>& x, int offset) : Placed(int(x.size()), offset) { memcpy(get(), x.data(), size); }
    T* get() { return (T*)(bytes.data() + first); }
    std::vector<T> values()
    {
        std::vector<T> x(size / sizeof(T));
        memcpy(x.data(), get(), size);
        return x;
    }
    bool guards_intact() const
    {
        for (size_t i = 0; i < bytes.size(); i++) {
            if ((i < first || i >= first + size) && bytes[i] != 0x5a) return false;
        }
        return true;
    }

private:
    std::vector<unsigned char> bytes;
    size_t first, size;
};

// Calls the function of this name. One without a factor ignores the last argument.
template <class... Args> int call(const std::string& name, Args... args)
{
    const auto f = (int (*)(Args...))dlsym(RTLD_DEFAULT, ("zqr_dft_r7v_" + name).c_str());
    if (!f) {
        ADD_FAILURE() << name;
        return -1;
    }
    return f(args...);
}
