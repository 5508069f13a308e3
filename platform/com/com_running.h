// Objects that exist already, or lie in a file, and the names by which they are reached.
#pragma once

#include "com/com_base.h"

#include <vector>

class IPersist : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0x10C);
    virtual int32_t GetClassID(KX_GUID* out) = 0;
};

class IPersistFile : public IPersist {
public:
    using Extends = IPersist;
    static constexpr KX_GUID IID = com_standard_id(0x10B);
    virtual int32_t IsDirty() = 0;
    virtual int32_t Load(const char16_t* file, uint32_t mode) = 0;
    virtual int32_t Save(const char16_t* file, int32_t remember) = 0;
    virtual int32_t SaveCompleted(const char16_t* file) = 0;
    virtual int32_t GetCurFile(char16_t** out) = 0;
};

class IOleItemContainer : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0x11C);
    virtual int32_t GetObject(const char16_t* item, const KX_GUID& interface, void** out) = 0;
};

// The thread's table holds an object until the thread leaves the layer.
void com_register_running(const KX_GUID& class_id, KX_UNKNOWN* object);
void com_register_running(std::u16string_view file, KX_UNKNOWN* object);
[[nodiscard]] int32_t com_running_object(const KX_GUID& class_id,
                                         Counted<KX_UNKNOWN>* out); // MK_E_UNAVAILABLE

// The class id of its storage, or else the class that is registered for its extension.
[[nodiscard]] int32_t com_class_of_file(std::u16string_view file, KX_GUID* out);

// It names a file, or an item in a file, or an item in such an item.
struct ComMoniker {
    std::u16string file; // The display name begins with it.
    std::vector<std::u16string> items = {};
    std::u16string path = {}; // A link's file is here, when its name counts from a working folder.

    // Reads "file!item!item"; a backslash may stand between items too. When the file neither exists nor is
    // running, the result is MK_E_CANTOPENFILE, and `out` is filled all the same.
    [[nodiscard]] static int32_t parse(std::u16string_view display_name, ComMoniker* out);

    // A link finds its source from other working folders too. Its name is the display name, and behind a 0
    // the same with the path, if there is one.
    void locate(); // which sets the path
    std::u16string link_name() const;
    [[nodiscard]] static int32_t parse_link_name(std::u16string_view name, ComMoniker* out);

    ComMoniker compose(std::u16string item) const;
    std::u16string display_name() const;
    // It takes the object that is running for the file, or else has a new one of the file's class load it. A
    // source that isn't at its full path any more may have moved with the working folder.
    [[nodiscard]] int32_t bind(const KX_GUID& interface, void** out) const;

    bool operator==(const ComMoniker&) const = default;
};
