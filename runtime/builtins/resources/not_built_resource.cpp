#include "builtins/resources/fnresource.h"

#include "kx_trace.h"

KX_NOT_BUILT_SILENT("the cache of resources");

[[gnu::weak]] WsColor FN_ResMapColor(FN_COLOR color) {
    return color & 0xFFFFFF;
}
[[gnu::weak]] bool FN_ResRelease(COB_THIS*, OsHandle) {
    return false;
}
[[gnu::weak]] FN_RESOURCE FN_ResCreateBrush(COB_THIS*, FN_COLOR) {
    return {};
}
[[gnu::weak]] FN_RESOURCE FN_ResCreateFont(COB_THIS*, const WsLogFont&) {
    return {};
}
[[gnu::weak]] FN_RESOURCE FN_ResCreateCursor(COB_THIS*, OsHandle, const std::u16string&) {
    return {};
}
[[gnu::weak]] FN_RESOURCE FN_ResLoadIcon(COB_THIS*, OsHandle, const std::u16string&) {
    return {};
}
[[gnu::weak]] FN_RESOURCE FN_ResLoadSmallIcon(COB_THIS*, OsHandle, const std::u16string&) {
    return {};
}
[[gnu::weak]] int32_t FN_ResLoadPicture(const FN_FIELDS&, uint32_t, OsHandle, const std::u16string&,
                                        WsImageList*) {
    return -1;
}
