// See structure.h. From the superblock to the objects, through their messages to the objects that these name.
#include "h5_check/structure.h"

#include <map>
#include <vector>

#include "h5_check/chunk_index.h"
#include "h5_check/file.h"
#include "h5_check/fractal_heap.h"
#include "h5_check/messages.h"
#include "h5_check/object_header.h"
#include "h5_check/trees.h"

namespace talvo::nn {
namespace h5 {
namespace {

// What an entry of a tree has of the heap.
constexpr std::size_t kLinkIdSize = 7;
constexpr std::size_t kAttributeIdSize = 8;

class Structure {
 public:
  explicit Structure(const std::string& path) : file_(path) {}

  void Check() {
    if (!FindRoot()) return;
    while (!unchecked_.empty()) {
      const std::uint64_t address = unchecked_.back();
      unchecked_.pop_back();
      CheckObject(address);
    }
  }

 private:
  bool FindRoot();
  std::uint64_t CheckObject(std::uint64_t address);
  void CheckMessage(std::uint64_t type, bool shared, Bytes message, Elements& elements);
  std::uint64_t CheckSharedType(Bytes message);
  void CheckAttribute(Bytes message);
  void CheckLink(Bytes message);
  void CheckMoreLinks(Bytes message);
  void CheckMoreAttributes(Bytes message);

  void CheckGroup(std::uint64_t tree, std::uint64_t heap);
  void CheckMembers(std::uint64_t bundle, std::uint64_t names);
  std::uint64_t CheckNames(std::uint64_t heap);

