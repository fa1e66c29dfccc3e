// The routines as they are defined: one row after the other, one term after the other, every step written out.
#pragma once

#include "common/zqr.h"
#include <cmath>
#include <cstring>
#include <memory>
#include <random>
#include <sstream>
#include <vector>
#include <zqr/xblas.h>

namespace oracle {

// A number of any of the types s, d, c and z.
struct Number { double re, im = 0; bool complex = false; };
inline bool operator==(Number a, double b) { return a.re == b && a.im == 0; }
inline Number conj(Number a) { return {a.re, -a.im, a.complex}; }

struct Part { double head, tail; };
struct Sum { Part re, im; bool complex; };

inline bool is_complex(char type) { return type == 'c' || type == 'z'; }
inline bool is_float(char type) { return type == 's' || type == 'c'; }

struct Arithmetic {
    char type;  // s, d or, for pairs of doubles, x

    Arithmetic(char result, int prec)
        : type(prec == blas_prec_extra ? 'x' : prec == blas_prec_single && is_float(result) ? 's' : 'd') {}

    static Part two_sum(double a, double b)
    {
        const double s = a + b, v = s - a;
        return {s, (b - v) + (a - (s - v))};
    }
    static Part fast_two_sum(double a, double b) { return {a + b, b - ((a + b) - a)}; }
    static void split(double a, double& high, double& low)
    {
        const double c = 134217729.0 * a;
        high = c - (c - a);
        low = a - high;
    }

    Part add(Part a, Part b) const
    {
        if (type == 's') return {float(a.head) + float(b.head), 0};
        if (type == 'd') return {a.head + b.head, 0};
        const Part s = two_sum(a.head, b.head), t = two_sum(a.tail, b.tail), u = fast_two_sum(s.head, s.tail + t.head);
        return fast_two_sum(u.head, t.tail + u.tail);
    }
    Part product(double a, double b) const
    {
        if (type == 's') return {float(a) * float(b), 0};
        if (type == 'd') return {a * b, 0};
        double ah, al, bh, bl;
        split(a, ah, al);
        split(b, bh, bl);
        const double p = a * b;
        return {p, (((ah * bh - p) + ah * bl) + al * bh) + al * bl};
    }
    Part product(Part a, double b) const
    {
        const Part p = product(a.head, b);
        if (type != 'x') return p;
        const double c = a.tail * b, t = p.head + c;
        return fast_two_sum(t, (c - (t - p.head)) + p.tail);
    }
    static Part minus(Part a) { return {-a.head, -a.tail}; }

    template <class A> Sum product(A a, Number b) const  // a Number or a Sum
    {
        if (!a.complex) return {product(a.re, b.re), product(a.re, b.im), b.complex};
        if (!b.complex) return {product(a.re, b.re), product(a.im, b.re), true};
        return {add(product(a.re, b.re), minus(product(a.im, b.im))),
                add(product(a.im, b.re), product(a.re, b.im)), true};
    }
    Sum add(Sum a, Sum b) const
    {
        const bool complex = a.complex || b.complex;
        return {add(a.re, b.re), complex ? add(a.im, b.im) : Part{}, complex};
    }
    Sum minus(Sum a) const { return {minus(a.re), minus(a.im), a.complex}; }
};

using Random = std::mt19937;
inline int below(Random& r, int n) { return int(r() % n); }

// Elements with guarded ends, so that writes outside show. They lie at an odd multiple of 4 bytes, as doubles may.
class Array {
    static constexpr int shift = 4;
    int element;
    std::vector<char> bytes;

    int at(int i) const { return shift + (i + guard) * element; }

public:
    static constexpr int guard = 3;
    char type;

    Array(char type, int n)
        : element((is_float(type) ? 4 : 8) * (is_complex(type) ? 2 : 1)), bytes(shift + (n + 2 * guard) * element),
          type(type)
    {
        for (int i = -guard; i < n + guard; i++) set(i, Number{NAN, NAN});
    }
    void* data() { return &bytes[at(0)]; }
    int size() const { return (bytes.size() - shift) / element - 2 * guard; }

    Number operator[](int i) const
    {
        float f[2] = {};
        double d[2] = {};
        memcpy(is_float(type) ? (void*)f : d, &bytes[at(i)], element);
        if (is_float(type)) return {f[0], f[1], is_complex(type)};
        return {d[0], d[1], is_complex(type)};
    }
    void set(int i, Number a)
    {
        const float f[2] = {float(a.re), float(a.im)};
        const double d[2] = {a.re, a.im};
        memcpy(&bytes[at(i)], is_float(type) ? (const void*)f : d, element);
    }
    void set(int i, Sum s) { set(i, Number{s.re.head, s.im.head}); }
};

inline bool same(double a, double b)
{
    return std::isnan(a) ? std::isnan(b) : a == b && std::signbit(a) == std::signbit(b);
}

// A strided vector.
struct Vector {
    Array array;
    int n, inc;
    Vector(char type, int n, int inc) : array(type, n ? 1 + (n - 1) * std::abs(inc) : 0), n(n), inc(inc) {}
    int at(int i) const { return inc > 0 ? i * inc : (i - n + 1) * inc; }
    Number operator[](int i) const { return array[at(i)]; }
    void set(int i, auto a) { array.set(at(i), a); }
};

} // namespace oracle
