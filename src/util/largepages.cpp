/*
 * Replaces the global `new` and `delete` with malloc and free, and asks for large pages in blocks
 * of LARGE bytes or more while they are still unwritten.
 */
#include "util/largepages.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <new>

namespace {

constexpr std::size_t LARGE = 2 << 20;

}  // namespace

void useLargePages(void* memory, std::size_t bytes) {
#ifdef MADV_HUGEPAGE
  // Bytes up to the next multiple of LARGE: 0 when the address is one, LARGE - 4096 when it lies
  // 4096 past one.
  const std::size_t before = -reinterpret_cast<std::uintptr_t>(memory) % LARGE;
  if (bytes >= before + LARGE) madvise(static_cast<char*>(memory) + before, (bytes - before) / LARGE * LARGE, MADV_HUGEPAGE);
#endif
}

// These take the place of the standard library's.
void* operator new(std::size_t bytes) {
  void* memory = std::malloc(std::max<std::size_t>(bytes, 1));
  if (!memory) throw std::bad_alloc();
  if (bytes >= LARGE) useLargePages(memory, bytes);
  return memory;
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
