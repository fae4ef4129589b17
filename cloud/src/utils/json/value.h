// A JSON text taken apart for reading: Value is one value in it, Document holds them all.
//
// The text must be exactly one JSON value with nothing but blanks behind it, nested at most 128 deep. Members
// keep their order, and a key that stands twice is there twice, so that a record can refuse it.
//
// A read has one error, the first. Whoever meets a value that won't do calls fail() and goes on as if it were
// empty; the read as a whole then gives the error and no result. So readers need no checks of their own.
#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace talvo_sdk::json {

// Why a text could not be read: what is wrong with which key, and where. It holds no value from the text,
// since any value may be a secret and errors end up in logs; only the unknown text of an enumeration is
// quoted.
struct Error {
  std::string text;

  bool operator==(const Error&) const = default;
};

// Numbers without fraction and exponent are Negative (below zero) or Natural when they fit into 64 bits, all
// others are Real.
enum class Kind : std::uint8_t { Null, Boolean, Negative, Natural, Real, Text, Array, Object };

class Document;

// Cheap to copy. It and its texts live as long as the Document.
class Value {
 public:
  class Children;

  Kind kind() const;
  bool is_null() const { return kind() == Kind::Null; }
  std::string_view key() const;  // empty for what is not a member of an object

  // Each of these wants that kind of value. Any other fails the read and gives an empty result.
  bool boolean() const;
  double number() const;
  std::string_view text() const;
  template <typename Integer>
  Integer integer() const {
    using Limits = std::numeric_limits<Integer>;
    return static_cast<Integer>(integer(Limits::min(), Limits::max()));
  }
  Children elements() const;  // of an array
  Children members() const;   // of an object, each with its key

  // Fails the read, with the place of this value behind the message.
  void fail(std::string_view message) const;
  // Fails it because the kind is wrong: "invalid type: null, expected a string for `url`".
  void fail_type(std::string_view expected) const;
  bool failed() const;

 private:
  friend class Document;
  Value(Document& document, std::uint32_t index) : document_(&document), index_(index) {}
  std::uint64_t integer(std::int64_t lowest, std::uint64_t highest) const;
  Children children(Kind kind, std::string_view expected) const;

  Document* document_;
  std::uint32_t index_;
};

// The values inside an array or object, in order.
class Value::Children {
 public:
  class Iterator {
   public:
    explicit Iterator(Value at) : at_(at) {}
    const Value& operator*() const { return at_; }
    Iterator& operator++();
    bool operator!=(const Iterator& other) const { return at_.index_ != other.at_.index_; }

   private:
    Value at_;
  };

  Children(Iterator begin, Iterator end, std::size_t size) : begin_(begin), end_(end), size_(size) {}
  Iterator begin() const { return begin_; }
  Iterator end() const { return end_; }
  std::size_t size() const { return size_; }

 private:
  Iterator begin_, end_;
  std::size_t size_;
};

class Document {
 public:
  // The source must outlive the document. When it isn't JSON, error() says so and root() is null.
  explicit Document(std::string_view source);
  Document(const Document&) = delete;
  Document& operator=(const Document&) = delete;

  Value root() { return {*this, 0}; }
  const std::optional<Error>& error() const { return error_; }

 private:
  friend class Value;
  friend class Value::Children::Iterator;
  class Builder;

  struct Span {
    std::uint32_t begin, size;
  };
  // All values stand in one list in the order of the text: a container, then what is in it. 32 bytes each,
  // since a reply may hold millions of them. `next` is the place behind a value and all that is in it.
  struct Node {
    Kind kind = Kind::Null;
    std::uint32_t place = 0;  // in source_
    std::uint32_t next = 1;
    Span key{};  // in texts_
    union {
      std::uint64_t natural = 0;
      std::int64_t negative;
      double real;
      bool boolean;
      Span text;           // in texts_
      std::uint32_t size;  // of a container
    };
  };

  void fail(std::size_t place, std::string_view message);
  std::string_view text(Span span) const { return std::string_view(texts_).substr(span.begin, span.size); }

  std::string_view source_;
  std::string texts_;  // all keys and strings, without escapes
  std::vector<Node> nodes_;
  std::optional<Error> error_;
};

}  // namespace talvo_sdk::json
