// What the name of a model file tells about it. Names look like AT1.2.BASE.US.ONNX.hdf5 or
// SE-ST-RT3.0Q.OV.hdf5:
//
//   AT            the product and, for some, the direction and variant (see model_params.cpp for all codes)
//   1.2           two or three numbers
//   Q             quantised; left out otherwise
//   .BASE.US      accents from and to, for accent translation
//   .ONNX or .OV  what runs it: ONNX Runtime or OpenVINO. The dot may be missing.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "catalogue/model_config.h"
#include "common/enums.h"
#include "common/version.h"

namespace talvo {

// A model in the catalogue. A file that serves both directions has two entries.
struct ModelParams {
  ModelType model_type = ModelType::NoiseCancellation;
  ModelAccent accent_in = ModelAccent::BASE;
  ModelAccent accent_out = ModelAccent::US;
  ModelRange range = ModelRange::Standard;
  Provider provider = Provider::OV;
  std::string file_name = "unknown";  // without its directory; "remote:1.2" for one on the vendor's servers
  Version version{"0.0"};
  bool quantized = false;
  std::string masculine_key;  // the model to load from the file, per voice; both are the same where voices
  std::string feminine_key;   // make no difference
  bool outbound = true;       // for the microphone
  bool dynamic = false;       // accent translation for anybody's voice, without an enrolment
  bool packaged = true;       // came with the program; false: downloaded
  std::filesystem::path path;
  std::vector<std::string> model_keys;  // all models in the file
  std::string ml_model_key;             // of a model on the vendor's servers
};

// Whether the model's file is on disk at this moment.
bool FileExists(const ModelParams& model);

// The entries that a file of this name gets, outbound first; none when it isn't the name of a model file.
// Keys and provider are set; `dynamic`, `packaged`, `path` and `model_keys` are left to the caller.
std::vector<ModelParams> ModelsFromFileName(const std::string& file_name);

// Replaces the provider and keys by what a deployment wants. Overrides for another product change nothing.
void ApplyOverrides(const ModelConfigOverrides& overrides, ModelParams& model);

// These never fail: unknown texts are BASE, OV and Standard.
ModelAccent ParseModelAccent(const std::string& text);
Provider ParseProvider(const std::string& text);
// Takes a file's whole name, or its beginning.
ModelRange ParseModelRange(const std::string& text);

// The product behind the model name that a host asked for. Every name has one: noise cancellation, if it is
// none that can be recognised.
ModelType ModelTypeFromModelName(const std::string& model_name);

}  // namespace talvo
