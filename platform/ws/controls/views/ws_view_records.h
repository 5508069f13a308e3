// What the messages of list views, tree views and tab controls have in common.
#pragma once

#include "ws/draw/ws_image_list.h"
#include "ws/ws_records.h"

#include <unordered_set>

// As an item's text or image, these have the parent asked each time that it is needed.
inline char16_t* const LPSTR_TEXTCALLBACK = reinterpret_cast<char16_t*>(-1);
constexpr int32_t I_IMAGECALLBACK = -1;
constexpr int32_t I_IMAGENONE = -2;

// An item's text in a message. For setting, it is a terminated text, which is copied, or the marker above.
// For getting, it is a buffer, which receives what fits.
struct WsTextBuffer {
    char16_t* text = nullptr;
    int32_t capacity = 0; // in units, with the terminator

    static WsTextBuffer to_set(const char16_t* text) { return {const_cast<char16_t*>(text)}; }

    bool is_callback() const { return text == LPSTR_TEXTCALLBACK; }
    std::u16string_view view() const { return text && !is_callback() ? text : u""; }

    // It gives the units copied.
    int32_t receive(std::u16string_view from) const {
        if (is_callback() || capacity < 1)
            return 0;
        return static_cast<int32_t>(ws_copy_text(from, {text, static_cast<size_t>(capacity)}));
    }
};

// An item's state also holds two numbers from 1 to 15; 0 is none.
constexpr uint32_t WS_OVERLAY_MASK = 0x0F00;
constexpr uint32_t WS_STATE_IMAGE_MASK = 0xF000;

constexpr uint32_t ws_overlay_bits(int32_t number) {
    return (number & 0xF) << 8;
}
constexpr int32_t ws_overlay_of(uint32_t state) {
    return state >> 8 & 0xF;
}
constexpr uint32_t ws_state_image_bits(int32_t number) {
    return (number & 0xF) << 12;
}
constexpr int32_t ws_state_image_of(uint32_t state) {
    return state >> 12 & 0xF;
}

// The state images of an item with a check box.
constexpr int32_t WS_ITEM_UNCHECKED = 1;
constexpr int32_t WS_ITEM_CHECKED = 2;

// The record of LVN_KEYDOWN, TVN_KEYDOWN and TCN_KEYDOWN, which come before the control acts on the key.
struct WsKeyNotify {
    WsNotify head = {};
    uint32_t key = 0;
};

// It gets the data of two items, and answers below 0 when the first comes first. It may contradict itself,
// and may change or destroy the control; the sort then fails and moves nothing.
using WsItemCompare = int32_t (*)(uintptr_t first, uintptr_t second, uintptr_t context);

// The data of items that may stand in the wrong place, while all others are in order already.
using WsLooseItems = std::unordered_set<uintptr_t>;

// Puts loose elements where a stable sort would, with few comparisons. It does nothing and answers false when
// there are so many that sorting all is quicker.
template <class Elements, class IsLoose, class ComesBefore>
bool ws_place_loose(Elements& elements, size_t count, const IsLoose& is_loose,
                    const ComesBefore& comes_before) {
    constexpr size_t LEAST_SHARE = 16;
    if (count > elements.size() / LEAST_SHARE)
        return false;
    const auto is_settled = [&](const auto& element) {
        return !is_loose(element);
    };
    auto next = std::stable_partition(elements.begin(), elements.end(), is_settled);
    for (; next != elements.end(); ++next)
        std::rotate(std::upper_bound(elements.begin(), next, *next, comes_before), next, next + 1);
    return true;
}
