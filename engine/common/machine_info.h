// The machine that the SDK runs on and the user who is logged in there. What can't be found out is "unknown".
#pragma once

#include <cstdint>
#include <istream>
#include <string>

#include "talvo/enums.h"

namespace talvo {

// The operating system's user. Domain and type are not looked up on this system; reports expect these values.
struct UserProfileData {
  // Also writes the profile into the log.
  UserProfileData();

  std::string user_name;  // "unknownUser" without a login name
  std::string domain_name = "NA";
  UserProfileType type = UserProfileType::AzureActiveDirectory;
};

// All is read once, by the constructor.
struct MachineInfo {
  explicit MachineInfo(const std::string& sdk_version);

  // The facts about processor, machine and system, as a JSON document for people.
  std::string CollectSystemSummary() const;

  // Parts of the constructor, with the files that they read: /etc/os-release and /proc/meminfo.
  void ReadOsRelease(std::istream& file);
  void ReadMemory(std::istream& file);

  std::string sdk_version;
  std::string os_name = "unknown";
  std::string os_version = "unknown";  // the name with its version
  std::string os_manufacturer = "unknown";
  std::string os_architecture = "unknown";  // such as x86_64
  std::string cpu_manufacturer = "unknown";
  std::string cpu_name = "unknown";
  std::int32_t physical_processors = 0;
  std::int32_t logical_processors = 0;
  std::uint64_t total_physical_memory = 0;  // bytes
  std::string machine_name = "unknownMachine";
  std::string machine_manufacturer = "unknown";
  std::string machine_model = "unknown";
  UserProfileData user_profile;
};

}  // namespace talvo
