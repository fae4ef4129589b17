// For this folder's own tests.
#pragma once

#include <string>
#include <string_view>

#include "utils/json/json.h"

namespace talvo_sdk::user::v3 {

// The record's text for the log, or why it could not be read.
template <typename Record>
std::string read_text(std::string_view reply) {
  const auto record = json::read<Record>(reply);
  return record ? json::debug(*record) : record.error().text;
}

template <typename Record>
std::string read_record(const json::Any& reply) {
  return read_text<Record>(reply.dump());
}

inline json::Any without(json::Any record, const char* key) {
  record.erase(key);
  return record;
}

}  // namespace talvo_sdk::user::v3
