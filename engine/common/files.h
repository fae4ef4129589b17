// Files and directories, with paths as UTF-8 texts. Functions whose names begin with "safe_" never throw:
// they log what went wrong and return false. The others throw what std::filesystem throws, where that isn't
// told here.
#pragma once

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

namespace talvo::fs {

inline std::filesystem::path to_path(const std::string& text) {
  return text;
}

inline std::string path_to_string(const std::filesystem::path& path) {
  return path.string();
}

// ---- Names -----------------------------------------------------------------------------------------------

// "/a" and "b" make "/a/b"; an absolute second part stands alone.
std::string join(const std::string& a, const std::string& b);
// The last part of the path without its extension.
std::string file_name(const std::string& path);
// Ends a text with "/", unless it is empty or does so already.
void append_separator(std::string& path);

// ---- What is there ---------------------------------------------------------------------------------------

// False also when it can't be found out. Links are followed.
bool file_exists(const std::string& path);
bool is_directory(const std::string& path);

// Whether the path exists and lies in one of the directories, after all links and dots are resolved.
// Directories that are empty texts or don't exist don't count.
bool validate_path_within_dirs(const std::filesystem::path& path,
                               const std::vector<std::string>& directories);

// ---- Changes ---------------------------------------------------------------------------------------------

// Makes missing parents too. True when it made anything.
bool create_dir(const std::string& path);
// True when there is a directory afterwards, whoever made it. The host's umask decides who may use a new one.
bool safe_create_dir(const std::filesystem::path& path);
bool safe_rename_file(const std::string& from, const std::string& to);
// Takes a directory away with all that is in it. False when there was nothing.
bool safe_remove_file(const std::string& path);

// ---- Contents --------------------------------------------------------------------------------------------

// What the file held before is gone.
bool safe_open_file(const std::string& path, std::ofstream& stream);
bool safe_open_file_read(const std::string& path, std::ifstream& stream);
// An empty text, and a line in the log, when it isn't a regular file, can't be read or is empty.
std::string get_file_content_as_base64(const std::string& path);

}  // namespace talvo::fs
