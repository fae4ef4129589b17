// See model_base.h.
#include "model/model_base.h"

#include <memory>

#include <nlohmann/json.hpp>

#include "model/speaker_choice.h"
#include "runtime/boundary.h"
#include "runtime/h5_utils.h"
#include "runtime/json.h"
#include "runtime/release_assert.h"

namespace talvo::nn {
namespace {

// The key that the caller means.
Result<std::string> ResolveKey(hid_t models, const std::string& modelKey) {
  // A key that the caller names has to exist as it stands; there is no fallback to the only model
  // when it is misspelled.
  if (!modelKey.empty()) {
    if (has_parameter(models, modelKey.c_str())) return modelKey;
    constexpr ErrorCode code = ErrorCode::MODEL_KEY_NOT_FOUND;
    LogError("modelKey '{}' does not exist in file [{}]", modelKey, to_string(code));
    return code;
  }
  LogDebug("modelKey is empty");
  hsize_t count = 0;
  const herr_t status = H5Gget_num_objs(models, &count);
  RELEASE_ASSERT(status >= 0);
  // Just one member can stand in for an empty key. With none, or with two or more, the answer is
  // MODEL_KEY_REQUIRED.
  if (count == 1) return memberName(models, 0);
  constexpr ErrorCode code = ErrorCode::MODEL_KEY_REQUIRED;
  LogError("modelKey is required for files with multiple speakers [{}]", to_string(code));
  return code;
}

// Loads the operators below the input stage.
Result<void> LoadOperators(InferenceContext& context, hid_t model, Op& input_stage) {
  // Turns exceptions into codes. Exception derives from std::runtime_error, so its handler has to
  // come first; behind the general one its own code would be lost and replaced by
  // MODEL_LOAD_FAILED.
  try {
    // The temporary group handle lives until the end of the full expression, so the group stays
    // open while the operators load.
    input_stage.load(context, openGroup(model, "model").id);
    return {};
  } catch (const Exception& error) {
    LogError("failed to load model: {}", error.what());
    return error.code();
  } catch (const std::exception& error) {
    constexpr ErrorCode code = ErrorCode::MODEL_LOAD_FAILED;
    LogError("failed to load root operator: {} [{}]", error.what(), to_string(code));
    return code;
  }
}

}  // namespace

MirvaneBase::MirvaneBase() {
  init_logger();
}

MirvaneBase::~MirvaneBase() {
  // Members are destroyed in reverse order of declaration, so without this reset context_,
  // declared last, would go before graph_.
  graph_.reset();  // operators may use the context until their end
}

Result<void> MirvaneBase::LoadUnifiedModel(const std::string& path, const std::string& modelKey,
                                           const SpeakerEmbeddingInfo* speaker,
                                           const LoadModelOptions* options) {
  // The old graph goes before anything can fail, so no early return or exception further down can
  // leave the previous model loaded.
  graph_.reset();
  return AtBoundary(
      "LoadUnifiedModel", [&] { return Load(path, modelKey, speaker, options); }, CodeInLog::kYes);
}

Result<void> MirvaneBase::UnloadModel() {
  graph_.reset();
  return {};
}

Result<std::uint32_t> MirvaneBase::GetInputFrequency() {
  // input_frequency_ outlives UnloadModel, so the graph and not the number tells whether there is
  // an answer.
  if (graph_) return input_frequency_;
  constexpr ErrorCode code = ErrorCode::MODEL_NOT_LOADED;
  LogError("GetInputFrequency: model not loaded [{}]", to_string(code));
  return code;
}

Result<void> MirvaneBase::Load(const std::string& path, const std::string& modelKey,
                               const SpeakerEmbeddingInfo* speaker, const LoadModelOptions* options) {
  const QuietHdf5 quiet;
  LogInfo("loading model from {}", path);
  // Declared out here because the model groups and the speaker pool are read through this handle
  // until Load returns.
  std::unique_ptr<H5Id<&H5Fclose>> file;
  const Result<std::string> metadata = OpenWithMetadata(path, file);
  if (!metadata.ok()) return metadata.error();
  // The order matters: ChooseExecution reads the defaults from the metadata, and the operators
  // load with the context that both have filled.
  if (const Result<void> taken = TakeMetadata(metadata.value()); !taken.ok()) return taken;
  ChooseExecution(options);

  context_.model_path = path;
  setupModelCallback();
  // The cast is unchecked and relies on Op::create returning that very type for this name.
  auto graph = std::static_pointer_cast<op_interface::LegacyDynamicSequentialOp>(
      Op::create("LegacyDynamicSequentialOp"));
  // A file without "models" still gets a graph, one to which nothing is appended here, and counts
  // as loaded.
  if (has_parameter(file->id, "models")) {
    if (const Result<void> built = BuildGraph(file->id, modelKey, *graph); !built.ok()) return built;
  }
  // Until here the graph is local, so a failure while it is built leaves graph_ null.
  // postModelLoad comes afterwards and can therefore use graph().
  graph_ = std::move(graph);

  postModelLoad();
  // H5Aexists gives a negative number on failure, which counts here as "not enrolled".
  if (H5Aexists(file->id, "is_speaker_enrolled") > 0) {
    // The key as the caller gave it tells the gender, not the one found for an empty key.
    if (auto embedding = ChooseSpeaker(file->id, modelKey, speaker))
      context_.speaker_embedding = *std::move(embedding);
  }
  LogInfo("model has successfully loaded");
  return {};
}

// Metadata that is JSON but not of the expected form counts as absent.
Result<void> MirvaneBase::TakeMetadata(const std::string& text) {
  if (text.empty()) return {};
  // Cleared before parsing, so that a document which fails in either step below leaves no values
  // of an earlier load behind.
  context_.metadata = {};
  nlohmann::json document;
  try {
    document = ParseJson(text);
  } catch (const std::exception& error) {
    constexpr ErrorCode code = ErrorCode::INVALID_METADATA;
    LogError("invalid model metadata: {} [{}]", error.what(), to_string(code));
    return code;
  }
  try {
    // The assignment happens after a successful conversion only; when get throws, the empty
    // metadata from above stays.
    context_.metadata = document.get<ModelMetadata>();
  } catch (const std::exception&) {
  }
  return {};
}

// Options given by the caller win as a whole, and the file's defaults are then not looked at.
// Without options the defaults count if the metadata has a version, each for itself:
// DefaultNumThreads 4 with an empty DefaultProvider changes the threads and keeps the provider.
void MirvaneBase::ChooseExecution(const LoadModelOptions* options) {
  const ExecutionProvider provider = context_.provider;
  const std::int32_t num_threads = context_.num_threads;
  const ModelMetadata& metadata = context_.metadata;
  if (options) {
    context_.provider = options->provider;
    context_.num_threads = options->num_threads;
  } else if (!metadata.Version.empty()) {
    if (metadata.DefaultNumThreads > 0) context_.num_threads = metadata.DefaultNumThreads;
    if (!metadata.DefaultProvider.empty()) context_.provider = parse_provider(metadata.DefaultProvider);
  }
  if (context_.provider != provider || context_.num_threads != num_threads) {
    LogInfo("LoadUnifiedModel(): provider ==> {}  num_thread => {} (overridden)",
            to_string(context_.provider), context_.num_threads);
  }
}

Result<void> MirvaneBase::BuildGraph(hid_t file, const std::string& modelKey,
                                     op_interface::LegacyDynamicSequentialOp& graph) {
  const auto models = openGroup(file, "models");
  const Result<std::string> key = ResolveKey(models.id, modelKey);
  if (!key.ok()) return key.error();
  LogInfo("loading model key: {}", key.value());
  const auto model = openGroup(models.id, key.value());
  std::shared_ptr<Op> input_stage = Op::create("LeftPadZerosOp");
  // Runs before the operators load, so it can still set up the context for them. What it throws
  // passes by the handlers in LoadOperators and leaves through Load.
  loadModelSpecificData(model);
  if (const Result<void> loaded = LoadOperators(context_, model.id, *input_stage); !loaded.ok())
    return loaded;
  graph.append(std::move(input_stage));
  return {};
}

}  // namespace talvo::nn
