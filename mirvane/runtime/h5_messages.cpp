// See h5_messages.h.
#include "runtime/h5_messages.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <stdexcept>

namespace talvo::nn::h5 {
namespace {

// Reads the messages that describe a dataset and throws as soon as a length, count or position
// doesn't fit. Each function moves through a Bytes, where Take() checks the length before it cuts,
// and every number is read through it. Require() stands for damage and Know() for a form that
// isn't known here. What one message can't settle alone is noted in Elements, and CheckElements()
// compares the notes, so it has to come after the others.
constexpr unsigned kDeepestType = 32;  // types within types; HDF5 takes room on the stack for each

// The used bits must lie inside the number: of 32 bits, offset 8 with precision 24 fits, and
// precision 25 doesn't.
void CheckBits(Bytes& message, std::uint64_t bits) {
  const std::uint64_t offset = message.Number(2);
  const std::uint64_t precision = message.Number(2);
  Require(precision > 0 && offset + precision <= bits);
}

// An ordinary 32-bit float has its sign at 31, 8 bits of exponent from 23 and 23 bits of mantissa
// from 0.
void CheckFloat(Bytes& message, std::uint64_t bits, std::uint64_t sign) {
  CheckBits(message, bits);
  Require(sign < bits);
  for (const std::uint64_t most : {32, 128}) {  // exponent and mantissa
    const std::uint64_t position = message.Number(1);
    const std::uint64_t size = message.Number(1);
    Require(size > 0 && size <= most && position + size <= bits);
  }
  // The exponent's bias, for which any value will do.
  message.Take(4);
}

void TakeName(Bytes& message, std::uint64_t version) {
  const std::size_t size = message.TextSize();
  // Before version 3 names are filled up to a multiple of 8: "abc" with its zero is 4 bytes and
  // takes 8.
  message.Take(version < 3 ? (size + 7) / 8 * 8 : size);
}

void CheckMember(Bytes& message, std::uint64_t version, std::uint64_t size, unsigned depth) {
  TakeName(message, version);
  // Version 3 writes the offset in as few bytes as the size of the record needs: 1 for a size of
  // 255, 2 for 256.
  const std::uint64_t offset =
      message.Number(version < 3 ? 4 : (static_cast<std::size_t>(std::bit_width(size)) + 7) / 8);
  std::uint64_t count = 1;
  if (version == 1) {
    const std::uint64_t rank = message.Number(1);
    Require(rank <= 4);
    message.Take(11);
    // There is room for four extents whatever the rank is, so all 16 bytes are taken and only the
    // first `rank` are used.
    Bytes extents = message.Take(16);
    for (std::uint64_t i = 0; i < rank; ++i) count = Product(count, extents.Number(4));
  }
  const std::uint64_t member = Product(count, CheckType(message, depth));
  // The first half keeps the subtraction from wrapping below 0, and no sum is formed that could
  // overflow.
  Require(offset <= size && member <= size - offset);
}

// Returns the size of the whole array, which CheckType() compares with the size that the type
// claims: 3 by 4 numbers of 4 bytes are 48.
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
  // The values follow after all the names, each as large as the base type.
  message.Take(Product(names, size));
  return size;
}

void CheckLayoutBefore3(Bytes message, Elements& elements) {
  const std::uint64_t dimensions = message.Number(1);
  const std::uint64_t kind = message.Number(1);
  message.Take(5);
  const std::uint64_t address = kind == 0 ? kNowhere : message.Address();
  // The extents are taken for every kind, because the size of data inside the message comes only
  // after them.
  Bytes extents = message.Take(4 * dimensions);
  if (kind == 0) {
    elements.stored = message.Number(4);
    message.Take(*elements.stored);
  } else if (kind == 2) {
    elements.in_chunks = true;
    elements.chunk_tree = address;
    while (extents.size() > 0) elements.chunk.push_back(extents.Number(4));
  }
}

}  // namespace

void Require(bool sound) {
  if (!sound) throw std::runtime_error("Damaged hdf5 file");
}

void RefuseOtherFiles() {
  throw std::runtime_error("Hdf5 file keeps data in other files");
}

// Throws another type than Require() does, so that a caller can tell an unfamiliar file from a
// damaged one.
void Know(bool known) {
  if (!known) throw Unknown();
}

// An overflow gives kNowhere instead of a small wrapped number that could pass the comparisons
// that follow.
std::uint64_t Product(std::uint64_t a, std::uint64_t b) {
  std::uint64_t product = 0;
  return __builtin_mul_overflow(a, b, &product) ? kNowhere : product;
}

Bytes Bytes::Take(std::uint64_t size) {
  Require(size <= rest_.size());
  const Bytes taken(rest_.substr(0, size), widths_);
  rest_.remove_prefix(size);
  return taken;
}

// The file has the lowest byte first, as does the memory that is copied into: 34 12 becomes
// 0x1234. Of more than 8 bytes all are taken, but only the first 8 count.
std::uint64_t Bytes::Number(std::size_t size) {
  const Bytes bytes = Take(size);
  std::uint64_t number = 0;
  std::memcpy(&number, bytes.rest_.data(), std::min(size, sizeof number));
  return number;
}

