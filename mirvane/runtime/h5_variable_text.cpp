// See h5_variable_text.h. The layout of heaps is that of the HDF5 file format: numbers are little-endian.
#include "runtime/h5_variable_text.h"

#include <algorithm>
#include <array>
#include <cstdint>

#include <unistd.h>

#include "h5_check/bytes.h"
#include "runtime/h5_id.h"

namespace talvo::nn::h5 {
namespace {

// What the attribute itself holds: the text's length, the address of its heap, and its index there.
using Reference = std::array<char, 16>;

// Of a heap: signature, version, and its size with this header. Of an object in it: index, count of references,
// and the size of what follows, which is padded to a multiple of 8. Shorter sizes are padded too.
constexpr std::size_t kHeaderSize = 16;
constexpr std::size_t kPlaceOfSize = 8;

// Heaps are a few kilobytes, unless a single text is larger.
constexpr std::uint64_t kLargestHeap = 1 << 20;

// In memory a reference is a record with one member of this name. For a text and an opaque type HDF5 would ask
// the conversions of h5py, with its lock held; they wait for Python's, whose holder may be waiting for HDF5.
constexpr char kReferenceMember[] = "talvo text reference";

// Hands the reference out as it is. HDF5 offers this conversion every pair of a text and a record in the
// process, also those of the host's other libraries. It declines all but its own.
herr_t CopyReference(hid_t, hid_t to, H5T_cdata_t* state, std::size_t, std::size_t, std::size_t, void*, void*,
                     hid_t) {
  if (state->command == H5T_CONV_INIT && H5Tget_member_index(to, kReferenceMember) < 0) return -1;
  state->need_bkg = H5T_BKG_NO;
  return 0;
}

bool RegisterCopy(hid_t text, hid_t record) {
  H5T_conv_t known = nullptr;
  H5T_cdata_t* state = nullptr;
  H5E_BEGIN_TRY {
    known = H5Tfind(text, record, &state);
  }
  H5E_END_TRY
  return known || H5Tregister(H5T_PERS_SOFT, "reference", text, record, CopyReference) >= 0;
}

std::optional<Reference> ReadReference(hid_t attribute) {
  const H5Id<&H5Tclose> text(H5Aget_type(attribute));
  const H5Id<&H5Tclose> record(H5Tcreate(H5T_COMPOUND, sizeof(Reference)));
  Reference reference{};
  if (H5Tinsert(record.id, kReferenceMember, 0, H5T_NATIVE_CHAR) < 0 || !RegisterCopy(text.id, record.id) ||
      H5Aread(attribute, record.id, &reference) < 0)
    return std::nullopt;
  return reference;
}

// What it takes to read a file past HDF5.
struct Source {
  int descriptor = -1;
  hsize_t start = 0;
  Widths widths;

  bool Read(std::string& bytes, std::uint64_t address) const {
    return pread(descriptor, bytes.data(), bytes.size(), static_cast<off_t>(start + address)) ==
           static_cast<ssize_t>(bytes.size());
  }
};

std::optional<Source> SourceOf(hid_t attribute) {
  const H5Id<&H5Fclose> file(H5Iget_file_id(attribute));
  const H5Id<&H5Pclose> layout(H5Fget_create_plist(file.id));
  Source source;
  void* descriptor = nullptr;
  if (H5Pget_userblock(layout.id, &source.start) < 0 ||
      H5Pget_sizes(layout.id, &source.widths.address, &source.widths.length) < 0 ||
      source.widths.address > 8 || source.widths.length > 8 ||
      H5Fget_vfd_handle(file.id, H5P_DEFAULT, &descriptor) < 0)
    return std::nullopt;
  source.descriptor = *static_cast<int*>(descriptor);
  return source;
}

std::uint64_t SizeIn(std::string_view header, const Widths& widths) {
  return Bytes(header.substr(kPlaceOfSize), widths).Length();
}

// The heap at an address of the file, without its header.
std::optional<std::string> ReadHeap(const Source& source, std::uint64_t address) {
  std::string header(kHeaderSize, '\0');
  if (!source.Read(header, address) || !header.starts_with("GCOL")) return std::nullopt;
  const std::uint64_t size = SizeIn(header, source.widths);
  if (size < kHeaderSize || size > kLargestHeap) return std::nullopt;
  std::string heap(size - kHeaderSize, '\0');
  if (!source.Read(heap, address + kHeaderSize)) return std::nullopt;
  return heap;
}

std::optional<std::string_view> FindObject(std::string_view heap, std::uint64_t wanted,
                                           const Widths& widths) {
  while (heap.size() >= kHeaderSize) {
    const std::uint64_t index = Bytes(heap).Number(2);
    const std::uint64_t size = SizeIn(heap, widths);
    heap.remove_prefix(kHeaderSize);
    if (index == 0 || size > heap.size()) break;  // the free room at the end, or damage
    if (index == wanted) return heap.substr(0, size);
    heap.remove_prefix(std::min<std::uint64_t>(8 * Pieces(size, 8), heap.size()));
  }
  return std::nullopt;
}

}  // namespace

std::optional<std::string> ReadVariableText(hid_t attribute) {
  const std::optional<Source> source = SourceOf(attribute);
  const std::optional<Reference> stored = source ? ReadReference(attribute) : std::nullopt;
  if (!stored) return std::nullopt;
  Bytes reference({stored->data(), stored->size()}, source->widths);
  const std::uint64_t length = reference.Number(4);
  if (length == 0) return "";
  const std::optional<std::string> heap = ReadHeap(*source, reference.Address());
  if (!heap) return std::nullopt;
  const std::optional<std::string_view> text = FindObject(*heap, reference.Number(4), source->widths);
  if (!text) return std::nullopt;
  return std::string(text->substr(0, length));
}

}  // namespace talvo::nn::h5
