// See h5_filters.h. The order of each filter's settings is that of the HDF5 file format.
#include "runtime/h5_filters.h"

#include <algorithm>
#include <span>

#include <zlib.h>
extern "C" {
#include <szlib.h>
}

#include "h5_check/bytes.h"

namespace talvo::nn::h5 {
namespace {

using Settings = std::span<const unsigned>;

// Takes the filters off a packed chunk, last written first, and checks at each step that the bytes
// are enough for it. FiltersOf() lists the filters with their settings, and UndoFilters() hands
// the chunk from one helper to the next, each of which replaces it in place. Deflate, shuffle and
// szip are really undone; for the two that pack bits only the length is checked, and the unpacking
// is left to HDF5.
constexpr std::size_t kMostSettings = 256;  // that HDF5 hands out
constexpr std::size_t kChecksumSize = 4;

// Output longer than `most` makes uncompress() fail, so a small chunk can't claim endless memory.
// Shorter output passes here and is left to the size check at the end of UndoFilters().
bool Inflate(std::size_t most, std::string& chunk) {
  std::string unpacked(most, '\0');
  uLongf size = most;
  if (uncompress(reinterpret_cast<Bytef*>(unpacked.data()), &size,
                 reinterpret_cast<const Bytef*>(chunk.data()), chunk.size()) != Z_OK)
    return false;
  unpacked.resize(size);
  chunk = std::move(unpacked);
  return true;
}

// Shuffling puts the first bytes of all elements together, then the second bytes, and so on. With
// a width of 2, "abAB" becomes "aAbB" again. Bytes at the end that don't fill an element stay
// where they are.
bool Unshuffle(Settings settings, std::string& chunk) {
  if (settings.size() != 1 || settings[0] == 0) return false;
  const std::size_t width = settings[0];
  const std::size_t count = chunk.size() / width;
  const std::string shuffled = chunk;
  for (std::size_t byte = 0; byte < width && count > 1; ++byte)
    for (std::size_t i = 0; i < count; ++i) chunk[i * width + byte] = shuffled[byte * count + i];
  return true;
}

bool UndoSzip(Settings settings, std::size_t most, std::string& chunk) {
  if (settings.size() != 4 || chunk.size() < 4) return false;
  const unsigned options = settings[0], block = settings[1], bits = settings[2], line = settings[3];
  if (bits == 0 || (bits > 32 && bits != 64) || block == 0 || block % 2 != 0 ||
      block > SZ_MAX_PIXELS_PER_BLOCK || line == 0 || line > SZ_MAX_PIXELS_PER_SCANLINE)
    return false;
  // The chunk starts with its unpacked size in 4 bytes. It is compared with `most` before any
  // memory is taken for it.
  const std::size_t promised = Bytes(chunk).Number(4);
  // Pixels of 17 to 32 bits take 4 bytes each, so 24 bits are 4 bytes and not 3.
  const std::size_t pixel_size = bits > 32 ? 8 : bits > 16 ? 4 : Pieces(bits, 8);
  if (promised > most || promised % pixel_size != 0) return false;
  SZ_com_t form{static_cast<int>(options), static_cast<int>(bits), static_cast<int>(block),
                static_cast<int>(line)};
  std::string unpacked(promised, '\0');
  std::size_t size = promised;
  if (SZ_BufftoBuffDecompress(unpacked.data(), &size, chunk.data() + 4, chunk.size() - 4, &form) != SZ_OK ||
      size != promised)
    return false;
  chunk = std::move(unpacked);
  return true;
}

// The next two keep only some bits of each number. They work on the elements themselves, so they are the last
// to be undone, and it is enough that all bits are there.
bool HasAllBits(Settings settings, std::size_t size, const std::string& chunk) {
  if (settings.size() != 8) return false;  // records and arrays have more, but no reader takes those
  // In 64 bits, since the settings have 32 each: 65536 * 65536 would otherwise wrap to 0.
  const std::uint64_t count = settings[2], kind = settings[3], width = settings[4];
  const std::uint64_t bits = settings[6], offset = settings[7];
  return kind == 1 && count * width == size && bits > 0 && offset + bits <= 8 * width &&
         chunk.size() >= Pieces(count * bits, 8);
}

bool HasAllOffsets(Settings settings, std::size_t size, const std::string& chunk) {
  constexpr std::size_t kHeaderSize = 21;
  if (settings.size() != 20) return false;
  const std::uint64_t count = settings[2], width = settings[4];
  if (width > 8 || count * width != size) return false;
  // Elements at their full width are stored without a header, so the chunk must have exactly its
  // final size.
  if (const bool keeps_all = settings[0] != H5Z_SO_FLOAT_DSCALE && settings[1] == 8 * width; keeps_all)
    return chunk.size() == size;
  if (chunk.size() < kHeaderSize) return false;
  // The header begins with the bits kept for each number. 100 numbers of 10 bits need 125 bytes
  // after the 21 of the header.
  const std::uint64_t bits = Bytes(chunk).Number(4);
  return bits <= 8 * width && chunk.size() - kHeaderSize >= Pieces(count * bits, 8);
}

}  // namespace

std::vector<Filter> FiltersOf(hid_t creation) {
  // A failed count is negative and gives an empty list.
  std::vector<Filter> filters(static_cast<std::size_t>(std::max(H5Pget_nfilters(creation), 0)));
  for (unsigned i = 0; i < filters.size(); ++i) {
    unsigned flags = 0;
    unsigned settings[kMostSettings] = {};
    std::size_t count = kMostSettings;
    filters[i].id = H5Pget_filter2(creation, i, &flags, &count, settings, 0, nullptr, nullptr);
    // HDF5 sets `count` to the number that the filter has, which can be more than the array took.
    filters[i].settings.assign(settings, settings + std::min(count, kMostSettings));
  }
  return filters;
}

// Filters were applied from the first to the last, so the loop runs backwards. `chunk` is changed
// on the way, and holds the elements only when the answer is kUnpacked.
Undone UndoFilters(const std::vector<Filter>& filters, std::uint32_t skipped, std::size_t size,
                   std::string& chunk) {
  Undone sound = Undone::kUnpacked;
  for (std::size_t i = filters.size(); i-- > 0;) {
    if (skipped >> i & 1) continue;
    const Settings settings = filters[i].settings;
    const bool is_last = i == 0;
    // Only the first filter written must give the chunk's own size. Between filters the data may
    // be longer: for a chunk of 1000 bytes, up to 3024.
    const std::size_t most = is_last ? size : LargestFiltered(size);
    switch (filters[i].id) {
      case H5Z_FILTER_DEFLATE:
        if (!Inflate(most, chunk)) return Undone::kDamaged;
        break;
      case H5Z_FILTER_SHUFFLE:
        if (!Unshuffle(settings, chunk)) return Undone::kDamaged;
        break;
      case H5Z_FILTER_SZIP:
        if (!UndoSzip(settings, most, chunk)) return Undone::kDamaged;
        break;
      case H5Z_FILTER_FLETCHER32:
        if (chunk.size() < kChecksumSize) return Undone::kDamaged;
        // The checksum is cut off without a comparison, so the answer can no longer be kUnpacked
        // and HDF5 must read the chunk itself.
        chunk.resize(chunk.size() - kChecksumSize);
        sound = Undone::kSound;  // HDF5 compares it
        break;
      case H5Z_FILTER_NBIT:
        // This filter changed nothing, so the break leaves the switch and the loop goes on with
        // the filter before it.
        if (const bool keeps_all = settings.size() == 8 && settings[1] != 0; keeps_all) break;
        return is_last && HasAllBits(settings, size, chunk) ? Undone::kSound : Undone::kDamaged;
      case H5Z_FILTER_SCALEOFFSET:
        return is_last && HasAllOffsets(settings, size, chunk) ? Undone::kSound : Undone::kDamaged;
      default:
        // Numbers below H5Z_FILTER_RESERVED are kept for HDF5 itself. The negative one of a failed
        // H5Pget_filter2() ends here as damage too.
        return filters[i].id < H5Z_FILTER_RESERVED ? Undone::kDamaged : Undone::kSound;
    }
  }
  // With all filters skipped this comparison is the whole check.
  return chunk.size() == size ? sound : Undone::kDamaged;
}

}  // namespace talvo::nn::h5