std::uint64_t Bytes::Address() {
  const std::uint64_t address = Number(widths_.address);
  // An address with all bits set means none. In 4 bytes that is 0xffffffff, which has to be
  // widened to kNowhere; 8 bytes need no change, and the shift would be too far for them.
  const bool nowhere = widths_.address < 8 && address == (std::uint64_t{1} << 8 * widths_.address) - 1;
  return nowhere ? kNowhere : address;
}

// Counts the closing zero and takes nothing, so callers still have to Take() the text.
std::size_t Bytes::TextSize() const {
  const std::size_t length = rest_.find('\0');
  Require(length != std::string_view::npos);
  return length + 1;
}

// Checks one type with all types inside it and returns the size of an element. A start of
// 0x001f2011 is kind 1, version 1 and details 0x1f20, whose upper byte puts the sign of the float
// at bit 31.
std::uint64_t CheckType(Bytes& message, unsigned depth) {
  // `depth` is a copy, so it counts the types around this one and not those beside it.
  Require(++depth < kDeepestType);
  const std::uint64_t start = message.Number(4);
  const std::uint64_t version = start >> 4 & 0x0f;
  const std::uint64_t details = start >> 8;
  const std::uint64_t size = message.Number(4);
  Know(version >= 1 && version <= 3);
  Require(size > 0);
  switch (start & 0x0f) {
    case 0:  // whole number
    case 4:  // bits
      CheckBits(message, 8 * size);
      break;
    case 1:
      CheckFloat(message, 8 * size, details >> 8 & 0xff);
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
    case 9:  // a list or text of any length
      // An element holds only a reference to its list, so the inner size needn't match.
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
  // This byte has a meaning only from version 2 on, but is there in both.
  const bool empty = message.Number(1) == 2 && version == 2;
  if (version == 1) message.Take(4);
  elements.rank = rank;
  // Starts at 1, so a rank of 0 is a single value.
  elements.count = empty ? 0 : 1;
  for (std::uint64_t i = 0; i < rank; ++i) elements.count = Product(elements.count, message.Length());
  if (flags & 0x01) message.Take(rank * message.widths().length);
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
  // From here on all versions look like the old message: a size, then the value.
  CheckOldFill(message, elements);
}

void CheckOldFill(Bytes message, Elements& elements) {
  const std::uint64_t size = message.Number(4);
  message.Take(size);
  // If there are several fill values the smallest is noted, since each must cover an element.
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
      // Without an address nothing has been written yet, so `stored` stays unset and
      // CheckElements() doesn't ask for enough bytes.
      if (address != kNowhere) elements.stored = size;
      break;
    }
    case 2: {
      elements.in_chunks = true;
      if (version == 4) message.Take(1);
      const std::uint64_t dimensions = message.Number(1);
      // Version 4 says how many bytes each extent takes; version 3 always has 4.
      const std::size_t size = version == 4 ? message.Number(1) : 4;
      if (version == 3) elements.chunk_tree = message.Address();
      for (std::uint64_t i = 0; i < dimensions; ++i) elements.chunk.push_back(message.Number(size));
      break;
    }
    case 3:
      // Throws, so the default below isn't reached from here.
      RefuseOtherFiles();
    default:
      Know(false);
  }
}

void CheckFilters(Bytes message, Elements& elements) {
  const std::uint64_t version = message.Number(1);
  Know(version == 1 || version == 2);
  const std::uint64_t count = message.Number(1);
  Require(count <= 32);
  if (version == 1) message.Take(6);
  for (std::uint64_t i = 0; i < count; ++i) {
    // The number must be read first: with the version in front, the || would skip it and shift all
    // that follows. Version 2 leaves out the name's length for filters below 256.
    const bool has_name = message.Number(2) >= 256 || version == 1;
    const std::uint64_t name_size = has_name ? message.Number(2) : 0;
    message.Take(2);
    const std::uint64_t values = message.Number(2);
    // The name must end within its own size.
    if (name_size > 0) message.Take(name_size).TextSize();
    // Version 1 fills an odd count up to an even one: 3 values take 16 bytes.
    message.Take(4 * (version == 1 ? (values + 1) / 2 * 2 : values));
  }
  // One bit for each filter, so 3 filters give 7. The 1 has 64 bits because a shift by 32 must
  // work too.
  elements.filters = (std::uint64_t{1} << count) - 1;
}

void CheckElements(const Elements& elements) {
  if (!elements.size || !elements.rank) return;
  Require(elements.fill_size >= *elements.size);
  // Divides, because a product of count and size could overflow: 40 stored bytes hold 10 elements
  // of 4.
  if (elements.stored) Require(*elements.stored / *elements.size >= elements.count);
  if (!elements.in_chunks) return;
  // A chunk has one extent more than the data, and that last one is the size of an element.
  Require(elements.chunk.size() == *elements.rank + 1 && elements.chunk.back() == *elements.size);
  // Next() in h5_chunks.cpp would never get past a side of 0.
  Require(std::ranges::count(elements.chunk, 0) == 0);
}

}  // namespace talvo::nn::h5
