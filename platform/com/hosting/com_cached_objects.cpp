// The two objects that have no more than a picture of their own: the stand-in and the link.
#include "com/hosting/com_cached_objects.h"

#include "com/com_embedded_object.h"
#include "shr/text/shr_encoding.h"
#include "ws/draw/ws_draw.h"

namespace {

// Shows a kept picture without running anything. Its size follows the picture, which is why
// SetExtent refuses a new one.
class CachedObject : public ComExtended<ComEmbeddedObject, IRunnableObject> {
public:
    using ComExtended::ComExtended;

    int32_t Draw(uint32_t aspect, WsDc dc, const WsRect& bounds) override {
        if (aspect != DVASPECT_CONTENT || picture_.empty())
            return OLE_E_BLANK;
        ws_draw_surface(dc, bounds, picture_);
        return S_OK;
    }
    int32_t SetExtent(uint32_t, WsSize) override { return OLE_E_NOTRUNNING; }
    int32_t LockRunning(bool) override { return S_OK; }
    int32_t SetContainedObject(bool) override { return S_OK; }

protected:
    // Picture and extent are set together, so that GetExtent fits what Draw shows. An empty
    // picture makes Draw answer OLE_E_BLANK.
    void show(WsSurface picture) {
        picture_ = std::move(picture);
        extent_ = com_pixels_to_extent(picture_.size());
    }

    WsSurface picture_;
};

// Takes the place of an object whose class can't be made, and of a packaged file. It keeps the
// whole content of the storage, so saving passes on what was loaded, while running it fails.
class StandIn final : public CachedObject {
public:
    using CachedObject::CachedObject;

    int32_t Load(IStorage* storage) override {
        show(com_cached_picture(storage, DVASPECT_CONTENT));
        // The content is copied into memory, so that Save doesn't depend on the storage it was
        // loaded from.
        const int32_t result = com_storage_open(nullptr, COM_NEW_STORAGE, &content_);
        return result < 0 ? result : storage->CopyTo(content_.get());
    }
    int32_t Save(IStorage* storage, bool) override { return content_->CopyTo(storage); }
    int32_t DoVerb(int32_t, const WsMessage*, IOleClientSite*, WsWindow, const WsRect&) override {
        return Run();
    }
    int32_t Run() override { return REGDB_E_CLASSNOTREG; }
    int32_t IsRunning() override { return S_FALSE; }

private:
    Counted<IStorage> content_;
};

// Its stream has the class of the source, one byte for the way of updating, and the link's name in UTF-16.
class Link final : public ComExtended<CachedObject, IOleLink> {
public:
    // With IID_NULL as its class, a new link accepts a source of whatever class at its first
    // binding, and takes over that class.
    Link() : ComExtended(IID_NULL) { status_ = OLEMISC_ISLINKOBJECT; }
    // The source may hold the watcher for longer than the link lives, so the watcher must lose its
    // pointer to the link first.
    ~Link() override { unbind(); }

    int32_t GetClassID(KX_GUID* out) override {
        *out = COM_LINK_CLASS;
        return S_OK;
    }
    int32_t Load(IStorage* storage) override {
        Counted<IStream> stream;
        // This handle is closed again on return, which lets the exclusive opening below succeed.
        // That one starts at position 0, where com_read_class expects the class.
        const std::string bytes = com_read_stream(storage, STREAM).value_or("");
        // There must be at least one byte after the class, since the option is read from there.
        // The name may be empty.
        if (bytes.size() <= sizeof(KX_GUID) ||
            storage->OpenStream(STREAM, STGM_READ | STGM_SHARE_EXCLUSIVE, stream.receive()) < 0)
            return STG_E_DOCFILECORRUPT;
        // A byte that isn't OLEUPDATE_ONCALL counts as updating by itself.
        option_ = bytes[sizeof(KX_GUID)] == char{OLEUPDATE_ONCALL} ? OLEUPDATE_ONCALL : OLEUPDATE_ALWAYS;
        // A source that isn't there now has its name all the same.
        static_cast<void>(
            ComMoniker::parse_link_name(encoding_.decode(bytes.substr(sizeof(KX_GUID) + 1)), &name_));
        show(com_cached_picture(storage, DVASPECT_CONTENT));
        return com_read_class(stream.get(), &class_id_);
    }
    // Class, option byte and name go out in the order in which Load takes them apart. Change both
    // together.
    int32_t Save(IStorage* storage, bool) override {
        const std::string rest = static_cast<char>(option_) + encoding_.encode(name_.link_name());
        Counted<IStream> stream;
        int32_t result = storage->CreateStream(STREAM, COM_NEW_STORAGE, stream.receive());
        if (result >= 0)
            result = com_write_class(stream.get(), class_id_);
        return result < 0 ? result : stream->Write(rest.data(), rest.size(), nullptr);
    }

    int32_t QueryGetData(const ComFormat& format) override {
        return is_source(format) ? S_OK : CachedObject::QueryGetData(format);
    }
    int32_t GetDataHere(const ComFormat& format, ComMedium* medium) override {
        if (!is_source(format) || medium->kind != TYMED_ISTREAM)
            return DV_E_FORMATETC;
        // What others get is the name alone, without the class and the option byte that the saved
        // stream has in front. com_offered_link reads this form.
        const std::string name = encoding_.encode(name_.link_name());
        return medium->stream->Write(name.data(), name.size(), nullptr);
    }

