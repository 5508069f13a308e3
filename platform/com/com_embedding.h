// Objects that lie in another's document: what they and their container ask of each other, and how they are
// made, loaded, saved and drawn.
//
// Extents are in hundredths of a millimetre, rectangles in pixels.
#pragma once

#include "com/com_running.h"
#include "com/com_transfer.h"
#include "ws/draw/ws_dc.h"
#include "ws/ws_message.h"

// clang-format off
constexpr uint32_t USERCLASSTYPE_FULL = 1, USERCLASSTYPE_SHORT = 2;
constexpr int32_t
    OLEIVERB_PRIMARY = 0, OLEIVERB_SHOW = -1, OLEIVERB_OPEN = -2, OLEIVERB_HIDE = -3, OLEIVERB_UIACTIVATE = -4,
    OLEIVERB_INPLACEACTIVATE = -5, OLEIVERB_DISCARDUNDOSTATE = -6, OLEIVERB_PROPERTIES = -7;
constexpr uint32_t
    OLEMISC_ISLINKOBJECT = 0x40, OLEMISC_ACTIVATEWHENVISIBLE = 0x100, OLEMISC_INVISIBLEATRUNTIME = 0x400,
    OLEMISC_ACTSLIKEBUTTON = 0x1000, OLEMISC_ACTSLIKELABEL = 0x2000, OLEMISC_NOUIACTIVATE = 0x4000,
    OLEMISC_SETCLIENTSITEFIRST = 0x20000;
// clang-format on
constexpr uint32_t ADVF_NODATA = 1;
enum ComCloseOption : uint32_t { OLECLOSE_SAVEIFDIRTY, OLECLOSE_NOSAVE };
enum ComLinkUpdate : uint32_t { OLEUPDATE_ALWAYS = 1, OLEUPDATE_ONCALL = 3 };

struct ComVerb {
    int32_t number;
    std::u16string name;
};

// --- The container's side ----------------------------------------------------------------------------------

class IAdviseSink : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0x10F);
    virtual int32_t OnDataChange() = 0;
    virtual int32_t OnViewChange() = 0;
    virtual int32_t OnRename() = 0;
    virtual int32_t OnSave() = 0;
    virtual int32_t OnClose() = 0;
};

class IEnumUnknown : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0x100);
    virtual int32_t Next(uint32_t wanted, KX_UNKNOWN** out, uint32_t* fetched) = 0; // S_FALSE for fewer
    virtual int32_t Skip(uint32_t count) = 0;
    virtual int32_t Reset() = 0;
    virtual int32_t Clone(IEnumUnknown** out) = 0;
};

class IOleContainer : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0x11B);
    virtual int32_t EnumObjects(uint32_t flags, IEnumUnknown** out) = 0;
    virtual int32_t LockContainer(bool lock) = 0;
};

class IOleClientSite : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0x118);
    virtual int32_t SaveObject() = 0;
    virtual int32_t GetMoniker(ComMoniker* out) = 0;
    virtual int32_t GetContainer(IOleContainer** out) = 0;
    virtual int32_t ShowObject() = 0;
    virtual int32_t OnShowWindow(bool shown) = 0;
    virtual int32_t RequestNewObjectLayout() = 0;
};

// --- The object's side -------------------------------------------------------------------------------------

class IOleObject : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0x112);
    virtual int32_t SetClientSite(IOleClientSite* site) = 0;
    virtual int32_t SetHostNames(const char16_t* application, const char16_t* object) = 0;
    virtual int32_t Close(ComCloseOption option) = 0;
    virtual int32_t GetMoniker(ComMoniker* out) = 0;
    // The message that has caused it, and the site, may be null.
    virtual int32_t DoVerb(int32_t verb, const WsMessage* message, IOleClientSite* site, WsWindow parent,
                           const WsRect& place) = 0;
    virtual int32_t EnumVerbs(std::vector<ComVerb>* out) = 0; // those for a menu
    virtual int32_t Update() = 0;
    virtual int32_t IsUpToDate() = 0;
    virtual int32_t GetUserClassID(KX_GUID* out) = 0;
    virtual int32_t GetUserType(uint32_t form, char16_t** out) = 0; // The caller ends it with com_free.
    virtual int32_t SetExtent(uint32_t aspect, WsSize extent) = 0;
    virtual int32_t GetExtent(uint32_t aspect, WsSize* out) = 0;
    virtual int32_t Advise(IAdviseSink* sink, uint32_t* cookie) = 0;
    virtual int32_t Unadvise(uint32_t cookie) = 0;
    virtual int32_t GetMiscStatus(uint32_t aspect, uint32_t* out) = 0;
};

class IViewObject : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0x10D);
    virtual int32_t Draw(uint32_t aspect, WsDc dc, const WsRect& bounds) = 0;
    virtual int32_t SetAdvise(uint32_t aspect, IAdviseSink* sink) = 0; // There is one sink, or none.
};

// An object without it is always running.
class IRunnableObject : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0x126);
    virtual int32_t Run() = 0;
    virtual int32_t IsRunning() = 0; // S_OK or S_FALSE
    virtual int32_t LockRunning(bool lock) = 0;
    virtual int32_t SetContainedObject(bool contained) = 0;
};

