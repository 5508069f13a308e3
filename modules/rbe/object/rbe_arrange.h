// The filter and the order of an object's definition, applied to its rows. Expressions may run scripts: when
// one of those fails or changes the rows, they are left as they are and the answer is false. No event is
// fired, but for those of a text that was being typed in a row which the filter hides.
#pragma once

#include "rbe/object/rbe_object.h"

namespace rbe {

// Rows that come back take their place by the order, or without one by their ids. New ones haven't been
// ordered.
bool apply_filter(Object& object, bool has_new_rows = false);
bool apply_sort(Object& object);

} // namespace rbe
