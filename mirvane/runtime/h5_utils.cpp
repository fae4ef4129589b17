// See h5_utils.h.
#include "runtime/h5_utils.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include <fcntl.h>

#include "h5_check/structure.h"
#include "runtime/h5_chunks.h"
#include "runtime/h5_variable_text.h"
#include "runtime/log.h"
#include "runtime/release_assert.h"

namespace talvo::nn {
namespace {

// A damaged file can claim any size. No network has more bytes than this, and gzip packs 1032 to 1 at best.
constexpr std::size_t kMostBytes = std::size_t{1} << 31;
constexpr std::size_t kBestPacking = 1032;
// Elements are numbers or short texts. HDF5 takes memory for one before it looks whether the file holds it.
constexpr std::size_t kLargestElement = 1 << 16;

// Too large a claim and a failed read give the same text on purpose of the caller:
// h5_structure_test.cpp accepts it for a damaged dataset.
std::runtime_error ReadError() {
  return std::runtime_error("Failed to read dataset");
}

// What can come out of the file of a dataset or attribute.
std::size_t MostBytes(hid_t object) {
  // H5Iget_file_id hands out an id of its own, which has to be closed here, or the file would stay
  // open after its owner let go of it.
  const H5Id<&H5Fclose> file(H5Iget_file_id(object));
  hsize_t size = 0;
  H5Fget_filesize(file.id, &size);
  // The cap comes before the multiplication, so the product can't overflow. A file of 1000 bytes
  // may yield 1,032,000 bytes; from 2,080,895 bytes on the answer stays at 2,147,483,640, just
  // under kMostBytes.
  return std::min<std::size_t>(size, kMostBytes / kBestPacking) * kBestPacking;
}

// The number of elements in all dimensions, if there can be that many.
std::size_t CheckedCount(hid_t object, const std::vector<hsize_t>& extents, std::size_t element_size,
                         const std::runtime_error& too_large) {
  // Has to come first: the loop divides by each extent. It also lets an empty dataset through
  // whatever its other extents claim.
  if (std::ranges::count(extents, 0) > 0) return 0;
  std::size_t most = MostBytes(object) / std::max<std::size_t>(element_size, 1);
  std::size_t count = 1;
  // The product of count and most never exceeds the first value of most, so count can't wrap. With
  // 4-byte elements in a file of 1000 bytes, most starts at 258,000: extents of 1000 and 258 pass,
  // while 1000 and 259 throw, since most is down to 258 by then. Without extents, as for a scalar,
  // the count is 1.
  for (const hsize_t extent : extents) {
    if (extent > most) throw too_large;
    count *= extent;
    most /= extent;
  }
  return count;
}

// A dataset that is open as long as this object lives, with its extents read once at the start.
// Reading goes through Count, which bounds the memory, then Check, which looks at the element type
// and the chunks, and only then H5Dread. The overload that takes a pointer leaves out Count, so
// its callers have to provide the room themselves.
class Dataset {
 public:
  // Takes over the id. dataset_ is declared before space_, so it already owns the id when the
  // space is asked for.
  explicit Dataset(hid_t opened) : dataset_(opened), space_(H5Dget_space(opened)) {
    const int rank = H5Sget_simple_extent_ndims(space_.id);
    // A negative rank would turn into a huge size in the cast below.
    if (rank < 0) throw ReadError();
    extents_.resize(static_cast<std::size_t>(rank));
    H5Sget_simple_extent_dims(space_.id, extents_.data(), nullptr);
  }
  Dataset(hid_t location, const char* name) : Dataset(H5Dopen2(location, name, H5P_DEFAULT)) {}

  hid_t id() const { return dataset_.id; }
  const std::vector<hsize_t>& extents() const { return extents_; }
  std::size_t rank() const { return extents_.size(); }
  // Returns a new id, which the caller has to close.
  hid_t stored_type() const { return H5Dget_type(dataset_.id); }

  // The number of elements, if the file can hold so many.
  std::size_t Count(std::size_t element_size) const {
    return CheckedCount(dataset_.id, extents_, element_size, ReadError());
  }
  // All elements in storage order, converted to the memory type, in a std::vector or std::string.
  template <typename Buffer>
  Buffer Read(hid_t memory_type) const {
    Buffer elements;
    // Count throws before any memory is taken. It goes by the size of the buffer's element, so
    // that has to be the size of memory_type too: 4 bytes for float and H5T_NATIVE_FLOAT.
    elements.resize(Count(sizeof(elements[0])));
    Read(memory_type, elements.data());
    return elements;
  }
  // The buffer needs room for all elements in the memory type; nothing here can check that.
  void Read(hid_t memory_type, void* elements) const {
    const h5::Chunks chunks = Check(memory_type, elements);
    // The chunk check has already put the elements into the buffer, so there is nothing left for
    // H5Dread.
    if (chunks == h5::Chunks::kRead) return;
    if (chunks == h5::Chunks::kDamaged ||
        H5Dread(dataset_.id, memory_type, H5S_ALL, H5S_ALL, H5P_DEFAULT, elements) < 0)
      throw ReadError();
  }

