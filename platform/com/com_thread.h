// What the layer keeps for each thread. Only the layer's own files include this.
#pragma once

#include "com/com_base.h"

#include <vector>

// An object that is known by its class or by the full path of its file.
struct ComRegistration {
    uint32_t cookie;
    KX_GUID class_id;
    std::string path;
    Counted<KX_UNKNOWN> object;
};

class ComRegistrations {
public:
    uint32_t add(const KX_GUID& class_id, std::string path, KX_UNKNOWN* object);
    bool remove(uint32_t cookie);
    Counted<KX_UNKNOWN> find(const KX_GUID& class_id, std::string_view path = {}) const;
    void clear();

private:
    std::vector<ComRegistration> entries_;
    uint32_t last_cookie_ = 0;
};

struct ComThread {
    uint32_t entries = 0;
    Counted<IErrorInfo> error;
    IMessageFilter* filter = nullptr;
    ComRegistrations factories;
    ComRegistrations running;
    Counted<KX_UNKNOWN> on_clipboard;
    uint64_t clipboard_serial = 0;
};

ComThread& com_thread();
