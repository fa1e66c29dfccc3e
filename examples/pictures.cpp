// Blurs a picture, and finds a small one in it.
#include <cstdio>
#include <cstdlib>
#include <vector>
#include <zqr/conv.h>

struct Picture {
    int size[2];  // width, height
    std::vector<float> dots;
};

static Picture draw(const std::vector<const char*>& rows, int width)
{
    Picture p = {{width, int(rows.size())}, {}};
    for (const char* row : rows)
        for (int i = 0; i < width; i++) p.dots.push_back(row[i] == '#');
    return p;
}

static void show(const Picture& p)
{
    for (int j = 0; j < p.size[1]; j++, std::puts(""))
        for (int i = 0; i < p.size[0]; i++) std::putchar(" .:-=+*#%@"[int(9 * p.dots[i + j * p.size[0]] + 0.5f)]);
}

// As many numbers of the result as are wanted, from number `first` on in both directions
static Picture combine(int job, const Picture& x, const Picture& y, int first, int width, int height)
{
    Picture z = {{width, height}, std::vector<float>(width * height)};
    const int start[] = {first, first};
    void* task;
    int status = zqr_conv_r7v_newtask(&task, job, 0, CONV_AUTO, CONV_REAL, CONV_SINGLE, 2, x.size, y.size, z.size);
    if (!status) {
        zqr_conv_r7v_edittask(task, CONV_START, start);
        status = zqr_conv_r7v_exec(task, x.dots.data(), nullptr, y.dots.data(), nullptr, z.dots.data(), nullptr);
        zqr_conv_r7v_deletetask(&task);
    }
    if (status) std::printf("Failed with status %d\n", status), std::exit(1);
    return z;
}

int main()
{
    const Picture scene = draw({"                                       ",
                                "  #####                   #######      ",
                                "  #   #     #####         #     #      ",
                                "  #   #     #   #         #  #  #      ",
                                "  #####     # # #         #     #      ",
                                "            #   #         #######      ",
                                "   #   #    #####   ###           #####",
                                "    # #             ###           #   #",
                                "     #              ###           # ###"}, 39);
    const Picture wanted = draw({"#####", "#   #", "# # #", "#   #", "#####"}, 5);
    const int width = scene.size[0], height = scene.size[1];

    // Each dot becomes the mean of nine. From number 1 on the result lies over the scene.
    show(combine(CONV_CONVOLUTION, {{3, 3}, std::vector<float>(9, 1 / 9.f)}, scene, 1, width, height));

    // The place where the sum of (scene - wanted)^2 is least. As dots are 0 or 1, so is that of scene (1 - 2 wanted).
    Picture weights = wanted;
    for (float& w : weights.dots) w = 1 - 2 * w;
    const Picture sums = combine(CONV_CORRELATION, weights, scene, 0, width - 4, height - 4);
    int best = 0;
    for (int i = 1; i < int(sums.dots.size()); i++)
        if (sums.dots[i] < sums.dots[best]) best = i;
    std::printf("The square with a dot begins in row %d, column %d.\n", best / (width - 4) + 1, best % (width - 4) + 1);
}
