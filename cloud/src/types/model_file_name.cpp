// One expression takes a model file's name apart.
#include "types/model_file_name.h"

#include <regex>

namespace talvo_sdk::types {
namespace {

// No file has a longer name. std::regex exhausts the stack on texts without a limit.
constexpr std::size_t kLongestName = 255;

}  // namespace

std::optional<ModelFileName> ModelFileName::parse(std::string_view name) {
  // Never destroyed: a host may end its process while our threads still read names.
  static const std::regex& pattern = *new std::regex(
      R"((AT|OB-NC|IB-NC|SE-VI-G|SE-VI-N|SE-ST-RT|SE-ST|SE|STT|PII|EOC)(\d+\.\d+(?:\.\d+)?)Q?)"
      R"((?:\.(BASE|AFRME|LATAM|IND)\.(US|UK))?\.(?:OV|ONNX)\.hdf5)");
  std::cmatch match;
  if (name.size() > kLongestName || !std::regex_match(name.begin(), name.end(), match, pattern)) return {};
  const auto part = [&](std::size_t group) {
    return name.substr(match[group].matched ? static_cast<std::size_t>(match.position(group)) : 0,
                       static_cast<std::size_t>(match.length(group)));
  };
  return ModelFileName{part(1), part(2), part(3), part(4)};
}

}  // namespace talvo_sdk::types
