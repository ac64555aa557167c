#pragma once
#include <cstddef>

// Memory that comes as zeros, to be given back by std::free. The system gives out a page of it only when something is written there.
//
// It takes time to get each page and to look it up, so arrays that are large enough ask for large ones. Where the system has none, all
// stays as it is.
void* allocateZeros(std::size_t count, std::size_t size);
