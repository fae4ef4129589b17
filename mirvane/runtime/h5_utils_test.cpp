// Values of every kind, and datasets of the wrong shape.
#include "runtime/h5_utils.h"

#include <functional>

#include <gmock/gmock.h>

#include "models/test_models.h"
#include "support/inherited.h"

namespace talvo::nn {
namespace {

using test::TestModel;
using testing::ElementsAre;

// GoogleTest builds a new fixture for each test, so every test opens both files itself and shares
// no handle with another.
class H5Utils : public testing::Test {
 protected:
  const H5Id<& H5Fclose> file_ = openModelFile(TestModel("values.hdf5"));
  const H5Id<& H5Fclose> huge_ = openModelFile(TestModel("huge.hdf5"));
};

// One value of each stored kind, with the edge cases beside it: an absent name with a default,
// empty data, and a NUL inside a text.
TEST_F(H5Utils, ReadsValuesOfEveryKind) {
  const hid_t file = file_.id;
  EXPECT_EQ(loadInt64(file, "whole"), 16000);
  EXPECT_EQ(loadFloat(file, "real"), 0.25f);
  EXPECT_EQ(loadDefaultInt64(file, "absent", 7), 7);
  // The explicit length matters: built from the bare literal, the expected string would end at the
  // first NUL and hold just "a".
  EXPECT_EQ(readDatasetBytes(file, "text"), std::string("a\0b", 3));
  EXPECT_EQ(readDatasetBytes(file, "empty"), "");
  // Four bytes: the three stored ones and the NUL that loadCompressedString adds. The NUL in the
  // middle does not cut the text short.
  EXPECT_EQ(loadCompressedString(file, "text"), std::string("a\0b\0", 4));
  EXPECT_EQ(std::string_view(loadOnnxModelGraph(file, "text")), std::string_view("a\0b", 3));
  EXPECT_THAT(loadVector<float>(file, "floats"), ElementsAre(1.5, 2.5));
  EXPECT_THAT(loadVector<int>(file, "ints"), ElementsAre(3, 4));
  EXPECT_THAT(loadMatrix(file, "matrix"), ElementsAre(ElementsAre(1, 2), ElementsAre(3, 4)));
  // A matrix of three rows and no columns keeps its three rows, each of them empty.
  EXPECT_THAT(loadMatrix(file, "empty_rows"), ElementsAre(ElementsAre(), ElementsAre(), ElementsAre()));
  EXPECT_THAT(h5::retrieve_string_tableX2_dataset(file, "stages"),
              ElementsAre(std::tuple("a", "full"), std::tuple("b", "")));
  EXPECT_THAT(h5::retrieve_string_tableX2_dataset(file, "absent"), ElementsAre());
  EXPECT_EQ(h5::retrieve_string_attribute(file, "text"), "variable");
  EXPECT_EQ(h5::retrieve_string_attribute(file, "fixed"), "fixed");
  // This attribute exists but holds nothing, which gives an empty text. An attribute that is
  // missing gives the default, or throws without one.
  EXPECT_EQ(h5::retrieve_string_attribute(file, "never_written"), "");
  EXPECT_EQ(h5::retrieve_string_attribute(file, "absent", "otherwise"), "otherwise");
}

TEST_F(H5Utils, KeepsTheFileFromTheProgramsThatTheHostStarts) {
  EXPECT_FALSE(support::IsInherited(TestModel("values.hdf5")));
}

TEST_F(H5Utils, RefusesWhatHasAnotherFormOrNoRoomInMemory) {
  const hid_t file = file_.id;
  const hid_t huge = huge_.id;
  // Each read is paired with the start of its message. A default stands in for what is absent and
  // does not excuse a wrong form: "floats" and "number" throw although their calls pass one.
  const std::pair<std::function<void()>, const char*> cases[] = {
      {[&] { loadInt64(file, "absent"); }, "Invalid hdf5 id"},
      {[&] { loadInt64(file, "true"); }, "Failed to read dataset"},
      {[&] { loadDefaultFloat(file, "floats", 0); }, "Assertion 'rank == 0' failed"},
      {[&] { loadCompressedString(file, "byte_matrix"); }, "Assertion 'rank == 1' failed"},
      {[&] { loadMatrix(file, "floats"); }, "Assertion 'rank == 2' failed"},
      {[&] { loadOnnxModelGraph(file, "absent"); }, "Failed to open dataset"},
      {[&] { loadOnnxModelGraph(file, "floats"); }, "Unexpected datatype in dataset"},
      {[&] { loadOnnxModelGraph(file, "byte_matrix"); }, "Dataset must be 1D for loadOnnxModelGraph"},
      {[&] { loadOnnxModelGraph(file, "empty"); }, "Dataset size is zero"},
      {[&] { loadOnnxModelGraph(huge, "text"); }, "Failed to read dataset"},
      {[&] { loadMatrix(huge, "matrix"); }, "Failed to read dataset"},
      {[&] { loadMatrix(huge, "rows"); }, "Failed to read dataset"},
      {[&] { h5::retrieve_string_tableX2_dataset(file, "three_columns"); }, "not 2 columns"},
      {[&] { h5::retrieve_string_tableX2_dataset(file, "matrix"); }, "not a string dataset"},
      {[&] { h5::retrieve_string_attribute(file, "absent"); }, "Attribute was not found."},
      {[&] { h5::retrieve_string_attribute(file, "number", ""); }, "Attribute is not a string."},
      {[&] { h5::retrieve_string_attribute(file, "texts"); }, "Attribute is not a string."},
  };
  for (const auto& [read, message] : cases) {
    try {
      read();
      // ADD_FAILURE records the failure without throwing, so the handler below does not see it and
      // the remaining cases still run.
      ADD_FAILURE() << "nothing thrown instead of " << message;
    } catch (const std::exception& error) {
      // Just the beginning is compared, so a message may go on with details. The exception's type
      // is not checked.
      EXPECT_THAT(error.what(), testing::StartsWith(message));
    }
  }
}

}  // namespace
}  // namespace talvo::nn
