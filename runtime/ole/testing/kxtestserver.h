// The server for test tools: three automation classes that answer questions about the session's windows,
// Rowboards and rich text controls. They exist for the session's thread alone, and only when the user's
// setting "EnableTestAPI" is a number other than 0.
//
// The members are in kxtesters.cpp. A call never fails; it reports through its arguments.
#pragma once

#include "com/com_classes.h"

struct FN_TASKINFO;

constexpr KX_GUID kx_test_id(uint32_t number) {
    return {0xCCCC1200 + number, 0xCCCC, 0x1000, {0x80, 0, 8, 0, 9, 0xAC, 0x61, 0xA9}};
}
// Each class has an interface with the same id.
constexpr KX_GUID KXTEST_LIBRARY = kx_test_id(1), KXTEST_GENERAL = kx_test_id(2),
                  KXTEST_ROWBOARD = kx_test_id(3), KXTEST_RICH_TEXT = kx_test_id(4);

// The classes of a session that ends on another thread go when its first thread does.
namespace KXTestServer {
void create(const FN_TASKINFO& task);
void destroy(const FN_TASKINFO& task);
} // namespace KXTestServer
