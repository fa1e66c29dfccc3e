// What the solvers and the transforms report, and where.
#include "tests/services/fresh.h"
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>
#include <zqr/pde.h>
#include <zqr/service.h>

namespace {

// Poisson reports print this line after a single space. The transforms use a line of 78 dashes
// with no space, so their test builds its own.
const std::string rule(79, '-');

extern "C" {
// Declares the C and the Fortran printers for one precision. The Poisson ones take the code by
// pointer, the transform ones by value and with an additional string.
#define PRINTERS(s, T)                                                                                \
    void zqr_pdepl_r7v_##s##_pl_print_diagnostics_c(const int* code, const int* ipar, const T* par);  \
    void zqr_pdepl_r7v_##s##_pl_print_diagnostics_f(const int* code, const int* ipar, const T* par);  \
    void zqr_pdett_r7v_##s##_print_diagnostics_c(int code, const int* ipar, const T* par, const char*); \
    void zqr_pdett_r7v_##s##_print_diagnostics_f(int code, const int* ipar, const T* par, const char*);
PRINTERS(s, float)
PRINTERS(d, double)
}

// Runs in an empty folder and answers what stands in the log file afterwards.
template <class F> std::string logged(const char* name, F call)
{
    // The folder name is the same for every call, so it is emptied first. Otherwise a log from an
    // earlier call could satisfy the checks of a later one.
    const std::string folder = testing::TempDir() + "pde_reports";
    std::filesystem::remove_all(folder);
    std::filesystem::create_directory(folder);
    const Outcome o = fresh({}, [&] {
        // Changing folder must succeed before the call runs, or the log would land somewhere else.
        if (chdir(folder.c_str())) abort();
        call();
    });
    // A report sent to a file must not show up on the streams as well. This also turns anything
    // that call prints into a failure.
    EXPECT_EQ(o.out + o.err, "");
    std::stringstream text;
    // A log that does not exist yields an empty string, so a caller's search for a heading at
    // position 0 fails.
    text << std::ifstream(folder + "/" + name).rdbuf();
    return text.str();
}

} // namespace

TEST(Reports, NameTheWordsOfEachLanguage)
{
    const Outcome o = fresh({}, [] {
        // The second and third cells direct the reports: 1 prints them on standard output, and -1,
        // used further down, sends them to the log file.
        int ipar[125] = {0, 1, 1};
        const double reals[5] = {0, 0, 0, -1.5};
        const float singles[5] = {0, 0, 0, -1.5};
        // Each of these cells holds its own index, so a number in the text tells which cell the
        // printer read. The strings "5" to "11" below rely on this.
        for (int i = 5; i < 12; i++) ipar[i] = i;
        // 22 is reported as an error and 904 as a warning. 500 and -1 have no text of their own
        // and share the same general warning, which is why unknown is expected twice.
        for (int code : {22, 904, 500, -1}) {
            zqr_pdepl_r7v_d_pl_print_diagnostics_c(&code, ipar, reals);
            zqr_pdepl_r7v_s_pl_print_diagnostics_f(&code, ipar, singles);
        }
    });
    const std::string error = "\nZelto ZQR POISSON SOLVER ERROR: \n";
    const std::string warning = "\nZelto ZQR POISSON SOLVER WARNING: \n";
    // Builds one whole report: the ruled heading, then the numbered messages with a line break
    // after each. Messages with fewer places to fill ignore the spare arguments.
    const auto lines = [&](const std::string& head, std::initializer_list<int> numbers) {
        std::string all = " " + rule + head;
        for (int n : numbers) all += zqr_serv_get_msg(n, 7, "5", "6", "7", "8", "9", "10", "11") + std::string("\n");
        return all;
    };
    const std::string unknown = lines(warning, {197, 198, 199, 200}) + lines(warning, {390, 391, 392, 393});
    // For each code the C report comes first and the Fortran one second. The Fortran messages
    // stand 193 after their C counterparts, as 118 and 311 do, and name the same cell counted from
    // one: par[3] is PAR(4).
    EXPECT_EQ(o.out, lines(error, {118, 119, 120}) + lines(error, {311, 312, 313}) +
              " " + rule + warning + "Helmholtz coefficient ?par[3]=-1.500000e+00 should be non-negative.\n" +
              zqr_serv_get_msg(172, 0) + "\n" + zqr_serv_get_msg(173, 0) + "\n" +
              " " + rule + warning + "Helmholtz coefficient ?PAR(4)=-1.500000e+00 should be non-negative.\n" +
              zqr_serv_get_msg(365, 0) + "\n" + zqr_serv_get_msg(366, 0) + "\n" + unknown + unknown);
}

TEST(Reports, NameTheLengthThatIsWrong)
{
    const Outcome o = fresh({}, [] {
        const double zero = 0, one = 1;
        const int n = 4;
        double f[125] = {}, g[25] = {}, par[60];
        int ipar[125] = {}, stat;
        DFTI_DESCRIPTOR_HANDLE x, y;
        // Init fills ipar and par from valid arguments, so the zero length has to be written
        // afterwards for commit to come upon it.
        zqr_pdepl_r7v_d_init_helmholtz_3d(&zero, &one, &zero, &one, &zero, &one, &n, &n, &n, "DDDDDD", &zero, ipar, par,
                                          &stat);
        ipar[0] = 9;  // keeps what an earlier commit has left
        par[2] = 0;
        zqr_pdepl_r7v_d_commit_helmholtz_3d(f, g, g, g, g, g, g, &x, &y, ipar, par, &stat);
    });
    EXPECT_NE(o.out.find("Parameter ?par[2]=0.000000e+00 (the size of the domain along z-direction)"), o.out.npos);
}

