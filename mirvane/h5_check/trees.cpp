// See trees.h.
#include "h5_check/trees.h"

namespace talvo::nn::h5 {
namespace {

// HDF5 writes nodes of 512 to 2048 bytes, and takes memory for one before it has read any.
constexpr std::uint64_t kLargestNode = 1 << 16;
constexpr std::uint64_t kNodeFrame = 10;  // signature, version, kind and checksum

// A node holds records and, unless it is a leaf, one more pointer than records. How wide the counts in a
// pointer are is written nowhere: it follows from how many records there could be below it.
class Tree {
 public:
  Tree(File& file, std::uint64_t node_size, std::size_t record_size, std::uint64_t depth)
      : file_(file), node_size_(node_size), record_size_(record_size) {
    Require(node_size <= kLargestNode);
    for (std::uint64_t level = 0; level <= depth; ++level) {
      const std::uint64_t pointer = level == 0 ? 0 : file.widths().address + CountWidth() + TotalWidth(level);
      Require(node_size >= kNodeFrame + record_size + 2 * pointer);
      const std::uint64_t most = (node_size - kNodeFrame - pointer) / (record_size + pointer);
      const std::uint64_t below = level == 0 ? 0 : Product(most + 1, levels_.back().most_in_all);
      Require(below < kNowhere - most);
      levels_.push_back({most, below + most});
    }
  }

  // Adds the `count` records of a node and those below it, which together have to be `total`.
  void Read(std::uint64_t address, std::uint64_t level, std::uint64_t count, std::uint64_t total,
            std::vector<Bytes>& records) const {
    Require(count > 0 && count <= levels_[level].most_in_node);
    const std::size_t before = records.size();
    Bytes node = file_.Read(address, node_size_);
    node.Expect(level == 0 ? "BTLF" : "BTIN");
    node.Take(2);
    for (std::uint64_t i = 0; i < count; ++i) records.push_back(node.Take(record_size_));
    for (std::uint64_t i = 0; level > 0 && i <= count; ++i) {
      const std::uint64_t child = node.Address();
      const std::uint64_t in_child = node.Number(CountWidth());
      Read(child, level - 1, in_child, level == 1 ? in_child : node.Number(TotalWidth(level)), records);
    }
    Require(records.size() - before == total);
  }

 private:
  struct Level {
    std::uint64_t most_in_node;
    std::uint64_t most_in_all;  // with the nodes below
  };

  std::size_t CountWidth() const { return WidthOf(levels_[0].most_in_node); }
  std::size_t TotalWidth(std::uint64_t level) const {
    return level == 1 ? 0 : WidthOf(levels_[level - 1].most_in_all);
  }

  File& file_;
  const std::uint64_t node_size_;
  const std::size_t record_size_;
  std::vector<Level> levels_;  // the leaves first
};

}  // namespace

void WalkOldTree(File& file, std::uint64_t root, std::size_t key_size,
                 const std::function<void(Bytes key, std::uint64_t leaf)>& visit) {
  struct Node {
    std::uint64_t address;
    std::uint64_t level;  // HDF5 takes room on the stack for each, so they have to count down
  };
  const std::uint64_t header_size = 8 + 2 * file.widths().address;
  std::vector<Node> nodes = {{root, kNowhere}};
  while (!nodes.empty()) {
    const Node node = nodes.back();
    nodes.pop_back();
    Bytes header = file.Read(node.address, header_size);
    header.Expect("TREE");
    header.Take(1);
    const std::uint64_t level = header.Number(1);
    Require(level < node.level);
    const std::uint64_t count = header.Number(2);
    Bytes rest = file.Read(node.address + header_size, count * (key_size + file.widths().address) + key_size);
    for (std::uint64_t i = 0; i < count; ++i) {
      const Bytes key = rest.Take(key_size);
      const std::uint64_t child = rest.Address();
      Require(child != kNowhere);
      visit(key, level == 0 ? child : kNowhere);
      if (level > 0) nodes.push_back({child, level});
    }
    if (count > 0) visit(rest, kNowhere);
  }
}

std::vector<Bytes> ReadTree(File& file, std::uint64_t address, Records kind, std::size_t record_size) {
  Bytes header = file.Read(address, 18 + file.widths().address + file.widths().length);
  header.Expect("BTHD");
  header.Take(1);
  Require(header.Number(1) == static_cast<std::uint64_t>(kind));
  const std::uint64_t node_size = header.Number(4);
  Require(header.Number(2) == record_size);
  const std::uint64_t depth = header.Number(2);
  const Tree tree(file, node_size, record_size, depth);
  header.Take(2);
  const std::uint64_t root = header.Address();
  const std::uint64_t count = header.Number(2);
  const std::uint64_t total = header.Length();
  std::vector<Bytes> records;
  if (count > 0 || total > 0) tree.Read(root, depth, count, total, records);
  return records;
}

}  // namespace talvo::nn::h5
