// A number for each UTF-16 unit, 0 for most of them, kept in pages of 256 units that hold others. Made by the
// compiler, which refuses a table with more than `PAGES` such pages.
#pragma once

#include <cstdint>

template <unsigned PAGES>
class ShrUnitTable {
public:
    constexpr void set(char16_t unit, uint16_t number) {
        uint8_t& page = page_[unit >> 8];
        if (page == 0) {
            page = ++used_;
        }
        number_[page][unit & 0xFF] = number;
    }

    constexpr uint16_t operator[](char16_t unit) const { return number_[page_[unit >> 8]][unit & 0xFF]; }

private:
    uint8_t used_ = 0;
    uint8_t page_[256] = {};
    uint16_t number_[PAGES + 1][256] = {}; // page 0 stays empty
};