TEST(Reports, GoToALogFile)
{
    const std::string log = logged("ZQR_Poisson_Library_Log.txt", [] {
        // One error and one warning go through the same file, to show that the second report is
        // added after the first.
        const int ipar[125] = {0, -1, -1}, codes[] = {12, 900};
        const double par[5] = {};
        for (const int& code : codes) zqr_pdepl_r7v_d_pl_print_diagnostics_c(&code, ipar, par);
    });
    EXPECT_EQ(log.find(" " + rule + "\nZelto ZQR POISSON SOLVER ERROR: \nThe previous call"), 0u);
    // The second rule follows straight on the last line of the first report, so the log is neither
    // cut nor given a gap.
    EXPECT_NE(log.find("Cannot proceed with computations.\n " + rule + "\nZelto ZQR POISSON SOLVER WARNING: "),
              log.npos);

    const std::string warning = logged("ZQR_Poisson_Library_Log.txt", [] {
        const double zero = 0, one = 1, negative = -1;
        const int n = 4;
        double par[50], f[25] = {};
        int ipar[125] = {}, stat;
        DFTI_DESCRIPTOR_HANDLE sines = nullptr;
        zqr_pdepl_r7v_d_init_sph_np(&zero, &one, &zero, &one, &n, &n, &negative, ipar, par, &stat);
        // Only the cell for warnings is redirected, after init has set the defaults.
        ipar[2] = -1;
        zqr_pdepl_r7v_d_commit_sph_np(f, &sines, ipar, par, &stat);
        // The status cannot be returned from here, so a wrong one is printed and trips the check
        // for silent streams in logged.
        if (stat != 1) printf("status %d", stat);
    });
    EXPECT_EQ(warning.find(" " + rule + "\nZelto ZQR POISSON SOLVER WARNING: \nHelmholtz coefficient"), 0u);

    // Where none can be written, the report is lost and standard error says so.
    const Outcome o = fresh({}, [] {
        // Procfs on Linux lets nobody create files there, not even root, whom plain folder
        // permissions would not stop.
        if (chdir("/proc/self")) abort();
        const int ipar[125] = {0, -1, -1}, code = 12;
        const float par[5] = {};
        zqr_pdepl_r7v_s_pl_print_diagnostics_f(&code, ipar, par);
    });
    EXPECT_EQ(o.err, "\nCannot create file ZQR_Poisson_Library_Log.txt\n"
                     "An error/warning message cannot be saved in the file.\n");
}

TEST(Reports, OfTransforms)
{
    const std::string head = "\n" + std::string(78, '-') + "\nZelto ZQR TRIG TRANSFORMS ";
    const Outcome o = fresh({}, [] {
        // One interval is too few for a transform, so the first commit stops with an error and
        // reports nothing about f.
        const int n = 1, eight = 8, type = 0;
        int ipar[11], stat;
        // A sine transform expects zero at the ends, and f[0] = 0.5 is far above the tolerance.
        double par[30], f[9] = {0.5};
        DFTI_DESCRIPTOR_HANDLE h = nullptr;
        zqr_pdett_r7v_d_init_trig_transform(&n, &type, ipar, par, &stat);
        zqr_pdett_r7v_d_commit_trig_transform(f, &h, ipar, par, &stat);
        zqr_pdett_r7v_d_init_trig_transform(&eight, &type, ipar, par, &stat);
        ipar[8] = 0;
        // A negative number of threads is replaced by 1 with a warning. The second commit
        // therefore gives two warnings and still completes.
        ipar[9] = -2;
        zqr_pdett_r7v_d_commit_trig_transform(f, &h, ipar, par, &stat);
        zqr_pdett_r7v_free_trig_transform(&h, ipar, &stat);
        // The first call has already released the handle, so this one reports a fatal error. The
        // first adds nothing to the output.
        zqr_pdett_r7v_free_trig_transform(&h, ipar, &stat);
    });
    // The texts count cells from one: f[0] is F(1) and ipar[9] is IPAR(10).
    EXPECT_EQ(o.out,
        head + "ERROR: \nThe dimension of the trigonometric transform 1 should be\n"
               "an integer number greater than or equal to 2.\n\n" +
        head + "WARNING: \nThe input vector value |F(1)|=5.000000e-01 is bigger than the tolerance\n"
               "parameter DPAR(1)=8.000000e-12. The sine transform may be unsuitable for\nthis data vector.\n\n" +
        head + "WARNING: \nThe number of OMP threads defined by parameter IPAR(10)=-2 should be\n"
               "a non-negative integer. Assigning to the parameter IPAR(10) the default value\n"
               "which is equal to 1\n\n" +
        head + "ERROR: \nFatal error (error message=Zelto ZQR DFTI ERROR: Descriptor is uncommitted or corrupted" +
               std::string(20, ' ') + ").\n\n");
}
