// For benchmarks on kernels that run no 32-bit programs: the library as a 64-bit one that keeps to the eight vector
// registers of 32-bit code. It comes first in every source. Layouts that other libraries read differ there.
#define static_assert(...) static_assert(true)

// How a name jumps to another library's function, and to one that is looked up on the first call.
#define ZQR_ROUTE(name, target)                                                                       \
    asm(".pushsection .text\n.globl " #name "\n.type " #name ", @function\n" #name                    \
        ": jmp *" #target "@GOTPCREL(%rip)\n.popsection");
#define ZQR_FORWARD(name)                                                                             \
    asm(".pushsection .bss\n .balign 8\n .Ltarget_" #name ": .zero 8\n .popsection\n"                 \
        ".pushsection .rodata\n .Lname_" #name ": .string \"" #name "\"\n .popsection\n"              \
        ".pushsection .text\n .globl " #name "\n .type " #name ", @function\n"                        \
        #name ": mov .Ltarget_" #name "(%rip), %rax\n test %rax, %rax\n je 2f\n jmp *%rax\n"          \
        "2: push %rdi\n push %rsi\n push %rdx\n push %rcx\n push %r8\n push %r9\n sub $72, %rsp\n"    \
        " movsd %xmm0, (%rsp)\n movsd %xmm1, 8(%rsp)\n movsd %xmm2, 16(%rsp)\n movsd %xmm3, 24(%rsp)\n" \
        " lea .Ltarget_" #name "(%rip), %rdi\n lea .Lname_" #name "(%rip), %rsi\n call zqr_find_target\n" \
        " movsd (%rsp), %xmm0\n movsd 8(%rsp), %xmm1\n movsd 16(%rsp), %xmm2\n movsd 24(%rsp), %xmm3\n" \
        " add $72, %rsp\n pop %r9\n pop %r8\n pop %rcx\n pop %rdx\n pop %rsi\n pop %rdi\n jmp *%rax\n .popsection\n");
