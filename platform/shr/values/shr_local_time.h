// The times of files and entries as the user's clock shows them.
#pragma once

#include "shr/values/shr_datetime.h"

ShrDateTime shr_datetime_local(int64_t seconds_since_1970, uint32_t microsecond = 0);
