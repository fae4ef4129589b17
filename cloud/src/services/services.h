// Where the outside services are. No other file names an address.
//
// Each service has a built-in address for each environment. They never resolve: whoever runs the services
// names them in a JSON file, and that file in the environment variable TALVO_SERVICES:
//
//   {"account": "https://account.example.com", "identity": "http://127.0.0.1:8080"}
//
// The keys are the names of the services below in lower case. One that is absent keeps its built-in address.
// Each value is an origin: scheme, host and perhaps a port, no slash at the end. Without TLS go loopback
// addresses alone, since tokens travel there.
#pragma once

#include <map>
#include <string>

#include "types/enums.h"
#include "utils/expected.h"

namespace talvo_sdk::services {

enum class Service { Account, Identity, Events, Transcripts, Dashboard, Legacy, Config };
using types::enums::Environment;

// Made once when an SDK is created and handed to the clients, which may copy it.
struct ServiceTable {
  // The built-in addresses and the keys of this build.
  ServiceTable();

  // The built-in table with what TALVO_SERVICES replaces. A file that can't be read or holds anything else is
  // an error that names it.
  static Expected<ServiceTable, std::string> load();

  // An origin such as "https://account-prod.talvo.invalid", to be followed by "/" and a path.
  std::string address(Service service, Environment environment) const;

  std::map<Service, std::string> replaced;  // origins that hold for every environment

  // Settings of the build (CMake), empty by default.
  std::string legacy_api_key;
  std::string instrumentation_key;
};

}  // namespace talvo_sdk::services
