/*
 * Holds the bounded text functions to the size they are given, and the error report to its exact
 * wording. One buffer passes through the whole first test, so each step starts from the text the
 * last one left.
 */
#include <cstring>
#include <gtest/gtest.h>

extern "C" {
int zqr_serv_strncpy_s(char* to, size_t size, const char* from, size_t count);
int zqr_serv_strncat_s(char* to, size_t size, const char* from, size_t count);
int zqr_serv_memcpy_s(void* to, size_t size, const void* from, size_t count);
int zqr_serv_sprintf_s(char* to, size_t size, const char* format, ...);
void zqr_serv_xerbla(const char* routine, const int* position, int length);
}

TEST(Text, StaysWithinItsBuffer)
{
    // The calls are told of 5 characters at most. The stars behind those reveal a write too far.
    char text[9] = "********";
    EXPECT_EQ(zqr_serv_strncpy_s(text, 5, "abcdefg", 2), 0);
    EXPECT_STREQ(text, "ab");
    EXPECT_NE(zqr_serv_strncat_s(text, 5, "cdefg", 5), 0);
    EXPECT_STREQ(text, "abcd");
    EXPECT_NE(zqr_serv_strncat_s(text, 5, "x", 1), 0);  // full already
    EXPECT_STREQ(text, "abcd");
    EXPECT_EQ(zqr_serv_sprintf_s(text, 5, "%d", 1234), 4);
    EXPECT_EQ(zqr_serv_sprintf_s(text, 5, "%d", 56789), -1);
    EXPECT_STREQ(text, "5678");
    EXPECT_NE(zqr_serv_memcpy_s(text, 3, "123456", 6), 0);
    EXPECT_STREQ(text, "5678");
    EXPECT_EQ(strcmp(text + 5, "***"), 0);
}

TEST(Text, WrongArgumentsAreReported)
{
    const int position = 5;
    testing::internal::CaptureStderr();
    // The length of 6 cuts the name before its dots.
    zqr_serv_xerbla("DGETRS...", &position, 6);
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "Zelto ZQR ERROR: Parameter 5 was incorrect on entry to DGETRS.\n");
}
