// Numbered messages: the texts of the catalog "zqr_msg.cat" when one is installed, otherwise the built-in ones.
#include "common/zqr.h"
#include "services/core.h"
#include <array>
#include <cstdlib>
#include <cstring>
#include <nl_types.h>
#include <string>

namespace zqr {
namespace {

struct Message {
    int number, kind;
    const char* text;
};

constexpr struct { int number; const char* text; } texts[] = {
#include "dft/messages.inc"
#include "pde/messages.inc"
#include "services/messages.inc"
};

// Numbers without a text belong to products that this library is no part of.
constexpr auto messages = [] {
    std::array<Message, 1414> all = {};
    for (auto [number, text] : texts) {
        if (all[number].text) abort();  // given twice: does not compile
        all[number].text = text;
    }
    for (int i = 0; Message& m : all) {
        m.number = i++;
        m.kind = m.number == 4 || m.number == 5 || m.number == 761 ? 2 : 4;
        if (!m.text) m.text = "";
    }
    return all;
}();

const nl_catd no_catalog = (nl_catd)-1;

nl_catd open_catalog()
{
    constexpr const char* name = "zqr_msg.cat";
    const nl_catd catalog = catopen(name, 0);
    char language[64];
    if (catalog != no_catalog || zqr_serv_getenv("LANG", language, sizeof language) <= 0) return catalog;
    char* encoding = strchr(language, '.');
    if (!encoding) return catalog;

    // Once more without the encoding. The system looks only at the variable, which is put back for everybody else.
    *encoding = 0;
    setenv("LANG", language, 1);
    const nl_catd plain = catopen(name, 0);
    *encoding = '.';
    setenv("LANG", language, 1);
    return plain;
}

// The kinds of values that a format reads, in order: "%5d of %-*.2lf" reads "d*lf".
std::string values_read(const char* format)
{
    std::string kinds;
    while ((format = strchr(format, '%'))) {
        if (*++format == '%') {
            format++;
            continue;
        }
        for (; *format && strchr("-+ #'0123456789.*hlLqjzt", *format); format++)
            if (strchr("*hlLqjzt", *format)) kinds += *format;
        kinds += *format ? *format++ : '%';
    }
    return kinds;
}

// A text from outside must read the values that its callers pass. Where no built-in text tells them, it must at least
// not write through one; '$' and '%' stand for conversions that are not understood.
bool fits(const char* text, const char* built_in)
{
    const std::string kinds = values_read(text);
    return *built_in ? kinds == values_read(built_in) : kinds.find_first_of("n$%") == std::string::npos;
}

const char* text_of(int number)
{
    if (number < 0 || number >= (int)messages.size()) return "";
    static const nl_catd catalog = open_catalog();
    const char* built_in = messages[number].text;
    if (catalog == no_catalog) return built_in;
    const char* text = catgets(catalog, 1, number, built_in);
    return fits(text, built_in) ? text : built_in;
}

void write(int stream, const char* text)
{
    if (stream == 1 && stderr) zqr_serv_fprintf_stderr_s("%s", text);
    else zqr_serv_printf_s("%s", text);
    fflush(nullptr);
}

void write_formatted(int stream, const char* format, va_list values)
{
    char text[4608];  // a whole report of the Poisson solvers
    zqr_serv_vsprintf_s(text, sizeof text, format, values);
    write(stream, text);
}

} // namespace

ZQR_EXPORT const char* zqr_serv_get_msg(int number, int nargs, ...)
{
    if (number == 0) return "";
    const char* text = text_of(number);
    if (nargs < 1) return text;
    static thread_local char formatted[512];
    va_list values;
    va_start(values, nargs);
    zqr_serv_vsprintf_s(formatted, sizeof formatted, text, values);
    va_end(values);
    return formatted;
}

// The text is formatted whatever nargs says.
ZQR_EXPORT void zqr_serv_print(int stream, int number, int nargs, ...)
{
    if (number) {
        va_list values;
        va_start(values, nargs);
        write_formatted(stream, text_of(number), values);
        va_end(values);
    }
    write(stream, "\n");
}

ZQR_EXPORT void zqr_serv_format_print(int stream, const char* format, int nargs, ...)
{
    if (nargs < 1) return;
    va_list values;
    va_start(values, nargs);
    write_formatted(stream, format, values);
    va_end(values);
}

} // namespace zqr
