// See messages.h.
#include "h5_check/messages.h"

#include <algorithm>

namespace talvo::nn::h5 {
namespace {

// Both fields are two bytes wide, so their sum can't overflow. In a number of 4 bytes, offset 8
// with precision 24 just fits the 32 bits, while precision 25 is refused.
void CheckBits(Bytes& message, std::uint64_t bits) {
  const std::uint64_t offset = message.Number(2);
  const std::uint64_t precision = message.Number(2);
  Require(precision > 0 && offset + precision <= bits);
}

// HDF5 converts numbers of any form, but sizes its buffers for those that processors have: sign, exponent and
// mantissa from the highest bit down, and the exponent counted from the middle of its range.
void CheckFloat(Bytes& message, std::uint64_t bits, std::uint64_t details) {
  CheckBits(message, bits);
  // With 32 bits, for instance, the exponent is at 23 and has 8 bits, so its middle is 127. The
  // mantissa is at 0 with 23 bits and ends where the exponent begins, and the sign at 31 comes
  // right after the exponent.
  const std::uint64_t exponent_place = message.Number(1);
  const std::uint64_t exponent_bits = message.Number(1);
  Require(exponent_bits >= 4 && exponent_bits <= 15);
  const std::uint64_t middle = (std::uint64_t{1} << (exponent_bits - 1)) - 1;
  const std::uint64_t mantissa_place = message.Number(1);
  const std::uint64_t mantissa_bits = message.Number(1);
  Require(mantissa_bits > 0 && mantissa_bits <= middle && mantissa_place + mantissa_bits == exponent_place);
  const std::uint64_t sign_place = details >> 8 & 0xff;
  const bool bytes_in_pairs = details & 0x40;
  Require(exponent_place + exponent_bits == sign_place && sign_place < bits && !bytes_in_pairs);
  Require(message.Number(4) == middle);
}

// Steps over a name, and in versions before 3 over its padding as well: a size of 9 takes 16
// bytes, a size of 8 stays 8.
void TakeName(Bytes& message, std::uint64_t version) {
  const std::size_t size = message.TextSize();
  message.Take(version < 3 ? (size + 7) / 8 * 8 : size);
}

void CheckMember(Bytes& message, std::uint64_t version, std::uint64_t size, unsigned depth) {
  TakeName(message, version);
  const std::uint64_t offset = message.Number(version < 3 ? 4 : WidthOf(size));
  std::uint64_t count = 1;
  if (version == 1) {
    const std::uint64_t rank = message.Number(1);
    Require(rank <= 4);
    message.Take(11);
    // The four slots for extents are there whatever the rank, so 16 bytes are taken in any case
    // and the first `rank` slots count. Extents of 3 and 4 make 12 values.
    Bytes extents = message.Take(16);
    for (std::uint64_t i = 0; i < rank; ++i) count = Product(count, extents.Number(4));
  }
  const std::uint64_t member = Product(count, CheckType(message, depth));
  // The offset is compared first, as the subtraction would wrap around if it were larger than the
  // size.
  Require(offset <= size && member <= size - offset);
}

// The type of the elements follows the extents. An array of 2 by 3 elements of 4 bytes gives 24,
// which CheckType compares with the size that the array itself claims. With rank 0 it is the size
// of one element.
std::uint64_t CheckArray(Bytes& message, std::uint64_t version, unsigned depth) {
  const std::uint64_t rank = message.Number(1);
  if (version < 3) message.Take(3);
  std::uint64_t count = 1;
  for (std::uint64_t i = 0; i < rank; ++i) count = Product(count, message.Number(4));
  if (version < 3) message.Take(4 * rank);
  return Product(count, CheckType(message, depth));
}

std::uint64_t CheckEnumeration(Bytes& message, std::uint64_t version, std::uint64_t names, unsigned depth) {
  const std::uint64_t size = CheckType(message, depth);
  for (std::uint64_t i = 0; i < names; ++i) TakeName(message, version);
  // The values lie together behind the names, each as wide as the type below: 3 names over a type
  // of 4 bytes need 12 bytes.
  message.Take(Product(names, size));
  return size;
}

void CheckLayoutBefore3(Bytes message, Elements& elements) {
  const std::uint64_t dimensions = message.Number(1);
  const std::uint64_t kind = message.Number(1);
  message.Take(5);
  // The address comes before the extents, so it has to be taken here even for a kind that makes no
  // use of it. Data in the message itself have none.
  const std::uint64_t address = kind == 0 ? kNowhere : message.Address();
  Bytes extents = message.Take(4 * dimensions);
  if (kind == 0) {
    elements.stored = message.Number(4);
    message.Take(*elements.stored);
  } else if (kind == 2) {
    elements.in_chunks = true;
    elements.index = address;
    while (extents.size() > 0) elements.chunk.push_back(extents.Number(4));
  }
}

void CheckChunkLayout3(Bytes message, Elements& elements) {
  const std::uint64_t dimensions = message.Number(1);
  elements.index = message.Address();
  // index_kind keeps its default, the old tree, since nothing is read for it here.
  for (std::uint64_t i = 0; i < dimensions; ++i) elements.chunk.push_back(message.Number(4));
}

void CheckChunkLayout4(Bytes message, Elements& elements) {
  elements.single_chunk_is_filtered = message.Number(1) & 0x02;
  const std::uint64_t dimensions = message.Number(1);
  const std::uint64_t width = message.Number(1);
  for (std::uint64_t i = 0; i < dimensions; ++i) elements.chunk.push_back(message.Number(width));
  const std::uint64_t kind = message.Number(1);
  // This has to come before the cast and before the lookup in `settings`, which has six entries. 0
  // stands for the older layouts, which leave index_kind alone.
  Require(kind >= 1 && kind <= 5);
  elements.index_kind = static_cast<IndexKind>(kind);
  const std::size_t size_of_single = elements.single_chunk_is_filtered ? message.widths().length + 4 : 0;
  // Bytes between the kind and the address, by kind. With lengths of 8 bytes a filtered single
  // chunk has 12. A wrong number here would have the address read from the wrong place.
  const std::size_t settings[] = {0, size_of_single, 0, 1, 5, 6};
  message.Take(settings[kind]);
  elements.index = message.Address();
}

}  // namespace

// Unknown is kept apart from the error of Require because Structure::CheckMessage catches it and
// lets the message pass, while a damaged message has the whole file refused.
void Know(bool known) {
  if (!known) throw Unknown();
}

// The message is a reference, so a type within this one starts where the outer one has got to, and
// the caller goes on behind the last. The depth is a copy: it counts nesting, not neighbours.
// Starting from 0, 31 levels pass.
std::uint64_t CheckType(Bytes& message, unsigned depth) {
  Require(++depth < kDeepestType);
  const std::uint64_t start = message.Number(4);
  // A start of 0x001f2011 is kind 1 in version 1 with details 0x1f20, from which CheckFloat takes
  // 0x1f, or 31, as the place of the sign.
  const std::uint64_t version = start >> 4 & 0x0f;
  const std::uint64_t details = start >> 8;
  const std::uint64_t size = message.Number(4);
  Know(version >= 1 && version <= 3);
  // CheckElements divides by this size.
  Require(size > 0);
  switch (start & 0x0f) {
    case 0:  // whole number
    case 4:  // bits
      CheckBits(message, 8 * size);
      break;
    case 1:
      CheckFloat(message, 8 * size, details);
      break;
    case 2:  // time
      message.Take(2);
      break;
    case 3:  // text
    case 7:  // reference
      break;
    case 5:  // opaque, with a name
      message.Take(details & 0xff);
      break;
    case 6:
      for (std::uint64_t i = 0; i < (details & 0xffff); ++i) CheckMember(message, version, size, depth);
      break;
    case 8:
      Require(CheckEnumeration(message, version, details & 0xffff, depth) == size);
      break;
    case 9:  // a list or text of any length; HDF5 takes this size for it, whatever the file says
      Require(size == 8 + message.widths().address);
      CheckType(message, depth);
      break;
    case 10:
      Require(CheckArray(message, version, depth) == size);
      break;
    default:
      Know(false);
  }
  return size;
}

void CheckSpace(Bytes message, Elements& elements) {
  const std::uint64_t version = message.Number(1);
  Know(version == 1 || version == 2);
  const std::uint64_t rank = message.Number(1);
  const std::uint64_t flags = message.Number(1);
  // The byte is taken first because && would skip it in version 1 if the version were asked
  // before, and everything behind it would be read one byte too early.
  const bool empty = message.Number(1) == 2 && version == 2;
  if (version == 1) message.Take(4);
  elements.rank = rank;
  elements.count = empty ? 0 : 1;
  Bytes extents = message.Take(rank * message.widths().length);
  // Without limits in the message each extent is its own limit. Both have the same length, so the
  // loop uses them up together.
  Bytes limits = flags & 0x01 ? message.Take(extents.size()) : extents;
  while (extents.size() > 0) {
    const std::uint64_t extent = extents.Length();
    elements.count = Product(elements.count, extent);
    elements.largest.push_back(limits.Length());
    Require(extent <= elements.largest.back());
  }
}

void CheckFill(Bytes message, Elements& elements) {
  const std::uint64_t version = message.Number(1);
  Know(version >= 1 && version <= 3);
  if (version == 3) {
    if (!(message.Number(1) & 0x20)) return;
  } else {
    message.Take(2);
    if (message.Number(1) == 0) return;
  }
  // What is left has the form of the old message in either case: a size, then the value.
  CheckOldFill(message, elements);
}

void CheckOldFill(Bytes message, Elements& elements) {
  const std::uint64_t size = message.Number(4);
  message.Take(size);
  // Size 0 means no value. An object may have both the old and the new message, so the smaller
  // size is kept, in whatever order they come: 8 and 4 leave 4, too few for elements of 8 bytes.
  if (size > 0) elements.fill_size = std::min(elements.fill_size, size);
}

void CheckLayout(Bytes message, Elements& elements) {
  const std::uint64_t version = message.Number(1);
  Know(version >= 1 && version <= 4);
  if (version < 3) return CheckLayoutBefore3(message, elements);
  switch (message.Number(1)) {
    case 0:  // in the message itself
      elements.stored = message.Number(2);
      message.Take(*elements.stored);
      break;
    case 1: {
      const std::uint64_t address = message.Address();
      const std::uint64_t size = message.Length();
      // Without an address there is no place for the data, so `stored` stays unset and
      // CheckElements compares nothing with it.
      if (address != kNowhere) elements.stored = size;
      break;
    }
    case 2:
      elements.in_chunks = true;
      return version == 3 ? CheckChunkLayout3(message, elements) : CheckChunkLayout4(message, elements);
    case 3:
      RefuseOtherFiles();
    default:
      Know(false);
  }
}

void CheckFilters(Bytes message, Elements& elements) {
  const std::uint64_t version = message.Number(1);
  Know(version == 1 || version == 2);
  const std::uint64_t count = message.Number(1);
  // The limit also keeps the shift at the end within 64 bits.
  Require(count <= 32);
  if (version == 1) message.Take(6);
  for (std::uint64_t i = 0; i < count; ++i) {
    // The number of the filter is taken before the version is asked, since it is there in both
    // versions. In version 2 the size of a name follows from 256 on.
    const bool has_name = message.Number(2) >= 256 || version == 1;
    const std::uint64_t name_size = has_name ? message.Number(2) : 0;
    message.Take(2);
    const std::uint64_t values = message.Number(2);
    if (name_size > 0) message.Take(name_size).TextSize();
    // Version 1 fills up an odd number of values: 3 of them take 16 bytes there, and 12 in version
    // 2.
    message.Take(4 * (version == 1 ? (values + 1) / 2 * 2 : values));
  }
  // Three filters give 7, the lowest three bits.
  elements.filters = (std::uint64_t{1} << count) - 1;
}

// Types without a case here pass unread.
void CheckLength(std::uint64_t type, Bytes message) {
  const Widths widths = message.widths();
  switch (type) {
    case 0x0a: {  // how a group is kept
      message.Take(1);
      const std::uint64_t flags = message.Number(1);
      message.Take((flags & 0x01 ? 4 : 0) + (flags & 0x02 ? 4 : 0));
      break;
    }
    case 0x0e:  // the time of the last change, in digits
      message.Take(14);
      break;
    case 0x12:  // and in seconds
      message.Take(8);
      break;
    case 0x13:  // the sizes of the nodes of trees
      message.Take(7);
      break;
    case 0x17: {  // how free room is managed; the lists of it are read only by writers
      const bool old = message.Number(1) == 0;
      const std::uint64_t strategy = message.Number(1);
      // The newer form has a byte of its own for this, and it is taken only there. In the old form
      // the strategy tells.
      const bool has_lists = old ? strategy == 1 : message.Number(1) != 0;
      message.Take(old ? widths.length : 2 * widths.length + 2 + widths.address);
      if (has_lists) message.Take((old ? 6 : 12) * widths.address);
    }
  }
}

// Has to run after the last message of an object, as they may come in any order. Without a size or
// a rank there is nothing to compare.
void CheckElements(const Elements& elements) {
  if (!elements.size || !elements.rank) return;
  Require(elements.fill_size >= *elements.size);
  // Dividing avoids a product that could overflow. 100 bytes hold 12 elements of 8 bytes, so a
  // count of 13 is refused.
  if (elements.stored) Require(*elements.stored / *elements.size >= elements.count);
  if (!elements.in_chunks) return;
  Require(*elements.rank > 0);
  // For a dataset of rank 2 with elements of 4 bytes this could be 10, 20, 4. Comparing the number
  // of entries first makes sure that there is a last one.
  Require(elements.chunk.size() == *elements.rank + 1 && elements.chunk.back() == *elements.size);
  Require(std::ranges::count(elements.chunk, 0) == 0);
}

}  // namespace talvo::nn::h5
