// Sheets that the user has taken hold of, from the press of the button to its release. The group has the
// capture meanwhile, and once the pointer has left its start also the focus, so that it hears of Escape.
// Points are on the screen.
#pragma once

#include "uis/uis_group.h"

class UisDrag {
public:
    // A floating group that is held by its caption follows the pointer itself.
    UisDrag(const UisGroupRef& source, UisSheets sheets, WsPoint start, bool carries_window);

    void track(WsPoint pointer);

    // One of these ends it.
    void drop(WsPoint pointer);
    void cancel();

private:
    struct Landing {
        WsRect outline = {};    // It is empty where a drop changes nothing.
        UisGroupRef group = {}; // Without one the sheets begin a group at the place.
        size_t index = 0;
        UisPlace place = {};
    };

    bool may(uint32_t bit) const;
    bool may_join(const UisGroup& group) const;
    Landing landing_at(const UisClient& client, WsPoint pointer) const;
    Landing landing_in(const UisClient& client, WsPoint pointer) const;
    Landing floating_at(WsPoint pointer) const;
    void show(const WsRect& outline);
    void finish();

    const std::weak_ptr<UisGroup> source_;
    const UisSheets sheets_;
    const WsPoint start_;
    const WsSize size_; // with which the sheets would begin a group
    const bool carries_window_;
    const WsRect window_at_start_;
    bool begun_ = false;
    bool over_ = false;
    WsWindow focus_before_ = 0;
    std::shared_ptr<const WsSurface> image_;
};
