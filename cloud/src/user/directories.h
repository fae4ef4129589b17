// Where the user service and its account clients keep and find their files.
#pragma once

#include <filesystem>

namespace talvo_sdk::user {

struct Directories {
  std::filesystem::path config_dir;      // the database's folder
  std::filesystem::path model_dir;       // models that came with the application
  std::filesystem::path dyn_models_dir;  // downloaded models
};

}  // namespace talvo_sdk::user
