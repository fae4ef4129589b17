// See chunk_index.h.
#include "h5_check/chunk_index.h"

#include <algorithm>

#include "h5_check/checksum.h"
#include "h5_check/trees.h"

namespace talvo::nn::h5 {
namespace {

// The form of arrays, in entries. A file tells it, but HDF5 lets no writer choose another.
constexpr std::uint64_t kPageBits = 10;
constexpr std::uint64_t kPage = 1 << kPageBits;  // longer runs are cut into pages with a checksum each
constexpr std::uint64_t kMostEntryBits = 32;
constexpr std::uint64_t kFirstEntries = 4;
constexpr std::uint64_t kShortestRun = 16;
constexpr std::uint64_t kFewestRuns = 4;
// An array that can grow has levels of runs, by turns twice as long and twice as many as on the level before.
// Its root points to the runs of the first levels itself, and to a list of runs for each of the others.
constexpr unsigned kLevels = 29;
constexpr unsigned kLevelsInRoot = 4;

class ChunkIndex {
 public:
  ChunkIndex(File& file, const Elements& elements)
      : file_(file), elements_(elements), address_size_(file.widths().address) {
    for (const std::uint64_t extent : elements.chunk) chunk_size_ = Product(chunk_size_, extent);
    Require(chunk_size_ < std::uint64_t{1} << 32);
    const std::uint64_t size_width = 1 + WidthOf(chunk_size_);
    entry_size_ = address_size_ + (filtered() ? size_width + 4 : 0);
  }

  void Check() {
    if (elements_.index == kNowhere) return;  // nothing was written
    switch (elements_.index_kind) {
      case IndexKind::kOldTree:
        return CheckOldTree();
      case IndexKind::kSingleChunk:
        return Require(MostChunks() == 1 && filtered() == elements_.single_chunk_is_filtered);
      case IndexKind::kOneAfterTheOther:
        return Require(!filtered() && Product(MostChunks(), chunk_size_) <= file_.size());
      case IndexKind::kFixedArray:
        return CheckFixedArray();
      case IndexKind::kGrowingArray:
        return CheckGrowingArray();
      case IndexKind::kTree:
        ReadTree(file_, elements_.index, filtered() ? Records::kFilteredChunks : Records::kChunks,
                 entry_size_ + 8 * elements_.largest.size());
    }
  }

 private:
  bool filtered() const { return elements_.filters != 0; }

  // When the dataset has grown as far as it may.
  std::uint64_t MostChunks() const {
    std::uint64_t count = 1;
    for (std::size_t i = 0; i < elements_.largest.size(); ++i)
      count = Product(count, Pieces(elements_.largest[i], elements_.chunk[i]));
    return count;
  }

  void CheckOldTree() {
    WalkOldTree(file_, elements_.index, 8 + 8 * elements_.chunk.size(), [&](Bytes key, std::uint64_t chunk) {
      if (chunk == kNowhere) return;
      const std::uint64_t size = key.Number(4);
      const std::uint64_t skipped = key.Number(4);
      Require((elements_.filters & ~skipped) != 0 || size >= chunk_size_);
      Require(size <= file_.size() && chunk <= file_.size() - size);
    });
  }

  // All parts of an array begin alike. Returns the `size` bytes that follow.
  Bytes ReadPart(std::uint64_t address, std::string_view signature, std::uint64_t size) {
    Bytes part = file_.Read(address, 6 + size);
    part.Expect(signature);
    part.Take(1);
    Require(part.Number(1) == (filtered() ? 1 : 0));
    return part;
  }

  // A part that ends with `count` entries, or that pages with them follow.
  void CheckRun(std::uint64_t address, std::string_view signature, std::uint64_t start_size,
                std::uint64_t count) {
    if (address == kNowhere) return;
    Require(count <= file_.size());
    const bool in_pages = count > kPage;
    ReadPart(address, signature, start_size + (in_pages ? 0 : count * entry_size_));
    address += 6 + start_size + kChecksumSize;
    for (std::uint64_t done = 0; in_pages && done < count; done += kPage)
      address += file_.Read(address, std::min(kPage, count - done) * entry_size_ + kChecksumSize).size();
  }

  void CheckFixedArray() {
    Bytes header = ReadPart(elements_.index, "FAHD", 2 + file_.widths().length + address_size_);
    Require(header.Number(1) == entry_size_ && header.Number(1) == kPageBits);
    const std::uint64_t count = header.Length();
    Require(count == MostChunks() && count < kNowhere);
    const std::uint64_t page_marks = count > kPage ? Pieces(Pieces(count, kPage), 8) : 0;
    CheckRun(header.Address(), "FADB", address_size_ + page_marks, count);
  }

  void CheckGrowingArray() {
    Require(std::ranges::count(elements_.largest, kNowhere) == 1);
    Bytes header = ReadPart(elements_.index, "EAHD", 6 + 6 * file_.widths().length + address_size_);
    for (const std::uint64_t form :
         {entry_size_, kMostEntryBits, kFirstEntries, kShortestRun, kFewestRuns, kPageBits})
      Require(header.Number(1) == form);
    header.Take(4 * file_.widths().length);
    Require(header.Length() <= std::uint64_t{1} << kMostEntryBits);  // the end of those that were set
    header.Length();
    if (const std::uint64_t root = header.Address(); root != kNowhere) CheckLevels(root);
  }

  void CheckLevels(std::uint64_t address) {
    const std::uint64_t start_size = address_size_ + kFirstEntries * entry_size_;
    const std::uint64_t pointers = 2 * (kFewestRuns - 1) + kLevels - kLevelsInRoot;
    Bytes root = ReadPart(address, "EAIB", start_size + pointers * address_size_);
    root.Take(start_size);
    // Lists and runs begin with the address of the header and their place in the array.
    const std::uint64_t owner_size = address_size_ + kMostEntryBits / 8;
    for (unsigned level = 0; level < kLevels; ++level) {
      const std::uint64_t runs = std::uint64_t{1} << level / 2;
      const std::uint64_t length = kShortestRun << (level + 1) / 2;
      const auto check_runs = [&](Bytes& list) {
        for (std::uint64_t i = 0; i < runs; ++i) CheckRun(list.Address(), "EADB", owner_size, length);
      };
      if (level < kLevelsInRoot) {
        check_runs(root);
      } else if (const std::uint64_t place = root.Address(); place != kNowhere) {
        const std::uint64_t page_marks = length > kPage ? runs * Pieces(length / kPage, 8) : 0;
        Bytes list = ReadPart(place, "EASB", owner_size + page_marks + runs * address_size_);
        list.Take(owner_size + page_marks);
        check_runs(list);
      }
    }
  }

  File& file_;
  const Elements& elements_;
  const std::size_t address_size_;
  std::uint64_t chunk_size_ = 1;
  std::uint64_t entry_size_ = 0;  // where a chunk is and, with filters, its size and those that it skipped
};

}  // namespace

void CheckChunkIndex(File& file, const Elements& elements) {
  ChunkIndex(file, elements).Check();
}

}  // namespace talvo::nn::h5
