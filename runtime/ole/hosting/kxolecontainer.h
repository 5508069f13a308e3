// The OLE controls of one document window, as their objects can list them.
#pragma once

#include "com/com_controls.h"
#include "ole/kxroi.h"

// It lasts from the first control to the last. A container or enumerator that is held longer lists nothing.
class KXOLEDOCWINDOW final : public KXROIDOCWINDOW {
public:
    using Sites = std::vector<IOleClientSite*>;

    using KXROIDOCWINDOW::KXROIDOCWINDOW;
    ~KXOLEDOCWINDOW() override { sites_->clear(); }

    // A control is listed by its client site, which isn't counted. Removing the last one ends the record.
    static KXOLEDOCWINDOW* Add(WsWindow window, IOleClientSite* site);
    void Remove(IOleClientSite* site);

    Counted<IOleContainer> GetContainer();

private:
    const std::shared_ptr<Sites> sites_ = std::make_shared<Sites>();
    Counted<IOleContainer> container_;
};
