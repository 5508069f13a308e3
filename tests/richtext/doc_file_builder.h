// Builds a small file in the binary word-processing format.
#pragma once

#include "com/files/com_compound.h"
#include "ws/ws_byte_reader.h"

#include <map>

class DocFileBuilder {
public:
    static constexpr size_t PAGE_SIZE = 512;
    static constexpr size_t TEXT_BEGIN = 2 * PAGE_SIZE; // behind the head

    size_t length() const { return length_; }

    // Characters that look or are set alike. The text is kept as bytes, or with `is_wide` in two for each.
    void add(std::u16string_view text, std::string_view characters = {}, bool is_wide = false) {
        const size_t begin = main_.size();
        for (const char16_t unit : text)
            main_ += ws_little_endian(unit, is_wide ? 2 : 1);
        pieces_.emplace_back(length_, is_wide ? begin : begin * 2 | 1u << 30);
        length_ += text.size();
        characters_.push_back({begin, std::string(1, characters.size()).append(characters)});
    }

    // All that was added since the last one looks like that.
    void end_paragraph(uint16_t style = 0, std::string_view properties = {}) {
        std::string list = ws_little_endian(style, 2).append(properties);
        list.resize((list.size() + 1) / 2 * 2 + 1);
        paragraphs_.push_back({paragraph_begin_, std::string(1, (list.size() + 1) / 2) + list});
        paragraph_begin_ = main_.size();
    }

    // A part of the table stream, with the place in the head that tells where it lies.
    void add_part(size_t entry, std::string_view bytes) {
        put(entry, tables_.size());
        put(entry + 4, bytes.size());
        tables_ += bytes;
    }

    // Drawings are made of these.
    static std::string record(uint16_t variant, uint16_t kind, std::string_view content) {
        return (ws_little_endian(variant << 4, 2) + ws_little_endian(kind, 2) +
                ws_little_endian(content.size(), 4))
            .append(content);
    }

    // A picture whose left half is hidden. Its place is told by the property of a character with the code 1.
    // Its size is in twips.
    void add_picture(std::string_view png, uint16_t width, uint16_t height) {
        constexpr size_t HEAD_SIZE = 68;
        const std::string hidden = ws_little_endian(0x102, 2) + ws_little_endian(0x8000, 4);
        const std::string shape = record(0, 0xF00A, std::string(8, 0)) + record(1, 0xF00B, hidden);
        const std::string drawing =
            record(0, 0xF004, shape) + record(0x6E0, 0xF01E, std::string(17, 0).append(png));
        std::string head = ws_little_endian(HEAD_SIZE + drawing.size(), 4) + ws_little_endian(HEAD_SIZE, 2);
        head.resize(28);
        for (const uint16_t value : {width, height, uint16_t{1000}, uint16_t{1000}})
            head += ws_little_endian(value, 2);
        head.resize(HEAD_SIZE);
        data_ += head + drawing;
    }

    std::string bytes(size_t detail_length, size_t headers_length) {
        std::string pieces, places;
        for (const auto& [from, place] : pieces_) {
            pieces += ws_little_endian(from, 4);
            places += ws_little_endian(0, 2) + ws_little_endian(place, 4) + ws_little_endian(0, 2);
        }
        pieces += ws_little_endian(length_, 4) + places;
        add_part(0x1A2, "\x02" + ws_little_endian(pieces.size(), 4) + pieces);
        put(0x4C, detail_length);
        put(0x54, headers_length);
        const size_t end = main_.size();
        add_page(0xFA, characters_, end, 1);
        add_page(0x102, paragraphs_, end, 13);

        ComElement root;
        const auto add_stream = [&](const char16_t* name, const std::string& bytes) {
            root.members[name] = std::make_shared<ComElement>(ComElement{.is_stream = true, .bytes = bytes});
        };
        add_stream(u"WordDocument", main_);
        add_stream(u"0Table", tables_);
        add_stream(u"Data", data_);
        std::string file;
        return com_compound_write(root, &file) == 0 ? file : "";
    }

private:
    struct Zone {
        size_t begin;
        std::string list;
    };

    void put(size_t place, size_t value) { main_.replace(place, 4, ws_little_endian(value, 4)); }

    // A page that tells how the text looks from place to place. The lists lie at its end.
    void add_page(size_t entry, const std::vector<Zone>& zones, size_t end, size_t item_size) {
        std::string head, items, lists;
        for (const Zone& zone : zones) {
            lists.insert(0, zone.list + std::string(zone.list.size() % 2, 0));
            head += ws_little_endian(zone.begin, 4);
            items += std::string(1, (PAGE_SIZE - 2 - lists.size()) / 2) + std::string(item_size - 1, 0);
        }
        head += ws_little_endian(end, 4) + items;
        main_.resize((main_.size() + PAGE_SIZE - 1) / PAGE_SIZE * PAGE_SIZE);
        add_part(entry, ws_little_endian(0, 4) + ws_little_endian(UINT32_MAX, 4) +
                            ws_little_endian(main_.size() / PAGE_SIZE, 4));
        main_ += head + std::string(PAGE_SIZE - 2 - head.size() - lists.size(), 0) + lists + '\0' +
                 static_cast<char>(zones.size());
    }

    std::string main_ = ws_little_endian(0x00C1A5EC, 4) + std::string(TEXT_BEGIN - 4, 0);
    std::string tables_;
    std::string data_;
    std::vector<std::pair<size_t, size_t>> pieces_; // where each begins in the text, and its place
    size_t length_ = 0;
    std::vector<Zone> characters_;
    std::vector<Zone> paragraphs_;
    size_t paragraph_begin_ = TEXT_BEGIN;
};
