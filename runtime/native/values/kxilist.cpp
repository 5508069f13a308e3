#include "native/values/kxilist.h"

KXRESULT CreateKXIStringList(KXIStringList** out) {
    return kxi_create<KXIStringListImpl>(out);
}

KXRESULT CreateKXIArrayBoundsList(KXIArrayBoundsList** out) {
    return kxi_create<KXIArrayBoundsListImpl>(out);
}

KXRESULT CreateKXIClassDefList(KXIClassDefList** out) {
    return kxi_create<KXIClassDefListImpl>(out);
}

KXRESULT CreateKXIVariableDefList(KXIVariableDefList** out) {
    return kxi_create<KXIVariableDefListImpl>(out);
}

KXRESULT CreateKXIScriptDefList(KXIScriptDefList** out) {
    return kxi_create<KXIScriptDefListImpl>(out);
}
