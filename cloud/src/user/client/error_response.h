// How the services say why they refuse a request.
#pragma once

#include <cstdint>
#include <string>

#include "utils/json/json.h"

namespace talvo_sdk::user {

struct ErrorCode : std::string {};

inline void read_json(const json::Value& in, ErrorCode& code) {
  code.assign(json::enum_text(in));
}

// From the account service.
struct ErrorResponse {
  std::uint16_t status_code = 0;
  ErrorCode error_code;
  std::string message;

  void fields(json::Fields& f) {
    f.required("statusCode", status_code).alias("status_code");
    f.required("errorCode", error_code).alias("error_code");
    f.required("message", message);
  }
};

// From the identity service.
struct OAuth2ErrorResponse {
  std::string error;
  std::string error_description;

  void fields(json::Fields& f) {
    f.required("error", error);
    f.defaulted("error_description", error_description);
  }
};

}  // namespace talvo_sdk::user
