// The DFTI functions whose arguments all come by address. They name the fastest dimension first.
#include <algorithm>
#include <gtest/gtest.h>
#include <string>
#include <zqr/dfti.h>

using Handle = DFTI_DESCRIPTOR_HANDLE;
extern "C" {
// These prototypes are written by hand and C linkage does not encode argument types, so a mismatch
// with the library's definitions goes unseen by both compiler and linker. Even commit and compute
// take the address of the handle, not the handle itself.
int zqr_dft_dfti_create_descriptor_highd(Handle*, const int* precision, const int* domain, const int* rank, const int*);
int zqr_dft_dfti_create_descriptor_d_1d(Handle*, const double* precision, const int*, const int*, const int*);
int zqr_dft_dfti_commit_descriptor_external(Handle*);
int zqr_dft_dfti_compute_forward_z(Handle*, void*);
int zqr_dft_dfti_compute_forward_zz(Handle*, void*, void*);
int zqr_dft_dfti_free_descriptor_external(Handle*);
int zqr_dft_dfti_error_message_external(char*, int, const int*);
int zqr_dft_dfti_get_value_intval(Handle*, const int* parameter, int*);
int zqr_dft_dfti_get_value_intvec(Handle*, const int* parameter, int*);
int zqr_dft_dfti_set_value_intvec(Handle*, const int* parameter, const int*);
int zqr_dft_dfti_get_value_chars(Handle*, const int* parameter, char*, int);
int zqr_dft_dfti_set_value_chars(Handle*, const int* parameter, const char*, int);
}

TEST(ByAddress, TransformsAPlane)
{
    Handle h;
    const int precision = DFTI_DOUBLE, domain = DFTI_COMPLEX, rank = 2, n[] = {2, 3};
    // The plane has a fastest dimension of 2 and a slowest of 3. DftiGetValue lists the slowest
    // first, so lengths[0] reads back as 3.
    ASSERT_EQ(zqr_dft_dfti_create_descriptor_highd(&h, &precision, &domain, &rank, n), 0);
    int lengths[2];
    EXPECT_EQ(DftiGetValue(h, DFTI_LENGTHS, lengths), 0);
    EXPECT_EQ(lengths[0], 3);
    ASSERT_EQ(zqr_dft_dfti_commit_descriptor_external(&h), 0);
    double x[12] = {1};
    // The refused call must leave x alone: the next transform still expects the lone 1 at the
    // origin, which turns into 1+0i at each of the 6 points. x[10] is the real part of the last
    // one.
    EXPECT_EQ(zqr_dft_dfti_compute_forward_zz(&h, x, x), DFTI_INCONSISTENT_CONFIGURATION);
    EXPECT_EQ(zqr_dft_dfti_compute_forward_z(&h, x), 0);
    EXPECT_EQ(x[10], 1);
    EXPECT_EQ(zqr_dft_dfti_free_descriptor_external(&h), 0);
    EXPECT_EQ(h, nullptr);
}

TEST(ByAddress, ValuesReadBack)
{
    Handle h;
    const int precision = DFTI_SINGLE, domain = DFTI_COMPLEX, n[] = {2, 3}, strides[] = {5, 1, 4};
    const int lengths_of = DFTI_LENGTHS, strides_of = DFTI_OUTPUT_STRIDES, name = DFTI_DESCRIPTOR_NAME,
              version = DFTI_VERSION;
    for (int rank : {1, 2}) {
        ASSERT_EQ(zqr_dft_dfti_create_descriptor_highd(&h, &precision, &domain, &rank, n), 0);
        int lengths[2] = {}, read[3] = {};
        // The scalar getter can return a length for rank 1 alone. For rank 2 it answers 3 and
        // writes nothing, so lengths[0] keeps its 0.
        EXPECT_EQ(zqr_dft_dfti_get_value_intval(&h, &lengths_of, lengths), rank == 1 ? 0 : 3);
        EXPECT_EQ(lengths[0], rank == 1 ? 2 : 0);
        EXPECT_EQ(zqr_dft_dfti_get_value_intvec(&h, &lengths_of, lengths), 0);
        EXPECT_EQ(lengths[rank - 1], n[rank - 1]);
        // Strides are rank + 1 numbers, the offset first: {5, 1} for a line, {5, 1, 4} for a
        // plane.
        EXPECT_EQ(zqr_dft_dfti_set_value_intvec(&h, &strides_of, strides), 0);
        EXPECT_EQ(zqr_dft_dfti_get_value_intvec(&h, &strides_of, read), 0);
        EXPECT_TRUE(std::equal(read, read + rank + 1, strides));

        char text[12];
        // The length argument ends the name, not a null byte: 4 of the 7 characters are stored.
        // Reading fills the rest of the 12 with 8 blanks.
        EXPECT_EQ(zqr_dft_dfti_set_value_chars(&h, &name, "rows...", 4), 0);
        EXPECT_EQ(zqr_dft_dfti_get_value_chars(&h, &name, text, sizeof text), 0);
        EXPECT_EQ(std::string(text, sizeof text), "rows        ");
        EXPECT_EQ(zqr_dft_dfti_set_value_chars(&h, &version, "rows", 4), 3);
        EXPECT_EQ(zqr_dft_dfti_free_descriptor_external(&h), 0);
    }
    std::string text(300, 'x');
    // The version needs no descriptor, so a null handle address will do.
    EXPECT_EQ(zqr_dft_dfti_get_value_chars(nullptr, &version, text.data(), text.size()), 0);
    EXPECT_NE(text[0], ' ');
    EXPECT_EQ(text.back(), ' ');
}

TEST(ByAddress, PrecisionMustFitTheFunction)
{
    Handle h;
    const double single = DFTI_SINGLE;
    const int domain = DFTI_COMPLEX, rank = 1, n = 4;
    EXPECT_EQ(zqr_dft_dfti_create_descriptor_d_1d(&h, &single, &domain, &rank, &n), DFTI_INVALID_CONFIGURATION);
}

TEST(ByAddress, MessagesArePaddedWithBlanks)
{
    char text[40];
    const int status = 0;
    zqr_dft_dfti_error_message_external(text, sizeof text, &status);
    // The message has 32 characters, so 8 blanks fill the 40 and no null byte is written.
    EXPECT_EQ(std::string(text, sizeof text), "Zelto ZQR DFTI SUCCESS: No error        ");
    EXPECT_FALSE(DftiErrorClass(DFTI_MEMORY_ERROR, DFTI_NO_ERROR));
}