// The object may keep the storage of InitNew, Load and SaveCompleted open until HandsOffStorage.
class IPersistStorage : public IPersist {
public:
    using Extends = IPersist;
    static constexpr KX_GUID IID = com_standard_id(0x10A);
    virtual int32_t IsDirty() = 0;
    virtual int32_t InitNew(IStorage* storage) = 0;
    virtual int32_t Load(IStorage* storage) = 0;
    virtual int32_t Save(IStorage* storage, bool same_as_load) = 0;
    virtual int32_t SaveCompleted(IStorage* storage) = 0; // With null it stays where it is.
    virtual int32_t HandsOffStorage() = 0;
};

class IPersistStream : public IPersist {
public:
    using Extends = IPersist;
    static constexpr KX_GUID IID = com_standard_id(0x109);
    virtual int32_t Load(IStream* stream) = 0;
    virtual int32_t Save(IStream* stream, bool clear_dirty) = 0;
};

class IPersistStreamInit : public IPersistStream {
public:
    using Extends = IPersistStream;
    static constexpr KX_GUID IID = {0x7FD52380, 0x4E07, 0x101B, {0xAE, 0x2D, 8, 0, 0x2B, 0x2E, 0xC7, 0x13}};
    virtual int32_t InitNew() = 0;
};

class IOleLink : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0x11D);
    virtual int32_t SetUpdateOptions(ComLinkUpdate option) = 0;
    virtual int32_t GetUpdateOptions(ComLinkUpdate* out) = 0;
    // One without a file breaks the link, which keeps its picture. IID_NULL leaves the class open.
    virtual int32_t SetSourceMoniker(const ComMoniker& source, const KX_GUID& class_id) = 0;
    virtual int32_t GetSourceMoniker(ComMoniker* out) = 0;
    virtual int32_t BindToSource(bool even_if_class_differs) = 0;
    virtual int32_t GetBoundSource(KX_UNKNOWN** out) = 0;
};

// --- Making, loading and saving ----------------------------------------------------------------------------
// Each new object lives in the storage, and has no site yet. A class is made only if it is built in or
// registered. Any other that is loaded gets a stand-in, which shows the cached picture, saves the storage as
// it was, and cannot run.

constexpr char16_t COM_PACKAGE_STREAM[] = u"Package";
constexpr KX_GUID COM_PACKAGE_CLASS = com_standard_id(0x3000C);

[[nodiscard]] int32_t com_create_embedded(const KX_GUID& class_id, IStorage* storage,
                                          Counted<IOleObject>* out);
// A file that no class can embed becomes a package, whose stream has the file's bytes.
[[nodiscard]] int32_t com_create_from_file(const std::u16string& file, IStorage* storage,
                                           Counted<IOleObject>* out);
// OLE_E_CANT_BINDTOSOURCE tells of a source that isn't there.
[[nodiscard]] int32_t com_create_link(const ComMoniker& source, IStorage* storage, Counted<IOleObject>* out);
[[nodiscard]] int32_t com_load_embedded(IStorage* storage, Counted<IOleObject>* out);
[[nodiscard]] int32_t com_create_stand_in(const KX_GUID& class_id, IStorage* storage,
                                          Counted<IOleObject>* out);
bool com_is_stand_in(IOleObject* object);

// Writes the class id, the object's own data and its picture into a storage that isn't the object's own, and
// completes the save.
[[nodiscard]] int32_t com_save_embedded(const Counted<IOleObject>& object, IStorage* storage);

// The class to which the key "AutoConvertTo" leads, or else the same.
KX_GUID com_converted_class(const KX_GUID& class_id);
bool com_is_ole1_class(const KX_GUID& class_id);
std::u16string com_user_type_of_class(const KX_GUID& class_id); // "Unknown Type" for one without a name
std::optional<std::u16string> com_user_type(const Counted<IOleObject>& object, uint32_t form);

int32_t com_run(const Counted<IOleObject>& object);
bool com_is_running(const Counted<IOleObject>& object);

// What a data object offers. A link's source travels as its display name, which GetDataHere writes into a
// stream.
bool com_offers_embedding(IDataObject* data);
[[nodiscard]] int32_t com_copy_embedding(IDataObject* data, IStorage* storage);
std::optional<std::u16string> com_offered_file(IDataObject* data);
std::optional<ComMoniker> com_offered_link(IDataObject* data);
std::optional<std::string> com_offered_bytes(IDataObject* data, const ComFormat& format);

// Whole streams of a storage. Writing replaces what was there.
std::optional<std::string> com_read_stream(IStorage* storage, const char16_t* name);
[[nodiscard]] int32_t com_write_stream(IStorage* storage, const char16_t* name, std::string_view bytes);

// --- Pictures ----------------------------------------------------------------------------------------------

WsSize com_extent_to_pixels(WsSize extent);
WsSize com_pixels_to_extent(WsSize pixels);

// A picture is as large as its aspect's extent, and is empty where there is none. As the format
// CF_METAFILEPICT it travels as the bytes of a PNG file.
WsSurface com_take_picture(const Counted<IOleObject>& object, uint32_t aspect);
WsSurface com_labelled_icon(std::u16string_view label, const WsSurface& icon = {});

// The presentation cache: a storage keeps one picture for each aspect, beside its object's own data.
WsSurface com_cached_picture(IStorage* storage, uint32_t aspect);
[[nodiscard]] int32_t com_cache_picture(IStorage* storage, uint32_t aspect, const WsSurface& picture);
