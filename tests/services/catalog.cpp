#include "fresh.h"
#include "zqr/service.h"
#include <fstream>
#include <gtest/gtest.h>

// A catalog's text is a format: it must read what the callers pass.
TEST(Messages, FromACatalog)
{
    char folder[] = "/tmp/zqr-messages-XXXXXX";
    ASSERT_TRUE(mkdtemp(folder));
    const std::string path = folder, locale = path + "/en_US";
    ASSERT_EQ(system(("mkdir " + locale).c_str()), 0);
    std::ofstream(path + "/texts") << "$set 1\n1 Kann %s nicht laden.\n3 %s%s%n\n7 %5d%% in %-9s\n800 %d frei\n"
                                      "801 %n\n802 %1$n\n";
    ASSERT_EQ(system(("gencat " + locale + "/zqr_msg.cat " + path + "/texts").c_str()), 0);

    const std::string search = path + "/%L/%N";
    const auto show = [] {
        for (int number : {1, 2, 3, 7, 800, 801, 802}) puts(zqr_serv_get_msg(number, 0));
        puts(getenv("LANG"));
    };
    const std::string texts = "Kann %s nicht laden.\nZelto ZQR FATAL ERROR: Cannot load %s or %s.\n"
                              "Zelto ZQR FATAL ERROR: Error on loading function %s.\n%5d%% in %-9s\n%d frei\n\n\n";
    EXPECT_EQ(fresh({{"NLSPATH", search.c_str()}, {"LANG", "en_US"}}, show).out, texts + "en_US\n");
    // Found without the encoding, which others still see.
    EXPECT_EQ(fresh({{"NLSPATH", search.c_str()}, {"LANG", "en_US.UTF-8"}}, show).out, texts + "en_US.UTF-8\n");
    EXPECT_EQ(system(("rm -r " + path).c_str()), 0);
}
