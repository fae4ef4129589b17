// Each fact has its own file or system call.
#include "common/machine_info.h"

#include <cpu_features/cpuinfo_x86.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <fstream>
#include <nlohmann/json.hpp>
#include <string_view>
#include <vector>

#include "common/cpu_sampler.h"
#include "common/log.h"
#include "common/strings.h"

namespace talvo {
namespace {

// Leaves the text as it is when the file has none.
void ReadFirstLine(const char* path, std::string& text) {
  std::ifstream file(path);
  std::string line;
  if (std::getline(file, line) && !line.empty()) text = line;
}

std::string WithoutQuotes(std::string_view value) {
  if (value.ends_with('"')) value.remove_suffix(1);
  if (value.starts_with('"')) value.remove_prefix(1);
  return std::string(value);
}

}  // namespace

UserProfileData::UserProfileData() {
  char name[256];
  const bool known = getlogin_r(name, sizeof name) == 0;
  user_name = known ? name : "unknownUser";
  Log().info("User Type: {}. Domain Name: {}. Username: {}", static_cast<int>(type), domain_name,
             known ? name : "");
}

MachineInfo::MachineInfo(const std::string& sdk_version) : sdk_version(sdk_version) {
  std::ifstream os_release("/etc/os-release"), memory("/proc/meminfo");
  ReadOsRelease(os_release);
  ReadMemory(memory);

  const cpu_features::X86Info cpu = cpu_features::GetX86Info();
  cpu_manufacturer = cpu.vendor;
  cpu_name = cpu.brand_string;
  const CpuSampler counts_processors;
  physical_processors = CpuSampler::physical_cpus_;
  logical_processors = CpuSampler::logical_cpus_;

  char name[256] = {};
  if (gethostname(name, sizeof name - 1) == 0) machine_name = name;
  if (utsname system; uname(&system) == 0) os_architecture = system.machine;
  ReadFirstLine("/sys/class/dmi/id/sys_vendor", machine_manufacturer);
  ReadFirstLine("/sys/class/dmi/id/product_name", machine_model);
}

void MachineInfo::ReadOsRelease(std::istream& file) {
  for (std::string line; std::getline(file, line);) {
    const std::vector<std::string> parts = Split(line, '=');
    if (parts.size() != 2) continue;
    if (parts[0] == "NAME") os_name = WithoutQuotes(parts[1]);
    if (parts[0] == "PRETTY_NAME") os_version = WithoutQuotes(parts[1]);
    if (parts[0] == "ID") os_manufacturer = WithoutQuotes(parts[1]);
  }
}

void MachineInfo::ReadMemory(std::istream& file) {
  for (std::string word; file >> word;) {
    if (word != "MemTotal:") continue;
    if (std::uint64_t kibibytes; file >> kibibytes) total_physical_memory = kibibytes * 1024;
    return;
  }
}

std::string MachineInfo::CollectSystemSummary() const {
  using nlohmann::json;
  const json summary = {
      {"CPU",
       {{{"Manufacturer", cpu_manufacturer},
         {"Name", cpu_name},
         {"NumberOfCores", physical_processors},
         {"NumberOfLogicalProcessors", logical_processors}}}},
      {"ComputerSystem",
       {{{"Manufacturer", machine_manufacturer},
         {"Model", machine_model},
         {"Name", machine_name},
         {"TotalPhysicalMemory", total_physical_memory}}}},
      {"OS",
       {{{"Manufacturer", os_manufacturer},
         {"Name", os_name},
         {"OSArchitecture", os_architecture},
         {"Version", os_version}}}},
  };
  return summary.dump(2, ' ', false, json::error_handler_t::replace);  // names need not be UTF-8
}

}  // namespace talvo
