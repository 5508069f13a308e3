/*
 * Puts the type code ahead of the values on the stream, because visit needs it to select the
 * member.
 */
#include "appserver/stubs/zeptables.h"

namespace TabularResults {

void ColumnData::read_from(ZepStream* stream) {
    *this = {};
    zep_read(stream, type);
    visit(*this, [&](auto& values) { zep_read(stream, values); });
}

void ColumnData::write_to(ZepStream* stream) const {
    zep_write(stream, type);
    visit(*this, [&](const auto& values) { zep_write(stream, values); });
}

} // namespace TabularResults
