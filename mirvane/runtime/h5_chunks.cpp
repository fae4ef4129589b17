// See h5_chunks.h.
#include "runtime/h5_chunks.h"

#include <algorithm>
#include <cstdint>
#include <functional>
#include <numeric>
#include <string>

#include <zlib.h>

#include "runtime/h5_id.h"

namespace talvo::nn::h5 {
namespace {

constexpr std::size_t kMemoryOfChunk = 4096;  // what HDF5 takes for each, about
constexpr std::size_t kChecksumSize = 4;

using Filters = std::vector<H5Z_filter_t>;

Filters FiltersOf(hid_t creation) {
  Filters filters(static_cast<std::size_t>(std::max(H5Pget_nfilters(creation), 0)));
  for (unsigned i = 0; i < filters.size(); ++i) {
    unsigned flags = 0;
    std::size_t no_values = 0;
    filters[i] = H5Pget_filter2(creation, i, &flags, &no_values, nullptr, 0, nullptr, nullptr);
  }
  return filters;
}

// Whether a chunk gives that many bytes once the filters are undone, which stand in the order of writing.
// Unpacks it for that.
bool IsFull(const std::string& chunk, std::size_t size, const Filters& filters, unsigned skipped,
            std::string& unpacked) {
  bool packed = false;
  std::size_t behind = 0;  // what follows the packed bytes
  for (std::size_t i = 0; i < filters.size(); ++i) {
    if (skipped >> i & 1) continue;
    if (filters[i] == H5Z_FILTER_FLETCHER32) {
      (packed ? behind : size) += kChecksumSize;
    } else if (filters[i] == H5Z_FILTER_DEFLATE && !packed) {
      packed = true;
    } else if (filters[i] != H5Z_FILTER_SHUFFLE || packed) {
      return true;
    }
  }
  if (!packed) return chunk.size() >= size;
  if (chunk.size() < behind) return false;
  unpacked.resize(size);
  uLongf unpacked_size = size;
  return uncompress(reinterpret_cast<Bytef*>(unpacked.data()), &unpacked_size,
                    reinterpret_cast<const Bytef*>(chunk.data()), chunk.size() - behind) == Z_OK &&
         unpacked_size == size;
}

// Goes on to the next chunk; false after the last.
bool Next(std::vector<hsize_t>& corner, const std::vector<hsize_t>& chunk,
          const std::vector<hsize_t>& extents) {
  for (std::size_t i = corner.size(); i-- > 0;) {
    corner[i] += chunk[i];
    if (corner[i] < extents[i]) return true;
    corner[i] = 0;
  }
  return false;
}

// Whether the memory is enough for one chunk with its elements, and for what HDF5 notes about all of them.
bool HaveRoom(const std::vector<hsize_t>& chunk, const std::vector<hsize_t>& extents,
              std::size_t element_size, std::size_t most) {
  std::size_t size = element_size;
  std::size_t notes = kMemoryOfChunk;
  for (std::size_t i = 0; i < chunk.size(); ++i) {
    const hsize_t pieces = (extents[i] - 1) / chunk[i] + 1;
    if (chunk[i] > most / size || pieces > most / notes) return false;
    size *= chunk[i];
    notes *= pieces;
  }
  return true;
}

}  // namespace

Chunks CheckChunks(hid_t dataset, const std::vector<hsize_t>& extents, std::size_t most, char* bytes) {
  const H5Id<&H5Pclose> creation(H5Dget_create_plist(dataset));
  const H5Id<&H5Tclose> type(H5Dget_type(dataset));
  const std::size_t element_size = H5Tget_size(type.id);
  std::vector<hsize_t> chunk(extents.size());
  const int rank = static_cast<int>(extents.size());
  if (H5Pget_chunk(creation.id, rank, chunk.data()) != rank || !HaveRoom(chunk, extents, element_size, most))
    return Chunks::kDamaged;
  const Filters filters = FiltersOf(creation.id);
  if (filters.empty()) return Chunks::kSound;

  const std::size_t size = std::accumulate(chunk.begin(), chunk.end(), element_size, std::multiplies<>());
  bool reads = bytes && rank == 1 && element_size == 1 && filters == Filters{H5Z_FILTER_DEFLATE};
  std::vector<hsize_t> corner(chunk.size(), 0);
  std::string packed, unpacked;
  do {
    hsize_t stored = 0;
    if (H5Dget_chunk_storage_size(dataset, corner.data(), &stored) < 0) {  // never written
      reads = false;
      continue;
    }
    if (stored > 2 * size + 1024) return Chunks::kDamaged;  // nothing grows that much by being packed
    if (stored >= size && !reads) continue;                 // HDF5 makes room for so many
    packed.resize(stored);
    std::uint32_t skipped = 0;
    if (H5Dread_chunk(dataset, H5P_DEFAULT, corner.data(), &skipped, packed.data()) < 0 ||
        !IsFull(packed, size, filters, skipped, unpacked))
      return Chunks::kDamaged;
    reads = reads && skipped == 0;
    if (reads)
      std::copy_n(unpacked.data(), std::min<std::size_t>(size, extents[0] - corner[0]), bytes + corner[0]);
  } while (Next(corner, chunk, extents));
  return reads ? Chunks::kRead : Chunks::kSound;
}

}  // namespace talvo::nn::h5
