#pragma once

// Goes before a function whose loops gain from wide registers: processors that have them get a version of their own.
// The results are the same. GCC only: other compilers lose such a function when another source file calls it.
#if defined(__x86_64__) && defined(__gnu_linux__) && !defined(__clang__)
#define ALSO_WIDE [[gnu::target_clones("avx2", "default")]]
#else
#define ALSO_WIDE
#endif
