#include "rtc/formats/rtc_doc_file.h"

#include "rtc/formats/rtc_formats.h"
#include "shr/text/shr_encoding.h"
#include "shr/text/shr_text.h"
#include "ws/ws_byte_reader.h"

namespace rtc {

namespace {

// The head of the main stream.
constexpr uint16_t MARK = 0xA5EC;
constexpr uint16_t FIRST_VERSION = 0xC0;
constexpr size_t VERSION = 2, FLAGS = 10;
constexpr uint16_t IS_ENCRYPTED = 0x100, USES_TABLE_1 = 0x200;

// The lengths of the parts of the text, in their order.
constexpr size_t DETAIL_LENGTH = 0x4C, FOOTNOTES_LENGTH = 0x50, HEADERS_LENGTH = 0x54, BOXES_LENGTH = 0x64,
                 HEADER_BOXES_LENGTH = 0x68;

// Where it tells the offset and the size of a part of the table stream.
constexpr size_t STYLES = 0xA2, SECTIONS = 0xCA, HEADERS = 0xF2, CHARACTER_PAGES = 0xFA,
                 PARAGRAPH_PAGES = 0x102, FONTS = 0x112, PIECES = 0x1A2, SHAPES = 0x1DA,
                 HEADER_SHAPES = 0x1E2, DRAWINGS = 0x22A, BOXES = 0x25A, HEADER_BOXES = 0x26A;

constexpr size_t SECTION_SIZE = 12;

std::string_view from(std::string_view bytes, size_t offset, size_t size = std::string_view::npos) {
    return bytes.substr(std::min(offset, bytes.size()), size);
}

// 0 beyond the end.
uint32_t number(std::string_view bytes, size_t offset, size_t size) {
    return WsByteReader(from(bytes, offset)).little_endian(size);
}

// A list that begins with its own size.
std::string_view sized_list(std::string_view bytes, size_t offset, size_t size_of_size) {
    return from(bytes, offset + size_of_size, number(bytes, offset, size_of_size));
}

std::u16string wide(std::string_view bytes) {
    return ShrEncoding(ShrEncoding::UTF16LE).decode(bytes);
}

// A drawing is made of records, whose heads are all alike.
struct Record {
    enum Kind : uint16_t {
        IMAGES = 0xF001,
        GROUP = 0xF003,
        SHAPE = 0xF004,
        ENTRY = 0xF007,
        IDENTITY = 0xF00A,
        PROPERTIES = 0xF00B,
        JPEG = 0xF01D,
        PNG = 0xF01E,
        OTHER_JPEG = 0xF02A
    };

    explicit Record(WsByteReader& reader)
        : variant(reader.u16() >> 4), kind(reader.u16()), content(reader.take_bytes(reader.u32())) {}

