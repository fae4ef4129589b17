// In place of OpenVINO: sums and products of inputs and constants.
//
// It knows the layers Parameter, Const, Add, Multiply and Result, reckons in f32, and wants every shape
// fixed; only a size of 0 takes what it is given. A value of one element serves every position of the other.
// It refuses a model with any other layer.
#include <algorithm>
#include <charconv>
#include <cstring>
#include <deque>
#include <functional>
#include <map>
#include <stdexcept>

#include <pugixml.hpp>

#include "openvino/ov_backend.h"

namespace talvo::openvino {
namespace {

// A damaged model can claim any size.
constexpr std::int64_t kMostElements = std::int64_t{1} << 24;
constexpr std::size_t kLongestXml = 16 << 20;

std::runtime_error Refusal(const std::string& reason) {
  return std::runtime_error("OpenVINO stand-in: " + reason);
}

// The numbers or names between the commas.
std::vector<std::string_view> Split(std::string_view text) {
  std::vector<std::string_view> parts;
  while (!text.empty()) {
    parts.push_back(text.substr(0, text.find(',')));
    text.remove_prefix(std::min(parts.back().size() + 1, text.size()));
  }
  return parts;
}

std::vector<std::int64_t> ParseShape(std::string_view text) {
  std::vector<std::int64_t> shape;
  for (const std::string_view size : Split(text)) {
    std::int64_t& number = shape.emplace_back(-1);
    if (std::from_chars(size.data(), size.data() + size.size(), number).ec != std::errc() || number < 0)
      throw Refusal("a shape is not fixed");
  }
  return shape;
}

std::size_t Count(const OvTensor& tensor) {
  std::int64_t count = 1;
  for (const std::int64_t size : tensor.shape) {
    if (size > 0 && count > kMostElements / size) throw Refusal("a tensor is too large");
    count *= size;
  }
  return static_cast<std::size_t>(count);
}

std::size_t ByteSize(const OvTensor& tensor) {
  static const std::map<std::string, std::size_t> element_sizes = {{"f16", 2}, {"f32", 4}, {"i64", 8}};
  const auto found = element_sizes.find(tensor.element_type);
  if (found == element_sizes.end()) throw Refusal("unknown element type " + tensor.element_type);
  return Count(tensor) * found->second;
}

// The floats of a tensor, which may lie at any address, or its only one over and over.
class Floats {
 public:
  explicit Floats(const OvTensor& tensor)
      : bytes_(static_cast<const char*>(tensor.data)), step_(Count(tensor) == 1 ? 0 : sizeof(float)) {}
  float operator[](std::size_t index) const {
    float value;
    std::memcpy(&value, bytes_ + index * step_, sizeof value);
    return value;
  }

 private:
  const char* bytes_;
  std::size_t step_;
};

struct Layer {
  std::size_t index;
  std::string type;
  std::vector<std::string> names;     // of the value
  std::vector<const Layer*> sources;  // all of them earlier layers
  OvTensor value;
  std::vector<float> memory;  // of the value, unless it lies with the caller or in the weights
};

template <typename Function>
void Combine(Layer& layer, Function function) {
  if (layer.sources.size() != 2) throw Refusal("a sum or product without two sources");
  const OvTensor& first = layer.sources[0]->value;
  const OvTensor& second = layer.sources[1]->value;
  const OvTensor& longer = Count(first) == 1 ? second : first;
  const std::size_t count = Count(longer);
  if (first.element_type != "f32" || second.element_type != "f32" ||
      (Count(second) != count && Count(second) != 1))
    throw Refusal("a sum or product of values that don't fit together");
  layer.memory.resize(count);
  const Floats a(first), b(second);
  for (std::size_t i = 0; i < count; ++i) layer.memory[i] = function(a[i], b[i]);
  layer.value = {"f32", longer.shape, layer.memory.data()};
}

std::size_t IndexOf(const std::vector<OvPort>& ports, const std::string& name) {
  const auto found = std::ranges::find(ports, name, &OvPort::name);
  if (found == ports.end()) throw Refusal("no input or output " + name);
  return static_cast<std::size_t>(found - ports.begin());
}

class StandIn : public OvBackend {
 public:
  StandIn(std::string_view xml, std::string_view weights) {
    pugi::xml_document document;
    if (xml.size() > kLongestXml || !document.load_buffer(xml.data(), xml.size()))
      throw Refusal("the model is not XML");
    const pugi::xml_node net = document.child("net");
    for (const pugi::xml_node node : net.child("layers").children("layer")) AddLayer(node, weights);
    for (const pugi::xml_node edge : net.child("edges").children("edge")) AddEdge(edge);
    StandIn::Infer();  // finds what doesn't fit together
    for (Layer& layer : layers_) {
      // The value of an input that is an output as well has the names of both.
      if (layer.type == "Parameter") {
        inputs_.push_back({layer.names.front(), layer.value.element_type, layer.value.shape});
        parameters_.push_back(&layer);
      } else if (layer.type == "Result") {
        const Layer& source = *layer.sources.at(0);
        outputs_.push_back({source.names.back(), source.value.element_type, source.value.shape});
        results_.push_back(&source);
      }
    }
  }

