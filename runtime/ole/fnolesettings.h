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

// These are for a control that holds a document.
void KXROI_ControlSetDisplayType(FN_CTLDATA& ctl, enums::omdisplaytype type);
void KXROI_ControlSetContentsAllowed(FN_CTLDATA& ctl, enums::omcontentsallowed contents);
void KXROI_ControlSetLinkUpdateOptions(FN_CTLDATA& ctl, enums::omlinkupdateoptions options);
void KXROI_ControlSetSizeMode(FN_CTLDATA& ctl, enums::sizemode mode);

// These are for a custom control. The last passes a field's change on as that of an ambient property.
bool KXROI_ControlGetInvisibleAtRuntime(FN_CTLDATA& ctl);
void KXROI_ControlSetResizeFlag(FN_CTLDATA& ctl, bool resized);
void KXROI_ControlAttributeChanged(FN_CTLDATA& ctl, uint32_t field);
