// Groups registered from memory, with no library behind them, and instances that stand in their lists.
#pragma once

#include "classes/instances/obobjloc.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obloader.h"
#include "support/session.h"

#include <functional>

// A new empty group in the session's table; its name is the entry's without the extension.
inline OB_GROUP* add_group(COB_THIS* ctx, const char16_t* library, const char16_t* entry) {
    const std::u16string_view whole = entry;
    const std::u16string name(whole.substr(0, whole.find(u'.')));
    OB_GROUP* group = ob_create_group_structure(ctx, name.c_str());
    EXPECT_NE(ob_loader_register(ctx, group, {library, entry}), OB_NO_GROUP);
    return group;
}

// Ends itself when it is destroyed, after its destructor event.
class ListedInstance : public OB_OBJECT_SYSTEM {
public:
    static inline int alive = 0;
    std::function<void()> destructor;

    ListedInstance(COB_THIS* ctx, OB_GROUP* group, std::function<void()> destructor = {})
        : OB_OBJECT_SYSTEM(ctx), destructor(std::move(destructor)), group_(group) {
        EXPECT_TRUE(ob_add_to_instance_list(ctx, group, this));
        ++alive;
    }
    ~ListedInstance() override { --alive; }

    int32_t destroy(bool, bool) override {
        if (std::exchange(ending_, true))
            return KX_OK;
        if (destructor)
            destructor();
        releaseHolders();
        ob_remove_from_instance_list(session, group_, this);
        delete this;
        return KX_OK;
    }

private:
    OB_GROUP* group_;
    bool ending_ = false;
};
