// Bounded copies, formatting and printing. A destination is never written past its size and, where it is text,
// always ends in a 0; what does not fit is cut.
#include "common/zqr.h"
#include "services/core.h"
#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace zqr {

// Copies, appends, formats, scans and prints text for other code, and writes error, warning and
// timing reports. Appending measures the text already there and leaves the rest to the bounded
// copy, so both cut in the same way. The block copies end in a single function that refuses what
// is too large. The variadic functions only open an argument list around the matching v-function.
// A null source has length 0 and is copied as an empty text.
ZQR_EXPORT size_t zqr_serv_strnlen_s(const char* text, size_t max) { return text ? strnlen(text, max) : 0; }

// These answer 0, or -1 when something was cut or left out.
ZQR_EXPORT int zqr_serv_strncpy_s(char* to, size_t size, const char* from, size_t count)
{
    // Without room for the closing 0, size - 1 below would wrap around to a huge number.
    if (!to || !size) return -1;
    // At most count characters are read, so the source needs no 0 within them. With size 4 and
    // "abcdef", count 6, length is 6 and fits is 3: "abc" is stored and the answer is -1.
    const size_t length = zqr_serv_strnlen_s(from, count), fits = std::min(length, size - 1);
    if (fits) memcpy(to, from, fits);
    to[fits] = 0;
    return fits < length ? -1 : 0;
}

ZQR_EXPORT int zqr_serv_strncat_s(char* to, size_t size, const char* from, size_t count)
{
    // A destination without a 0 in its size counts as full: the copy gets size 0 and answers -1
    // without writing.
    const size_t used = zqr_serv_strnlen_s(to, size);
    return zqr_serv_strncpy_s(to + used, size - used, from, count);
}

ZQR_EXPORT int zqr_serv_memmove_s(void* to, size_t size, const void* from, size_t count)
{
    // Unlike text, a block is never cut: if it is too large, the destination stays as it was.
    if (count > size) return -1;
    if (count) memmove(to, from, count);
    return 0;
}

ZQR_EXPORT int zqr_serv_memcpy_s(void* to, size_t size, const void* from, size_t count)
{
    // Overlapping blocks are fine here too, since the work is done by memmove.
    return zqr_serv_memmove_s(to, size, from, count);
}

ZQR_EXPORT int zqr_serv_memcpy_unbounded_s(void* to, size_t size, const void* from, size_t count)
{
    return zqr_serv_memmove_s(to, size, from, count);
}

// The length of the text written, or -1 when it was cut.
ZQR_EXPORT int zqr_serv_vsprintf_s(char* to, size_t size, const char* format, va_list arguments)
{
    if (!to || !size) return -1;
    const int length = vsnprintf(to, size, format, arguments);
    // vsnprintf returns the length of the uncut text. For "abcd" and size 4 that is 4, which
    // leaves no room for the 0, so the answer is -1.
    return length >= 0 && (size_t)length < size ? length : -1;
}

ZQR_EXPORT int zqr_serv_sprintf_s(char* to, size_t size, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const int length = zqr_serv_vsprintf_s(to, size, format, arguments);
    va_end(arguments);
    return length;
}

ZQR_EXPORT int zqr_serv_sscanf_s(const char* text, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const int fields = vsscanf(text, format, arguments);
    va_end(arguments);
    return fields;
}

ZQR_EXPORT int zqr_serv_fprintf_s(FILE* stream, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const int length = vfprintf(stream, format, arguments);
    va_end(arguments);
    return length;
}

ZQR_EXPORT int zqr_serv_printf_s(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const int length = vprintf(format, arguments);
    va_end(arguments);
    return length;
}

ZQR_EXPORT int zqr_serv_fprintf_stderr_s(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const int length = vfprintf(stderr, format, arguments);
    va_end(arguments);
    return length;
}

// ---- Reports

ZQR_EXPORT void zqr_serv_exit(int code) { exit(code); }

// After the warning most callers go on without the memory, after the error none does.
ZQR_EXPORT int zqr_serv_check_ptr_and_warn(const void* block, const char* routine)
{
    if (!block) fprintf(stderr, "Zelto ZQR WARNING: no work memory for %s.\n", routine);
    return !block;
}

ZQR_EXPORT int zqr_serv_check_ptr(const void* block, const char* routine)
{
    if (!block) fprintf(stderr, "Zelto ZQR ERROR: no work memory for %s.\n", routine);
    return !block;
}

ZQR_EXPORT void zqr_serv_xerbla(const char* routine, const int* position, int length)
{
    // The precision bounds the name, so routine may come without a closing 0.
    fprintf(stderr, "Zelto ZQR ERROR: Parameter %d was incorrect on entry to %.*s.\n", *position, length, routine);
}

ZQR_EXPORT void zqr_serv_print_verbose_info(int, const char* line, double seconds)
{
    // A time of 0 or less is left out; 0.0025 seconds print as 2500.00us.
    if (seconds > 0) printf("ZQR_VERBOSE %s %.2fus\n", line, seconds * 1e6);
    else printf("ZQR_VERBOSE %s\n", line);
    fflush(stdout);
}

ZQR_EXPORT void zqr_serv_get_version_string_c(char* text, int size)
{
    zqr_serv_strncpy_s(text, size, "Zelto(R) Quandrix for 32-bit applications, SSSE3 branch", size);
}

} // namespace zqr
