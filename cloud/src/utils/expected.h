// Expected<T, E>: a value or the error that prevented it. What every fallible function of the cloud half
// returns.
#pragma once

#include <tl/expected.hpp>

namespace talvo_sdk {

template <typename T, typename E>
using Expected = tl::expected<T, E>;

template <typename E>
using Unexpected = tl::unexpected<E>;

}  // namespace talvo_sdk
