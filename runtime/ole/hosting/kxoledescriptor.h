// The descriptor that travels with an object on the clipboard and in a drag.
#pragma once

#include "com/com_embedding.h"

struct KXOLE_OBJECTDESCRIPTOR {
    KX_GUID class_id = {};
    uint32_t aspect = DVASPECT_CONTENT;
    WsSize extent = {};
    WsPoint position = {};
    uint32_t status = 0;
    std::u16string user_type = {};
    std::u16string source = {}; // Without one the user type stands for it.
};

// The stored form has 52 bytes, and the two texts behind them.
std::string KXOLE_BuildObjectDescriptor(const KXOLE_OBJECTDESCRIPTOR& descriptor);
std::optional<KXOLE_OBJECTDESCRIPTOR> KXOLE_ReadObjectDescriptor(std::string_view bytes);

KXOLE_OBJECTDESCRIPTOR KXOLE_GetObjectDescriptorFromObject(const Counted<IOleObject>& object,
                                                           std::u16string source, uint32_t aspect);
// From the formats "Object Descriptor", "OwnerLink" or "FileName", whichever is offered first.
std::optional<KXOLE_OBJECTDESCRIPTOR> KXOLE_GetObjectDescriptorFromData(IDataObject* data);
