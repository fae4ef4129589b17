// Older versions kept downloaded models in the folder "models" of their storage directory.
#pragma once

#include <string>

namespace talvo {

// Moves the model files of that folder into `target`, unless there are model files already or the folder is
// `packaged`, where the host keeps its own. Whatever goes wrong is logged; the file then stays where it is.
// `target` never holds half a model file under its name.
void MigrateV4Models(const std::string& storage_dir, const std::string& target, const std::string& packaged);

}  // namespace talvo
