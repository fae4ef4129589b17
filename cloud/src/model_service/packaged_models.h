// Names of model files, by what the models do.
#pragma once

#include <string>
#include <vector>

namespace talvo_sdk::json {
class Fields;
}

namespace talvo_sdk::model_service {

// The files that came with the application, by the type code that their names begin with. Each list is sorted.
struct PackagedModelFiles {
  std::vector<std::string> at;
  std::vector<std::string> ib_nc;
  std::vector<std::string> ob_nc;
  std::vector<std::string> se_vi_g;
  std::vector<std::string> se_vi_n;
  std::vector<std::string> se_st_rt;
  std::vector<std::string> se_st;
};

// The files in use, as the older account service is told them. Empty: there is none.
struct PackagedModels {
  std::string at;
  std::string nc_in;
  std::string nc_out;

  void fields(json::Fields& f);
};

}  // namespace talvo_sdk::model_service
