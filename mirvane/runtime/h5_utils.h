// Reads values out of a model file. Each function takes an open group (or the file itself) and the name of a
// dataset below it, reads the whole dataset and checks its shape.
//
// A dataset that is missing, or that can't be read, throws std::runtime_error; one of another rank throws
// std::logic_error. The file may come from anywhere: what it claims about its sizes is checked before memory
// is taken.
#pragma once

#include <cstdint>
#include <string>
#include <tuple>
#include <vector>

#include <hdf5.h>

#include "runtime/h5_id.h"
#include "runtime/network_bytes.h"

namespace talvo::nn {

H5Id<&H5Fclose> openModelFile(const std::string& path);
H5Id<&H5Gclose> openGroup(hid_t location, const std::string& name);

// The name of a group's member; the members have a fixed order.
std::string memberName(hid_t group, hsize_t index);

bool has_parameter(hid_t location, const char* name);

float loadFloat(hid_t location, const char* name);
float loadDefaultFloat(hid_t location, const char* name, float absent);
std::int64_t loadInt64(hid_t location, const char* name);
std::int64_t loadDefaultInt64(hid_t location, const char* name, std::int64_t absent);

// The stored bytes, none of them added or removed. There may be none.
std::string readDatasetBytes(hid_t location, const char* name);
// The stored bytes and one NUL character, which ends the text for the parsers. A text that would be longer than
// `longest` is refused before it takes any memory.
std::string loadCompressedString(hid_t location, const char* name, std::size_t longest = std::string::npos);
// A network or its weights: stored as bytes and never empty.
NetworkBytes loadOnnxModelGraph(hid_t location, const char* name);

// The rows of a matrix.
std::vector<std::vector<float>> loadMatrix(hid_t location, const char* name);
// T is long, float or int.
template <typename T>
std::vector<T> loadVector(hid_t location, const char* name);

namespace h5 {

// Booleans are of such a type, too. They are not to be read as numbers: HDF5 would leave that to h5py, if the
// host uses it, with its lock held. h5py waits for Python's, whose holder may be waiting for HDF5.
bool IsEnumeration(hid_t type);

// Throws std::out_of_range when the object has no such attribute. One that was never written is empty.
std::string retrieve_string_attribute(hid_t object, const char* name);
std::string retrieve_string_attribute(hid_t object, const char* name, const std::string& absent);

// The rows of a table with two columns; none when there is no such table.
std::vector<std::tuple<std::string, std::string>> retrieve_string_tableX2_dataset(hid_t location,
                                                                                  const char* name);

}  // namespace h5
}  // namespace talvo::nn
