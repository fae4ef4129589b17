// What the SDK runs on: operating system, processor, memory, machine and the user's account. It goes into
// feedback archives and telemetry.
//
//   const SystemInfo info = SystemInfo::gather("2.0.1");
//   json::write(info);  // {"OperatingSystem":{"Name":"Debian GNU/Linux",...},"Cpu":...}
//
// Gathering reads a dozen files, so it is done once. It never fails: what can't be found out has a fallback.
#pragma once

#include <cstdint>
#include <filesystem>
#include <span>
#include <string>
#include <string_view>

#include "utils/text/version.h"

namespace talvo_sdk::json {
struct EnumName;
class Fields;
}  // namespace talvo_sdk::json

namespace talvo_sdk::system_info {

struct OperatingSystemInfo {
  std::string name = "unknown";
  std::string version = "unknown";
  std::string architecture;  // "x86_64"
  std::string manufacturer = "unknown";

  // Files are read below the root. Only tests have another one.
  static OperatingSystemInfo gather(const std::filesystem::path& root = "/");
  void fields(json::Fields& f);
};

struct CpuInfo {
  std::string vendor = "unknown";
  std::string model = "unknown";
  std::uint64_t physical_cores = 0;
  std::uint64_t logical_cores = 0;

  void fields(json::Fields& f);
};

struct MemoryInfo {
  std::uint64_t bytes = 0;
  std::uint64_t kibibytes = 0;

  void fields(json::Fields& f);
};

struct MachineInfo {
  std::string name;
  std::string manufacturer = "unknown";
  std::string model = "unknown";

  void fields(json::Fields& f);
};

// Who administers the account.
enum class ProfileType : std::uint8_t { AAD, AD, LocalOrWorkgroup, Ldap, Unknown };
std::span<const json::EnumName> json_names(ProfileType);

struct UserInfo {
  std::string domain_name = "NA";
  std::string user_name = "talvo-user";
  ProfileType profile_type = ProfileType::LocalOrWorkgroup;

  static UserInfo gather();
  void fields(json::Fields& f);
};

struct SystemInfo {
  OperatingSystemInfo operating_system;
  CpuInfo cpu;
  MemoryInfo memory;
  MachineInfo machine;
  UserInfo user;
  text::Version app_version;
  std::string app_generation;  // "V2CP"

  // A text that is no version counts as 0.0.0.
  static SystemInfo gather(std::string_view app_version, const std::filesystem::path& root = "/");
  void fields(json::Fields& f);
};

}  // namespace talvo_sdk::system_info
