// The core library's functions, and a holder for the service locks.
#pragma once
#include "zqr/service.h"
#include <cstdarg>
#include <cstddef>
#include <cstdio>

extern "C" {
// Null when no memory is left. A block of 0 bytes is a real one; releasing null does nothing.
void* zqr_serv_allocate(size_t bytes, size_t align);
void zqr_serv_deallocate(void* block);
void* zqr_serv_malloc(size_t bytes, size_t align);
void* zqr_serv_calloc(size_t count, size_t size, size_t align);
void zqr_serv_free(void* block);

// These report a null block under the routine's name and then answer 1.
int zqr_serv_check_ptr(const void* block, const char* routine);
int zqr_serv_check_ptr_and_warn(const void* block, const char* routine);
void zqr_serv_xerbla(const char* routine, const int* position, int length);
void zqr_serv_exit(int code);

// What does not fit is cut, and text always ends in a 0. The copies answer 0 when nothing was cut.
size_t zqr_serv_strnlen_s(const char* text, size_t max);
int zqr_serv_strncpy_s(char* to, size_t size, const char* from, size_t count);
int zqr_serv_strncat_s(char* to, size_t size, const char* from, size_t count);
int zqr_serv_memcpy_s(void* to, size_t size, const void* from, size_t count);
int zqr_serv_memmove_s(void* to, size_t size, const void* from, size_t count);
int zqr_serv_vsprintf_s(char* to, size_t size, const char* format, va_list values);
int zqr_serv_sprintf_s(char* to, size_t size, const char* format, ...);
int zqr_serv_sscanf_s(const char* text, const char* format, ...);
int zqr_serv_printf_s(const char* format, ...);
int zqr_serv_fprintf_s(FILE* stream, const char* format, ...);
int zqr_serv_fprintf_stderr_s(const char* format, ...);

void zqr_serv_print_verbose_info(int, const char* line, double seconds);
void zqr_serv_get_version_string_c(char* text, int size);
}

namespace zqr {

// Holds a service lock until the end of its block.
class Locked {
    int& word;

public:
    explicit Locked(int& w) : word(w) { zqr_serv_lock(&word); }
    ~Locked() { zqr_serv_unlock(&word); }
    Locked(const Locked&) = delete;
};

} // namespace zqr
