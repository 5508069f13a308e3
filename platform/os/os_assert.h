// KX_ASSERT states what the code's own logic makes certain. The tests' builds check it and stop where it is
// wrong; the others don't evaluate it. It is never the check of anything that comes from outside.
#pragma once

#include <cassert>

#define KX_ASSERT(...) assert((__VA_ARGS__))
