// See h5_structure.h. The numbers are those of the HDF5 file format, whose description has a picture of each
// structure.
#include "runtime/h5_structure.h"

#include <algorithm>
#include <map>
#include <unordered_set>
#include <vector>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "runtime/h5_messages.h"

namespace talvo::nn {
namespace {

using h5::Bytes;
using h5::Elements;
using h5::Know;
using h5::kNowhere;
using h5::Require;

constexpr std::string_view kSignature = "\x89HDF\r\n\x1a\n";
// A type that is an object of its own may have attributes of such types.
constexpr unsigned kDeepestType = 32;

class File {
 public:
  explicit File(const std::string& path) : descriptor_(open(path.c_str(), O_RDONLY | O_CLOEXEC)) {
    struct stat status {};
    if (descriptor_ >= 0 && fstat(descriptor_, &status) == 0 && S_ISREG(status.st_mode))
      size_ = static_cast<std::uint64_t>(status.st_size);
  }
  ~File() {
    if (descriptor_ >= 0) close(descriptor_);
  }
  File(const File&) = delete;
  File& operator=(const File&) = delete;

  std::uint64_t size() const { return size_; }

  // Structures lie close together, so one read from the disk serves several.
  std::string Read(std::uint64_t address, std::uint64_t size) {
    Require(address <= size_ && size <= size_ - address);
    if (address < window_start_ || address + size > window_start_ + window_.size()) {
      window_start_ = address / kWindow * kWindow;
      window_.resize(std::min(address - window_start_ + std::max(size, kWindow), size_ - window_start_));
      Require(pread(descriptor_, window_.data(), window_.size(), static_cast<off_t>(window_start_)) ==
              static_cast<ssize_t>(window_.size()));
    }
    return window_.substr(address - window_start_, size);
  }

 private:
  static constexpr std::uint64_t kWindow = 4096;

  const int descriptor_;
  std::uint64_t size_ = 0;
  std::string window_;
  std::uint64_t window_start_ = 0;
};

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
  struct Part {
    std::uint64_t address;
    std::uint64_t size;
  };

  // At most that many bytes; fewer at the end of the file.
  std::string Peek(std::uint64_t address, std::uint64_t most) {
    Require(address <= file_.size() - start_);
    return file_.Read(start_ + address, std::min(most, file_.size() - start_ - address));
  }
  // Every part has one owner, or HDF5 takes the one's for the other's. So none is read twice, and all of them
  // together are no longer than the file.
  std::string Read(Part part) {
    Require(part.size == 0 || read_.insert(part.address).second);
    Require(part.size <= unread_ && part.address <= file_.size() - start_);
    unread_ -= part.size;
    return file_.Read(start_ + part.address, part.size);
  }

  bool FindRoot();
  std::uint64_t CheckObject(std::uint64_t address);
  Elements ReadObject(std::uint64_t address);
  void CheckMessage(std::uint64_t type, bool shared, Bytes message, Elements& elements);
  std::uint64_t CheckSharedType(Bytes message);
  void CheckAttribute(Bytes message);
  void CheckLink(Bytes message);
  void CheckIndexes(Bytes message, std::size_t counter_size);

  void CheckGroup(std::uint64_t tree, std::uint64_t heap);
  void CheckMembers(std::uint64_t bundle, std::uint64_t names);
  std::uint64_t CheckNames(std::uint64_t heap);
  void CheckChunks(const Elements& elements);
  template <typename Visit>
  void WalkTree(std::uint64_t root, std::size_t key_size, const Visit& visit);

