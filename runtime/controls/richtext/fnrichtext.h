// The rich-text engine, which is loaded when the first of its controls is made.
#pragma once

#include "host/descriptors/fnctldata.h"

void FN_RtcLoad();
