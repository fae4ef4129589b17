// The operator types by the names that model files use for them.
#pragma once

#include <memory>
#include <string_view>
#include <unordered_map>

#include "operators/op.h"

namespace talvo::nn {

class OpRegistry {
 public:
  using Creator = std::shared_ptr<Op> (*)();

  // Filled on first use, only read afterwards.
  static const OpRegistry& getInstance();

  // Null when there is no such type.
  Creator find(std::string_view name) const;

 private:
  OpRegistry();

  // The name must last as long as the process.
  template <typename T>
  void op(std::string_view name) {
    creators_[name] = []() -> std::shared_ptr<Op> { return std::make_shared<T>(); };
  }

  std::unordered_map<std::string_view, Creator> creators_;
};

}  // namespace talvo::nn
