// The DFTI functions whose arguments all come by address. They name the fastest dimension first.
#include <gtest/gtest.h>
#include <string>
#include <zqr/dfti.h>

using Handle = DFTI_DESCRIPTOR_HANDLE;
extern "C" {
int zqr_dft_dfti_create_descriptor_highd(Handle*, const int* precision, const int* domain, const int* rank, const int*);
int zqr_dft_dfti_create_descriptor_d_1d(Handle*, const double* precision, const int*, const int*, const int*);
int zqr_dft_dfti_commit_descriptor_external(Handle*);
int zqr_dft_dfti_compute_forward_z(Handle*, void*);
int zqr_dft_dfti_compute_forward_zz(Handle*, void*, void*);
int zqr_dft_dfti_free_descriptor_external(Handle*);
int zqr_dft_dfti_error_message_external(char*, int, const int*);
}

TEST(ByAddress, TransformsAPlane)
{
    Handle h;
    const int precision = DFTI_DOUBLE, domain = DFTI_COMPLEX, rank = 2, n[] = {2, 3};
    ASSERT_EQ(zqr_dft_dfti_create_descriptor_highd(&h, &precision, &domain, &rank, n), 0);
    int lengths[2];
    EXPECT_EQ(DftiGetValue(h, DFTI_LENGTHS, lengths), 0);
    EXPECT_EQ(lengths[0], 3);
    ASSERT_EQ(zqr_dft_dfti_commit_descriptor_external(&h), 0);
    double x[12] = {1};
    EXPECT_EQ(zqr_dft_dfti_compute_forward_zz(&h, x, x), DFTI_INCONSISTENT_CONFIGURATION);
    EXPECT_EQ(zqr_dft_dfti_compute_forward_z(&h, x), 0);
    EXPECT_EQ(x[10], 1);
    EXPECT_EQ(zqr_dft_dfti_free_descriptor_external(&h), 0);
    EXPECT_EQ(h, nullptr);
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
    EXPECT_EQ(std::string(text, sizeof text), "Zelto ZQR DFTI SUCCESS: No error        ");
    EXPECT_FALSE(DftiErrorClass(DFTI_MEMORY_ERROR, DFTI_NO_ERROR));
}
