/*
 * Lists the client sites of a document window's controls to callers that ask through COM. Add and
 * Remove keep one vector of uncounted site pointers; the container and its enumerators share that
 * vector by shared_ptr rather than copy it, so they see later changes and can outlive the record.
 * Each step of an enumeration reads the vector as it stands at that moment.
 */
#include "ole/hosting/kxolecontainer.h"

namespace {

using SharedSites = std::shared_ptr<const KXOLEDOCWINDOW::Sites>;

class KXENUMCONTROLS final : public ComObject<IEnumUnknown> {
public:
    KXENUMCONTROLS(SharedSites sites, bool backwards) : sites_(std::move(sites)), backwards_(backwards) {}

    int32_t Next(uint32_t wanted, KX_UNKNOWN** out, uint32_t* fetched) override {
        // Without a count, a caller that wants several could not tell how many it got; for one,
        // the result says it.
        if (!fetched && wanted != 1)
            return E_POINTER;
        uint32_t count = 0;
        if (out && wanted)
            *out = nullptr;
        // Backwards over three sites, passed_ 0 gives index 2 and passed_ 2 gives index 0. A
        // passed_ beyond the end, as after a large Skip, ends the loop at once.
        for (; out && count < wanted && passed_ < sites_->size(); ++count, ++passed_)
            com_give((*sites_)[backwards_ ? sites_->size() - 1 - passed_ : passed_], &out[count]);
        if (fetched)
            *fetched = count;
        return out && count == wanted ? S_OK : S_FALSE;
    }
    int32_t Skip(uint32_t count) override {
        passed_ += count;
        return passed_ < sites_->size() ? S_OK : S_FALSE;
    }
    int32_t Reset() override {
        passed_ = 0;
        return S_OK;
    }
    // The clone begins anew.
    int32_t Clone(IEnumUnknown** out) override {
        return com_give(new KXENUMCONTROLS(sites_, backwards_), out);
    }

private:
    const SharedSites sites_;
    const bool backwards_;
    uint64_t passed_ = 0;
};

class KXOLECONTAINER final : public ComObject<IOleContainer, IOleItemContainer, IVBGetControl> {
public:
    explicit KXOLECONTAINER(SharedSites sites) : sites_(std::move(sites)) {}

    int32_t EnumObjects(uint32_t flags, IEnumUnknown** out) override { return EnumControls(flags, 0, out); }
    int32_t EnumControls(uint32_t, uint32_t which, IEnumUnknown** out) override {
        return com_give(new KXENUMCONTROLS(sites_, which & GC_WCH_FREVERSEDIR), out);
    }
    int32_t LockContainer(bool) override { return E_NOTIMPL; }
    int32_t GetObject(const char16_t*, const KX_GUID&, void** out) override {
        *out = nullptr;
        return E_FAIL;
    }

private:
    const SharedSites sites_;
};

} // namespace

KXOLEDOCWINDOW* KXOLEDOCWINDOW::Add(WsWindow window, IOleClientSite* site) {
    KXROIAPPLICATION& application = *KXROI_GetThreadApplication();
    auto* record = static_cast<KXOLEDOCWINDOW*>(
        application.GetDocWindowAt(application.AddDocWindow<KXOLEDOCWINDOW>(window)));
    record->sites_->push_back(site);
    return record;
}

void KXOLEDOCWINDOW::Remove(IOleClientSite* site) {
    std::erase(*sites_, site);
    // RemoveDocWindow can end this record, so no member may be touched after it.
    if (KXROIAPPLICATION* application = KXROI_GetThreadApplication(); application && sites_->empty())
        application->RemoveDocWindow(window);
}

Counted<IOleContainer> KXOLEDOCWINDOW::GetContainer() {
    // Made at the first request and then kept, so that later callers get the same container.
    if (!container_)
        container_ = new KXOLECONTAINER(sites_);
    return container_;
}
