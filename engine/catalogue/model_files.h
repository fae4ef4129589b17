// Model files on disk: where they are, and what they tell about themselves.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace talvo {

// Everything in the directory, but not deeper, that could be a model by its extension. Throws
// std::filesystem::filesystem_error when the directory can't be read.
std::vector<std::filesystem::path> ModelFilesIn(const std::filesystem::path& directory);

// The JSON document in a model file; an empty text when there is none or the file can't be read.
std::string ReadFileMetadata(const std::string& path);

// What the catalogue wants to know of that document. One that can't be understood is logged, and says nothing.

// The keys of the models in the file, sorted.
std::vector<std::string> GetModelKeys(const std::string& path);
// Whether the file's accent translation works for anybody's voice, without an enrolment.
bool IsDynamicModel(const std::string& path);

}  // namespace talvo
