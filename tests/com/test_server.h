// The server of the tests, whose members modules/server.cpp lists.
#pragma once

#include "com/com_classes.h"
#include "com/com_dispatch.h"

constexpr KX_GUID TEST_SERVER = {0x7E570001, 0, 0, {}};
constexpr char16_t TEST_SERVER_NAME[] = u"Test.Server";
constexpr char16_t TEST_SERVER_MODULE[] = u"com_server.dll";

inline bool register_test_server() {
    return com_register_server(TEST_SERVER, TEST_SERVER_NAME, TEST_SERVER_MODULE);
}
