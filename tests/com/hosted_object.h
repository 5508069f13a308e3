// The class of modules/hosted.cpp, which serves as an embedded document and as a custom control.
#pragma once

#include "com/com_classes.h"

constexpr KX_GUID HOSTED_CLASS = {0x7E570002, 0, 0, {}};
constexpr char16_t HOSTED_NAME[] = u"Test.Hosted";

inline bool register_hosted_class() {
    return com_register_server(HOSTED_CLASS, HOSTED_NAME, u"com_hosted.dll") &&
           com_registry_set(com_class_key(HOSTED_CLASS), u"Hosted Note") &&
           com_registry_set(u".note", HOSTED_NAME);
}
