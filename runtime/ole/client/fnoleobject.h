// The references to components that scripts get as numbers. Both answer as the script's function does.
#pragma once

#include "engine/calls/fncall.h"
#include "kx_counted.h"

int16_t FN_OleHandOutPointer(Counted<KX_UNKNOWN> object, const FnRef& variable);
int16_t FN_OleTakeBackPointer(FnRef variable);
