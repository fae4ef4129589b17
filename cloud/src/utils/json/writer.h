// Writes compact JSON with the keys in the order given. Bytes that are not UTF-8 become U+FFFD.
//
// A value of any type is written by its write_json(Writer&, value), see json.h. This class is for the types
// that need a function of their own:
//
//   void write_json(json::Writer& out, const AuthToken& token) {
//     out.begin_object();
//     out.member("type", token.kind);
//     out.member("data", token.data);
//     out.end_object();
//   }
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace talvo_sdk::json {

class Writer {
 public:
  void null();
  void boolean(bool value);
  void integer(std::int64_t value);
  void natural(std::uint64_t value);
  void number(double value);
  void text(std::string_view value);

  void begin_array();
  void end_array();
  void begin_object();
  void key(std::string_view key);
  template <typename T>
  void member(std::string_view name, const T& value) {
    key(name);
    write_json(*this, value);
  }
  void end_object();

  // For the few values that have no JSON form. The first message becomes the error of try_write().
  void fail(std::string_view message);
  const std::string& error() const { return error_; }

  std::string take() { return std::move(text_); }

 private:
  void separate();

  std::string text_;
  std::string error_;
};

// The text as a JSON string, in quotation marks.
void append_quoted(std::string& out, std::string_view text);

// The fewest digits that read back as the same number. From 0.00001 to below 10^16 in plain form and never
// without a fraction (3.0), beyond that with an exponent (1.5e-7, 1e+16). What is not finite becomes null.
void append_number(std::string& out, double value);

// Compact JSON as people read it: a line for each value, two more spaces for each level.
std::string indented(std::string_view json);

}  // namespace talvo_sdk::json
