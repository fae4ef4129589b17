// Directories while memory runs out.
#include "directory/directory.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <new>

#include "support/memory_shortage.h"
#include "support/temporary_directory.h"

namespace talvo::platform {
namespace {

namespace fs = std::filesystem;

// Lists a directory again and again under a memory shortage, raising the count after each
// std::bad_alloc, until a round feels no shortage. Then it removes the tree under a shortage that
// starts at 0, and checks what both functions report for a directory that is gone.
TEST(Directory, IsListedAndRemovedWithoutMemoryToo) {
  const support::TemporaryDirectory directory;
  const fs::path root = directory.path() / "root";
  // Appending an empty name leaves a separator at the end.
  const fs::path with_separator = root / "";
  const fs::path file = root / "a name that is too long for a short string";
  fs::create_directories(root / "below");
  fs::create_symlink("nowhere", root / "dangling");
  std::ofstream(file) << "x";
  std::ofstream(root / "below" / "deep") << "x";

  std::vector<fs::path> files;
  std::error_code error;
  int failures = 0;
  for (bool felt = true; felt;) {
    const support::MemoryShortage shortage(failures);
    try {
      files = FilesIn(with_separator, error);
    } catch (const std::bad_alloc&) {
      ++failures;
    }
    felt = shortage.felt();
  }
  EXPECT_GT(failures, 1);
  EXPECT_FALSE(error);
  // "below" is a directory, "deep" lies inside it and "dangling" leads nowhere, so one file
  // remains.
  EXPECT_EQ(files, std::vector{file});

  {
    const support::MemoryShortage shortage(0);
    error = RemoveDirectory(root);
  }
  EXPECT_FALSE(error);
  EXPECT_FALSE(fs::exists(root));
  EXPECT_EQ(RemoveDirectory(root), std::errc::no_such_file_or_directory);
  EXPECT_TRUE(FilesIn(root, error).empty());
  EXPECT_EQ(error, std::errc::no_such_file_or_directory);
}

}  // namespace
}  // namespace talvo::platform
