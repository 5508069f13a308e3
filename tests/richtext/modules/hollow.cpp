// A rich-text engine that claims every window, and has no other entry.
#include "rtc/rtc.h"

const void* RTC_UtilGetProp(OsHandle) {
    return RTC_MODULE;
}
