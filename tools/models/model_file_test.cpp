// The generator of model files: what its manual's examples put into the files.
#include <array>
#include <optional>

#include <gmock/gmock.h>
#include <hdf5.h>

#include "models/bare_network.h"
#include "models/test_models.h"

namespace talvo::test {
namespace {

using testing::ElementsAre;

std::string File(std::string_view name) {
  return TestModel(std::string(name) + ".hdf5");
}

// How HDF5 stores an object: its kind of element, the element's size, the number of dimensions.
struct Stored {
  H5T_class_t kind;
  std::size_t size;
  int dimensions;
  bool operator==(const Stored&) const = default;
};

Stored StorageOf(const std::string& file, const char* dataset) {
  const hid_t file_id = H5Fopen(file.c_str(), H5F_ACC_RDONLY, H5P_DEFAULT);
  const hid_t id = H5Dopen2(file_id, dataset, H5P_DEFAULT);
  const hid_t type = H5Dget_type(id);
  const hid_t space = H5Dget_space(id);
  const Stored stored{H5Tget_class(type), H5Tget_size(type), H5Sget_simple_extent_ndims(space)};
  H5Sclose(space);
  H5Tclose(type);
  H5Dclose(id);
  H5Fclose(file_id);
  return stored;
}

// The operator type of a graph's node; nothing when it was never written.
std::optional<std::string> OperatorAt(const std::string& file, const char* group) {
  const hid_t file_id = H5Fopen(file.c_str(), H5F_ACC_RDONLY, H5P_DEFAULT);
  const hid_t id = H5Aopen_by_name(file_id, group, "op", H5P_DEFAULT, H5P_DEFAULT);
  const hid_t type = H5Aget_type(id);
  char* text = nullptr;
  EXPECT_GT(H5Tis_variable_str(type), 0) << group;
  EXPECT_GE(H5Aread(id, type, &text), 0) << group;
  std::optional<std::string> result = text ? std::optional<std::string>(text) : std::nullopt;
  H5free_memory(text);
  H5Tclose(type);
  H5Aclose(id);
  H5Fclose(file_id);
  return result;
}

TEST(ModelFile, StoresEveryValueAsItsReadersWantIt) {
  const Stored bytes{H5T_INTEGER, 1, 1};
  struct {
    const char *file, *dataset;
    Stored stored;
  } const cases[] = {
      {"copy", "metadata", bytes},
      {"copy", "models/a/in_fs", {H5T_INTEGER, 8, 0}},
      {"matrix_rate", "models/a/in_fs", {H5T_INTEGER, 4, 2}},
      {"counter", "models/a/model/model_graph", bytes},
      {"counter", "models/a/model/total_trims", {H5T_INTEGER, 8, 0}},
      {"gate", "models/a/model/threshold", {H5T_FLOAT, 4, 0}},
      {"shared", "onnx_models/n/model_weights", bytes},
      {"speech", "models/en/beam_search/lm.binary", bytes},
      {"speech", "models/itn/fst/tokenize_and_classify.far", bytes},
      {"end", "models/eoc/tokenizer/vocab.txt", bytes},
      {"enrolled", "enrollment_pool_male", {H5T_FLOAT, 4, 2}},
      {"enrolled", "male_speaker_ids", {H5T_INTEGER, 4, 1}},
  };
  for (const auto& [file, dataset, stored] : cases) {
    EXPECT_EQ(StorageOf(File(file), dataset), stored) << file << ": " << dataset;
  }
  EXPECT_EQ(ReadBytes(File("speech"), "models/itn/fst/tokenize_and_classify.far"), "a\t1\n");
}

TEST(ModelFile, NestsOperators) {
  EXPECT_EQ(OperatorAt(File("stacked"), "models/a/model"), "DynamicConcatOp");
  EXPECT_EQ(OperatorAt(File("stacked"), "models/a/model/0"), "CopyOp");
  EXPECT_EQ(OperatorAt(File("stacked"), "models/a/model/1"), "OnnxRuntimeOp");
  EXPECT_EQ(OperatorAt(File("empty_type"), "models/a/model"), std::nullopt);
  EXPECT_EQ(OperatorAt(File("endless"), "models/a/model/0/0/0/0"), "DynamicSequentialOp");
}

TEST(ModelFile, HoldsNetworksThatRun) {
  const std::array<float, 3> block{1, 2, 3};
  BareNetwork halved(ReadBytes(File("packaged/OB-NC1.9.ONNX"), "models/snc_model/model/model_graph"),
                     block.size());
  EXPECT_THAT(halved.Run(block), ElementsAre(0.5, 1, 1.5));

  BareNetwork counter(ReadBytes(File("counter"), "models/a/model/model_graph"), block.size());
  EXPECT_THAT(counter.Run(block), ElementsAre(1, 2, 3));
  EXPECT_THAT(counter.Run(block), ElementsAre(2, 3, 4));
}

}  // namespace
}  // namespace talvo::test
