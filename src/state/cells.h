#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <new>
#include <span>
#include <utility>
#include <vector>

#include "state/memory.h"

// A table whose entries users number from 1: layers, rows, columns, stress periods.
template <class T>
class Numbered {
 public:
  Numbered() = default;
  explicit Numbered(int size, T value = {}) : values(static_cast<std::size_t>(size), value) {}
  T& operator[](int n) { return values[static_cast<std::size_t>(n) - 1]; }
  const T& operator[](int n) const { return values[static_cast<std::size_t>(n) - 1]; }
  int size() const { return static_cast<int>(values.size()); }
  void resize(int size) { values.resize(static_cast<std::size_t>(size)); }
  T* data() { return values.data(); }  // entry 1 first
  const T* data() const { return values.data(); }
  std::span<T> all() { return values; }
  std::span<const T> all() const { return values; }
  auto begin() { return values.begin(); }
  auto end() { return values.end(); }
  auto begin() const { return values.begin(); }
  auto end() const { return values.end(); }

 private:
  std::vector<T> values;
};

// Memory that comes as zeros (see memory.h).
template <class T>
struct ZeroedMemory {
  using value_type = T;
  ZeroedMemory() = default;
  template <class U>
  ZeroedMemory(const ZeroedMemory<U>&) {}
  T* allocate(std::size_t n) { return static_cast<T*>(allocateZeros(n, sizeof(T))); }
  void deallocate(T* memory, std::size_t) { std::free(memory); }
  template <class U>
  void construct(U*) {}  // it is 0 already
  template <class U, class... From>
  void construct(U* place, From&&... from) { ::new (static_cast<void*>(place)) U(std::forward<From>(from)...); }
  bool operator==(const ZeroedMemory&) const { return true; }
};
// For arrays whose size stands in a file before their values do: the values may be missing.
template <class T>
using Zeros = std::vector<T, ZeroedMemory<T>>;

// One value for every cell of the grid: column fastest, then row, then layer; cells are numbered from 0 here.
//
// A plane of zeros lies before the first and after the last layer, so the six neighbours of cell n, at n±1, n±NCOL and
// n±NCOL·NROW, can be read without asking for the edge of the grid. At the ends of rows and columns such a "neighbour"
// is the cell of another row or layer: conductances there are 0, and so is whatever is multiplied by them. Planes that
// nobody writes to take no room.
template <class T>
class Cells {
 public:
  Cells() = default;
  Cells(int plane, int layers, T value = {}) : plane(plane), count(plane * layers) {
    values.resize(static_cast<std::size_t>(count) + 2 * static_cast<std::size_t>(plane));
    if (value != T{}) fill(value);
  }
  // Copies leave these planes alone.
  Cells(const Cells& other) : plane(other.plane), count(other.count) {
    values.resize(other.values.size());
    std::copy_n(other.data(), count, data());
  }
  Cells& operator=(const Cells& other) {
    if (values.size() != other.values.size() || plane != other.plane) return *this = Cells(other);
    std::copy_n(other.data(), count, data());
    return *this;
  }
  Cells(Cells&&) = default;
  Cells& operator=(Cells&&) = default;
  T& operator[](int cell) { return data()[cell]; }
  const T& operator[](int cell) const { return data()[cell]; }
  T* data() { return values.data() + plane; }  // the first cell
  const T* data() const { return values.data() + plane; }
  int size() const { return count; }
  bool empty() const { return count == 0; }
  std::span<T> all() { return {data(), static_cast<std::size_t>(count)}; }
  std::span<const T> all() const { return {data(), static_cast<std::size_t>(count)}; }
  std::span<T> layer(int k) { return all().subspan(offset(k), static_cast<std::size_t>(plane)); }  // k from 1
  std::span<const T> layer(int k) const { return all().subspan(offset(k), static_cast<std::size_t>(plane)); }
  void fill(T value) { std::fill_n(data(), count, value); }

 private:
  std::size_t offset(int k) const { return (static_cast<std::size_t>(k) - 1) * static_cast<std::size_t>(plane); }
  int plane = 0, count = 0;
  Zeros<T> values;
};
