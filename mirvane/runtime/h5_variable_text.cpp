// See h5_variable_text.h. The layout of heaps is that of the HDF5 file format: numbers are little-endian.
#include "runtime/h5_variable_text.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

#include <unistd.h>

#include "runtime/h5_id.h"

namespace talvo::nn::h5 {
namespace {

// What the attribute itself holds.
struct Reference {
  std::uint32_t length;
  std::uint64_t heap;
  std::uint32_t index;
} __attribute__((packed));

struct HeapHeader {
  char signature[4];
  char version_and_padding[4];
  std::uint64_t size;  // of the heap with this header
};

struct ObjectHeader {
  std::uint16_t index;
  char count_and_padding[6];
  std::uint64_t size;  // what follows is padded to a multiple of 8
};

// Heaps are a few kilobytes, unless a single text is larger.
constexpr std::uint64_t kLargestHeap = 1 << 20;

// Hands the reference out as it is. HDF5 knows no other way from such texts to opaque bytes, so nobody else's
// reading changes by it.
herr_t CopyReference(hid_t, hid_t, H5T_cdata_t* state, std::size_t, std::size_t, std::size_t, void*, void*,
                     hid_t) {
  state->need_bkg = H5T_BKG_NO;
  return 0;
}

bool RegisterCopy(hid_t text, hid_t bytes) {
  H5T_conv_t known = nullptr;
  H5T_cdata_t* state = nullptr;
  H5E_BEGIN_TRY {
    known = H5Tfind(text, bytes, &state);
  }
  H5E_END_TRY
  return known || H5Tregister(H5T_PERS_SOFT, "reference", text, bytes, CopyReference) >= 0;
}

std::optional<Reference> ReadReference(hid_t attribute) {
  const H5Id<&H5Tclose> text(H5Aget_type(attribute));
  const H5Id<&H5Tclose> bytes(H5Tcreate(H5T_OPAQUE, sizeof(Reference)));
  Reference reference{};
  if (!RegisterCopy(text.id, bytes.id) || H5Aread(attribute, bytes.id, &reference) < 0) return std::nullopt;
  return reference;
}

// The heap at an address of the file, without its header.
std::optional<std::string> ReadHeap(hid_t attribute, std::uint64_t address) {
  const H5Id<&H5Fclose> file(H5Iget_file_id(attribute));
  const H5Id<&H5Pclose> layout(H5Fget_create_plist(file.id));
  hsize_t start = 0;
  std::size_t address_size = 0, number_size = 0;
  void* descriptor = nullptr;
  if (H5Pget_userblock(layout.id, &start) < 0 || H5Pget_sizes(layout.id, &address_size, &number_size) < 0 ||
      address_size != 8 || number_size != 8 || H5Fget_vfd_handle(file.id, H5P_DEFAULT, &descriptor) < 0)
    return std::nullopt;

  const auto read = [&](void* to, std::size_t size, std::uint64_t from) {
    return pread(*static_cast<int*>(descriptor), to, size, static_cast<off_t>(start + from)) ==
           static_cast<ssize_t>(size);
  };
  HeapHeader header;
  if (!read(&header, sizeof header, address) || std::memcmp(header.signature, "GCOL", 4) != 0 ||
      header.size < sizeof header || header.size > kLargestHeap)
    return std::nullopt;
  std::string heap(header.size - sizeof header, '\0');
  if (!read(heap.data(), heap.size(), address + sizeof header)) return std::nullopt;
  return heap;
}

}  // namespace

std::optional<std::string> ReadVariableText(hid_t attribute) {
  const std::optional<Reference> reference = ReadReference(attribute);
  if (!reference) return std::nullopt;
  if (reference->length == 0) return "";
  const std::optional<std::string> heap = ReadHeap(attribute, reference->heap);
  if (!heap) return std::nullopt;
  std::string_view rest = *heap;
  while (rest.size() >= sizeof(ObjectHeader)) {
    ObjectHeader object;
    std::memcpy(&object, rest.data(), sizeof object);
    rest.remove_prefix(sizeof object);
    if (object.index == 0 || object.size > rest.size()) break;  // the free room at the end, or damage
    if (object.index == reference->index)
      return std::string(rest.substr(0, std::min<std::uint64_t>(reference->length, object.size)));
    rest.remove_prefix(std::min<std::uint64_t>((object.size + 7) / 8 * 8, rest.size()));
  }
  return std::nullopt;
}

}  // namespace talvo::nn::h5
