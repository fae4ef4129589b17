// Checks of what must always hold, in every build: RELEASE_ASSERT(rank == 1) throws std::logic_error with the
// condition and the function.
//
// Some assertions name things that the code doesn't have, such as `model_`. Logs show them so, and those who read the
// logs know the texts: they stay.
#pragma once

void release_assert_impl(bool condition, const char* expression, const char* function);

#define RELEASE_ASSERT(expression) release_assert_impl((expression), #expression, __PRETTY_FUNCTION__)
