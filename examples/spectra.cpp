// Spectra of real data: the tones in a recording, and the stripes in a picture, which are then taken away.
#include <cmath>
#include <complex>
#include <cstdio>
#include <cstdlib>
#include <vector>
#include <zqr/dfti.h>

using Complex = std::complex<double>;
const double pi = std::acos(-1);

static void check(int status)
{
    if (!status) return;
    std::puts(DftiErrorMessage(status));
    std::exit(1);
}

// A quarter of a second, 8000 samples each second: frequency k of the spectrum is 4 k Hz.
static void tones()
{
    const int n = 2000;
    std::vector<double> sound(n);
    const auto tone = [](double hertz, int i) { return std::sin(2 * pi * hertz * i / 8000); };
    for (int i = 0; i < n; i++) sound[i] = 0.8 * tone(440, i) + 0.3 * tone(1000, i);

    DFTI_DESCRIPTOR_HANDLE h;
    check(DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_REAL, 1, n));
    check(DftiSetValue(h, DFTI_CONJUGATE_EVEN_STORAGE, DFTI_COMPLEX_COMPLEX));
    check(DftiSetValue(h, DFTI_PLACEMENT, DFTI_NOT_INPLACE));
    check(DftiSetValue(h, DFTI_FORWARD_SCALE, 2.0 / n));  // so that the results are amplitudes
    check(DftiCommitDescriptor(h));
    std::vector<Complex> spectrum(n / 2 + 1);
    check(DftiComputeForward(h, sound.data(), spectrum.data()));
    for (int k = 0; k <= n / 2; k++)
        if (std::abs(spectrum[k]) > 0.01) std::printf("%4d Hz: amplitude %.2f\n", 4 * k, std::abs(spectrum[k]));
    check(DftiFreeDescriptor(&h));
}

// In place: the rows leave room for their spectra.
static void stripes()
{
    const int n[] = {48, 64}, kept = n[1] / 2 + 1, reals[] = {0, 2 * kept, 1}, spectrum[] = {0, kept, 1};
    std::vector<Complex> memory(n[0] * kept);
    auto pixel = [&](int y, int x) -> double& { return ((double*)memory.data())[y * reals[1] + x]; };
    for (int y = 0; y < n[0]; y++) {
        for (int x = 0; x < n[1]; x++) pixel(y, x) = 100 + 20 * std::cos(2 * pi * (3.0 * y / n[0] + 5.0 * x / n[1]));
    }

    DFTI_DESCRIPTOR_HANDLE h;
    check(DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_REAL, 2, n));
    check(DftiSetValue(h, DFTI_CONJUGATE_EVEN_STORAGE, DFTI_COMPLEX_COMPLEX));
    check(DftiSetValue(h, DFTI_INPUT_STRIDES, reals));
    check(DftiSetValue(h, DFTI_OUTPUT_STRIDES, spectrum));
    check(DftiSetValue(h, DFTI_BACKWARD_SCALE, 1.0 / (n[0] * n[1])));
    check(DftiCommitDescriptor(h));
    std::printf("Two pixels of the picture: %.0f %.0f\n", pixel(0, 0), pixel(8, 0));
    check(DftiComputeForward(h, memory.data()));
    int strongest = 1;  // 0 is the brightness
    for (int i = 1; i < n[0] * kept; i++) if (std::abs(memory[i]) > std::abs(memory[strongest])) strongest = i;
    std::printf("Stripes: %d from top to bottom, %d from left to right\n", strongest / kept, strongest % kept);
    memory[strongest] = 0;
    check(DftiComputeBackward(h, memory.data()));
    std::printf("Without them: %.0f %.0f\n", pixel(0, 0), pixel(8, 0));
    check(DftiFreeDescriptor(&h));
}

int main() { tones(), stripes(); }
