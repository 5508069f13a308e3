// Puts the tests' server and the engine's own class into the settings store.
#pragma once

#include "com/hosted_object.h"
#include "com/test_server.h"
#include "ole/floor/kxroiregistry.h"

inline bool register_ole_classes() {
    return register_test_server() && register_hosted_class() &&
           KXROI_OLEUpdateRegistry(u".", u".", nullptr, nullptr, 0) == 0;
}
