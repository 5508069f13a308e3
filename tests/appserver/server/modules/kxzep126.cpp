// This is "kxzep126.dll", through which the host reaches the repository and the debugger.
#include "appserver/server/modules/entries.h"

int32_t obGetZepRepPropertyInfo(const char16_t*, ZepRepositoryProperty** properties, uint32_t* count) {
    return zepd_tell_properties(properties, count);
}

void DebugNotify(const char16_t*, const char16_t*, OB_LOCAL_SESSION*, OB_OBJECT*) {
    zepd_note_debugging("before");
}

void DebugNotifyEvent(OB_LOCAL_SESSION*, OB_OBJECT*, uint32_t has_ended) {
    zepd_note_debugging(has_ended ? "ended" : "after");
}