  File file_;
  std::vector<std::uint64_t> unchecked_;         // addresses of objects
  std::map<std::uint64_t, std::uint64_t> seen_;  // objects, each with the size of a type of its own, or 0
  unsigned depth_ = 0;
};

// Section "Format Signature and Superblock".
bool Structure::FindRoot() {
  if (!file_.FindSuperblock()) return false;
  Bytes start = file_.Read(0, 15);
  start.Take(8);
  const std::uint64_t version = start.Number(1);
  if (version > 3) return false;
  if (version < 2) start.Take(4);
  file_.SetWidths({start.Number(1), start.Number(1)});

  Bytes superblock = file_.Peek(0, 256);
  superblock.Take(version == 0 ? 24 : version == 1 ? 28 : 12);
  const std::uint64_t base = superblock.Address();
  const std::uint64_t extension = superblock.Address();  // an object with settings for the whole file
  if (extension != kNowhere) unchecked_.push_back(extension);
  file_.EndAt(superblock.Address() - base);
  if (version < 2) {
    if (superblock.Address() != kNowhere) RefuseOtherFiles();  // the settings of a driver for several
    superblock.Length();                                       // the name of the root
  }
  unchecked_.push_back(superblock.Address());
  return true;
}

std::uint64_t Structure::CheckObject(std::uint64_t address) {
  const auto [object, is_new] = seen_.try_emplace(address, 0);
  if (!is_new) return object->second;
  Require(++depth_ < kDeepestType);  // a type that is an object of its own may have attributes of such types
  Elements elements;
  for (const auto& [type, shared, bytes] : ReadMessages(file_, address))
    CheckMessage(type, shared, bytes, elements);
  CheckElements(elements);
  if (elements.in_chunks && elements.size && elements.rank) CheckChunkIndex(file_, elements);
  --depth_;
  return object->second = elements.borrows_type ? 0 : elements.size.value_or(0);
}

void Structure::CheckMessage(std::uint64_t type, bool shared, Bytes message, Elements& elements) try {
  // HDF5 goes by the first of each kind, so there may be no second that looks better.
  const bool may_repeat = type == 0x00 || type == 0x06 || type == 0x0c || type >= elements.kinds.size();
  Require(may_repeat || !elements.kinds[type]);
  if (!may_repeat) elements.kinds.set(type);
  if (shared) {  // kept elsewhere; without a table of shared messages only types are
    Require(type == 0x03);
    elements.borrows_type = true;
    elements.size = CheckSharedType(message);
    return;
  }
  switch (type) {
    case 0x01:
      return CheckSpace(message, elements);
    case 0x02:
      return CheckMoreLinks(message);
    case 0x03:
      elements.size = CheckType(message);
      return;
    case 0x04:
      return CheckOldFill(message, elements);
    case 0x05:
      return CheckFill(message, elements);
    case 0x06:
      return CheckLink(message);
    case 0x07:
    case 0x14:
      RefuseOtherFiles();
    case 0x08:
      return CheckLayout(message, elements);
    case 0x0b:
      return CheckFilters(message, elements);
    case 0x0c:
      return CheckAttribute(message);
    case 0x0f:
      RefuseUnchecked("shared messages");
    case 0x11: {
      const std::uint64_t tree = message.Address();
      return CheckGroup(tree, message.Address());
    }
    case 0x15:
      return CheckMoreAttributes(message);
    case 0x18:
      RefuseUnchecked("a cache image");
    default:
      return CheckLength(type, message);
  }
} catch (const Unknown&) {
}

// A type that is an object of its own, for several datasets or attributes.
std::uint64_t Structure::CheckSharedType(Bytes message) {
  const std::uint64_t version = message.Number(1);
  Know(version >= 1 && version <= 3);
  const std::uint64_t place = message.Number(1);
  Require(version == 1 || place == 2 || (version == 2 && place == 0));
  if (version == 1) message.Take(6 + file_.widths().length);
  const std::uint64_t size = CheckObject(message.Address());
  Require(size > 0);
  return size;
}

// Message "Attribute".
void Structure::CheckAttribute(Bytes message) try {
  const std::uint64_t version = message.Number(1);
  Know(version >= 1 && version <= 3);
  const std::uint64_t shared = message.Number(1);
  const std::uint64_t sizes[] = {message.Number(2), message.Number(2), message.Number(2)};
  if (version == 3) message.Take(1);
  const auto take = [&](std::uint64_t size) {
    const std::uint64_t padded = version == 1 ? (size + 7) / 8 * 8 : size;
    return message.Take(padded);
  };
  Require(take(sizes[0]).TextSize() == sizes[0]);
  Bytes type = take(sizes[1]);
  const Bytes space = take(sizes[2]);
  const std::uint64_t size = version > 1 && shared & 0x01 ? CheckSharedType(type) : CheckType(type);
  Require(version == 1 || !(shared & 0x02));  // only types are objects
  Elements elements;
  CheckSpace(space, elements);
  message.Take(Product(elements.count, size));
} catch (const Unknown&) {  // the next one in a heap is checked all the same
}

// Message "Link". HDF5 frees what it never had when it can't read one link of a group. So there is no passing
// unchecked here.
void Structure::CheckLink(Bytes message) {
  Require(message.Number(1) == 1);
  const std::uint64_t flags = message.Number(1);
  Require(flags < 0x20);
  const std::uint64_t kind = flags & 0x08 ? message.Number(1) : 0;
  if (kind == 64) RefuseOtherFiles();
  Require(kind < 2 || kind > 64);
  if (flags & 0x04) message.Take(8);
  if (flags & 0x10) Require(message.Number(1) < 2);  // ASCII or UTF-8
  const std::uint64_t name_size = message.Number(std::size_t{1} << (flags & 3));
  Require(name_size > 0);
  message.Take(name_size);
  if (kind == 0) {
    unchecked_.push_back(message.Address());
  } else {
    const std::uint64_t size = message.Number(2);
    Require(size > 0 || kind > 64);
    message.Take(size);
  }
}

// Message "Link Info". Links that are too many to be messages of the group lie in a heap, and a tree has them
// by name.
void Structure::CheckMoreLinks(Bytes message) {
  Know(message.Number(1) == 0);
  const std::uint64_t flags = message.Number(1);
  if (flags & 0x01) message.Take(8);
  const std::uint64_t address = message.Address();
  const std::uint64_t tree = message.Address();
  if (flags & 0x02) message.Address();
  if (address == kNowhere) return;
  FractalHeap heap(file_, address, kLinkIdSize);
  for (Bytes record : ReadTree(file_, tree, Records::kLinks, 4 + kLinkIdSize)) {
    record.Take(4);
    CheckLink(heap.Take(record));
  }
}

// Message "Attribute Info". So do attributes.
void Structure::CheckMoreAttributes(Bytes message) {
  Know(message.Number(1) == 0);
  const std::uint64_t flags = message.Number(1);
  if (flags & 0x01) message.Take(2);
  const std::uint64_t address = message.Address();
  const std::uint64_t tree = message.Address();
  if (flags & 0x02) message.Address();
  if (address == kNowhere) return Require(tree == kNowhere);
  FractalHeap heap(file_, address, kAttributeIdSize);
  for (Bytes record : ReadTree(file_, tree, Records::kAttributes, kAttributeIdSize + 9)) {
    const Bytes attribute = heap.Take(record.Take(kAttributeIdSize));
    Require(!(record.Number(1) & 0x02));  // shared
    CheckAttribute(attribute);
  }
}

// Message "Symbol Table". In older files the members of a group are the leaves of a tree, in bundles. Their
// names are in a heap.
void Structure::CheckGroup(std::uint64_t tree, std::uint64_t heap) {
  const std::uint64_t names = CheckNames(heap);
  WalkOldTree(file_, tree, file_.widths().length, [&](Bytes key, std::uint64_t bundle) {
    Require(key.Length() < names);
    if (bundle != kNowhere) CheckMembers(bundle, names);
  });
}

// Sections "Group Symbol Table Nodes" and "Symbol Table Entry".
void Structure::CheckMembers(std::uint64_t bundle, std::uint64_t names) {
  Bytes header = file_.Read(bundle, 8);
  header.Expect("SNOD");
  header.Take(2);
  const std::uint64_t count = header.Number(2);
  const std::uint64_t size = file_.widths().length + file_.widths().address + 24;
  for (Bytes rest = file_.Read(bundle + 8, count * size); rest.size() > 0;) {
    Bytes member = rest.Take(size);
    Require(member.Length() < names);
    const std::uint64_t object = member.Address();
    const bool is_link = member.Number(4) == 2;
    member.Take(4);
    if (is_link) {
      Require(member.Number(4) < names);  // the path that it stands for
    } else {
      unchecked_.push_back(object);
    }
  }
}

// Section "Local Heaps". Returns the end of the last name: whatever begins before it has an end, too.
std::uint64_t Structure::CheckNames(std::uint64_t heap) {
  Bytes header = file_.Read(heap, 8 + 2 * file_.widths().length + file_.widths().address);
  header.Expect("HEAP");
  header.Take(4);
  const std::uint64_t size = header.Length();
  std::uint64_t free = header.Length();
  const Bytes names = file_.Read(header.Address(), size);
  // Gaps are linked, each with the place of the next and its own size. The last one has 1 for the next.
  for (std::uint64_t most = size; free != 1; --most) {
    Require(most > 0);
    Bytes gap = names;
    gap.Take(free);
    free = gap.Length();
    gap.Length();
  }
  return names.view().rfind('\0') + 1;
}

}  // namespace
}  // namespace h5

void CheckStructure(const std::string& path) {
  h5::Structure(path).Check();
}

}  // namespace talvo::nn
