// The file that a download writes into until it is complete: "NAME.tmp", beside its destination.
//
// Several SDKs may want the same file, in one process or in several. Only who holds the exclusive lock on the
// file that has this name now may write, empty, rename or remove it. A PartialFile stands for that lock.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

#include "utils/download/downloader_error.h"

namespace talvo_sdk::download {

inline constexpr std::string_view kPartialSuffix = ".tmp";

class PartialFile {
 public:
  // Opens or creates the file. Null when another download has it just now.
  static Expected<std::unique_ptr<PartialFile>, DownloaderError> take(
      const std::filesystem::path& destination);

  // Leaves no empty file behind.
  ~PartialFile();
  PartialFile(const PartialFile&) = delete;
  PartialFile& operator=(const PartialFile&) = delete;

  const std::filesystem::path& path() const { return path_; }
  std::uint64_t size() const { return size_; }
  // The "ETag" that the bytes came with. Empty without one, or where the file system can't keep it.
  std::string etag() const;

  // A failure empties the file, or a full disk would stay full.
  Result append(std::string_view bytes);
  // The new bytes will come with that "ETag".
  Result clear(const std::string& etag = "");

  // Gives the file its destination's name, once its bytes are on the disk.
  Result finish();
  void remove();

 private:
  explicit PartialFile(const std::filesystem::path& destination);
  Result give_up(int error);

  const std::filesystem::path destination_;
  const std::filesystem::path path_;
  int descriptor_ = -1;
  std::uint64_t size_ = 0;
  bool is_ours_ = false;  // the name stands for this file, and the lock is held
};

}  // namespace talvo_sdk::download
