// What the file helpers report, and that they throw nothing.
#include "common/files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "support/engine_log.h"
#include "support/temporary_directory.h"

namespace talvo {
namespace {

using testing::HasSubstr;

// Works on real files: each test gets its own temporary directory and a capture of the engine's
// log, both from this fixture. At() names a place in the directory and Write() puts a file there,
// and the helpers are then judged by their result, by what is on the disk and by the lines they
// logged. Failures are provoked with plain files in the place of directories, missing paths, links
// and names that are too long.
class Files : public testing::Test {
 protected:
  std::string At(const std::string& name) const { return directory_.path() / name; }
  std::string Write(const std::string& name, const std::string& content = "") const {
    // The temporary stream closes at the end of the statement, so the content is in the file
    // before the path is returned. The parent directory must exist already.
    std::ofstream(At(name)) << content;
    return At(name);
  }

  const support::TemporaryDirectory directory_;
  const support::EngineLog log_;
};

TEST_F(Files, BuildNames) {
  EXPECT_EQ(fs::join("/a/b", "c.txt"), "/a/b/c.txt");
  EXPECT_EQ(fs::join("/a/b/", "c"), "/a/b/c");
  EXPECT_EQ(fs::join("/a", "/etc"), "/etc");
  EXPECT_EQ(fs::file_name("dir/voice.small.hdf5"), "voice.small");
  EXPECT_EQ(fs::file_name("/x/y/"), "");
  std::string directory = "dir", none;
  fs::append_separator(directory);
  // The second call must change nothing, and the empty text must stay empty, so the two joined
  // give "dir/".
  fs::append_separator(directory);
  fs::append_separator(none);
  EXPECT_EQ(directory + none, "dir/");
}

TEST_F(Files, CreateADirectoryOrTellWhy) {
  EXPECT_TRUE(fs::safe_create_dir(At("new/inner/")));
  // The directory exists by now, which is a success and leaves the log empty.
  EXPECT_TRUE(fs::safe_create_dir(At("new/inner")));
  EXPECT_TRUE(fs::is_directory(At("new/inner")));
  EXPECT_EQ(log_.Text(), "");
  const std::string file = Write("file");
  EXPECT_FALSE(fs::safe_create_dir(file));
  EXPECT_THAT(log_.Text(), HasSubstr("warning: Failed to create dir: " + file));
  // Nothing can exist below a plain file, so the creation is tried and its error is thrown and
  // logged. The file itself above gave just a warning.
  EXPECT_FALSE(fs::safe_create_dir(file + "/below"));
  EXPECT_THAT(log_.Text(), HasSubstr("error: Exception while create dir " + file + "/below: "));
}

TEST_F(Files, LeaveTheModeOfNewDirectoriesToTheMask) {
  // The mask belongs to the whole process, so it is put back right after the call. 0777 without
  // 007 leaves 0770.
  const mode_t mask = umask(007);
  EXPECT_TRUE(fs::safe_create_dir(At("new")));
  umask(mask);
  EXPECT_EQ(std::filesystem::status(At("new")).permissions(), std::filesystem::perms{0770});
}

TEST_F(Files, RemoveAndRename) {
  fs::create_dir(At("tree/inner"));
  Write("tree/inner/file");
  EXPECT_TRUE(fs::safe_rename_file(At("tree"), At("moved")));
  EXPECT_TRUE(fs::file_exists(At("moved/inner/file")));
  EXPECT_TRUE(fs::safe_remove_file(At("moved")));
  EXPECT_FALSE(fs::file_exists(At("moved")));
  // The tree is gone, so nothing is removed and the answer is false; the rename below fails for
  // want of a source.
  EXPECT_FALSE(fs::safe_remove_file(At("moved")));
  EXPECT_FALSE(fs::safe_rename_file(At("moved"), At("tree")));
  EXPECT_FALSE(fs::file_exists(At(std::string(300, 'x')))) << "a name that can't be looked up";
}

TEST_F(Files, AreAllowedByTheirRealPlace) {
  fs::create_dir(At("models"));
  // Begins with the same letters as "models", which a comparison of plain texts would take for
  // being inside it.
  fs::create_dir(At("models2"));
  const std::string inside = Write("models/a"), outside = Write("models2/b");
  std::filesystem::create_symlink(inside, At("link in"));
  std::filesystem::create_symlink(outside, At("models/link out"));
  // The first two entries must be skipped without ending the search, and the third matches only
  // once its dots are resolved.
  const std::vector<std::string> allowed = {"", At("missing"), At("models/../models")};
  for (const std::string& path : {inside, At("models"), At("link in"), At("models2/../models/a")}) {
    EXPECT_TRUE(fs::validate_path_within_dirs(path, allowed)) << path;
  }
  // The second path is spelled inside the allowed directory but leads out of it; the last two
  // don't exist.
  for (const std::string& path : {outside, At("models/link out"), At("models/missing"), std::string()}) {
    EXPECT_FALSE(fs::validate_path_within_dirs(path, allowed)) << path;
  }
  // A list without a usable directory allows nothing.
  EXPECT_FALSE(fs::validate_path_within_dirs(inside, {"", At("missing")}));
}

TEST_F(Files, AreReadAsBase64) {
  // Three bytes make four characters, with no padding.
  EXPECT_EQ(fs::get_file_content_as_base64(Write("abc", "abc")), "YWJj");
  EXPECT_EQ(fs::get_file_content_as_base64(Write("empty")), "");
  EXPECT_THAT(log_.Text(), HasSubstr("warning: Got empty file: '" + At("empty")));
  // The first exists but is a directory, the second doesn't exist; both give the same warning.
  for (const std::string& path : {std::string("/tmp"), At("missing")}) {
    EXPECT_EQ(fs::get_file_content_as_base64(path), "");
    EXPECT_THAT(log_.Text(), HasSubstr("warning: Can't read input file: '" + path));
  }
}

TEST_F(Files, OpenForReadingAndWriting) {
  std::ofstream out;
  std::ifstream in;
  // Leaves the failure flag set in the stream, which the later open has to clear before the text
  // can be read.
  EXPECT_FALSE(fs::safe_open_file_read(At("file"), in));
  EXPECT_FALSE(fs::safe_open_file(At("missing/file"), out));
  ASSERT_TRUE(fs::safe_open_file(At("file"), out));
  // The file is still open for writing, so without the flush the text could stay in the buffer,
  // unseen by the reader.
  out << "text" << std::flush;
  ASSERT_TRUE(fs::safe_open_file_read(At("file"), in));
  std::string text;
  EXPECT_TRUE(in >> text) << "the failure before is forgotten";
  EXPECT_EQ(text, "text");
}

}  // namespace
}  // namespace talvo
