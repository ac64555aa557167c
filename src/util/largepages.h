#pragma once
#include <cstddef>

// A processor looks up where each page of memory lies, and the system fills each one when it is first written to. For the arrays of a
// large model both take long, unless the system gives out large pages. It does so for those who ask before they write. Where it has
// none, and for smaller arrays, all stays as it is.
//
// Whatever `new` makes asks by itself (see largepages.cpp). Cells have their memory from elsewhere: those that are gone through again
// and again ask here.
void useLargePages(void* memory, std::size_t bytes);

template <class... Arrays>
void useLargePages(Arrays&... cells) {
  (useLargePages(cells.all().data(), cells.all().size_bytes()), ...);
}
