// What the functions on characters, on the bytes of text and on blobs have in common.
#pragma once

#include "engine/calls/fncall.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

// From a script's counts and positions to sizes and offsets, and back: npos becomes 0.
constexpr size_t fn_count(int64_t count) {
    return count < 0 ? 0 : static_cast<size_t>(count);
}
constexpr size_t fn_offset(int64_t position) {
    return fn_count(position - 1);
}
constexpr int32_t fn_position(size_t offset) {
    return static_cast<int32_t>(offset + 1);
}

// A script uses a few formats and patterns again and again, so each thread keeps those of each kind that it
// has compiled last.
template <auto COMPILE>
const auto& fn_compiled(FnText text) {
    constexpr size_t KEPT = 16;
    thread_local std::vector<std::pair<std::u16string, decltype(COMPILE(text))>> kept;
    const auto found = std::ranges::find(kept, text, [](const auto& entry) { return FnText(entry.first); });
    if (found != kept.end())
        return found->second;
    if (kept.size() == KEPT)
        kept.erase(kept.begin());
    return kept.emplace_back(text, COMPILE(text)).second;
}

FnNewText fn_repeat(COB_THIS* ctx, FnText text, uint64_t length); // an empty text stays empty
char16_t fn_character_of(const FnValue& value); // a number's, or the first of a text or blob; else 0
// False, with the error raised, for what is neither a text nor a blob: compiled code hands over an ANY as it
// is.
bool fn_has_length(COB_THIS* ctx, const FnValue& value);
