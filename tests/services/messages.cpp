/*
 * Looks up service messages by number, with and without arguments, and compares them as text, then
 * checks the printing functions by what reaches the two output streams. Lookups are direct calls;
 * the printing runs in fresh, whose Outcome holds the texts to compare afterwards.
 */
#include "fresh.h"
#include "zqr/service.h"
#include <gtest/gtest.h>

TEST(Messages, BuiltIn)
{
    EXPECT_STREQ(zqr_serv_get_msg(0, 0), "");
    EXPECT_STREQ(zqr_serv_get_msg(3, 1, "abc"), "Zelto ZQR FATAL ERROR: Error on loading function abc.");
    // The second argument counts the values that follow: with 0 the text comes back with its %s
    // still in place.
    EXPECT_STREQ(zqr_serv_get_msg(3, 0), "Zelto ZQR FATAL ERROR: Error on loading function %s.");
    EXPECT_STREQ(zqr_serv_get_msg(1413, 0), "");
    EXPECT_STREQ(zqr_serv_get_msg(-1, 0), "");
    EXPECT_STREQ(zqr_serv_get_msg(1414, 0), "");
}

// One text of each way of writing the names.
TEST(Messages, NamesOfEachLanguageAndPrecision)
{
    const struct { int number; const char* text; } cases[] = {
        {13, "Parameter ipar[10]=%s (the number of intervals in x-direction)"},
        {206, "Parameter IPAR(11)=%s (the number of intervals in x-direction)"},
        {410 + 26, "The input vector value |F(IPAR(1)+1)|=%s is bigger than the tolerance"},
        {449 + 17, "d_forward_trig_transform/d_backward_trig_transform routine."},
        {488 + 5, "Either parameter TT_TYPE in the S_INIT_TRIG_TRANSFORM routine"},
        {488 + 24, "parameter SPAR(1)=%e. The SINE TRANSFORM may be unsuitable for"},
        {527 + 11, "The previous call to a ZQR Trigonometric Transform routine produced an error"},
        {527 + 18, "The tolerance parameter spar[0]=%e is not in the admissible range [0,infinity)."},
    };
    for (auto c : cases) EXPECT_STREQ(zqr_serv_get_msg(c.number, 0), c.text) << c.number;
}

TEST(Messages, Printed)
{
    const Outcome o = fresh({}, [] {
        zqr_serv_print(0, 1213, 0, 12);  // the count is not looked at
        // Message 0 is empty, and print adds a line feed, which is what err holds in the end.
        // format_print adds none, and with a count of 0 it writes nothing.
        zqr_serv_print(1, 0, 0);
        zqr_serv_format_print(0, "%s", 0, "nothing");
        zqr_serv_format_print(0, "%.4105s", 1, std::string(4200, 'x').c_str());
    });
    EXPECT_EQ(o.out, "Zelto ZQR ERROR: CPU 12 is not supported.\n" + std::string(4105, 'x'));
    EXPECT_EQ(o.err, "\n");
}
