#include "net/quic/metered_heap.h"

#include <cstdlib>

#include <malloc.h>

namespace net::quic {
namespace {

void* counted(void* block, void* used) {
  *static_cast<std::size_t*>(used) += malloc_usable_size(block);
  return block;
}

void* allocate(std::size_t size, void* used) { return counted(std::malloc(size), used); }

void* allocateZeroed(std::size_t count, std::size_t size, void* used) {
  return counted(std::calloc(count, size), used);
}

void release(void* block, void* used) {
  *static_cast<std::size_t*>(used) -= malloc_usable_size(block);
  std::free(block);
}

void* resize(void* block, std::size_t size, void* used) {
  const std::size_t before = malloc_usable_size(block);
  void* const resized = std::realloc(block, size);
  if (resized || size == 0) *static_cast<std::size_t*>(used) -= before;
  return counted(resized, used);
}

}  // namespace

MeteredHeap::MeteredHeap() : native_{&used_, allocate, release, allocateZeroed, resize} {}

}  // namespace net::quic