 private:
  // The structure of the file was checked when it was opened; this is about what is read only now.
  h5::Chunks Check(hid_t memory_type, void* elements) const {
    const H5Id<&H5Tclose> stored(stored_type());
    // HDF5 returns 0 when it can't tell the size, so 0 is refused below along with sizes over
    // 65,536.
    const std::size_t element_size = H5Tget_size(stored.id);
    if (element_size == 0 || element_size > kLargestElement || h5::IsEnumeration(stored.id))
      return h5::Chunks::kDamaged;
    // Only data in one piece has an offset. HDF5 gives HADDR_UNDEF for chunks, but also where no
    // storage was allocated yet, so the layout is asked for below.
    const bool in_one_piece = H5Dget_offset(dataset_.id) != HADDR_UNDEF;
    if (in_one_piece || std::ranges::count(extents_, 0) > 0) return h5::Chunks::kSound;
    const H5Id<&H5Pclose> creation(H5Dget_create_plist(dataset_.id));
    if (H5Pget_layout(creation.id) != H5D_CHUNKED) return h5::Chunks::kSound;
    // When the types are equal the stored bytes are what the caller wants, and the check may write
    // them straight to the buffer. Otherwise it gets null, and H5Dread does the conversion. An
    // error from H5Tequal is negative and counts as unequal.
    char* const bytes = H5Tequal(stored.id, memory_type) > 0 ? static_cast<char*>(elements) : nullptr;
    return h5::CheckChunks(dataset_.id, extents_, MostBytes(dataset_.id), bytes);
  }

