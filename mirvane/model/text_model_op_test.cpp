// A network with its texts, and files that lack one of them.
#include "model/text_model_op.h"

#include <gmock/gmock.h>

#include "models/test_models.h"
#include "runtime/h5_utils.h"
#include "runtime/onnx_runtime_wrapper.h"

namespace talvo::nn {
namespace {

using test::TestModel;

// Runs the network on a single id, 0, and returns the first number of its first output, which is
// enough to tell the test networks apart.
float Answer(const OnnxSession& session) {
  std::int64_t id = 0;
  const std::int64_t shape[] = {1, 1};
  std::vector<Ort::Value> inputs;
  // The tensor borrows the memory of `id` instead of copying it, so `id` has to live until the run
  // is over.
  inputs.push_back(Ort::Value::CreateTensor(ONNXRuntimeWrapper::getMemoryInfo(), &id, 1, shape, 2));
  return session.run(session.inputNames, inputs, session.outputNames)[0].GetTensorData<float>()[0];
}

TEST(TextModelOp, ReadsTheNetworkAndWhatLiesBesideIt) {
  TextModelOp full;
  std::int64_t extra = 0;
  full.load(InferenceContext(), TestModel("text.hdf5"), "full",
            [&](hid_t group) { extra = loadInt64(group, "extra"); });
  EXPECT_EQ(full.config_["size"], 3);
  // The length is given because the text ends in a NUL, at which the constructor without a length
  // would stop after four bytes.
  EXPECT_EQ(full.vocab_, std::string("a\nb\n\0", 5));
  EXPECT_EQ(extra, 7);
  EXPECT_EQ(Answer(full.session_), 8);  // the quantised network goes first

  TextModelOp first;
  first.load(InferenceContext(), TestModel("text.hdf5"), "", {});
  EXPECT_EQ(first.resolved_key_, "bare");
  EXPECT_EQ(first.config_, nlohmann::json::object());
  EXPECT_EQ(first.vocab_, "");
  EXPECT_EQ(Answer(first.session_), 2);
}

TEST(TextModelOp, ThrowsWhenAnythingIsMissing) {
  // Each case gets one step further than the one before: no file, no such key, no "onnx_models",
  // no network under the key.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"absent.hdf5", "full", "Invalid hdf5 id"},
      {"text.hdf5", "absent", "Invalid hdf5 id"},
      {"graph_only.hdf5", "a", "Assertion 'H5Lexists(file.id, \"onnx_models\", H5P_DEFAULT) > 0' failed"},
      {"text.hdf5", "no_network",
       "Assertion 'H5Lexists(onnx_root.id, resolved_key_.c_str(), H5P_DEFAULT) > 0' failed"},
  };
  for (const auto& [file, key, message] : cases) {
    try {
      TextModelOp().load(InferenceContext(), TestModel(file), key, {});
      ADD_FAILURE() << "loaded " << key << " of " << file;
    } catch (const std::exception& error) {
      // The assertion messages quote the source expression, so renaming a variable in
      // TextModelOp::load breaks these cases.
      EXPECT_THAT(error.what(), testing::StartsWith(message));
    }
  }
}

}  // namespace
}  // namespace talvo::nn
