// What the fields of an OLE control tell its control object. Each call does nothing, or is false, while there
// is no such object.
#pragma once

#include "host/descriptors/fnctldata.h"

class KX_UNKNOWN;

constexpr int32_t KXROI_VERB_SHOW = -1;
constexpr int32_t KXROI_VERB_HIDE = -3;

void KXROI_ControlDoVerb(FN_CTLDATA& ctl, int32_t verb);
void KXROI_ControlSetDisplayName(FN_CTLDATA& ctl, const std::u16string& name);
void KXROI_ControlGetIUnknown(FN_CTLDATA& ctl, KX_UNKNOWN** object);

// Passes one setting on: whether the control takes drops, or one of those for documents. The others stay,
// since the user may have chosen another display type in a dialog.
void FN_OleControlApplySetting(FN_CTLDATA& ctl, uint32_t field);

// What a custom control has. A field's change is passed on as that of an ambient property.
bool KXROI_ControlGetInvisibleAtRuntime(FN_CTLDATA& ctl);
void KXROI_ControlSetResizeFlag(FN_CTLDATA& ctl, bool resized);
void KXROI_ControlDisplayAsDefault(FN_CTLDATA& ctl, bool is_default);
void KXROI_ControlAttributeChanged(FN_CTLDATA& ctl, uint32_t field);
