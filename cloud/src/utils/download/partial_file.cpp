// The system calls behind a partial file.
#include "utils/download/partial_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>

namespace talvo_sdk::download {
namespace {

// Another user of the directory must be able to go on with the file, where the umask allows that.
constexpr mode_t kMode = 0664;

// It lies with the bytes, so that whoever goes on after a kill finds it too.
constexpr char kEtagAttribute[] = "user.talvo.etag";

Unexpected<DownloaderError> system_error(int error) {
  return fail(DownloaderError::from(std::error_code(error, std::generic_category())));
}

Unexpected<DownloaderError> last_error() {
  return system_error(errno);
}

}  // namespace

PartialFile::PartialFile(const std::filesystem::path& destination)
    : destination_(destination), path_(destination.native() + std::string(kPartialSuffix)) {}

Expected<std::unique_ptr<PartialFile>, DownloaderError> PartialFile::take(
    const std::filesystem::path& destination) {
  std::unique_ptr<PartialFile> file(new PartialFile(destination));
  file->descriptor_ =
      open(file->path_.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK, kMode);
  if (file->descriptor_ < 0) return last_error();
  // Any other failure means a file system without locks, where the download goes on without one.
  if (flock(file->descriptor_, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) return nullptr;

  // Who held the lock until a moment ago may have renamed or removed the file.
  struct stat opened {};
  struct stat named {};
  if (fstat(file->descriptor_, &opened) != 0) return last_error();
  if (lstat(file->path_.c_str(), &named) != 0 || named.st_ino != opened.st_ino) return nullptr;
  file->size_ = static_cast<std::uint64_t>(opened.st_size);
  file->is_ours_ = true;
  return file;
}

PartialFile::~PartialFile() {
  if (descriptor_ < 0) return;
  if (size_ == 0) remove();
  flock(descriptor_, LOCK_UN);  // a forked process may hold the descriptor too
  close(descriptor_);
}

std::string PartialFile::etag() const {
  std::array<char, 256> value{};
  const ssize_t size = fgetxattr(descriptor_, kEtagAttribute, value.data(), value.size());
  return {value.data(), static_cast<std::size_t>(std::max<ssize_t>(size, 0))};
}

Result PartialFile::append(std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t written = write(descriptor_, bytes.data(), bytes.size());
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return give_up(written < 0 ? errno : EIO);
    size_ += static_cast<std::uint64_t>(written);
    bytes.remove_prefix(static_cast<std::size_t>(written));
  }
  return {};
}

Result PartialFile::clear(const std::string& etag) {
  if (ftruncate(descriptor_, 0) != 0) return last_error();
  size_ = 0;
  fsetxattr(descriptor_, kEtagAttribute, etag.data(), etag.size(), 0);
  return {};
}

Result PartialFile::give_up(int error) {
  clear();
  return system_error(error);
}

Result PartialFile::finish() {
  if (fsync(descriptor_) != 0) return give_up(errno);  // some file systems notice a full disk only here
  if (std::rename(path_.c_str(), destination_.c_str()) != 0) return last_error();
  is_ours_ = false;
  return {};
}

void PartialFile::remove() {
  if (is_ours_) unlink(path_.c_str());
  is_ours_ = false;
}

}  // namespace talvo_sdk::download
