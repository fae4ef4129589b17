// Files are renamed where that is possible, and copied to another file system.
#include "catalogue/model_migration.h"

#include <exception>
#include <filesystem>
#include <system_error>

#include "catalogue/model_files.h"
#include "common/log.h"

namespace talvo {
namespace {

// A copy gets its name when it is complete.
void Copy(const std::filesystem::path& from, const std::filesystem::path& to) {
  std::filesystem::path part = to;
  part += ".part";
  try {
    // A ".part" file left by an interrupted run is overwritten, so it can't make the next attempt
    // fail.
    std::filesystem::copy_file(from, part, std::filesystem::copy_options::overwrite_existing);
    // Both names are in the same directory, so this rename doesn't cross file systems and the full
    // name appears only once all bytes are written.
    std::filesystem::rename(part, to);
  } catch (const std::exception&) {
    std::error_code ignored;
    std::filesystem::remove(part, ignored);
    throw;
  }
}

// Any failed rename leads to a copy, not only one across file systems. If the copy throws too, the
// removal is never reached and the source stays.
void Move(const std::filesystem::path& from, const std::filesystem::path& to) {
  std::error_code error;
  std::filesystem::rename(from, to, error);
  if (!error) return;
  Copy(from, to);
  std::filesystem::remove(from, error);  // a file that can't be removed does no harm
}

}  // namespace

void MigrateV4Models(const std::string& storage_dir, const std::string& target,
                     const std::string& packaged) try {
  const std::filesystem::path source = std::filesystem::path(storage_dir) / "models";
  std::error_code ignored;
  // If the two folders can't be compared, for instance because `packaged` doesn't exist, the
  // result is false and the migration goes on.
  if (!std::filesystem::is_directory(source) || std::filesystem::equivalent(source, packaged, ignored))
    return;
  if (!ModelFilesIn(target).empty()) {
    Log().info("MigrateV4Models: Target dir already has models, skipping migration");
    return;
  }
  Log().info("MigrateV4Models: Migrating from '{}' to '{}'", source.string(), target);
  for (const std::filesystem::path& file : ModelFilesIn(source)) {
    const std::string name = file.filename().string();
    // Each file has its own try block, so one that can't be moved doesn't keep the rest from
    // moving.
    try {
      Move(file, target / file.filename());
      Log().info("MigrateV4Models: Migrated '{}'", name);
    } catch (const std::exception& error) {
      Log().warn("MigrateV4Models: Failed to migrate '{}': {}", name, error.what());
    }
  }
} catch (const std::exception& error) {
  Log().warn("MigrateV4Models: Migration failed: {}", error.what());
}

}  // namespace talvo
