// The bytes of blob objects, for the objects that are converted from them.
#pragma once

#include "kxi.h"

#include <optional>
#include <span>

// There is no result for a missing blob or a null one.
std::optional<std::span<const uint8_t>> kxi_bytes_of(KXIBlob* blob);
