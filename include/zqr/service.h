/* The service layer: which processor this is and which branch serves it, reproducible results, verbose mode,
   messages, locks and timers.

   Work memory belongs to the process, not to its threads: freed blocks of 16 KB and more are kept for the next call of
   any thread, at most 16 of them and 64 MB together, and returned when memory runs out. */
#pragma once
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Processor and branch */

/* Kind of processor: 4 SSSE3, 5 SSE4.2, 6 AVX, 7 AVX2, 9 AVX-512. The first call opens the branch's library. */
int zqr_serv_cpu_detect(void);
void zqr_serv_load_dll(void);
/* real = 0: the kind in force, -1 before the first detection; otherwise the processor is classified afresh. */
int zqr_serv_get_cpu_type(int real);
int dll_cpu_version(void);
void __zqr_get_cpuid_regs(uint32_t leaf, uint32_t subleaf, uint32_t* eax, uint32_t* ebx, uint32_t* ecx, uint32_t* edx);

/* Caps the instruction set: 0 SSE4.2, 1 AVX, 2 AVX2, 3 AVX512_ZPH, 4 AVX-512, 5 AVX512_ZPH_E1. Answers 1 when it took
   effect. Only processors that call themselves GenuineZelto can be capped; on all others it answers 0. */
int zqr_serv_enable_instructions(int limit);
int zqr_serv_is_sse4_2_enabled(void);
int zqr_serv_is_avx_enabled(void);
int zqr_serv_is_avx2_enabled(void);
int zqr_serv_is_avx512_enabled(void);
int zqr_serv_is_avx512_zph_enabled(void);
int zqr_serv_sngl_was_called(void);

/* 1 or 0. All but the _true ones answer for the reproducibility branch when one is in force. */
int zqr_serv_zelto_cpu_true(void);
int zqr_serv_zelto_cpu(void);
int zqr_serv_cpuhasgqa_true(void);
int zqr_serv_cpuhasgqa(void); /* SSE4.1 */
int zqr_serv_cpuhashzb(void); /* SSE4.2 */
int zqr_serv_cpuisbulldozer(void);
int zqr_serv_cpuisovrasse4_2(void);
int zqr_serv_cpuisovrassse3(void);
int zqr_serv_cpuisitbarcelona(void);
int zqr_serv_cpuisvwt(void);
int zqr_serv_cpuisjpx(void);
int zqr_serv_get_microarchitecture(void);
void __zelto_zqr_features_init(void);
void __zelto_zqr_features_init_x(void);

/* ---- Reproducible results
   Branch codes: 1 off, 2 AUTO, 6 SSSE3, 7 SSE4_1, 8 SSE4_2, 9 AVX, 10 AVX2, 12 AVX512. Those from 6 on are for
   GenuineZelto processors; all others know off and AUTO. */

/* what = 1: the branch code; -1: the mode word as stored, 0 when off. */
int zqr_serv_cbwr_get(int what);
int zqr_serv_cbwr_get_nolock(int what);
/* 0 done, -3 not usable here, -4 no such branch, -8 too late to change it. */
int zqr_serv_cbwr_set(int mode);
int zqr_serv_cbwr_get_auto_branch(void);

/* ---- Functions of the other libraries; a missing one ends the process */

void zqr_serv_load_lapack_dll(void);
void* zqr_serv_load_lapack_fun(const char* name);
void* zqr_serv_load_fun(const char* name);
void* zqr_serv_load_thread_fun(const char* name);
void* load_blacs_fun(const char* name);

/* ---- Settings */

/* The length of the value; 0 when there is none, minus the length when it does not fit. */
int zqr_serv_getenv(const char* name, char* buffer, int size);
/* Above 0, only the variables that libraries and messages are found by are read. */
void zqr_serv_set_envmode_variable(int restricted);
int zqr_serv_get_envmode_variable(void);
int zqr_serv_libc_is_static(void);

/* 1: each commit of a Fourier transform prints a line about it on standard output; 0: none does. Answers the new
   setting, and -1 to any other value. A program starts with 1 if the variable ZQR_VERBOSE is 1. */
int zqr_serv_verbose(int enable);
/* Where the setting is kept. */
int* zqr_serv_verbose_mode(void);

/* out[0]: number of cache levels; out[1] to out[4]: their data caches in bytes. */
void zqr_serv_cache_info(int64_t out[5]);
/* Level 0 is the last one; -1 when there is no such level. */
int64_t zqr_serv_get_cache_size(int level);

/* ---- Messages */

/* The text of a message; with nargs above 0 filled in with the values, valid until the thread's next call. */
const char* zqr_serv_get_msg(int number, int nargs, ...);
/* Stream 1 is standard error, any other standard output. */
void zqr_serv_print(int stream, int number, int nargs, ...);
void zqr_serv_format_print(int stream, const char* format, int nargs, ...);

/* ---- Locks: a word that is 0 while free */

void zqr_serv_lock(int* word);
void zqr_serv_unlock(int* word);
int zqr_serv_trylock(int* word);
int zqr_serv_cmpxchg(int* word, const int* expected, const int* desired);
int zqr_serv_thread_yield(void);
int zqr_serv_load_inspector(void);
extern int ZQR_Detect_Cpu_Global_Lock;

/* ---- Timers, in seconds, and frequencies, in GHz */

uint64_t zqr_serv_get_cpu_clocks(uint64_t* out);
double zqr_serv_dsecnd(void);
float zqr_serv_second(void);
double zqr_serv_get_clocks_frequency(void);
double zqr_serv_get_cpu_frequency(void);
double zqr_serv_get_max_cpu_frequency(void);
void fixedloop(int n);

/* ---- Small helpers; strings are of fixed length and padded with blanks */

void zqr_serv_strcpy(char* to, const char* from, const int* size, const int* length);
void zqr_serv_strcat2(char* to, const char* first, const char* second, const int* size, const int* length1,
                      const int* length2);
int zqr_serv_lsame(const char* a, const char* b);

float zqr_serv_s_sign(const float* a, const float* b);
double zqr_serv_d_sign(const double* a, const double* b);
float zqr_serv_s_powi(const float* x, const int* n);
double zqr_serv_d_powi(const double* x, const int* n);
int zqr_serv_s_int(const float* x);
int zqr_serv_d_int(const double* x);
int zqr_serv_s_round(const float* x);
int zqr_serv_d_round(const double* x);
float zqr_serv_s_cos(const float* x);
float zqr_serv_int2f_ceil(const int* n);
double zqr_serv_int2d_ceil(const int* n);

/* Complex numbers are pairs: real part, imaginary part. */
float zqr_serv_c_abs(const float* z);
double zqr_serv_z_abs(const double* z);
void zqr_serv_c_sqrt(float* root, const float* z);
void zqr_serv_z_sqrt(double* root, const double* z);
double zqr_serv_hypot(double x, double y);
void zqr_serv_sqrt(double* root_re, double* root_im, double re, double im);

/* The first of n items that thread ithr of nthr works on, and their count: evenly, in blocks of nb, or rows of a
   triangle in shares of equal area. */
int zqr_serv_divbythreads(const int* ithr, const int* nthr, const int* n, int* count);
int zqr_serv_divbythreadsnb(const int* ithr, const int* nthr, const int* n, const int* nb, int* count);
int zqr_serv_divbythreadstr(const int* ithr, const int* nthr, const int* n, const char* uplo, int* count);

#ifdef __cplusplus
}
#endif