  const std::vector<OvPort>& Inputs() const override { return inputs_; }
  const std::vector<OvPort>& Outputs() const override { return outputs_; }

  void SetInput(const std::string& name, const OvTensor& tensor) override {
    const std::size_t index = IndexOf(inputs_, name);
    const auto fits = [](std::int64_t size, std::int64_t declared) {
      return declared == 0 || size == declared;
    };
    if (tensor.element_type != inputs_[index].element_type ||
        !std::ranges::equal(tensor.shape, inputs_[index].shape, fits))
      throw Refusal("a tensor doesn't fit the input " + name);
    parameters_[index]->value = tensor;
  }

  void Infer() override {
    for (Layer& layer : layers_) {
      if (layer.type == "Add") Combine(layer, std::plus<float>());
      if (layer.type == "Multiply") Combine(layer, std::multiplies<float>());
    }
  }

  OvTensor Output(const std::string& name) const override { return results_[IndexOf(outputs_, name)]->value; }

 private:
  void AddLayer(const pugi::xml_node& node, std::string_view weights) {
    Layer& layer = layers_.emplace_back();
    layer.index = layers_.size();
    layer.type = node.attribute("type").value();
    const std::string_view names = node.child("output").child("port").attribute("names").value();
    for (const std::string_view name : Split(names)) layer.names.emplace_back(name);
    if (layer.names.empty()) layer.names.push_back(node.attribute("name").value());
    by_id_[node.attribute("id").value()] = &layer;

    const pugi::xml_node data = node.child("data");
    layer.value = {data.attribute("element_type").value(), ParseShape(data.attribute("shape").value())};
    if (layer.type == "Parameter") {
      layer.memory.resize(ByteSize(layer.value) / sizeof(float) + 1);
      layer.value.data = layer.memory.data();
    } else if (layer.type == "Const") {
      const std::size_t offset = data.attribute("offset").as_ullong();
      if (offset > weights.size() || ByteSize(layer.value) > weights.size() - offset)
        throw Refusal("a constant lies outside the weights");
      layer.value.data = weights.data() + offset;
    } else if (layer.type != "Add" && layer.type != "Multiply" && layer.type != "Result") {
      throw Refusal("can't run a layer " + layer.type);
    }
  }

  // Sums and products don't care which source is the first.
  void AddEdge(const pugi::xml_node& edge) {
    const auto source = by_id_.find(edge.attribute("from-layer").value());
    const auto reader = by_id_.find(edge.attribute("to-layer").value());
    if (source == by_id_.end() || reader == by_id_.end() || source->second->index >= reader->second->index)
      throw Refusal("a layer reads one that does not come before it");
    reader->second->sources.push_back(source->second);
  }

  std::deque<Layer> layers_;  // never move
  std::map<std::string, Layer*> by_id_;
  std::vector<OvPort> inputs_, outputs_;
  std::vector<Layer*> parameters_;
  std::vector<const Layer*> results_;
};

}  // namespace

std::unique_ptr<OvBackend> CompileOvModel(std::string_view xml, std::string_view weights, int) {
  return std::make_unique<StandIn>(xml, weights);
}

}  // namespace talvo::openvino
