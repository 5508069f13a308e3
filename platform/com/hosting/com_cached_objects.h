// Links, as the rest of the layer makes them.
#pragma once

#include "com/com_embedding.h"

constexpr KX_GUID COM_LINK_CLASS = com_standard_id(0x300);
constexpr char16_t COM_LINK_SOURCE_FORMAT[] = u"Link Source";

Counted<IOleObject> com_new_link(); // It has no source yet.
