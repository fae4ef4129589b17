// What is done with a reply's body while it comes in, and so what a reply is worth that breaks off. Each kind of
// exchange has its type, and so have refusals:
//
//              counts with   its body
//   WholeBody  all of it     is kept
//   HeadOnly   its head      is read only where that soon brings back the connection
//   Streamed   all of it     goes to the receiver
//   Refusal    its head      is kept as far as it tells enough
//
// None is made before the head has come in whole: half a head is no reply.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "utils/http/message.h"

namespace talvo_sdk::http {

class Intake {
 public:
  virtual ~Intake() = default;

  // Called once, then for each part of the body. False ends the exchange with an error.
  virtual bool begin(const Head&) { return true; }
  virtual bool take(std::string_view data) = 0;
  // Whether what was kept is all that is wanted, whatever becomes of the rest.
  virtual bool is_settled() const { return false; }
  // Whether the rest isn't worth waiting for. Only a reply that is settled ever has enough.
  virtual bool has_enough() const { return false; }
  // What was kept.
  virtual std::string_view body() const { return {}; }
};

std::unique_ptr<Intake> make_intake(int status, Wanted wanted);

}  // namespace talvo_sdk::http
