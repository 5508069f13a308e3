/*
 * A weak fallback that ignores its arguments; a strong definition wins.
 */
#include "controls/richtext/fnrichtext.h"

#include "kx_trace.h"

[[gnu::weak]] void FN_RichTextSetState(WsWindow, int32_t) {
    KX_NOT_BUILT_SILENT("the rich-text engine");
}
