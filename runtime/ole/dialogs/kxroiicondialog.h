// The dialog Change Icon.
#pragma once

#include "ole/dialogs/kxroiclasses.h"

// The user keeps the current icon, or takes the usual one or one of a file, and can change the label. There
// is no result when he cancels.
std::optional<KXROI_ICON> KXROI_UIChangeIcon(WsWindow owner, const KXROI_ICON& current,
                                             const KXROI_ICON& usual);
