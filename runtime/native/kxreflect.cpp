// No session makes definition objects yet, so there are none to let go.
#include "h/kxmethod.h"

void ob_drop_reflection(COB_THIS*, uint16_t, uint16_t) {}
