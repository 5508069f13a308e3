/*
 * Keeps the session's drawing objects in a vector, made on first use and searched from the front
 * by kind and key, or by handle. An added entry starts with one reference, and the release that
 * brings the count to 0 erases it along with its hold on the object.
 */
#include "host/resources/fncache.h"

#include "host/descriptors/fntask.h"

FN_RESCACHE& FN_ResCache(COB_THIS* ctx) {
    std::shared_ptr<FN_RESCACHE>& cache = ctx->taskinfo->resources;
    if (!cache)
        cache = std::make_shared<FN_RESCACHE>();
    return *cache;
}

// The pointer is good only until an entry is added or erased, as either can move the others.
FN_RESCACHE_ENTRY* FN_ResCacheFind(COB_THIS* ctx, FN_RESKIND kind, const FN_RESKEY& key) {
    for (FN_RESCACHE_ENTRY& entry : FN_ResCache(ctx).entries) {
        if (entry.kind == kind && entry.key == key)
            return &entry;
    }
    return nullptr;
}

FN_RESOURCE FN_ResCacheAdd(COB_THIS* ctx, FN_RESCACHE_ENTRY entry) {
    if (!entry.object)
        return {};
    return {ctx, FN_ResCache(ctx).entries.emplace_back(std::move(entry)).object};
}

bool FN_ResRelease(COB_THIS* ctx, OsHandle handle) {
    if (!ctx->taskinfo)
        return false;
    std::vector<FN_RESCACHE_ENTRY>& entries = FN_ResCache(ctx).entries;
    const auto entry = std::ranges::find(entries, handle, [](const auto& each) { return each.object.get(); });
    if (entry == entries.end())
        return false;
    if (--entry->references == 0)
        entries.erase(entry);
    return true;
}
