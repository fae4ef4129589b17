// Files of every form that HDF5 writes, and damaged ones.
#include <filesystem>

#include <gmock/gmock.h>

#include "models/test_models.h"
#include "runtime/h5_utils.h"

namespace talvo::nn {
namespace {

using test::TestModel;

std::string Read(const std::filesystem::path& path) {
  const QuietHdf5 quiet;
  const H5Id<& H5Fclose> file = openModelFile(path);
  loadMatrix(file.id, "table");
  return readDatasetBytes(file.id, "text");
}

TEST(H5Structure, PassesSoundFilesOfEveryForm) {
  for (const auto& file : std::filesystem::directory_iterator(TestModel("sound")))
    EXPECT_EQ(Read(file.path()), "sound") << file.path();
}

// Without the checks this hangs, crashes or takes gigabytes.
TEST(H5Structure, RefusesWhatHdf5WouldNotSurvive) {
  for (const auto& file : std::filesystem::directory_iterator(TestModel("damaged")))
    EXPECT_THAT([&] { Read(file.path()); }, testing::ThrowsMessage<std::runtime_error>(testing::AnyOf(
                                                "Damaged hdf5 file", "Failed to read dataset")))
        << file.path();
}

}  // namespace
}  // namespace talvo::nn
