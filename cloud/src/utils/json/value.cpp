// Parses a text with nlohmann-json's event interface and gives out its values.
#include "utils/json/value.h"

#include <algorithm>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace talvo_sdk::json {
namespace {

// Deep enough for any real document, and shallow enough for code that walks one by recursion.
constexpr std::size_t kDeepest = 128;

constexpr std::string_view kKindNames[] = {"null",   "boolean", "integer", "integer",
                                           "number", "string",  "array",   "object"};

// The characters of the source, for a parser that reads one at a time and doesn't tell how far it has come.
struct Cursor {
  using iterator_category = std::input_iterator_tag;
  using value_type = char;
  using difference_type = std::ptrdiff_t;
  using pointer = const char*;
  using reference = char;

  const char* at;
  const char** reached;

  // The parser takes a NUL for the end of its input; as another control character it is the fault that it is.
  char operator*() const { return *at ? *at : '\1'; }
  Cursor& operator++() {
    *reached = ++at;
    return *this;
  }
  bool operator==(const Cursor& other) const { return at == other.at; }
};

}  // namespace

// Takes the parser's events and adds a node for each value.
class Document::Builder : public nlohmann::json_sax<nlohmann::json> {
 public:
  explicit Builder(Document& document) : document_(document), reached_(document.source_.data()) {}

  void run() {
    const std::string_view source = document_.source_;
    nlohmann::json::sax_parse(Cursor{source.data(), &reached_},
                              Cursor{source.data() + source.size(), &reached_}, this);
  }

  bool null() override {
    add(Kind::Null);
    return true;
  }
  bool boolean(bool value) override {
    add(Kind::Boolean).boolean = value;
    return true;
  }
  bool number_integer(std::int64_t value) override {
    if (value >= 0) return number_unsigned(static_cast<std::uint64_t>(value));
    add(Kind::Negative).negative = value;
    return true;
  }
  bool number_unsigned(std::uint64_t value) override {
    add(Kind::Natural).natural = value;
    return true;
  }
  bool number_float(double value, const std::string&) override {
    add(Kind::Real).real = value;
    return true;
  }
  bool string(std::string& value) override {
    add(Kind::Text).text = keep(value);
    return true;
  }
  bool binary(nlohmann::json::binary_t&) override { return false; }

  bool start_object(std::size_t) override { return open(Kind::Object); }
  bool start_array(std::size_t) override { return open(Kind::Array); }
  bool end_object() override { return close(); }
  bool end_array() override { return close(); }
  bool key(std::string& value) override {
    next_key_ = keep(value);
    token_end_ = reached_;
    return true;
  }

  // The exception's own text is of no use: it quotes the source.
  bool parse_error(std::size_t position, const std::string&, const nlohmann::json::exception&) override {
    const bool complete = !document_.nodes_.empty() && open_.empty();
    document_.fail(position == 0 ? 0 : position - 1, complete ? "trailing characters" : "invalid JSON");
    return false;
  }

 private:
  Node& add(Kind kind) {
    if (!open_.empty()) ++document_.nodes_[open_.back()].size;
    // The value begins behind the token before it, not counting what separates the two.
    const std::size_t begin = document_.source_.find_first_not_of(" \t\r\n,:", place(token_end_));
    Node& node = document_.nodes_.emplace_back();
    node.kind = kind;
    node.place = static_cast<std::uint32_t>(begin);
    node.next = static_cast<std::uint32_t>(document_.nodes_.size());
    node.key = std::exchange(next_key_, {});
    token_end_ = reached_;
    return node;
  }

  bool open(Kind kind) {
    add(kind);
    open_.push_back(document_.nodes_.size() - 1);
    if (open_.size() <= kDeepest) return true;
    document_.fail(document_.nodes_.back().place, "nested too deep");
    return false;
  }

  bool close() {
    document_.nodes_[open_.back()].next = static_cast<std::uint32_t>(document_.nodes_.size());
    open_.pop_back();
    token_end_ = reached_;
    return true;
  }

  Span keep(const std::string& text) {
    const Span span{static_cast<std::uint32_t>(document_.texts_.size()),
                    static_cast<std::uint32_t>(text.size())};
    document_.texts_ += text;
    return span;
  }

  std::size_t place(const char* at) const { return static_cast<std::size_t>(at - document_.source_.data()); }

  Document& document_;
  const char* reached_;
  const char* token_end_ = reached_;
  Span next_key_{};
  std::vector<std::size_t> open_;  // the containers around the next value
};

Document::Document(std::string_view source) : source_(source) {
  if (source.size() > std::numeric_limits<std::uint32_t>::max()) {
    fail(0, "too long");
  } else {
    Builder(*this).run();
  }
  if (error_) nodes_.assign(1, Node());
}

void Document::fail(std::size_t place, std::string_view message) {
  if (error_) return;
  const std::string_view before = source_.substr(0, place);
  const auto line = 1 + std::count(before.begin(), before.end(), '\n');
  const auto column = before.size() - (before.rfind('\n') + 1) + 1;
  error_ = Error{fmt::format("{} at line {} column {}", message, line, column)};
}

Kind Value::kind() const {
  return document_->nodes_[index_].kind;
}

std::string_view Value::key() const {
  return document_->text(document_->nodes_[index_].key);
}

bool Value::boolean() const {
  if (kind() == Kind::Boolean) return document_->nodes_[index_].boolean;
  fail_type("a boolean");
  return false;
}

double Value::number() const {
  const Document::Node& node = document_->nodes_[index_];
  switch (node.kind) {
    case Kind::Real:
      return node.real;
    case Kind::Negative:
      return static_cast<double>(node.negative);
    case Kind::Natural:
      return static_cast<double>(node.natural);
    default:
      fail_type("a number");
      return 0;
  }
}

std::string_view Value::text() const {
  if (kind() == Kind::Text) return document_->text(document_->nodes_[index_].text);
  fail_type("a string");
  return {};
}

// The bits of the integer, for the caller to take as the type whose bounds it gave.
std::uint64_t Value::integer(std::int64_t lowest, std::uint64_t highest) const {
  const Document::Node& node = document_->nodes_[index_];
  if (node.kind == Kind::Natural && node.natural <= highest) return node.natural;
  if (node.kind == Kind::Negative && node.negative >= lowest)
    return static_cast<std::uint64_t>(node.negative);
  fail_type(fmt::format("an integer from {} to {}", lowest, highest));
  return 0;
}

Value::Children Value::elements() const {
  return children(Kind::Array, "an array");
}

Value::Children Value::members() const {
  return children(Kind::Object, "an object");
}

Value::Children Value::children(Kind wanted, std::string_view expected) const {
  const Document::Node& node = document_->nodes_[index_];
  const Children::Iterator end(Value(*document_, node.next));
  if (node.kind == wanted) return {Children::Iterator(Value(*document_, index_ + 1)), end, node.size};
  fail_type(expected);
  return {end, end, 0};
}

void Value::fail(std::string_view message) const {
  document_->fail(document_->nodes_[index_].place, message);
}

void Value::fail_type(std::string_view expected) const {
  const std::string_view name = key();
  fail(fmt::format("invalid type: {}, expected {}{}", kKindNames[static_cast<int>(kind())], expected,
                   name.empty() ? "" : fmt::format(" for `{}`", name)));
}

bool Value::failed() const {
  return document_->error_.has_value();
}

Value::Children::Iterator& Value::Children::Iterator::operator++() {
  at_.index_ = at_.document_->nodes_[at_.index_].next;
  return *this;
}

}  // namespace talvo_sdk::json
