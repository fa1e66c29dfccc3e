/*
 * Turns a numeric code and the parameters into a text of several lines, and sends it to standard
 * output or a log file. A table gives for a code the run of numbered message texts and the
 * parameters that they show. The two report functions look the code up, lay out the values in the
 * order in which the texts will ask for them, and let a Report collect the lines before sending
 * them in one piece. Codes without an entry still give a report, with a general text.
 */
#include "pde/report.h"
#include "common/zqr.h"
#include "services/core.h"
#include <algorithm>
#include <cstring>
#include <iterator>

namespace zqr::pde {
namespace {

constexpr int max_words = 7;

// Lines of numbered texts. Those that ask for values take the next of the words or of the numbers.
class Report {
    char text[4096];
    // Both pointers move on as lines are added, so the order of the calls to add decides which
    // value a line shows. The arrays belong to the caller and must outlive the report.
    const char* const* words;  // at least max_words from here on
    const double* numbers;

public:
    Report(const char* start, const char* const* w, const double* n) : words(w), numbers(n)
    {
        zqr_serv_strncpy_s(text, sizeof text, start, sizeof text);
    }
    void add(const char* line)
    {
        // The line break is added only if appending the line answered 0.
        if (!zqr_serv_strncat_s(text, sizeof text, line, 512)) zqr_serv_strncat_s(text, sizeof text, "\n", 1);
    }
    // The text is first fetched without values, to see what it asks for.
    void add(int number)
    {
        const char* line = zqr_serv_get_msg(number, 0);
        const char* value = strchr(line, '%');
        if (!value) return add(line);
        // The first e or s after the percent sign tells the kind: "%.3e" takes a number, "%s" a
        // word.
        if (value[strcspn(value, "es")] == 'e') return add(zqr_serv_get_msg(number, 1, *numbers++));
        const auto w = words;
        // Moves on by one word for each percent sign, while w keeps the place where this line
        // begins.
        for (; value; value = strchr(value + 1, '%')) words++;
        // The number of values differs between texts, so seven are passed whatever the text uses.
        // This is why seven must be readable even after some have been taken.
        add(zqr_serv_get_msg(number, max_words, w[0], w[1], w[2], w[3], w[4], w[5], w[6]));
    }
    // To standard output if `output` is above 0, else to the log file. Without one, two texts on standard error say so.
    void send(int output, const char* format, const char* log, int no_log) const
    {
        // An output of 0 would go to the log file; fail and warn test for it before they call.
        if (output > 0) zqr_serv_format_print(0, format, 1, text);
        else if (FILE* file = fopen(log, "a+")) {
            // Passed as a value, so that a percent sign in the text is not read as a format.
            zqr_serv_fprintf_s(file, "%s", text);
            fclose(file);
        } else {
            zqr_serv_print(1, 0, 0);
            zqr_serv_print(1, no_log, 1, log);
            zqr_serv_print(1, no_log + 1, 0);
        }
    }
};

// The result points into the caller's buffer, which has room for the sign and digits of a 32-bit
// int.
const char* decimal(char (&digits)[22], int i)
{
    zqr_serv_sprintf_s(digits, sizeof digits, "%i", i);
    return digits;
}

// ---- Solvers

// The status of a transform, where its set-up leaves it.
constexpr int transform = TRANSFORM + trig::STATUS, transform_2 = transform + 20;
// The three positions are 46, 66 and 86.
constexpr int second_transform = SECOND_TRANSFORM + trig::STATUS;

// Words left out are 0 and so stand for the first parameter, which is harmless as long as the
// texts do not ask for them.
struct SolverReport {
    unsigned code;
    int first_text, texts;
    int words[max_words] = {}, number = 0;  // of the parameters to show: integers, or one of the reals
};
// Code 0, for example, gives texts 13 to 17 and shows integer 12, while code 4 gives texts 59 to
// 63 and shows real 1.
constexpr SolverReport solver_reports[] = {
    {0, 13, 5, {12}}, {1, 18, 5, {13}}, {2, 38, 4, {12}}, {3, 54, 5, {}, 0}, {4, 59, 5, {}, 1}, {5, 79, 4, {5}},
    {6, 87, 4, {6}}, {7, 91, 4, {7}}, {8, 95, 4, {8}}, {9, 99, 4, {9}}, {10, 115, 3, {5, 6, 7, 8, 9}},
    {11, 33, 5, {14}}, {12, 121, 3}, {13, 127, 2, {5}}, {14, 151, 2, {transform}}, {15, 162, 3, {}, 1},
    {16, 165, 2}, {17, 50, 4, {13}}, {18, 74, 5, {}, 2}, {19, 83, 4, {5}}, {20, 107, 4, {10}}, {21, 111, 4, {11}},
    {22, 118, 3, {5, 6, 7, 8, 9, 10, 11}}, {23, 129, 2, {transform}}, {24, 133, 2, {transform}},
    {25, 145, 2, {transform}}, {26, 156, 2}, {27, 158, 2}, {28, 160, 2}, {29, 131, 2, {transform}},
    {30, 135, 2, {transform}}, {31, 148, 3, {transform, transform_2}}, {32, 153, 3, {transform, transform_2}},
    {900, 167, 2}, {903, 169, 2}, {904, 171, 3, {}, Q},
    {10000, 23, 5, {12}}, {10001, 28, 5, {13}}, {10002, 46, 4, {12}}, {10003, 64, 5, {}, 0}, {10004, 69, 5, {}, 1},
    {10009, 103, 4, {2}}, {10012, 124, 3}, {10014, 174, 2, {transform}}, {10015, 185, 3, {}, 1}, {10016, 188, 2},
    {10020, 1183, 6, {10, 11}}, {10023, 137, 2, {transform}}, {10024, 141, 2, {transform}}, {10026, 179, 2},
    {10027, 181, 2}, {10028, 183, 2}, {10029, 139, 2, {transform}}, {10030, 143, 2, {transform}},
    {10032, 176, 3, {transform, second_transform}}, {10067, 1171, 6, {6, 7}}, {10089, 1177, 6, {8, 9}},
    {10202, 42, 4, {12}}, {10900, 190, 2}, {10903, 192, 2}, {10904, 194, 3, {}, Q},
};
constexpr SolverReport no_such_report = {0, 197, 4};

} // namespace

template <class T, bool fortran> void report_solver(const int* code, const int* ipar, const T* par)
{
    const unsigned c = *code;
    // Code 40 is an error without an entry: it gets the general text but still goes where errors
    // go. A negative code becomes a large unsigned number and goes where warnings go.
    const bool error = c < 900 || (c >= 10000 && c < 10900);
    const auto known = std::find_if(std::begin(solver_reports), std::end(solver_reports),
                                    [=](auto& r) { return r.code == c; });
    const bool found = known != std::end(solver_reports);
    const SolverReport r = found ? *known : no_such_report;

    char digits[max_words][22];
    const char* words[2 * max_words];
    // The words are entered twice, so that seven can still be read after all seven have been used.
    for (int i = 0; i < max_words; i++) words[i] = words[i + max_words] = decimal(digits[i], ipar[r.words[i]]);
    const double number = par[r.number];
    // The Fortran texts are a second set at a fixed distance: 13 becomes 206, and 1183 becomes
    // 1201.
    const auto text = [](int n) { return n + (!fortran ? 0 : n < 1000 ? 193 : 18); };

    Report report(" ", words, &number);
    report.add(text(10));
    report.add(text(found && error ? 11 : 12));
    for (int i = 0; i < r.texts; i++) report.add(text(r.first_text + i));
    report.send(ipar[error ? ERRORS : WARNINGS], "%.4105s", "ZQR_Poisson_Library_Log.txt", text(201));
}

// ---- Transforms

namespace {

struct TransformReport {
    int code, first_text, texts, word = -1;  // the integer to show; without one, the text that came with the call
};
// The second number is an offset into a set of 39 texts, 0 to 38, and not a message number as in
// the solvers' table.
constexpr TransformReport transform_reports[] = {
    {0, 0, 2, trig::STATUS}, {1, 2, 2, trig::N}, {3, 4, 4, trig::TYPE}, {4, 8, 3}, {5, 11, 4, trig::STATUS},
    {6, 15, 3, trig::N}, {300, 18, 5}, {302, 23, 3}, {303, 26, 3}, {307, 29, 3}, {308, 32, 3, trig::THREADS},
    {309, 35, 3}, {1001, 38, 1},
};

} // namespace

template <class T, bool fortran> void report_transform(int code, const int* ipar, const T* par, const char* text)
{
    // Four sets of 39 texts follow one another, from 410 to 565, by precision and then by
    // language.
    constexpr int texts = sizeof(T) == 8 ? (fortran ? 410 : 449) : (fortran ? 488 : 527);
    // Code 2 falls in this range but has no entry, so it is sent as an error with text 407.
    const bool error = (code >= 0 && code <= 6) || code == 1001;
    const auto known = std::find_if(std::begin(transform_reports), std::end(transform_reports),
                                    [=](auto& r) { return r.code == code; });
    const bool found = known != std::end(transform_reports);
    char digits[22];
    const char* words[1 + max_words] = {found && known->word >= 0 ? decimal(digits, ipar[known->word]) : text};
    std::fill(words + 1, std::end(words), "1");  // the default number of threads
    // The second number grows with the size of the transform: for N of 200 it is 2e-10 in double
    // and 2e-3 in single precision.
    const double numbers[] = {par[0], ipar[trig::N] * (sizeof(T) == 8 ? T(1e-12) : T(1e-5))};

    Report report("", words, numbers);
    report.add("");
    report.add(396);
    report.add(found && error ? 397 : 398);
    if (!found) report.add(407);
    else for (int i = 0; i < known->texts; i++) report.add(texts + known->first_text + i);
    report.add("");
    report.send(ipar[error ? trig::ERRORS : trig::WARNINGS], "%.3079s", "ZQR_Trig_Transforms_Log.txt", 408);
}

#define PRINTERS(s, T)                                                                   \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_pl_print_diagnostics_c, report_solver<T, false>)   \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_pl_print_diagnostics_f, report_solver<T, true>)    \
    ZQR_EXPORT_AS(zqr_pdett_r7v_##s##_print_diagnostics_c, report_transform<T, false>)   \
    ZQR_EXPORT_AS(zqr_pdett_r7v_##s##_print_diagnostics_f, report_transform<T, true>)
ZQR_SD(PRINTERS)

} // namespace zqr::pde
