// What the account service puts around a record that it answers with. A few replies have an envelope of
// their own.
#pragma once

#include <string>

namespace talvo_sdk::user::v3 {

template <typename Data>
struct Envelope {
  std::string message;  // for people
  Data data;

  // A template, so that records need no JSON in their headers.
  template <typename Fields>
  void fields(Fields& f) {
    f.required("message", message);
    f.required("data", data);
  }
};

}  // namespace talvo_sdk::user::v3
