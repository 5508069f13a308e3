// A source entry cut into the blocks that are compiled and stored one by one.
#pragma once

#include "compiler/cm_errors.h"

namespace cm {

// Every line that isn't blank gets into a block: comments go with the block after them, and what makes no
// sense into a continuation, for the parser to report.
std::vector<OB_SOURCE_BLOCK> find_blocks(TextView source);

} // namespace cm