  const H5Id<&H5Dclose> dataset_;
  const H5Id<&H5Sclose> space_;
  // One for each dimension; empty for a scalar.
  std::vector<hsize_t> extents_;
};

// There is no general definition, so a type without a specialization doesn't build. loadInt64
// relies on std::int64_t being one of those below, which is long on 64-bit Linux.
template <typename T>
hid_t getH5NativeType();
template <>
hid_t getH5NativeType<float>() {
  return H5T_NATIVE_FLOAT;
}
template <>
hid_t getH5NativeType<int>() {
  return H5T_NATIVE_INT;
}
template <>
hid_t getH5NativeType<long>() {
  return H5T_NATIVE_LONG;
}

template <typename T>
T LoadScalar(hid_t location, const char* name, const char* kind) {
  try {
    const Dataset dataset(location, name);
    const std::size_t rank = dataset.rank();
    // Read fills in as many elements as the dataset has, and there is room for one. A dataset with
    // the single extent 1 has rank 1 and is no scalar here.
    RELEASE_ASSERT(rank == 0);
    T value = 0;
    dataset.Read(getH5NativeType<T>(), &value);
    return value;
  } catch (const std::runtime_error&) {
    LogError("failed to load {} '{}'", kind, name);
    throw;
  }
}

// A text of fixed width needs no NUL when it fills the width: of 4 characters, "ab" with two NULs
// gives "ab", and "abcd" stays whole.
std::string TextOf(const char* characters, std::size_t most) {
  return std::string(characters, strnlen(characters, most));
}

// Programs that the host starts while a model loads would keep its file open.
void KeepFromChildren(hid_t file) {
  void* descriptor = nullptr;
  if (H5Fget_vfd_handle(file, H5P_DEFAULT, &descriptor) < 0) return;
  // For a file opened with the default driver, HDF5's handle is a pointer to its int descriptor;
  // another driver may keep something else there.
  fcntl(*static_cast<const int*>(descriptor), F_SETFD, FD_CLOEXEC);
}

}  // namespace

// The check has to come before H5Fopen, which already parses parts of the structure. When it
// throws, HDF5 has not touched the file.
H5Id<&H5Fclose> openModelFile(const std::string& path) {
  CheckStructure(path);
  const hid_t file = H5Fopen(path.c_str(), H5F_ACC_RDONLY, H5P_DEFAULT);
  if (file >= 0) KeepFromChildren(file);
  return H5Id<&H5Fclose>(file);
}

H5Id<&H5Gclose> openGroup(hid_t location, const std::string& name) {
  return H5Id<&H5Gclose>(H5Gopen2(location, name.c_str(), H5P_DEFAULT));
}

// Asks twice, first for the length and then for the name. The index counts in HDF5's native order,
// which need not be alphabetical.
std::string memberName(hid_t group, hsize_t index) {
  const auto read = [&](char* name, std::size_t size) {
    const ssize_t length =
        H5Lget_name_by_idx(group, ".", H5_INDEX_NAME, H5_ITER_NATIVE, index, name, size, H5P_DEFAULT);
    if (length < 0) throw std::runtime_error("Invalid hdf5 id");
    return static_cast<std::size_t>(length);
  };
  std::string name(read(nullptr, 0), '\0');
  // HDF5 writes a final NUL and counts it in the size of the buffer: a name of 5 characters needs
  // 6. The NUL lands on the terminator that std::string keeps anyway.
  read(name.data(), name.size() + 1);
  return name;
}

// An error is negative and counts as absent, too.
bool has_parameter(hid_t location, const char* name) {
  return H5Lexists(location, name, H5P_DEFAULT) > 0;
}

float loadFloat(hid_t location, const char* name) {
  return LoadScalar<float>(location, name, "float");
}

// The default is for a missing link only; a value that is there but can't be read still throws.
float loadDefaultFloat(hid_t location, const char* name, float absent) {
  return has_parameter(location, name) ? loadFloat(location, name) : absent;
}

std::int64_t loadInt64(hid_t location, const char* name) {
  return LoadScalar<std::int64_t>(location, name, "int64");
}

std::int64_t loadDefaultInt64(hid_t location, const char* name, std::int64_t absent) {
  return has_parameter(location, name) ? loadInt64(location, name) : absent;
}

std::string readDatasetBytes(hid_t location, const char* name) {
  const Dataset dataset(location, name);
  const std::size_t rank = dataset.rank();
  RELEASE_ASSERT(rank == 1);
  return dataset.Read<std::string>(H5T_NATIVE_UINT8);
}

std::string loadCompressedString(hid_t location, const char* name, std::size_t longest) {
  try {
    const Dataset dataset(location, name);
    const std::size_t rank = dataset.rank();
    RELEASE_ASSERT(rank == 1);
    // One more for a final NUL, which is part of the returned text and counts towards longest: 10
    // stored bytes make 11, so a limit of 10 refuses them.
    const std::size_t size = dataset.Count(1) + 1;
    if (size > longest) throw ReadError();
    std::string text(size, '\0');
    dataset.Read(H5T_NATIVE_UINT8, text.data());
    return text;
  } catch (const std::runtime_error&) {
    LogError("failed to load string '{}'", name);
    throw;
  }
}

NetworkBytes loadOnnxModelGraph(hid_t location, const char* name) {
  const hid_t opened = H5Dopen2(location, name, H5P_DEFAULT);
  if (opened < 0) throw std::runtime_error("Failed to open dataset");
  const Dataset dataset(opened);
  const H5Id<&H5Tclose> type(dataset.stored_type());
  if (H5Tget_class(type.id) != H5T_INTEGER || H5Tget_size(type.id) != 1)
    throw std::runtime_error("Unexpected datatype in dataset");
  if (dataset.rank() != 1) throw std::runtime_error("Dataset must be 1D for loadOnnxModelGraph");
  // There is a first extent only because the rank was checked above.
  if (dataset.extents()[0] == 0) throw std::runtime_error("Dataset size is zero");
  NetworkBytes bytes(dataset.Count(1));
  dataset.Read(H5T_NATIVE_UINT8, bytes.data());
  return bytes;
}

std::vector<std::vector<float>> loadMatrix(hid_t location, const char* name) {
  const Dataset dataset(location, name);
  const std::size_t rank = dataset.rank();
  RELEASE_ASSERT(rank == 2);
  // Rows take memory even when they are empty.
  const std::size_t rows =
      CheckedCount(dataset.id(), {dataset.extents()[0]}, sizeof(std::vector<float>), ReadError());
  const std::size_t cols = dataset.extents()[1];
  try {
    const auto elements = dataset.Read<std::vector<float>>(H5T_NATIVE_FLOAT);
    std::vector<std::vector<float>> matrix(rows);
    for (std::size_t row = 0; row < rows; ++row) {
      // Rows follow each other in storage: with 4 columns, row 2 takes elements 8 to 11.
      const auto first = elements.begin() + static_cast<std::ptrdiff_t>(row * cols);
      matrix[row].assign(first, first + static_cast<std::ptrdiff_t>(cols));
    }
    return matrix;
  } catch (const std::runtime_error&) {
    LogError("failed to load matrix '{}'", name);
    throw;
  }
}

template <typename T>
std::vector<T> loadVector(hid_t location, const char* name) {
  const Dataset dataset(location, name);
  const std::size_t rank = dataset.rank();
  RELEASE_ASSERT(rank == 1);
  // Opening and the rank check stand outside, so only a failed read is logged here.
  try {
    return dataset.Read<std::vector<T>>(getH5NativeType<T>());
  } catch (const std::runtime_error&) {
    LogError("failed to load vector '{}'", name);
    throw;
  }
}

// The template is defined in this file, so other files can use just these types. A new one needs a
// line here and a getH5NativeType.
template std::vector<long> loadVector(hid_t, const char*);
template std::vector<float> loadVector(hid_t, const char*);
template std::vector<int> loadVector(hid_t, const char*);

namespace h5 {
namespace {

// Too large a size throws, while a failed read returns nothing. The attribute is read in its own
// type, so its storage size is the room that it needs.
std::optional<std::string> ReadFixedText(hid_t attribute, hid_t type) {
  const hsize_t size = H5Aget_storage_size(attribute);
  CheckedCount(attribute, {size}, 1, std::runtime_error("Could not allocate memory."));
  std::string text(size, '\0');
  if (H5Aread(attribute, type, text.data()) < 0) return std::nullopt;
  return text;
}

}  // namespace

bool IsEnumeration(hid_t type) {
  return H5Tget_class(type) == H5T_ENUM;
}

std::string retrieve_string_attribute(hid_t object, const char* name) {
  LogTrace("retreiving string attribute named: `{}`", name);
  // Only 0 means absent. An error is negative and must not pass for a missing attribute, for which
  // the overload below would return its default.
  if (H5Aexists(object, name) == 0) {
    LogTrace("could not find attribute named: `{}`", name);
    throw std::out_of_range("Attribute was not found.");
  }
  const H5Id<&H5Aclose> attribute(H5Aopen(object, name, H5P_DEFAULT));
  const H5Id<&H5Tclose> type(H5Aget_type(attribute.id));
  const H5Id<&H5Sclose> space(H5Aget_space(attribute.id));
  const bool variable = H5Tis_variable_str(type.id) > 0;
  // A list of texts would be read as a list of pointers.
  if (H5Tget_class(type.id) != H5T_STRING || (variable && H5Sget_simple_extent_npoints(space.id) > 1)) {
    LogError("attribute named: `{}` has wrong type", name);
    throw std::runtime_error("Attribute is not a string.");
  }
  const std::optional<std::string> stored =
      variable ? ReadVariableText(attribute.id) : ReadFixedText(attribute.id, type.id);
  if (!stored) {
    LogError("failed to read attribute named: `{}`", name);
    throw std::runtime_error("Failed to read attribute.");
  }
  std::string text = stored->c_str();  // ends at the first NUL
  LogTrace("value for attribute `{}` is `{}`", name, text);
  return text;
}

// Relies on std::out_of_range meaning absence alone: a wrong type or a failed read is a
// std::runtime_error and goes through to the caller.
std::string retrieve_string_attribute(hid_t object, const char* name, const std::string& absent) {
  try {
    return retrieve_string_attribute(object, name);
  } catch (const std::out_of_range&) {
    return absent;
  }
}

std::vector<std::tuple<std::string, std::string>> retrieve_string_tableX2_dataset(hid_t location,
                                                                                  const char* name) {
  if (H5Lexists(location, name, H5P_DEFAULT) == 0) return {};
  const Dataset dataset(location, name);
  const H5Id<&H5Tclose> type(dataset.stored_type());
  if (H5Tget_class(type.id) != H5T_STRING) throw std::runtime_error("not a string dataset");
  // Texts of variable length are read as pointers, which the cells below would take for
  // characters.
  if (H5Tis_variable_str(type.id) != 0) throw std::runtime_error("not fixed length strings");
  if (dataset.rank() != 2) throw std::runtime_error("not rank 2");
  if (dataset.extents()[1] != 2) throw std::runtime_error("not 2 columns");

  const std::runtime_error failure("failed to read the dataset");
  // Each cell takes memory twice, as raw characters and as a std::string, so both count towards
  // the limit. With a width of 16 and a std::string of 32 bytes, a file of 1000 bytes may have
  // 1,032,000 / 48 = 21,500 cells.
  const std::size_t width = H5Tget_size(type.id);
  const std::size_t cells =
      CheckedCount(dataset.id(), dataset.extents(), width + sizeof(std::string), failure);
  std::vector<char> texts(cells * width);
  try {
    dataset.Read(type.id, texts.data());
  } catch (const std::runtime_error&) {
    throw failure;
  }
  std::vector<std::tuple<std::string, std::string>> rows;
  // Each step passes two cells, the texts of one row: with a width of 4, row 1 has its texts at 8
  // and 12. Without cells the loop never starts.
  for (const char* cell = texts.data(); rows.size() < cells / 2; cell += 2 * width)
    rows.emplace_back(TextOf(cell, width), TextOf(cell + width, width));
  return rows;
}

}  // namespace h5
}  // namespace talvo::nn
