// Undoes the filters of one chunk, to see whether HDF5 could.
//
// HDF5 takes it for granted that each filter gets as many bytes as it needs, and that the last gives a whole
// chunk. All filters that HDF5 brings along are known here. One that was installed as a plug-in ends the
// check: it is a program that the machine's owner trusts.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include <hdf5.h>

namespace talvo::nn::h5 {

struct Filter {
  H5Z_filter_t id;
  std::vector<unsigned> settings;
};

// Those of a dataset's creation properties, in the order of writing.
std::vector<Filter> FiltersOf(hid_t creation);

// The most that a chunk of that size becomes by any filters.
constexpr std::size_t LargestFiltered(std::size_t size) {
  return 2 * size + 1024;
}

enum class Undone {
  kDamaged,
  kSound,    // but the last steps are left to HDF5
  kUnpacked  // `chunk` now holds the elements
};

// The chunk should have `size` bytes in the end; `skipped` has a bit for each filter that it didn't pass.
Undone UndoFilters(const std::vector<Filter>& filters, std::uint32_t skipped, std::size_t size,
                   std::string& chunk);

}  // namespace talvo::nn::h5
