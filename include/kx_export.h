// The engine's exported functions are plain C functions.
#pragma once

#define KX_API extern "C" __attribute__((visibility("default")))
