// The classes that are there without being registered.
#pragma once

#include "com/com_classes.h"

struct ComBuiltInClass {
    KX_GUID id;
    const char16_t* prog_id;
    Counted<IClassFactory> (*factory)();
};

inline constexpr std::initializer_list<ComBuiltInClass> COM_BUILT_IN_CLASSES = {};