  File file_;
  std::uint64_t start_ = 0;  // of what belongs to HDF5; addresses count from here
  std::uint64_t unread_ = 0;
  std::unordered_set<std::uint64_t> read_;
  h5::Widths widths_;
  std::vector<std::uint64_t> unchecked_;         // addresses of objects
  std::map<std::uint64_t, std::uint64_t> seen_;  // objects, each with the size of its values or 0
  unsigned depth_ = 0;
};

// The superblock stands at the start, or behind a block of the user's own: at 512, 1024, 2048 and so on.
bool Structure::FindRoot() {
  for (;; start_ = start_ == 0 ? 512 : start_ * 2) {
    if (start_ + kSignature.size() > file_.size()) return false;
    if (Peek(0, kSignature.size()) == kSignature) break;
  }
  unread_ = file_.size() - start_;
  const std::string block = Peek(0, 256);
  Require(block.size() > 16);
  const auto byte = [&](std::size_t place) { return static_cast<unsigned char>(block[place]); };
  const unsigned version = byte(8);
  if (version > 3) return false;
  widths_ = version < 2 ? h5::Widths{byte(13), byte(14)} : h5::Widths{byte(9), byte(10)};
  Require(widths_.address >= 2 && widths_.length >= 2);

  Bytes superblock(block, widths_);
  if (version < 2) {
    superblock.Take(version == 0 ? 24 : 28);
    superblock.Take(4 * widths_.address + widths_.length);  // four addresses, and the name of the root
  } else {
    superblock.Take(12 + widths_.address);
    const std::uint64_t extension = superblock.Address();
    if (extension != kNowhere) unchecked_.push_back(extension);
    superblock.Take(widths_.address);
  }
  unchecked_.push_back(superblock.Address());
  return true;
}

std::uint64_t Structure::CheckObject(std::uint64_t address) {
  const auto [object, is_new] = seen_.try_emplace(address, 0);
  if (!is_new) return object->second;
  Require(++depth_ < kDeepestType);
  const Elements elements = ReadObject(address);
  h5::CheckElements(elements);
  if (elements.chunk_tree != kNowhere) CheckChunks(elements);
  --depth_;
  return object->second = elements.size.value_or(0);
}

// An object is a list of messages, which may be continued elsewhere, more than once.
Elements Structure::ReadObject(std::uint64_t address) {
  const std::string start = Peek(address, 40);
  Bytes header(start, widths_);
  const bool old = header.Number(1) == 1;
  std::size_t prefix_size = 8;  // of each message
  std::vector<Part> parts;
  if (old) {
    header.Take(7);
    parts.push_back({address + 16, header.Number(4)});
  } else {
    if (!start.starts_with("OHDR\x02")) return {};
    header.Take(4);
    const std::uint64_t flags = header.Number(1);
    prefix_size = flags & 0x04 ? 6 : 4;
    header.Take((flags & 0x20 ? 16 : 0) + (flags & 0x10 ? 4 : 0));
    const std::uint64_t size = header.Number(std::size_t{1} << (flags & 3));
    parts.push_back({address + start.size() - header.size(), size});
  }

  Elements elements;
  for (std::size_t i = 0; i < parts.size(); ++i) {
    const std::string part = Read(parts[i]);
    Bytes messages(part, widths_);
    Require(part.empty() || part.size() >= prefix_size);
    while (messages.size() >= prefix_size) {
      Bytes prefix = messages.Take(prefix_size);
      const std::uint64_t type = prefix.Number(old ? 2 : 1);
      Bytes message = messages.Take(prefix.Number(2));
      if (type == 0x10) {
        const std::uint64_t next = message.Address();
        const std::uint64_t size = message.Length();
        const std::uint64_t frame = old ? 0 : 4;  // a signature and a checksum, which HDF5 checks itself
        Require(size >= 2 * frame);
        parts.push_back({next + frame, size - 2 * frame});
      } else {
        CheckMessage(type, prefix.Number(1) & 0x02, message, elements);
      }
    }
  }
  return elements;
}

void Structure::CheckMessage(std::uint64_t type, bool shared, Bytes message, Elements& elements) try {
  // HDF5 goes by the first of each kind, so there may be no second that looks better.
  const bool may_repeat = type == 0x00 || type == 0x06 || type == 0x0c || type >= elements.kinds.size();
  Require(may_repeat || !elements.kinds[type]);
  if (!may_repeat) elements.kinds.set(type);
  if (shared) {  // kept elsewhere; outside the heap, which is not known here, only types are
    elements.size = CheckSharedType(message);
    return Require(type == 0x03);
  }
  switch (type) {
    case 0x01:
      return CheckSpace(message, elements);
    case 0x02:  // where more links are
      return CheckIndexes(message, 8);
    case 0x03:
      elements.size = h5::CheckType(message);
      return;
    case 0x04:
      return CheckOldFill(message, elements);
    case 0x05:
      return CheckFill(message, elements);
    case 0x06:
      return CheckLink(message);
    case 0x07:
      h5::RefuseOtherFiles();
    case 0x08:
      return CheckLayout(message, elements);
    case 0x0b:
      return CheckFilters(message, elements);
    case 0x0c:
      return CheckAttribute(message);
    case 0x11: {
      const std::uint64_t tree = message.Address();
      return CheckGroup(tree, message.Address());
    }
    case 0x15:  // where more attributes are
      return CheckIndexes(message, 2);
  }
} catch (const h5::Unknown&) {
}

// A type that is an object of its own, for several datasets or attributes.
std::uint64_t Structure::CheckSharedType(Bytes message) {
  const std::uint64_t version = message.Number(1);
  Know(version >= 1 && version <= 3);
  const std::uint64_t place = message.Number(1);
  Know(version < 3 || place == 2);
  if (version == 1) message.Take(6 + widths_.length);
  const std::uint64_t size = CheckObject(message.Address());
  Know(size > 0);
  return size;
}

void Structure::CheckAttribute(Bytes message) {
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
  const std::uint64_t size = version > 1 && shared & 0x01 ? CheckSharedType(type) : h5::CheckType(type);
  if (version > 1 && shared & 0x02) {
    CheckSharedType(space);
    Require(false);  // only types are objects
  }
  Elements elements;
  CheckSpace(space, elements);
  message.Take(h5::Product(elements.count, size));
}

// HDF5 frees what it never had when it can't read one link of a group. So there is no passing unchecked here.
void Structure::CheckLink(Bytes message) {
  Require(message.Number(1) == 1);
  const std::uint64_t flags = message.Number(1);
  Require(flags < 0x20);
  const std::uint64_t kind = flags & 0x08 ? message.Number(1) : 0;
  if (kind == 64) h5::RefuseOtherFiles();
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

// The indexes themselves pass unchecked, but they have to be in the file.
void Structure::CheckIndexes(Bytes message, std::size_t counter_size) {
  Know(message.Number(1) == 0);
  const std::uint64_t flags = message.Number(1);
  if (flags & 0x01) message.Take(counter_size);
  for (int i = flags & 0x02 ? 3 : 2; i > 0; --i) {
    const std::uint64_t address = message.Address();
    Require(address == kNowhere || address < file_.size() - start_);
  }
}

// The members of a group are the leaves of a tree, in bundles. Their names are in a heap.
void Structure::CheckGroup(std::uint64_t tree, std::uint64_t heap) {
  const std::uint64_t names = CheckNames(heap);
  WalkTree(tree, widths_.length, [&](Bytes key, std::uint64_t bundle) {
    Require(key.Length() < names);
    if (bundle != kNowhere) CheckMembers(bundle, names);
  });
}

void Structure::CheckMembers(std::uint64_t bundle, std::uint64_t names) {
  const std::string start = Read({bundle, 8});
  Require(start.starts_with("SNOD"));
  const std::uint64_t count = Bytes(std::string_view(start).substr(6)).Number(2);
  const std::uint64_t size = widths_.length + widths_.address + 24;
  const std::string members = Read({bundle + 8, count * size});
  for (Bytes rest(members, widths_); rest.size() > 0;) {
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

// Returns the end of the last name: whatever begins before it has an end, too.
std::uint64_t Structure::CheckNames(std::uint64_t heap) {
  const std::string start = Read({heap, 8 + 2 * widths_.length + widths_.address});
  Require(start.starts_with("HEAP"));
  Bytes header(start, widths_);
  header.Take(8);
  const std::uint64_t size = header.Length();
  std::uint64_t free = header.Length();
  const std::string names = Read({header.Address(), size});
  // Gaps are linked, each with the place of the next and its own size. The last one has 1 for the next.
  for (std::uint64_t most = size; free != 1; --most) {
    Require(most > 0 && free <= size);
    Bytes gap(std::string_view(names).substr(free), widths_);
    free = gap.Length();
    gap.Length();
  }
  return names.rfind('\0') + 1;
}

// Data that is kept in pieces is found through a tree, too.
void Structure::CheckChunks(const Elements& elements) {
  std::uint64_t full_size = 1;
  for (const std::uint64_t extent : elements.chunk) full_size = h5::Product(full_size, extent);
  WalkTree(elements.chunk_tree, 8 + 8 * elements.chunk.size(), [&](Bytes key, std::uint64_t chunk) {
    if (chunk == kNowhere) return;
    const std::uint64_t size = key.Number(4);
    const std::uint64_t skipped = key.Number(4);
    const bool filtered = elements.filters & ~skipped;
    Require(filtered || size >= full_size);
    Require(size <= file_.size() - start_ && chunk <= file_.size() - start_ - size);
  });
}

// Visits all keys, those of the leaves with the address of the leaf.
template <typename Visit>
void Structure::WalkTree(std::uint64_t root, std::size_t key_size, const Visit& visit) {
  std::vector<std::uint64_t> nodes = {root};
  while (!nodes.empty()) {
    const std::uint64_t node = nodes.back();
    nodes.pop_back();
    const std::uint64_t start_size = 8 + 2 * widths_.address;
    const std::string start = Read({node, start_size});
    Require(start.starts_with("TREE"));
    Bytes header(std::string_view(start).substr(5));
    const bool above_leaves = header.Number(1) == 0;
    const std::uint64_t count = header.Number(2);
    const std::string branches = Read({node + start_size, count * (key_size + widths_.address) + key_size});
    Bytes rest(branches, widths_);
    for (std::uint64_t i = 0; i < count; ++i) {
      const Bytes key = rest.Take(key_size);
      const std::uint64_t child = rest.Address();
      visit(key, above_leaves ? child : kNowhere);
      if (!above_leaves) nodes.push_back(child);
    }
    if (count > 0) visit(rest, kNowhere);
  }
}

}  // namespace

void CheckStructure(const std::string& path) {
  Structure(path).Check();
}

}  // namespace talvo::nn
