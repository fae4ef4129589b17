// Moving model files of older versions, also where something stands in the way.
#include "catalogue/model_migration.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "catalogue/model_discovery.h"
#include "support/temporary_directory.h"

namespace talvo {
namespace {

using std::filesystem::path;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// Builds an old and a new model folder in a temporary directory, runs the migration and compares
// the names on both sides afterwards. Some tests start it by constructing a ModelDiscovery, others
// call MigrateV4Models directly. The old folder begins with two model files and a text file that
// has to stay behind.
class Migration : public testing::Test {
 protected:
  Migration() {
    for (const path& directory : {old_, target_}) std::filesystem::create_directory(directory);
    // Each file contains its own name, so a test can tell whether the content came along.
    for (const char* name : {"AT1.0.BASE.US.OV.hdf5", "SE1.0.OV.hdf5", "notes.txt"})
      std::ofstream(old_ / name) << name;
  }

  static std::vector<std::string> Names(const path& directory) {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(directory)) {
      names.push_back(entry.path().filename());
    }
    return names;
  }

  // The order of these members matters: both paths are built from `storage_`, which must be
  // constructed first.
  const support::TemporaryDirectory storage_;
  const path old_ = storage_.path() / "models", target_ = storage_.path() / ".dynamic_models";
};

TEST_F(Migration, MovesModelFilesOnce) {
  // An unfinished copy doesn't count as a model file, so it neither stops the migration nor gets
  // moved or removed.
  std::ofstream(target_ / "SE2.0.OV.hdf5.part") << "cut short";
  const ModelDiscovery catalogue(storage_.path(), storage_.path(), target_);
  EXPECT_THAT(Names(old_), UnorderedElementsAre("notes.txt"));
  EXPECT_THAT(Names(target_),
              UnorderedElementsAre("AT1.0.BASE.US.OV.hdf5", "SE1.0.OV.hdf5", "SE2.0.OV.hdf5.part"));
  // The target now has model files, so a second run leaves this newcomer where it is.
  std::ofstream(old_ / "SE3.0.OV.hdf5") << "new";
  MigrateV4Models(storage_.path(), target_, storage_.path());
  EXPECT_THAT(Names(old_), UnorderedElementsAre("notes.txt", "SE3.0.OV.hdf5"));
}

TEST_F(Migration, LeavesTheHostsOwnModels) {
  // The same folder spelled differently: comparing the paths as text would miss that it is the
  // packaged one.
  const ModelDiscovery catalogue(old_ / ".." / "models", storage_.path(), target_);
  EXPECT_THAT(Names(target_), IsEmpty());
}

TEST_F(Migration, GoesOnWhenAFileCantBeMoved) {
  // A directory with something in it can't be replaced by a file, so both the rename and the copy
  // fail. The list of the target below also shows that no ".part" file remains.
  std::filesystem::create_directories(target_ / "SE1.0.OV.hdf5" / "in the way");
  MigrateV4Models(storage_.path(), target_, storage_.path());
  EXPECT_THAT(Names(old_), UnorderedElementsAre("notes.txt", "SE1.0.OV.hdf5"));
  EXPECT_THAT(Names(target_), UnorderedElementsAre("AT1.0.BASE.US.OV.hdf5", "SE1.0.OV.hdf5"));
  MigrateV4Models(storage_.path(), storage_.path() / "missing", storage_.path());
}

TEST_F(Migration, CopiesToAnotherFileSystem) {
  // On Linux this is usually a file system in memory, so a rename from the temporary directory
  // fails and the copy is used.
  const path elsewhere = path("/dev/shm") / storage_.path().filename();
  std::error_code unavailable;
  if (!std::filesystem::create_directory(elsewhere, unavailable)) GTEST_SKIP() << "there is none here";
  MigrateV4Models(storage_.path(), elsewhere, storage_.path());
  EXPECT_THAT(Names(old_), UnorderedElementsAre("notes.txt"));
  EXPECT_THAT(Names(elsewhere), UnorderedElementsAre("AT1.0.BASE.US.OV.hdf5", "SE1.0.OV.hdf5"));
  std::string content;
  std::ifstream(elsewhere / "SE1.0.OV.hdf5") >> content;
  EXPECT_EQ(content, "SE1.0.OV.hdf5");
  std::filesystem::remove_all(elsewhere);
}

}  // namespace
}  // namespace talvo
