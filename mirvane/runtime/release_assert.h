// Checks of what must always hold, in every build: RELEASE_ASSERT(rank == 1) throws std::logic_error with the
// condition and the function.
#pragma once

void release_assert_impl(bool condition, const char* expression, const char* function);

#define RELEASE_ASSERT(expression) release_assert_impl((expression), #expression, __PRETTY_FUNCTION__)
