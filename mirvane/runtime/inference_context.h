// What the operators of one model's graph share: the settings of the last load. Each model object has one and
// hands it to every operator that it creates, loads and runs.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "mirvane/mirvane.h"
#include "runtime/allocation_pool.h"
#include "runtime/model_metadata.h"

namespace talvo::nn {

struct InferenceContext {
  AllocationPool pool;
  std::string model_path;  // for networks that the file stores once for all models
  ExecutionProvider provider = ExecutionProvider::CPU;
  std::int32_t num_threads = 1;
  std::vector<float> speaker_embedding;  // the voice to speak with, for networks that ask for one
  std::uint64_t input_sample_rate = 8000;
  std::uint64_t output_sample_rate = 8000;
  ModelMetadata metadata;

  // The graph that is being loaded: how deep the current operator lies, and how many there are so far.
  int operator_depth = 0;
  int operator_count = 0;
};

}  // namespace talvo::nn
