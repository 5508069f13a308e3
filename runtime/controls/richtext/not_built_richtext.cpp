/*
 * A weak fallback that only traces; a strong definition replaces it.
 */
#include "controls/richtext/fnrichtext.h"

#include "kx_trace.h"

[[gnu::weak]] void FN_RtcLoad() {
    KX_NOT_BUILT_SILENT("loading the rich-text engine");
}