    int32_t Close(ComCloseOption option) override {
        // The source is let go first, so its notices no longer reach the link while the base class
        // saves and tells the sinks.
        unbind();
        return CachedObject::Close(option);
    }
    // The source opens in a window of its own.
    int32_t DoVerb(int32_t verb, const WsMessage* message, IOleClientSite*, WsWindow parent,
                   const WsRect& place) override {
        const int32_t result = Run();
        return result < 0 ? result
                          : com_invoke(source_, &IOleObject::DoVerb, verb, message, nullptr, parent, place);
    }
    int32_t EnumVerbs(std::vector<ComVerb>* out) override {
        return com_invoke(source_, &IOleObject::EnumVerbs, out);
    }
    // While it is bound, an automatic link is updated at each notice from the source. Without a
    // source, or when updating on call, nobody can tell.
    int32_t IsUpToDate() override { return source_ && option_ == OLEUPDATE_ALWAYS ? S_OK : S_FALSE; }
    int32_t Update() override {
        if (const int32_t result = Run(); result < 0)
            return result;
        WsSurface picture = com_take_picture(com_query<IOleObject>(source_.get()), DVASPECT_CONTENT);
        // A source that gives no picture is shown as an icon with its name. The call to changed
        // below then marks the link dirty and tells its sinks.
        show(picture.empty() ? com_labelled_icon(name_.display_name()) : std::move(picture));
        changed();
        return S_OK;
    }
    int32_t Run() override { return BindToSource(false); }
    int32_t IsRunning() override { return source_ ? S_OK : S_FALSE; }

    int32_t SetUpdateOptions(ComLinkUpdate option) override {
        option_ = option;
        return S_OK;
    }
    int32_t GetUpdateOptions(ComLinkUpdate* out) override {
        *out = option_;
        return S_OK;
    }
    int32_t SetSourceMoniker(const ComMoniker& source, const KX_GUID& class_id) override {
        // The old source goes before the name changes. The new one is bound at the next Run,
        // Update or verb.
        unbind();
        name_ = source;
        name_.locate();
        class_id_ = class_id;
        is_dirty_ = true;
        return S_OK;
    }
    int32_t GetSourceMoniker(ComMoniker* out) override {
        *out = name_;
        return name_.file.empty() ? MK_E_UNAVAILABLE : S_OK;
    }
    // A link that is bound already answers S_OK without comparing classes again. A failure leaves
    // it unbound with its old class.
    int32_t BindToSource(bool even_if_class_differs) override {
        if (source_)
            return S_OK;
        Counted<KX_UNKNOWN> source;
        if (name_.file.empty() || name_.bind(IID_IUnknown, com_receive(source)) < 0)
            return OLE_E_CANT_BINDTOSOURCE;
        // Starting from the known class lets a source that can't tell its class pass the test
        // below.
        KX_GUID class_id = class_id_;
        com_invoke(source, &IPersist::GetClassID, &class_id);
        // A link with class A refuses a source of class B, unless the caller accepts that; then B
        // becomes the link's class.
        if (class_id_ != IID_NULL && class_id != class_id_ && !even_if_class_differs)
            return OLE_E_CLASSDIFF;
        class_id_ = class_id;
        source_ = source;
        watcher_ = new Watcher(this);
        // ADVF_NODATA asks for the notice alone, as Update fetches the picture itself. The cookie
        // is needed to end the notices in unbind.
        com_invoke(source_, &IDataObject::DAdvise, ComFormat{}, ADVF_NODATA, watcher_.get(), &cookie_);
        return S_OK;
    }
    int32_t GetBoundSource(KX_UNKNOWN** out) override {
        com_give(source_.get(), out);
        return source_ ? S_OK : E_FAIL;
    }

private:
    static constexpr char16_t STREAM[] = u"\1KXLink";

    // The source holds this and not the link, which would then never end.
    struct Watcher final : ComObject<IAdviseSink> {
        explicit Watcher(Link* served) : link(served) {}
        int32_t OnDataChange() override {
            // The link is bound while it is watched, so Update goes straight to taking the
            // picture. A link that updates on call ignores the notice.
            return link && link->option_ == OLEUPDATE_ALWAYS ? link->Update() : S_OK;
        }
        int32_t OnViewChange() override { return S_OK; }
        int32_t OnRename() override { return S_OK; }
        int32_t OnSave() override { return S_OK; }
        int32_t OnClose() override { return S_OK; }

        // Not counted; unbind sets it to null, and a late notice then does nothing.
        Link* link;
    };

    bool is_source(const ComFormat& format) const {
        return format.number == com_format_number(COM_LINK_SOURCE_FORMAT) && !name_.file.empty();
    }
    void unbind() {
        // The watcher is cut off and source_ emptied before DUnadvise is called, so a call that
        // comes back meanwhile finds the link unbound.
        if (watcher_)
            watcher_->link = nullptr;
        com_invoke(std::exchange(source_, nullptr), &IDataObject::DUnadvise, cookie_);
    }

    const ShrEncoding encoding_ = ShrEncoding::UTF16LE;
    ComMoniker name_;
    ComLinkUpdate option_ = OLEUPDATE_ALWAYS;
    Counted<KX_UNKNOWN> source_;
    Counted<Watcher> watcher_;
    uint32_t cookie_ = 0;
};

} // namespace

// The object is handed out only after its content has been loaded, since Save needs content_.
int32_t com_create_stand_in(const KX_GUID& class_id, IStorage* storage, Counted<IOleObject>* out) {
    const Counted made(new StandIn(class_id));
    const int32_t result = made->Load(storage);
    *out = result < 0 ? nullptr : made.get();
    return result;
}

bool com_is_stand_in(IOleObject* object) {
    return dynamic_cast<StandIn*>(object);
}

Counted<IOleObject> com_new_link() {
    return new Link;
}
