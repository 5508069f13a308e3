// The base of our own objects that can be embedded. It keeps the site, the sinks and the extent, and offers
// its picture as data. An heir draws, loads and saves, and adds interfaces through ComExtended.
#pragma once

#include "com/com_embedding.h"

#include <map>

// Those who want to be told of something, each under a cookie.
template <class Sink>
class ComSinks {
public:
    int32_t add(Counted<Sink> sink, uint32_t* cookie) {
        *cookie = sink ? ++last_cookie_ : 0;
        if (sink)
            sinks_[*cookie] = sink;
        return sink ? S_OK : E_NOINTERFACE;
    }
    int32_t remove(uint32_t cookie) { return sinks_.erase(cookie) ? S_OK : CONNECT_E_NOCONNECTION; }

    // It is a copy, since a sink that is told may leave.
    std::vector<Counted<Sink>> all() const {
        std::vector<Counted<Sink>> copy;
        for (const auto& [cookie, sink] : sinks_)
            copy.push_back(sink);
        return copy;
    }

private:
    std::map<uint32_t, Counted<Sink>> sinks_;
    uint32_t last_cookie_ = 0;
};

class ComEmbeddedObject : public ComObject<IOleObject, IViewObject, IPersistStorage, IDataObject> {
public:
    explicit ComEmbeddedObject(const KX_GUID& class_id) : class_id_(class_id) {}

    int32_t SetClientSite(IOleClientSite* site) override;
    int32_t SetHostNames(const char16_t*, const char16_t*) override { return S_OK; }
    int32_t Close(ComCloseOption option) override;
    int32_t GetMoniker(ComMoniker*) override { return E_NOTIMPL; }
    int32_t DoVerb(int32_t, const WsMessage*, IOleClientSite*, WsWindow, const WsRect&) override {
        return OLEOBJ_E_NOVERBS;
    }
    int32_t EnumVerbs(std::vector<ComVerb>*) override { return OLEOBJ_E_NOVERBS; }
    int32_t Update() override { return S_OK; }
    int32_t IsUpToDate() override { return S_OK; }
    int32_t GetUserClassID(KX_GUID* out) override;
    int32_t GetUserType(uint32_t form, char16_t** out) override; // from the registry
    int32_t SetExtent(uint32_t aspect, WsSize extent) override;
    int32_t GetExtent(uint32_t aspect, WsSize* out) override;
    int32_t Advise(IAdviseSink* sink, uint32_t* cookie) override { return sinks_.add(sink, cookie); }
    int32_t Unadvise(uint32_t cookie) override { return sinks_.remove(cookie); }
    int32_t GetMiscStatus(uint32_t aspect, uint32_t* out) override;

    int32_t SetAdvise(uint32_t aspect, IAdviseSink* sink) override;

    int32_t GetClassID(KX_GUID* out) override { return GetUserClassID(out); }
    int32_t IsDirty() override { return is_dirty_ ? S_OK : S_FALSE; }
    int32_t InitNew(IStorage*) override { return S_OK; }
    int32_t SaveCompleted(IStorage* storage) override;
    int32_t HandsOffStorage() override { return S_OK; }

    int32_t GetData(const ComFormat& format, ComMedium* out) override;
    int32_t GetDataHere(const ComFormat&, ComMedium*) override { return DV_E_FORMATETC; }
    int32_t QueryGetData(const ComFormat& format) override;
    int32_t GetCanonicalFormatEtc(const ComFormat&, ComFormat*) override { return E_NOTIMPL; }
    int32_t SetData(const ComFormat&, ComMedium*, int32_t) override { return DV_E_FORMATETC; }
    int32_t EnumFormatEtc(uint32_t direction, IEnumFORMATETC** out) override;
    int32_t DAdvise(const ComFormat&, uint32_t, KX_UNKNOWN* sink, uint32_t* cookie) override {
        return data_sinks_.add(com_query<IAdviseSink>(sink), cookie);
    }
    int32_t DUnadvise(uint32_t cookie) override { return data_sinks_.remove(cookie); }
    int32_t EnumDAdvise(KX_UNKNOWN**) override { return E_NOTIMPL; }

protected:
    // Both can run the container's scripts, and those can close the object.
    void changed(); // Its data and its view have, and it is dirty.
    void tell(int32_t (IAdviseSink::*news)());

    KX_GUID class_id_;
    Counted<IOleClientSite> site_;
    WsSize extent_;
    uint32_t status_ = 0; // OLEMISC_...
    bool is_dirty_ = false;

private:
    ComSinks<IAdviseSink> sinks_;
    ComSinks<IAdviseSink> data_sinks_;
    Counted<IAdviseSink> view_sink_;
};
