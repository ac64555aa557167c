#include "state/memory.h"

#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>
#include <new>

void* allocateZeros(std::size_t count, std::size_t size) {
  void* memory = std::calloc(count, size);
  if (!memory) throw std::bad_alloc();
#ifdef MADV_HUGEPAGE
  constexpr std::size_t LARGE = 2 << 20;
  const std::size_t before = -reinterpret_cast<std::uintptr_t>(memory) % LARGE, bytes = count * size;
  if (bytes >= before + LARGE) madvise(static_cast<char*>(memory) + before, (bytes - before) / LARGE * LARGE, MADV_HUGEPAGE);
#endif
  return memory;
}
