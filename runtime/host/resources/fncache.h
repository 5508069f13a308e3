// The session's cache of drawing objects, for the files of this folder. An object is made once for all who
// ask for the same thing, and ends with its last reference.
#pragma once

#include "host/resources/fnresource.h"

#include <variant>
#include <vector>

enum class FN_RESKIND { Bitmap, Brush, Cursor, Font, Icon, SmallIcon, ButtonBitmap };

using FN_RESKEY = std::variant<std::u16string, FN_COLOR, WsLogFont>; // Names compare exactly.

struct FN_RESCACHE_ENTRY {
    FN_RESKIND kind;
    FN_RESKEY key;
    WsOwned object; // A stock object outlives its entries, of which it can have several.
    FN_COLOR transparent = 0;
    uint32_t references = 1;
};

struct FN_RESCACHE {
    std::vector<FN_RESCACHE_ENTRY> entries;
    std::optional<std::string>
        application_icon; // Its bytes are read on first use, and empty if there is none.
};

FN_RESCACHE& FN_ResCache(COB_THIS* ctx);
FN_RESCACHE_ENTRY* FN_ResCacheFind(COB_THIS* ctx, FN_RESKIND kind, const FN_RESKEY& key);

// Gives the first reference. An entry without an object isn't added.
FN_RESOURCE FN_ResCacheAdd(COB_THIS* ctx, FN_RESCACHE_ENTRY entry);

// A reference to the cached object, or else to the one that `make` gives.
FN_RESOURCE FN_ResCacheShare(COB_THIS* ctx, FN_RESKIND kind, FN_RESKEY key, auto make,
                             FN_COLOR transparent = 0) {
    FN_RESCACHE_ENTRY* entry = FN_ResCacheFind(ctx, kind, key);
    if (!entry)
        return FN_ResCacheAdd(ctx, {kind, std::move(key), WsOwned(make()), transparent});
    ++entry->references;
    return {ctx, entry->object};
}
