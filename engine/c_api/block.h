// Makes C records, each with all that it points to in one piece of memory:
//
//   const UniqueRecord<talvo_sdk_result> result = MakeRecord(SdkResult{.success = true});
//
// A record is built twice by the same code: first without memory, which shows how much it takes, then in a
// piece of that size. The one allocation fails before there is anything to clean up.
//
// How a record looks in C is told by a function ToC() beside it, which hands each field to the block:
//
//   talvo_group_info ToC(const GroupInfo& group, Block& block) {
//     return {.id = block(group.id), .name = block(group.name)};
//   }
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <new>
#include <optional>
#include <string>
#include <type_traits>
#include <vector>

namespace talvo::c_api {

class Block {
 public:
  Block() = default;  // measures
  explicit Block(void* memory) : memory_(static_cast<std::byte*>(memory)) {}

  std::size_t Size() const { return size_; }

  // Each returns what stands in the record for the field. Pointers are null for what is absent, for empty
  // lists, and while the block measures.
  template <typename Value>
  auto operator()(const Value& value) {
    if constexpr (std::is_arithmetic_v<Value>) {
      return value;
    } else if constexpr (std::is_enum_v<Value>) {
      return static_cast<std::int32_t>(value);
    } else {
      return ToC(value, *this);
    }
  }
  const char* operator()(const std::string& text) {
    const std::size_t size = text.size() + 1;
    char* const copy = Reserve<char>(size);
    if (copy) std::memcpy(copy, text.c_str(), size);
    return copy;
  }
  const char* operator()(const std::optional<std::string>& text) { return text ? (*this)(*text) : nullptr; }
  template <typename Value>
  auto operator()(const std::optional<Value>& value) {
    return Copy(value ? &*value : nullptr, value ? 1 : 0);
  }
  template <typename Value>
  auto operator()(const std::vector<Value>& values) {
    return Copy(values.data(), values.size());
  }

  // An array of the values' C forms.
  template <typename Value>
  auto Copy(const Value* values, std::size_t count) {
    using Item = decltype((*this)(*values));
    Item* const items = Reserve<Item>(count);
    for (std::size_t i = 0; i < count; ++i) {
      const Item item = (*this)(values[i]);
      if (items) items[i] = item;
    }
    return items;
  }

 private:
  template <typename Item>
  Item* Reserve(std::size_t count) {
    if (count == 0) return nullptr;
    const std::size_t begin = (size_ + alignof(Item) - 1) / alignof(Item) * alignof(Item);
    size_ = begin + count * sizeof(Item);
    return memory_ ? reinterpret_cast<Item*>(memory_ + begin) : nullptr;
  }

  std::byte* memory_ = nullptr;
  std::size_t size_ = 0;
};

struct FreeRecord {
  void operator()(void* record) const { ::operator delete(record); }
};

// A C host may take the pointer out and give it back to FreeRecord.
template <typename Record>
using UniqueRecord = std::unique_ptr<Record, FreeRecord>;

// Throws std::bad_alloc.
template <typename Value>
auto MakeRecords(const Value* values, std::size_t count) {
  Block measured;
  using Record = std::remove_pointer_t<decltype(measured.Copy(values, count))>;
  measured.Copy(values, count);
  UniqueRecord<Record> records(static_cast<Record*>(::operator new(measured.Size())));
  Block(records.get()).Copy(values, count);
  return records;
}

template <typename Value>
auto MakeRecord(const Value& value) {
  return MakeRecords(&value, 1);
}

inline UniqueRecord<char> MakeRecord(const std::string& text) {
  return MakeRecords(text.c_str(), text.size() + 1);
}

}  // namespace talvo::c_api
