// Result sets on their way to and from the application server. Both functions throw as its values do.
#pragma once

#include "appserver/stubs/zeptables.h"
#include "native/results/kxresultset.h"

// The table is good for nothing when the stream has failed.
Counted<IKX_ResultSet> obZepResultSetRead(ZepStream* stream);

// A table that has come from a server goes back as it came, and any other is copied first. When that fails,
// nothing is written. Where the stream takes no tables, the server's writer gets it.
[[nodiscard]] int32_t obZepResultSetWrite(IKX_ResultSet& source, ZepStream* stream);
