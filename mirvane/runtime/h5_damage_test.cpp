// Files of every form that HDF5 writes, and damaged ones.
#include <cstdlib>
#include <filesystem>
#include <numeric>
#include <thread>

#include <gmock/gmock.h>

#include "models/test_models.h"
#include "runtime/h5_utils.h"
#include "support/files.h"
#include "support/temporary_directory.h"

namespace talvo::nn {
namespace {

using test::TestModel;

// Reads prepared files from end to end: sound ones must give back known values, damaged ones must
// end in an exception and not in a crash. Read() is the path that the tests share; it loads a
// matrix and then a text, so a fault in either comes out as a throw. Its QuietHdf5 is declared
// before the file and so outlives it, which keeps the closing quiet too.
std::string Read(const std::filesystem::path& path) {
  const QuietHdf5 quiet;
  const H5Id<& H5Fclose> file = openModelFile(path);
  loadMatrix(file.id, "table");
  return readDatasetBytes(file.id, "text");
}

TEST(H5Structure, PassesSoundFilesOfEveryForm) {
  std::string bytes;
  while (bytes.size() < 250) bytes += "sound";
  // 26 rows of 25 numbers that count from 0 to 649, so a value in the wrong place shows.
  std::vector<std::vector<float>> matrix(26, std::vector<float>(25));
  for (std::size_t row = 0; row < matrix.size(); ++row)
    std::iota(matrix[row].begin(), matrix[row].end(), 25 * row);

  for (const auto& entry : std::filesystem::directory_iterator(TestModel("sound"))) {
    SCOPED_TRACE(entry.path());
    EXPECT_EQ(Read(entry.path()), "sound");
    const QuietHdf5 quiet;
    const auto file = openModelFile(entry.path());
    // A dataset without stored data reads as its fill value, here three zero bytes.
    EXPECT_EQ(readDatasetBytes(file.id, "never_written"), std::string(3, '\0'));
    EXPECT_EQ(h5::retrieve_string_attribute(file.id, "attribute 7"), "text");
    const auto forms = openGroup(file.id, "bytes");
    hsize_t count = 0;
    H5Gget_num_objs(forms.id, &count);
    // Without this an empty group would pass, as the loop would compare nothing.
    ASSERT_GT(count, 0U);
    for (hsize_t i = 0; i < count; ++i) {
      const std::string form = memberName(forms.id, i);
      SCOPED_TRACE(form);
      EXPECT_EQ(readDatasetBytes(forms.id, form.c_str()), bytes);
      EXPECT_EQ(loadMatrix(file.id, ("matrices/" + form).c_str()), matrix);
    }
  }
}

TEST(H5Structure, RefusesWhatHdf5WouldNotSurvive) {
  // The message must match in full, so a file that is refused for another reason fails the test.
  for (const auto& [folder, message] :
       {std::pair("damaged", "Damaged hdf5 file"), std::pair("damaged_data", "Failed to read dataset")}) {
    for (const auto& file : std::filesystem::directory_iterator(TestModel(folder)))
      EXPECT_THAT([&] { Read(file.path()); }, testing::ThrowsMessage<std::runtime_error>(message))
          << file.path();
  }
}

TEST(QuietHdf5, LeavesNothingToComplainOfWhenTheProcessEnds) {
  const support::TemporaryDirectory directory;
  support::write_file(directory.path() / "empty.hdf5");
  const auto program = [&] {
    // The read fails on a thread of its own, which has ended before the process does: that is when
    // HDF5 would complain of what the thread left behind.
    std::thread([&] { EXPECT_ANY_THROW(Read(directory.path() / "empty.hdf5")); }).join();
    std::exit(0);
  };
  EXPECT_EXIT(program(), testing::ExitedWithCode(0), testing::Not(testing::HasSubstr("HDF5: ")));
}

}  // namespace
}  // namespace talvo::nn