    uint16_t variant;
    uint16_t kind;
    std::string_view content;
};

// One behind another that tells of it, or by itself.
std::string_view image_in(Record record) {
    constexpr size_t ENTRY_HEAD = 36, NAME_SIZE = 33;
    constexpr size_t DIGEST = 16; // An odd variant has two of them. One more byte precedes the file.
    if (record.kind == Record::ENTRY) {
        WsByteReader inner(from(record.content, ENTRY_HEAD + number(record.content, NAME_SIZE, 1)));
        record = Record(inner);
    }
    const bool is_known =
        record.kind == Record::JPEG || record.kind == Record::PNG || record.kind == Record::OTHER_JPEG;
    return is_known ? from(record.content, DIGEST * (1 + record.variant % 2) + 1) : std::string_view();
}

// A shape of a drawing, by the number that all shapes have.
struct DrawnShape {
    uint32_t number;
    size_t image = 0;   // counted from 1 among those of the file; 0 for none
    WsRect hidden = {}; // of the image at each side, as uncropped_size takes it
};

void read_properties(const Record& properties, DrawnShape& shape) {
    constexpr uint16_t IMAGE = 0x4104, FIRST_HIDDEN_SIDE = 0x100;
    constexpr int32_t WsRect::*SIDES[] = {&WsRect::top, &WsRect::bottom, &WsRect::left, &WsRect::right};
    WsByteReader reader(properties.content);
    for (uint16_t count = properties.variant; count > 0; count--) {
        const uint16_t property = reader.u16();
        const uint32_t value = reader.u32();
        const auto side = static_cast<size_t>(property - FIRST_HIDDEN_SIDE); // huge for what comes before it
        if (property == IMAGE)
            shape.image = value;
        else if (side < std::size(SIDES))
            shape.hidden.*SIDES[side] = static_cast<int32_t>(value);
    }
}

// All shapes of a record, in which groups may lie in groups. The first is the whole group's.
std::vector<DrawnShape> shapes_in(std::string_view bytes) {
    constexpr size_t HEAD_SIZE = 8;
    std::vector<DrawnShape> shapes;
    for (WsByteReader reader(bytes); !reader.remaining().empty();) {
        WsByteReader inner = reader;
        const Record record(reader);
        if (reader.failed())
            break;
        if (record.kind == Record::GROUP || record.kind == Record::SHAPE) {
            inner.take(HEAD_SIZE);
            reader = inner;
        } else if (record.kind == Record::IDENTITY) {
            shapes.push_back({number(record.content, 0, sizeof(uint32_t))});
        } else if (record.kind == Record::PROPERTIES && !shapes.empty()) {
            read_properties(record, shapes.back());
        }
    }
    return shapes;
}

// What lies in each drawing, by the number of the shape for which the text has a place.
std::map<uint32_t, std::vector<DrawnShape>> placed_shapes(std::string_view drawings) {
    std::map<uint32_t, std::vector<DrawnShape>> placed;
    WsByteReader reader(drawings);
    for (Record common(reader); !reader.remaining().empty();) {
        reader.u8(); // whether the drawing is that of the headers
        WsByteReader parts(Record(reader).content);
        while (!parts.remaining().empty()) {
            const Record part(parts);
            WsByteReader members(part.kind == Record::GROUP ? part.content : std::string_view());
            while (!members.remaining().empty()) {
                const std::string_view rest(reinterpret_cast<const char*>(members.remaining().data()),
                                            members.remaining().size());
                const Record member(members);
                std::vector<DrawnShape> shapes =
                    shapes_in(rest.substr(0, rest.size() - members.remaining().size()));
                if (!shapes.empty())
                    placed[shapes.front().number] = std::move(shapes);
            }
        }
    }
    return placed;
}

} // namespace

// --- Properties and zones ----------------------------------------------------------------------------------

std::vector<DocProperty> doc_properties(std::string_view list) {
    constexpr uint16_t TABLE_DEFINITION = 0xD608; // Its size has two bytes, and counts one more than follow.
    constexpr size_t SIZES[] = {1, 1, 2, 4, 2, 2, 0, 3}; // The code's highest bits choose. 0: a byte tells.
    std::vector<DocProperty> properties;
    for (WsByteReader reader(list);;) {
        const uint16_t code = reader.u16();
        size_t size = SIZES[code >> 13];
        if (code == TABLE_DEFINITION)
            size = std::max<size_t>(reader.u16(), 1) - 1;
        else if (size == 0)
            size = reader.u8();
        WsByteReader value(reader.take_bytes(size));
        if (reader.failed())
            return properties;
        properties.push_back(
            {code, static_cast<int32_t>(value.little_endian(std::min(size, sizeof(int32_t))))});
    }
}

DocZones::DocZones(std::string_view bytes, size_t item_size)
    : DocZones(bytes, item_size,
               (std::max(bytes.size(), sizeof(uint32_t)) - sizeof(uint32_t)) /
                   (sizeof(uint32_t) + item_size)) {}

DocZones::DocZones(std::string_view bytes, size_t item_size, size_t count)
    : bytes_(bytes), item_size_(item_size), count_(count) {}

uint32_t DocZones::bound(size_t index) const {
    return number(bytes_, index * sizeof(uint32_t), sizeof(uint32_t));
}

std::string_view DocZones::item(size_t index) const {
    return from(bytes_, (count_ + 1) * sizeof(uint32_t) + index * item_size_, item_size_);
}

std::optional<size_t> DocZones::at(uint32_t place) const {
    size_t first = 0;
    for (size_t last = count_; first < last;) {
        const size_t middle = (first + last) / 2;
        if (bound(middle + 1) > place)
            last = middle;
        else
            first = middle + 1;
    }
    return first < count_ && bound(first) <= place ? std::optional(first) : std::nullopt;
}

// --- The file ----------------------------------------------------------------------------------------------

std::optional<DocFile> DocFile::from_bytes(std::string_view bytes) {
    ComElement root;
    if (!bytes.starts_with(COM_COMPOUND_MARK) || com_compound_read(bytes, &root) != 0)
        return std::nullopt;
    const auto stream = [&](const char16_t* name) {
        const auto found = root.members.find(name);
        return found == root.members.end() ? std::make_shared<ComElement>() : found->second;
    };
    DocFile file;
    file.main_ = stream(u"WordDocument");
    const auto head = [&](size_t offset) {
        return number(file.main_->bytes, offset, sizeof(uint16_t));
    };
    if (head(0) != MARK || head(VERSION) < FIRST_VERSION || head(FLAGS) & IS_ENCRYPTED)
        return std::nullopt;
    file.tables_ = stream(head(FLAGS) & USES_TABLE_1 ? u"1Table" : u"0Table");
    file.data_ = stream(u"Data");
    if (!file.read_text())
        return std::nullopt;
    file.find_bands();
    file.find_shapes();
    file.read_styles();
    file.read_fonts();
    file.character_pages_ = DocZones(file.part(CHARACTER_PAGES), sizeof(uint32_t));
    file.paragraph_pages_ = DocZones(file.part(PARAGRAPH_PAGES), sizeof(uint32_t));
    return file;
}

std::string_view DocFile::part(size_t entry) const {
    return from(tables_->bytes, number(main_->bytes, entry, sizeof(uint32_t)),
                number(main_->bytes, entry + sizeof(uint32_t), sizeof(uint32_t)));
}

// Lists of properties may come before the table of the pieces.
bool DocFile::read_text() {
    constexpr uint8_t PROPERTIES = 1, TABLE = 2;
    constexpr size_t PIECE_SIZE = 8, PLACE = 2;
    constexpr uint32_t HAS_BYTES = 1u << 30; // Then the place is given twice as large.
    WsByteReader reader(part(PIECES));
    uint8_t kind = reader.u8();
    for (; kind == PROPERTIES; kind = reader.u8())
        reader.take(reader.u16());
    const DocZones zones(reader.take_bytes(reader.u32()), PIECE_SIZE);
    if (kind != TABLE || reader.failed())
        return false;
    for (size_t index = 0; index < zones.count(); index++) {
        const uint32_t place = number(zones.item(index), PLACE, sizeof(uint32_t));
        const Piece piece = {zones.bound(index), zones.bound(index + 1),
                             place & HAS_BYTES ? (place & ~HAS_BYTES) / 2 : place,
                             place & HAS_BYTES ? 1u : 2u};
        const std::string_view bytes =
            from(main_->bytes, piece.offset, (piece.to - piece.from) * piece.unit_size);
        // No sound file has more characters than bytes.
        if (piece.from != text.size() || piece.to <= piece.from || piece.to > main_->bytes.size() ||
            bytes.size() != (piece.to - piece.from) * piece.unit_size)
            return false;
        text += piece.unit_size == 1 ? shr_to_wide(bytes, WESTERN_CODE_PAGE) : wide(bytes);
        text.resize(piece.to);
        pieces_.push_back(piece);
    }
    return true;
}

// The text of the footnotes lies between that of the document and that of all headers and footers. There, six
// stories belong to the footnotes, and the next two to even pages, where they differ.
void DocFile::find_bands() {
    constexpr size_t HEADER = 7, FOOTER = 9;
    const auto length = [&](size_t offset) -> size_t {
        return number(main_->bytes, offset, sizeof(uint32_t));
    };
    const size_t start = length(DETAIL_LENGTH) + length(FOOTNOTES_LENGTH);
    const DocZones stories(part(HEADERS), 0);
    const auto story = [&](size_t index) -> WsTextRange {
        const size_t first = start + stories.bound(index), last = start + stories.bound(index + 1);
        const bool is_there = index < stories.count() && first < last && last <= text.size();
        return is_there ? WsTextRange{first, last - 1} : WsTextRange{}; // A last line end belongs to none.
    };
    detail = {0, std::min(length(DETAIL_LENGTH), text.size())};
    header = story(HEADER);
    footer = story(FOOTER);
}

// Whether the shape is what a field shows: so it has the place of a letter, though it tells another layer.
bool DocFile::stands_in_line(size_t position) const {
    constexpr std::u16string_view FIELD = u"\x13 SHAPE ";
    constexpr char16_t FIELD_RESULT = 0x14;
    constexpr size_t LONGEST = 200; // so that a file with many shapes doesn't take long
    std::u16string_view before = std::u16string_view(text).substr(0, position);
    before.remove_prefix(before.size() - std::min(before.size(), LONGEST));
    const size_t field = before.rfind(FIELD.front());
    return before.ends_with(FIELD_RESULT) && field != before.npos && before.substr(field).starts_with(FIELD);
}

// Each shape has a place in the text, and each box its own part of a text that lies behind the others.
void DocFile::find_shapes() {
    constexpr size_t SHAPE_SIZE = 26, SIDES = 4, FLAGS_OF_SHAPE = 20; // where a shape lies, in twips
    constexpr uint16_t LAYER = 0x41E0, BEHIND_TEXT = 0x4060; // Text doesn't flow round what lies behind it.
    constexpr size_t BOX_SIZE = 22, SHAPE_OF_BOX = 14;
    const std::map<uint32_t, std::vector<DrawnShape>> placed = placed_shapes(part(DRAWINGS));
    const auto start_of = [&](size_t length_entry) {
        size_t start = 0;
        for (size_t entry = DETAIL_LENGTH; entry < length_entry; entry += sizeof(uint32_t))
            start += number(main_->bytes, entry, sizeof(uint32_t));
        return start;
    };
    const auto find = [&](size_t shapes_part, size_t text_start, size_t boxes_part, size_t boxes_start) {
        const DocZones boxes(part(boxes_part), BOX_SIZE);
        std::multimap<uint32_t, WsTextRange> texts;
        for (size_t box = 0; box < boxes.count(); box++) {
            const size_t first = boxes_start + boxes.bound(box), last = boxes_start + boxes.bound(box + 1);
            if (first < last && last <= text.size()) // Again a last line end belongs to none.
                texts.emplace(number(boxes.item(box), SHAPE_OF_BOX, sizeof(uint32_t)),
                              WsTextRange{first, last - 1});
        }
        const DocZones anchors(part(shapes_part), SHAPE_SIZE);
        for (size_t anchor = 0; anchor < anchors.count(); anchor++) {
            const std::string_view item = anchors.item(anchor);
            const auto side = [&](size_t index) {
                constexpr int32_t FARTHEST_SIDE = 1 << 24; // which no sound file reaches
                const uint32_t twips = number(item, SIDES + index * sizeof(int32_t), sizeof(int32_t));
                return std::clamp(static_cast<int32_t>(twips), -FARTHEST_SIDE, FARTHEST_SIDE);
            };
            const size_t position = text_start + anchors.bound(anchor);
            const auto members = placed.find(number(item, 0, sizeof(uint32_t)));
            if (members == placed.end() ||
                ((number(item, FLAGS_OF_SHAPE, sizeof(uint16_t)) & LAYER) == BEHIND_TEXT &&
                 !stands_in_line(position)))
                continue;
            const bool is_group = members->second.size() > 1; // Then the sides are those of all together.
            const WsSize size = is_group ? WsSize{} : WsRect{side(0), side(1), side(2), side(3)}.size();
            for (const DrawnShape& shape : members->second) {
                if (shape.image != 0)
                    shapes.emplace(
                        position, Shape{{}, {stored_image(shape.image), uncropped_size(size, shape.hidden)}});
                for (auto [text, end] = texts.equal_range(shape.number); text != end; ++text)
                    shapes.emplace(position, Shape{text->second, {}});
            }
        }
    };
    find(SHAPES, 0, BOXES, start_of(BOXES_LENGTH));
    find(HEADER_SHAPES, start_of(HEADERS_LENGTH), HEADER_BOXES, start_of(HEADER_BOXES_LENGTH));
}

// Word processors keep the images of a drawing in the main stream, and others where they list them.
std::string_view DocFile::stored_image(size_t number_of_image) const {
    constexpr size_t PLACE = 28;
    WsByteReader reader(part(DRAWINGS));
    WsByteReader parts(Record(reader).content);
    while (!parts.remaining().empty()) {
        const Record list(parts);
        WsByteReader images(list.kind == Record::IMAGES ? list.content : std::string_view());
        for (size_t index = 1; !images.remaining().empty(); index++) {
            const Record image(images);
            if (index != number_of_image)
                continue;
            const std::string_view listed = image_in(image);
            WsByteReader elsewhere(from(main_->bytes, number(image.content, PLACE, sizeof(uint32_t))));
            return listed.empty() ? image_in(Record(elsewhere)) : listed;
        }
    }
    return {};
}

// The places of a page of zones tell of the file, and so hold within one piece.
DocFile::Found DocFile::find(size_t position, const DocZones& pages, size_t item_size) const {
    constexpr size_t PAGE_SIZE = 512;
    const Piece& piece = std::ranges::upper_bound(pieces_, position, {}, &Piece::from)[-1];
    const auto place = static_cast<uint32_t>(piece.offset + (position - piece.from) * piece.unit_size);
    const std::optional<size_t> entry = pages.at(place);
    const std::string_view page =
        entry ? from(main_->bytes, number(pages.item(*entry), 0, sizeof(uint32_t)) * PAGE_SIZE, PAGE_SIZE)
              : std::string_view();
    const DocZones zones(page, item_size, number(page, PAGE_SIZE - 1, 1));
    const std::optional<size_t> zone = zones.at(place);
    if (!zone)
        return {piece.to, {}};
    const size_t units_left = (zones.bound(*zone + 1) - place) / piece.unit_size;
    const size_t list = number(zones.item(*zone), 0, 1) * 2; // It begins at an even place, or isn't there.
    return {std::min(piece.to, position + std::max<size_t>(units_left, 1)),
            list ? from(page, list) : std::string_view()};
}

DocFile::Characters DocFile::characters_at(size_t position) const {
    const Found found = find(position, character_pages_, 1);
    return {found.to, sized_list(found.list, 0, 1)};
}

// The size is told in words, less the byte before them; when that is 0, the next byte tells it.
DocFile::Paragraph DocFile::paragraph_at(size_t position) const {
    constexpr size_t ITEM_SIZE = 13;
    const std::string_view list = find(position, paragraph_pages_, ITEM_SIZE).list;
    const size_t words = number(list, 0, 1);
    const std::string_view all = words ? from(list, 1, words * 2 - 1) : from(list, 2, number(list, 1, 1) * 2);
    return {number(all, 0, sizeof(uint16_t)), from(all, sizeof(uint16_t))};
}

std::optional<size_t> DocFile::section_at(size_t position) const {
    return DocZones(part(SECTIONS), SECTION_SIZE).at(static_cast<uint32_t>(position));
}

std::string_view DocFile::section_properties(size_t section) const {
    constexpr size_t PLACE = 2;
    const DocZones sections(part(SECTIONS), SECTION_SIZE);
    const uint32_t place = number(sections.item(section), PLACE, sizeof(uint32_t));
    return place == 0 ? std::string_view() : sized_list(main_->bytes, place, sizeof(uint16_t));
}

// --- Pictures ----------------------------------------------------------------------------------------------

DocFile::Image DocFile::image_at(size_t place) const {
    constexpr size_t HEAD_SIZE = 4, KIND = 6, WIDTH = 28, HEIGHT = 30, WIDTH_SCALE = 32, HEIGHT_SCALE = 34;
    constexpr uint16_t HAS_NAME = 0x66;
    constexpr int32_t WHOLE = 1000; // a scale
    const std::string_view all = from(data_->bytes, place);
    const auto head = [&](size_t offset) -> int32_t {
        return number(all, offset, sizeof(uint16_t));
    };
    WsByteReader reader(from(all, head(HEAD_SIZE), number(all, 0, sizeof(uint32_t))));
    if (head(KIND) == HAS_NAME)
        reader.take(reader.u8());
    const std::vector<DrawnShape> shapes = shapes_in(Record(reader).content);
    const std::string_view file = image_in(Record(reader));
    const WsSize frame = {rescale(head(WIDTH), WHOLE, head(WIDTH_SCALE)),
                          rescale(head(HEIGHT), WHOLE, head(HEIGHT_SCALE))};
    return {file, shapes.empty() ? frame : uncropped_size(frame, shapes.front().hidden)};
}

// --- Styles and fonts --------------------------------------------------------------------------------------

// A style has a head whose size the table tells, its name, and its lists. Each list begins at an even place.
void DocFile::read_styles() {
    constexpr size_t HEAD_SIZE = 4, LATIN_FONT = 14, ASIAN_FONT = 16; // in the head of the table
    constexpr size_t KIND = 2;                                        // in that of a style
    constexpr uint16_t OF_PARAGRAPHS = 1;
    const std::string_view table = part(STYLES);
    const size_t head_size = number(table, HEAD_SIZE, sizeof(uint16_t));
    latin_font = number(table, LATIN_FONT, sizeof(uint16_t));
    asian_font = number(table, ASIAN_FONT, sizeof(uint16_t));
    WsByteReader reader(table);
    reader.take(reader.u16());
    for (;;) {
        const std::string_view bytes = reader.take_bytes(reader.u16());
        if (reader.failed())
            return;
        const uint32_t kind_and_base = number(bytes, KIND, sizeof(uint16_t));
        Style& style = styles.emplace_back(Style{kind_and_base >> 4, {}, {}});
        const size_t name_size = (number(bytes, head_size, sizeof(uint16_t)) + 2) * sizeof(char16_t);
        size_t place = head_size + name_size;
        if ((kind_and_base & 0xF) == OF_PARAGRAPHS) {
            const std::string_view list = sized_list(bytes, place, sizeof(uint16_t));
            style.paragraph = from(list, sizeof(uint16_t)); // behind the style's own number
            place += sizeof(uint16_t) + list.size() + list.size() % 2;
        }
        style.characters = sized_list(bytes, place, sizeof(uint16_t));
    }
}

void DocFile::read_fonts() {
    constexpr size_t HEAD_SIZE = 39;
    WsByteReader reader(part(FONTS));
    for (reader.take(2 * sizeof(uint16_t));;) {
        const std::string_view font = reader.take_bytes(reader.u8());
        if (reader.failed())
            return;
        const std::u16string name = wide(from(font, HEAD_SIZE));
        fonts.push_back(name.substr(0, name.find(u'\0')));
    }
}

} // namespace rtc
