// See h5_chunks.h.
#include "runtime/h5_chunks.h"

#include <algorithm>
#include <cstdint>
#include <functional>
#include <numeric>
#include <string>

#include "h5_check/bytes.h"
#include "runtime/h5_filters.h"
#include "runtime/h5_id.h"

namespace talvo::nn::h5 {
namespace {

constexpr std::size_t kMemoryOfChunk = 4096;  // what HDF5 takes for each, about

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
    const hsize_t pieces = Pieces(extents[i], chunk[i]);
    if (chunk[i] > most / size || pieces > most / notes) return false;
    size *= chunk[i];
    notes *= pieces;
  }
  return true;
}

// A file may leave the chunks that reach over the edge of the dataset as they are.
bool IsLeftUnfiltered(hid_t creation, const std::vector<hsize_t>& corner, const std::vector<hsize_t>& chunk,
                      const std::vector<hsize_t>& extents) {
  for (std::size_t i = 0; i < corner.size(); ++i) {
    if (chunk[i] <= extents[i] - corner[i]) continue;
    unsigned options = 0;
    return H5Pget_chunk_opts(creation, &options) >= 0 && (options & H5D_CHUNK_DONT_FILTER_PARTIAL_CHUNKS);
  }
  return false;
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
  const std::vector<Filter> filters = FiltersOf(creation.id);
  if (filters.empty()) return Chunks::kSound;

  const std::size_t size = std::accumulate(chunk.begin(), chunk.end(), element_size, std::multiplies<>());
  bool reads = bytes && rank == 1 && element_size == 1;
  std::vector<hsize_t> corner(chunk.size(), 0);
  std::string piece;
  do {
    hsize_t stored = 0;
    const bool known = H5Dget_chunk_storage_size(dataset, corner.data(), &stored) >= 0;
    if (stored > LargestFiltered(size)) return Chunks::kDamaged;
    piece.resize(stored);
    std::uint32_t skipped = 0;
    if (!known || H5Dread_chunk(dataset, H5P_DEFAULT, corner.data(), &skipped, piece.data()) < 0) {
      reads = false;  // never written, or HDF5 will fail on it once more
      continue;
    }
    if (size > most) return Chunks::kDamaged;  // many chunks can claim the same few bytes
    most -= size;
    if (IsLeftUnfiltered(creation.id, corner, chunk, extents)) skipped = ~0U;
    const Undone undone = UndoFilters(filters, skipped, size, piece);
    if (undone == Undone::kDamaged) return Chunks::kDamaged;
    reads = reads && undone == Undone::kUnpacked;
    if (reads)
      std::copy_n(piece.data(), std::min<std::size_t>(size, extents[0] - corner[0]), bytes + corner[0]);
  } while (Next(corner, chunk, extents));
  return reads ? Chunks::kRead : Chunks::kSound;
}

}  // namespace talvo::nn::h5
