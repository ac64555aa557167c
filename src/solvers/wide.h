#pragma once
#ifdef __SSE2__
#include <xmmintrin.h>
#endif

// Goes before a function whose loops gain from wide registers: processors that have them get a version of their own.
// The results are the same. GCC only: other compilers lose such a function when another source file calls it.
#if defined(__x86_64__) && defined(__gnu_linux__) && !defined(__clang__)
#define ALSO_WIDE [[gnu::target_clones("avx2", "default")]]
#define ALSO_WIDEST [[gnu::target_clones("avx512f", "avx2", "default")]]
#else
#define ALSO_WIDE
#define ALSO_WIDEST
#endif

// Numbers next to 0 are 0 as long as this exists: some processors take a hundred times as long for them.
class DenormalsAreZero {
 public:
#ifdef __SSE2__
  DenormalsAreZero() { _mm_setcsr(before | 0x8040); }
  ~DenormalsAreZero() { _mm_setcsr(before); }
  DenormalsAreZero(const DenormalsAreZero&) = delete;

 private:
  const unsigned before = _mm_getcsr();
#else
  DenormalsAreZero() {}
#endif
};
