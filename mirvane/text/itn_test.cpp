// Number formatting with the rules of a model file, and the silence around the library that does it.
#include "text/itn.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

#include "models/test_models.h"
#include "support/temporary_directory.h"
#include "text/stderr_suppressor.h"

namespace talvo::nn {
namespace {

using test::TestModel;

// A temporary directory that only this test uses.
class ITN : public testing::Test {
 protected:
  // temp_directory_path() reads TMPDIR, so what MirvaneITN unpacks lands in directory_. That
  // member is built before this body runs and so isn't affected itself.
  ITN() { setenv("TMPDIR", directory_.path().c_str(), 1); }
  ~ITN() override { unsetenv("TMPDIR"); }

  // Bare names without their subdirectories.
  std::vector<std::string> Files() const {
    std::vector<std::string> files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(directory_.path())) {
      if (entry.is_regular_file()) files.push_back(entry.path().filename());
    }
    return files;
  }

  const support::TemporaryDirectory directory_;
};

TEST_F(ITN, UnpacksItsRulesForAsLongAsItLives) {
  // With no mask, the 0700 checked below can come only from the mode given to mkdir. A strict mask
  // would hide a mode that is too open.
  const mode_t mask = umask(0);
  {
    MirvaneITN itn;
    EXPECT_EQ(itn.Process("twenty one"), "twenty one");
    itn.LoadUnifiedModel(TestModel("itn.hdf5"), "all");
    // The sentence with the invalid byte stays as it is, while its neighbours are still converted.
    EXPECT_EQ(itn.Process("Twenty one. \xFF one. one?"), "21. \xFF one. 1?");
    EXPECT_EQ(itn.Process(""), "");
    EXPECT_THAT(Files(),
                testing::UnorderedElementsAre(
                    "sparrowhawk_configuration.ascii_proto", "tokenizer.ascii_proto",
                    "verbalizer.ascii_proto", "postprocessor.ascii_proto", "tokenize_and_classify.far",
                    "verbalize.far", "post_process.far", "sentence_boundary_exceptions.txt"));
    struct stat status {};
    // The unpacked rules are the only entry at the top of directory_, so the first one is theirs.
    ASSERT_EQ(stat(std::filesystem::directory_iterator(directory_.path())->path().c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0700);
  }
  umask(mask);
  EXPECT_TRUE(std::filesystem::is_empty(directory_.path()));
}

TEST_F(ITN, LeavesNothingBehindWhenTheRulesCantBeUsed) {
  // The failures come at different stages: "no_verbalizer" in the middle of unpacking, "bad_rules"
  // when everything is on disk, and the last two before a directory exists.
  const struct {
    const char *file, *key, *error;
  } cases[] = {
      {"itn.hdf5", "no_verbalizer", "Invalid hdf5 id"},
      {"itn.hdf5", "bad_rules", "SparrowhawkOp: failed to load config from "},
      {"itn.hdf5", "absent", "ITN: group 'models/absent' not found in "},
      {"absent.hdf5", "all", "Invalid hdf5 id"},
  };
  for (const auto& [file, key, error] : cases) {
    MirvaneITN itn;
    try {
      itn.LoadUnifiedModel(TestModel(file), key);
      ADD_FAILURE() << key;
    } catch (const std::runtime_error& thrown) {
      EXPECT_THAT(thrown.what(), testing::StartsWith(error));
    }
    // Checked while itn still lives, so it is the failed load that has cleaned up and not the
    // destructor.
    EXPECT_TRUE(std::filesystem::is_empty(directory_.path())) << key;
  }
}

TEST_F(ITN, TakesRulesFromADirectory) {
  std::filesystem::create_directory(directory_.path() / "classify");
  utils::writeFile(directory_.path() / "classify/tokenize_and_classify.far", "one\t1\n");
  utils::writeFile(directory_.path() / "settings", "");
  MirvaneITN itn;
  itn.LoadConfig(directory_.path(), "settings");
  EXPECT_EQ(itn.Process("one"), "1");
  EXPECT_THROW(itn.LoadConfig(directory_.path(), "absent"), std::runtime_error);
  // A failed load leaves the rules of the one before in use.
  EXPECT_EQ(itn.Process("one"), "1");
  itn.UnloadModel();
  EXPECT_EQ(itn.Process("one"), "one");
}

TEST_F(ITN, BringsStandardErrorBackWhenTheLastOfManyIsDone) {
  const std::string path = directory_.path() / "stderr";
  const int before = dup(STDERR_FILENO);
  const int file = open(path.c_str(), O_CREAT | O_WRONLY, 0600);
  // From here on the process's standard error is the file, so what reaches descriptor 2 can be
  // read back at the end.
  dup2(file, STDERR_FILENO);
  close(file);
  {
    const auto normalize = [] {
      MirvaneITN itn;
      itn.LoadUnifiedModel(TestModel("itn.hdf5"), "all");
      for (int i = 0; i < 1000; ++i) itn.Process("one");
    };
    // The two threads silence standard error at overlapping times. Both are joined at the end of
    // this block, so the write below comes after the last has finished.
    const std::jthread one(normalize), two(normalize);
  }
  // Were descriptor 2 not brought back properly, these bytes wouldn't reach the file. Other output
  // may stand before them, hence EndsWith.
  ASSERT_EQ(write(STDERR_FILENO, "heard\n", 6), 6);
  dup2(before, STDERR_FILENO);
  close(before);
  std::stringstream text;
  text << std::ifstream(path).rdbuf();
  EXPECT_THAT(text.str(), testing::EndsWith("heard\n"));
}

// A daemon has no standard error, and the next file that it opens gets that number.
TEST_F(ITN, LeavesAClosedStandardErrorAlone) {
  const std::string path = directory_.path() / "the host's";
  const int before = dup(STDERR_FILENO);
  close(STDERR_FILENO);
  int file = -1;
  {
    const StderrSuppressor silence;
    // open() takes the lowest free number. That is 2 here, provided that the suppressor left the
    // closed descriptor closed.
    file = open(path.c_str(), O_CREAT | O_WRONLY, 0600);
  }
  EXPECT_EQ(file, STDERR_FILENO);
  // The suppressor is gone by now. Had it restored or closed descriptor 2 on its way out, the
  // write would fail or go elsewhere.
  EXPECT_EQ(write(file, "kept", 4), 4);
  dup2(before, STDERR_FILENO);
  close(before);
  EXPECT_EQ(std::filesystem::file_size(path), 4);
}

TEST(WriteFile, TellsWhenTheDiskIsFull) {
  // The device opens normally and refuses the data. A single byte fails only when the buffer is
  // flushed, which tests the check after close().
  EXPECT_THROW(utils::writeFile("/dev/full", "a"), std::runtime_error);
}

}  // namespace
}  // namespace talvo::nn
