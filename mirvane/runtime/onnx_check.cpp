// See onnx_check.h. A model is a message of Protocol Buffers: a list of numbered fields, some of them messages
// again. The numbers are those of onnx.proto.
#include "runtime/onnx_check.h"

#include <cstdint>
#include <stdexcept>

namespace talvo::nn {
namespace {

constexpr unsigned kDeepest = 100;  // as for ONNX Runtime's own parser

enum Message { kModel, kTraining, kFunction, kGraph, kNode, kAttribute, kSparseTensor, kTensor };

struct Member {
  Message of;
  std::uint64_t field;
  Message is;
};

// Every way that leads to a tensor.
constexpr Member kMembers[] = {{kModel, 7, kGraph},
                               {kModel, 20, kTraining},
                               {kModel, 25, kFunction},
                               {kTraining, 1, kGraph},
                               {kTraining, 2, kGraph},
                               {kFunction, 7, kNode},
                               {kFunction, 11, kAttribute},
                               {kGraph, 1, kNode},
                               {kGraph, 5, kTensor},
                               {kGraph, 15, kSparseTensor},
                               {kNode, 5, kAttribute},
                               {kAttribute, 5, kTensor},
                               {kAttribute, 6, kGraph},
                               {kAttribute, 10, kTensor},
                               {kAttribute, 11, kGraph},
                               {kSparseTensor, 1, kTensor},
                               {kAttribute, 22, kSparseTensor},
                               {kAttribute, 23, kSparseTensor},
                               {kSparseTensor, 2, kTensor}};
constexpr std::uint64_t kExternalData = 13;  // of a tensor

void Require(bool sound) {
  if (!sound) throw std::runtime_error("the network is no ONNX model");
}

std::string_view Take(std::string_view& bytes, std::uint64_t size) {
  Require(size <= bytes.size());
  const std::string_view taken = bytes.substr(0, size);
  bytes.remove_prefix(size);
  return taken;
}

// Seven bits in each byte, the lowest first; the eighth says that more follow.
std::uint64_t TakeNumber(std::string_view& bytes) {
  std::uint64_t number = 0;
  for (unsigned shift = 0;; shift += 7) {
    Require(shift < 64);
    const auto byte = static_cast<unsigned char>(Take(bytes, 1)[0]);
    number |= std::uint64_t{byte & 0x7fU} << shift;
    if (byte < 0x80) return number;
  }
}

// Returns what may be a message; nothing for a number.
std::string_view TakeValue(std::string_view& bytes, std::uint64_t form) {
  switch (form) {
    case 0:
      TakeNumber(bytes);
      return {};
    case 2:
      return Take(bytes, TakeNumber(bytes));
    default:
      Require(form == 1 || form == 5);
      Take(bytes, form == 1 ? 8 : 4);
      return {};
  }
}

void CheckMessage(Message message, std::string_view bytes, unsigned depth) {
  Require(depth <= kDeepest);
  while (!bytes.empty()) {
    const std::uint64_t tag = TakeNumber(bytes);
    Require(tag >> 32 == 0);  // ONNX Runtime would drop the higher bits, and see another field
    const std::uint64_t field = tag >> 3;
    const std::string_view value = TakeValue(bytes, tag & 7);
    if (message == kTensor && field == kExternalData)
      throw std::runtime_error("the network keeps values outside itself");
    for (const Member& member : kMembers)
      if (member.of == message && member.field == field) CheckMessage(member.is, value, depth + 1);
  }
}

}  // namespace

void CheckNetwork(std::string_view model) {
  // With these letters ONNX Runtime would read the bytes in a format of its own.
  Require(model.size() < 8 || model.substr(4, 4) != "ORTM");
  CheckMessage(kModel, model, 0);
}

}  // namespace talvo::nn
