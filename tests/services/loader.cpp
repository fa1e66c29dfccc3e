#include "fresh.h"
#include "zqr/service.h"
#include <dlfcn.h>
#include <gtest/gtest.h>

extern "C" void* zqr_serv_allocate(size_t, size_t);

static std::string file_of(void* address)
{
    Dl_info image = {};
    return dladdr(address, &image) ? image.dli_fname : "";
}

TEST(Lookup, FunctionsOfTheOtherLibraries)
{
    zqr_serv_load_lapack_dll();
    zqr_serv_load_lapack_dll();
    EXPECT_EQ(zqr_serv_load_lapack_fun("zqr_serv_allocate"), (void*)zqr_serv_allocate);
    EXPECT_EQ(load_blacs_fun("zqr_serv_allocate"), (void*)zqr_serv_allocate);
}

// A name that the thread layer lacks is missing, also when it would be found in this library: there it would only lead
// back to the thread layer.
TEST(Lookup, MissingFunctions)
{
    for (const char* name : {"zqr_blas_missing", "zqr_serv_lock"}) {
        const Outcome o = fresh({}, [&] { zqr_serv_load_thread_fun(name); });
        EXPECT_EQ(o.code, 2);
        EXPECT_EQ(o.out, std::string("Zelto ZQR FATAL ERROR: Error on loading function ") + name + ".\n");
    }
}

// Of several thread layers in the process the parallel ones come first. Theirs here is the sequential one, renamed.
TEST(Lookup, ThreadLayerThatIsLoaded)
{
    char folder[] = "/tmp/zqr-layers-XXXXXX";
    ASSERT_TRUE(mkdtemp(folder));
    const std::string parallel = std::string(folder) + "/libzqr_kvl_thread.so";
    const auto bound_to = [] { fputs(file_of(zqr_serv_load_thread_fun("zqr_blas_ddot")).c_str(), stdout); };

    const std::string sequential = fresh({}, bound_to).out;
    ASSERT_NE(sequential.find("libzqr_sequential.so"), std::string::npos);
    ASSERT_EQ(system(("sed s/libzqr_sequential/libzqr_kvl_thread/g " + sequential + " > " + parallel).c_str()), 0);
    EXPECT_EQ(fresh({}, [&] {
        if (!dlopen(parallel.c_str(), RTLD_LAZY)) fputs(dlerror(), stdout);
        bound_to();
    }).out, parallel);
    EXPECT_EQ(system(("rm -r " + std::string(folder)).c_str()), 0);
}
