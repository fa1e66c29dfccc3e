// Memory that ends where a page begins that nobody may touch: compilers and assembler may read too far where no
// sanitizer looks.
#pragma once

#include <cstdlib>
#include <sys/mman.h>

namespace zqr {

template <class T> class AtPageEnd {
    static constexpr int page = 4096;
    const int bytes, mapped = (bytes + page - 1) / page * page + page;
    char* const start = (char*)mmap(nullptr, mapped, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);

public:
    explicit AtPageEnd(int count) : bytes(count * sizeof(T))
    {
        if (start == MAP_FAILED || mprotect(start + mapped - page, page, PROT_NONE)) abort();
    }
    ~AtPageEnd() { munmap(start, mapped); }
    AtPageEnd(const AtPageEnd&) = delete;
    operator T*() const { return (T*)(start + mapped - page - bytes); }
};

} // namespace zqr
