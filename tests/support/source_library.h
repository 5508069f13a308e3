// A session in which a test compiles classes from their sources, and looks at what its library then holds.
#pragma once

#include "api/kxtools.h"
#include "classes/routines/obslots.h"
#include "classes/types/obancest.h"
#include "core/context/obmemory.h"
#include "groups/building/obcompile.h"
#include "support/running_session.h"

#include <algorithm>

// Source entries have CR LF; tests are written with LF.
inline std::u16string crlf(std::string_view text) {
    std::string lines;
    for (const char c : text)
        lines += c == '\n' ? "\r\n" : std::string(1, c);
    return shr_from_utf8(lines);
}

class SourceLibrary : public testing::Test, public RunningSession {
protected:
    using Sources = std::vector<std::pair<std::u16string, std::string>>;

    std::string errors() const { return shr_to_utf8(ob_cm_error_report(ctx)); }

    bool try_compile(const Sources& texts) {
        std::vector<OB_ENTRY_SOURCE> sources;
        for (const auto& [entry, text] : texts)
            sources.push_back({entry, crlf(text)});
        return ob_compile_sources(ctx, library(), sources);
    }
    void compile(const Sources& texts) { ASSERT_TRUE(try_compile(texts)) << errors(); }

    // With LF.
    std::string exported(const char16_t* entry) const {
        std::u16string text;
        EXPECT_EQ(ob_export_source(ctx, library(), entry, &text), 0u);
        std::erase(text, u'\r');
        return shr_to_utf8(text);
    }

    OB_CLASS_KEY key(const char16_t* name) const {
        uint16_t group;
        const OB_CLASS_KEY found = ob_global_reference(ctx, name, &group);
        EXPECT_NE(ob_key_type(found), OB_NO_CLASS) << shr_to_utf8(name);
        return found;
    }
    OB_GROUP* group(const char16_t* name) const { return ob_group_data(ctx, ob_key_group(key(name))); }

    // Events are named with their "+".
    uint32_t slot(OB_CLASS_KEY type, const std::u16string& routine) const {
        NamedSlots slots(ctx, ob_resolve_class(ctx, type), routine);
        EXPECT_TRUE(slots.next()) << shr_to_utf8(routine);
        return slots.slot();
    }

    // What the session has of the groups is gone afterwards.
    void save_and_unload(const char16_t* name) {
        EXPECT_EQ(ob_group_save(ctx, group(name)->id, library(), nullptr), 1u) << ctx->last_error;
        ob_clear_unlocked_groups(ctx);
    }
};
