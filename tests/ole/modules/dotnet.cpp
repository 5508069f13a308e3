// Stands in for "kxRTH126.dll". It has only one of the two entries, and an Ink picture is its control.
#include "com/com_classes.h"
#include "ink/ink_picture.h"

extern "C" __attribute__((visibility("default"))) int32_t KX_DNETGetXPSControl(KX_UNKNOWN** object,
                                                                               KX_UNKNOWN** host, uint32_t) {
    *host = com_make_error({u"host", u""}).detach();
    return com_create(CKXInkPicture::CLASS, nullptr, CLSCTX_INPROC_SERVER, IID_IUnknown,
                      reinterpret_cast<void**>(object));
}

// As a control's server, it registers a name for the Ink picture.
extern "C" __attribute__((visibility("default"))) int32_t DllRegisterServer() {
    const std::u16string key = com_class_key(CKXInkPicture::CLASS);
    const bool done = com_register_server(CKXInkPicture::CLASS, u"Test.Sketch", u"kxRTH126.dll") &&
                      com_registry_set(key, u"Sketch") && com_registry_set(key + u"\\Control", u"") &&
                      com_registry_set(key + u"\\ToolboxBitmap32", u"none.dll, 1");
    return done ? S_OK : E_FAIL;
}
