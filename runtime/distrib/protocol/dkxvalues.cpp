/*
 * Turns marshaled values into tagged bytes of a message and back. A value begins with a tag, which
 * is the type number for a simple type and one of Tag for the rest. writeValue picks a method by
 * the value's form, readTagged by the tag, and arrays and structures come back to them through
 * writeItems and readItems, which limit the depth. The two halves must keep the same order of
 * fields, so a change in a write method needs the same in its reading twin. Writing stops with
 * false and sets fault_, while reading marks the reader as failed and still returns a value, so
 * its status has to be checked.
 */
#include "distrib/protocol/dkxvalues.h"

#include "core/arrays/obarray.h"
#include "distrib/protocol/dkxproto.h"

namespace {

// These share the low seven bits of a tag with the type numbers, so no type that is carried may
// have one of these numbers. A null enumeration, for example, is 0x7A | 0x80 = 0xFA.
enum Tag : uint8_t {
    REFERENCE = 0x78,
    ARRAY = 0x79,
    ENUMERATED = 0x7A,
    STRUCTURE = 0x7C,
    NO_OBJECT = 0x7D,
    OBJECT = 0x7E,
};
constexpr uint8_t KIND = 0x7F;
// The same bit has two meanings by its place: null in the tag of a value, bounded in the byte that
// follows ARRAY. A bounded array of structures thus starts with 0x79, 0xFC.
constexpr uint8_t IS_NULL = 0x80;
constexpr uint8_t IS_BOUNDED = 0x80;

// Arrays and structures within each other, counted together. Both directions recurse for each
// level, so this keeps nested data from using up the stack: level 200 still passes, level 201
// doesn't.
constexpr uint32_t MAX_DEPTH = 200;

// The flags of a value of the type; nothing for one that no transport carries.
std::optional<uint16_t> flags_of(uint16_t type) {
    switch (type) {
    case OB_VOID:
    case OB_BYTE:
    case OB_INT:
    case OB_UINT:
    case OB_BOOL:
    case OB_CHAR: return OB_NEW_WORD;
    case OB_LONG:
    case OB_ULONG: return OB_NEW_LONG;
    case OB_FLOAT: return OB_NEW_REAL;
    case OB_HANDLE: return OB_NEW_HANDLE;
    case OB_ANY: return 0;
    case OB_DEC: return ob_with_subkind(OB_NEW_POINTER, OB_DEC_NO_SCALE);
    case OB_LONGLONG:
    case OB_DOUBLE:
    case OB_STRING:
    case OB_BINARY:
    case OB_DATE:
    case OB_TIME:
    case OB_DATETIME: return OB_NEW_POINTER;
    default: return std::nullopt;
    }
}

bool is_carried(uint16_t type) {
    // This asks whether there are flags, not whether they are nonzero: OB_ANY has flags of 0 and
    // is carried. Bytes and 64-bit integers have flags but can't stand as values of their own;
    // readArray lets them be the type of an array.
    return flags_of(type) && type != OB_BYTE && type != OB_LONGLONG;
}

OB_MARSHALED blank(OB_MARSHALED::Form form, uint16_t flags, uint16_t type) {
    OB_MARSHALED value;
    value.form = form;
    value.flags = flags;
    value.type = type;
    return value;
}

// Makes a full value of a packed array element. For an element with pointer storage the cell's
// value is the number of bytes in its data, otherwise it is the word itself.
OB_MARSHALED unpacked(const OB_MARSHALED::Packed& element) {
    const OBDATA& cell = element.cell;
    const bool is_data = cell.storage() == OB_KIND_POINTER;
    OB_MARSHALED value = blank(is_data ? OB_MARSHALED::DATA : OB_MARSHALED::WORD, cell.flags, cell.type);
    if (is_data)
        value.data.assign(element.data.data(), cell.value);
    else
        value.word = cell.value;
    return value;
}

OB_MARSHALED::Packed packed(const OB_MARSHALED& value) {
    // The counterpart of unpacked: the size goes where a word would be, and the bytes go into the
    // element itself, up to the room it has there.
    const size_t size = std::min(value.data.size(), sizeof(OB_MARSHALED::Packed::data));
    const bool is_data = value.form == OB_MARSHALED::DATA;
    OB_MARSHALED::Packed element = {ob_node(is_data ? size : value.word, value.flags, value.type), {}};
    std::copy_n(value.data.data(), size, element.data.data());
    return element;
}

std::u16string shown(const ShrDateTime& moment) {
    return shr_format(u"%d/%d/%04.4d %d:%d:%d.%04.4d", moment.month(), moment.day, moment.year(), moment.hour,
                      moment.minute, moment.second, moment.microsecond);
}

const char16_t* shown(bool truth) {
    return truth ? u"TRUE" : u"FALSE";
}

constexpr char16_t DIMENSION[] = u"Dimension[%d]: low(%d), high(%d)\r\n";

} // namespace

OB_MARSHALED dkx_null_value(uint16_t type) {
    // The storage kind in the flags decides the form, so a null has the same form as a value of
    // its type: a null string is DATA without bytes, a null integer is WORD with its flag set. A
    // type without flags gets OB_NULL alone.
    const uint16_t flags = flags_of(type).value_or(0) | OB_NULL;
    return blank(ob_storage(flags) == OB_KIND_POINTER ? OB_MARSHALED::DATA : OB_MARSHALED::WORD, flags, type);
}

OB_MARSHALED dkx_word_value(uint16_t type, uint64_t word) {
    OB_MARSHALED value = blank(OB_MARSHALED::WORD, flags_of(type).value_or(0), type);
    value.word = word;
    return value;
}

OB_MARSHALED dkx_data_value(uint16_t type, const void* data, size_t size) {
    OB_MARSHALED value = blank(OB_MARSHALED::DATA, flags_of(type).value_or(0), type);
    value.data.assign(static_cast<const char*>(data), size);
    return value;
}

OB_MARSHALED dkx_text_value(const std::u16string& text) {
    // The closing zero is counted in, so that the data can be read as a C string: "ab" takes (2 +
    // 1) * 2 = 6 bytes.
    return dkx_data_value(OB_STRING, text.c_str(), (text.size() + 1) * sizeof(char16_t));
}

OB_MARSHALED dkx_blob_value(std::span<const uint8_t> bytes) {
    // The data holds just the head with the length, which the dumps read back as a uint32_t. The
    // bytes themselves go in a field of their own.
    const OB_BLOB head = {static_cast<uint32_t>(bytes.size())};
    OB_MARSHALED value = dkx_data_value(OB_BINARY, &head, sizeof head);
    value.bytes = bytes;
    return value;
}

// A time has no date, and so its day is 0.
ShrDateTime dkx_read_moment(SMI_MESSAGE_ITER& reader) {
    const ShrDateTime moment = reader.readDateTime();
    // Day 0 is checked as if it were 1, so a time passes the date check if its year and month do.
    // The moment is returned as it was read, with day 0, and it is returned after a failure too.
    if (!shr_date_is_valid(moment.year(), moment.month(), std::max<uint32_t>(moment.day, 1)) ||
        !shr_time_is_valid(moment.hour, moment.minute, moment.second, moment.microsecond))
        reader.fail(SMI_BAD_FORMAT);
    return moment;
}

// --- Writing -----------------------------------------------------------------------------------------------

bool DKX_VALUE_WRITER::refuse(uint32_t place) {
    fault_.setErrorV(SMI_INTERNAL, place);
    return false;
}

bool DKX_VALUE_WRITER::writeValue(const OB_MARSHALED& value, const char16_t* as_name) {
    // A name from the caller goes before the value's own. This is how writeArray gives its class
    // to the items, and writeReference its own to the value.
    as_name = as_name ? as_name : value.as_class.name();
    switch (value.form) {
    case OB_MARSHALED::ARRAY: return writeArray(value, as_name);
    case OB_MARSHALED::STRUCTURE: return writeStructure(value, false);
    case OB_MARSHALED::OBJECT: writeObject(value, as_name); return true;
    // WORD and DATA values end here. A class type among them can only be an enumeration, as
    // objects and structures have forms of their own.
    default: return ob_is_class_type(value.type) ? writeEnum(value) : writeSimple(value);
    }
}

bool DKX_VALUE_WRITER::writeReference(const OB_MARSHALED& value, const char16_t* as_name) {
    dump(u"Write Reference:\r\n");
    const DKX_DUMP_LEVEL level(journal_);
    message_.writeByte(REFERENCE);
    message_.writeString(as_name ? as_name : value.as_class.name());
    // The flags of the variable come before the value, which then has its own tag. readArgument
    // takes the parts in this order: name, flags, value.
    message_.writeUShort(value.flags);
    return writeValue(value, as_name);
}

bool DKX_VALUE_WRITER::writeSimple(const OB_MARSHALED& value) {
    const auto type = static_cast<uint8_t>(value.type);
    // A null is its tag and nothing more. The reader likewise takes no bytes after the tag, so
    // nothing may be written here.
    if (value.isNull()) {
        dump(u"Write Simple: type(%d) NULL\r\n", type);
        message_.writeByte(type | IS_NULL);
        return true;
    }
    message_.writeByte(type);
    const auto word = static_cast<uint16_t>(value.word);
    const auto number = static_cast<uint32_t>(value.word);
    // The text of a decimal or a moment would be made before dump is even called, so those cases
    // ask first whether it is wanted.
    const bool is_dumped = journal_.isOn(SMI_JOURNAL_DUMP_ARGUMENTS);
    switch (type) {
    case OB_VOID: dump(u"Write NO TYPE:\r\n"); break;
    case OB_ANY: dump(u"Write ANY: (EMPTY)\r\n"); break;
    case OB_INT:
        dump(u"Write INT: value(%d)\r\n", static_cast<int16_t>(word));
        message_.writeUShort(word);
        break;
    case OB_UINT:
        dump(u"Write UINT: value(%u)\r\n", word);
        message_.writeUShort(word);
        break;
    case OB_CHAR:
        dump(u"Write CHAR: value(%c), ordinal(%d)\r\n", word, word);
        message_.writeChar(word);
        break;
    case OB_BOOL:
        dump(u"Write BOOL: value(%s)\r\n", shown(word != 0));
        message_.writeBool(word);
        break;
    case OB_LONG:
        dump(u"Write LONG: value(%d)\r\n", static_cast<int32_t>(number));
        message_.writeULong(number);
        break;
    case OB_HANDLE: // it must come back the same from 32 bits with a sign
        // The reader widens 32 bits with their sign. 0xFFFFFFFF80000000 goes as 0x80000000 and
        // comes back whole, but 0x0000000080000000 would come back as the former, so it is
        // refused. What passes is written like an OB_ULONG, under the handle's tag.
        if (static_cast<int64_t>(value.word) != static_cast<int32_t>(number))
            return refuse(__LINE__);
        [[fallthrough]];
    case OB_ULONG:
        dump(u"Write ULONG: value(%u)\r\n", number);
        message_.writeULong(number);
        break;
    case OB_FLOAT:
        dump(u"Write FLOAT:\r\n");
        // A float is kept as its bits in the low half of the word, so 1.0 is there as 0x3F800000.
        // A cast of the number instead of its bits would send a wrong value.
        message_.writeFloat(std::bit_cast<float>(number));
        break;
    case OB_DOUBLE:
        dump(u"Write DOUBLE:\r\n");
        message_.writeDouble(value.dataAs<double>());
        break;
    case OB_DEC:
        if (is_dumped)
            dump(u"Write DECIMAL: value(%s)\r\n", shr_dec_to_text(value.dataAs<ShrDecimal>()).c_str());
        message_.writeDecimal(value.dataAs<ShrDecimal>());
        break;
    case OB_STRING:
        dump(u"Write STRING: value(%.30s)\r\n", value.text());
        message_.writeString(value.text());
        break;
    case OB_BINARY:
        dump(u"Write BLOB: length(%ld)\r\n", value.dataAs<uint32_t>());
        message_.writeBlob(value.blobBytes());
        break;
    case OB_DATE:
    case OB_TIME:
    case OB_DATETIME:
        if (is_dumped)
            dump(u"Write DATETIME: value(%s)\r\n", shown(value.dataAs<ShrDateTime>()).c_str());
        message_.writeDateTime(value.dataAs<ShrDateTime>());
        break;
    default: return refuse(__LINE__);
    }
    return true;
}

bool DKX_VALUE_WRITER::writeEnum(const OB_MARSHALED& value) {
    if (value.isNull()) {
        dump(u"Write Enum: NULL\r\n");
        message_.writeByte(ENUMERATED | IS_NULL);
        return true;
    }
    // The reader can't take a number without the name of its enumeration, since readClass fails on
    // an empty one. So it is refused here, with a fault of its own.
    if (!*value.class_of.name()) {
        fault_.setErrorV(SMI_NO_ENUMERATION, u"", __LINE__);
        return false;
    }
    const auto number = static_cast<int16_t>(value.word);
    dump(u"Write Enum: name(%s), value(%d)\r\n", value.class_of.name(), number);
    message_.writeByte(ENUMERATED);
    message_.writeString(value.class_of.name());
    message_.writeShort(number);
    return true;
}

template <class Write>
bool DKX_VALUE_WRITER::writeItems(const OB_MARSHALED& whole, Write write) {
    if (++depth_ > MAX_DEPTH)
        return refuse(__LINE__);
    bool is_written = std::ranges::all_of(whole.items, write);
    for (uint32_t i = 0; i < whole.packedCount() && is_written; ++i)
        is_written = write(unpacked(whole.packed(i)));
    --depth_;
    return is_written;
}

bool DKX_VALUE_WRITER::writeArray(const OB_MARSHALED& array, const char16_t* as_name) {
    // For an array the word holds the flags of its elements, not a value. readArray puts them in
    // the same place.
    const auto flags = static_cast<uint16_t>(array.word);
    const uint32_t count = array.packedCount() + static_cast<uint32_t>(array.items.size());
    const bool of_class = ob_is_class_type(array.type);
    const bool is_bounded = !array.bounds.empty();
    // An array of a simple type is told by the type number, one of a class by the tag its elements
    // would have. The subkind in the flags chooses it, and whatever is neither a structure nor an
    // enumeration counts as an object.
    const uint8_t kind = !of_class                                 ? static_cast<Tag>(array.type)
                         : ob_subkind(flags) == OB_CLASS_AUTOMATIC ? STRUCTURE
                         : ob_subkind(flags) == OB_CLASS_ENUM      ? ENUMERATED
                                                                   : OBJECT;
    if (of_class)
        dump(u"Write Array: type(%s), asType(%s), ", array.class_of.name(), as_name);
    else
        dump(u"Write Array: type(%d), ", kind);
    dump(u"%s, numItems(%u)\r\n", is_bounded ? u"Bounded" : u"Unbounded", count);
    const DKX_DUMP_LEVEL level(journal_);

    message_.writeByte(ARRAY);
    message_.writeByte(kind | (is_bounded ? IS_BOUNDED : 0));
    // Two names follow for a class: the one the elements have and the one they are seen as. The
    // reader expects both for the three class kinds and none for the others.
    if (of_class) {
        message_.writeString(array.class_of.name());
        message_.writeString(as_name);
    }
    message_.writeUShort(flags);
    if (is_bounded)
        message_.writeShort(static_cast<int16_t>(array.bounds.size()));
    for (uint32_t i = 0; i < array.bounds.size(); ++i) {
        dump(DIMENSION, i, array.bounds[i].lower, array.bounds[i].upper);
        message_.writeLong(array.bounds[i].lower);
        message_.writeLong(array.bounds[i].upper);
    }
    message_.writeULong(count);
    return writeItems(array, [&](const OB_MARSHALED& item) {
        // Structures in an array go without tag and name, as the array has told both. An item of
        // another form would be read as a count of fields, so it is refused. Items of other arrays
        // keep their tags, and so can be null one by one.
        if (kind != STRUCTURE)
            return writeValue(item, as_name);
        return item.form == OB_MARSHALED::STRUCTURE ? writeStructure(item, true) : refuse(__LINE__);
    });
}

void DKX_VALUE_WRITER::writeObject(const OB_MARSHALED& value, const char16_t* as_name) {
    // Without a reference there are two cases, which the peer can tell apart by the null bit: a
    // null goes as 0xFD, an undefined object as 0x7D.
    if (!value.reference) {
        dump(value.isNull() ? u"Write Object Reference: NULL\r\n" : u"Write Object Reference: UNDEFINED\r\n");
        return message_.writeByte(NO_OBJECT | (value.isNull() ? IS_NULL : 0));
    }
    const uint32_t session = value.reference->session->getSessionId();
    dump(u"Write Object Reference: class(%s), asClass(%s), id(%u), session(%u)\r\n", value.class_of.name(),
         as_name, value.reference->id, session);
    message_.writeByte(OBJECT);
    message_.writeBool(false);
    message_.writeULong(session);
    message_.writeULong(value.reference->id);
    message_.writeString(value.class_of.name());
    message_.writeString(as_name);
    // Notes each reference whose id went into the message, in the order of writing, and once more
    // for an object that is written again.
    exported.push_back(value.reference);
}

bool DKX_VALUE_WRITER::writeStructure(const OB_MARSHALED& structure, bool is_element) {
    const auto count = static_cast<uint32_t>(structure.items.size());
    dump(u"Write Structure: ");
    // As an element of an array it starts with the number of its fields; elsewhere the tag and the
    // name come first. The fields are full values with tags in both cases, and each goes under its
    // own class name.
    if (!is_element) {
        dump(u"name(%s), ", structure.class_of.name());
        message_.writeByte(STRUCTURE);
        message_.writeString(structure.class_of.name());
    }
    dump(u"numFields(%u)\r\n", count);
    message_.writeULong(count);
    const DKX_DUMP_LEVEL level(journal_);
    return writeItems(structure, [&](const OB_MARSHALED& field) { return writeValue(field); });
}

// --- Reading -----------------------------------------------------------------------------------------------

// Of the variable's flags only the places of a decimal are taken.
OB_MARSHALED_ARGUMENT DKX_VALUE_READER::readArgument() {
    const uint8_t tag = reader_.readByte();
    // A reference is looked for here alone, at the start of an argument. Anything else is a plain
    // value, whose tag has been read already and so is handed on.
    if (tag != REFERENCE)
        return {readTagged(tag)};
    dump(u"Read Reference:\r\n");
    const DKX_DUMP_LEVEL level(journal_);
    OB_FOREIGN_CLASS as_class(dkx_read_text(reader_));
    dump(u"asClassName(%s):\r\n", as_class.name());
    const uint16_t flags = reader_.readUShort();
    OB_MARSHALED value = readValue();
    // The type of the value that came decides, not the flags: if the value is no decimal, the
    // flags of the reference are read and dropped.
    if (value.form == OB_MARSHALED::DATA && value.type == OB_DEC)
        value.flags = ob_with_subkind(value.flags, ob_subkind(flags));
    if (as_class)
        value.as_class = std::move(as_class);
    return {std::move(value), true};
}

OB_MARSHALED DKX_VALUE_READER::readTagged(uint8_t tag) {
    const bool is_null = tag & IS_NULL;
    switch (const uint8_t kind = tag & KIND) {
    case ARRAY: return readArray();
    case ENUMERATED: return readEnum(is_null);
    case NO_OBJECT: return readNoObject(is_null);
    case OBJECT: return readObjectReference();
    case STRUCTURE: {
        // The name is taken from this local, which outlives the call. readStructure moves away its
        // own copy of the class, not this one.
        const OB_FOREIGN_CLASS type = readClass();
        return readStructure(type, type.name());
    }
    default:
        // A reference inside a value is a broken format; another type that isn't carried counts as
        // SMI_INTERNAL. A tag of 0xF8, a reference with the null bit, isn't caught in readArgument
        // and ends here too. The code goes on after a failure, so what it returns then means
        // nothing.
        if (!is_carried(kind))
            reader_.fail(kind == REFERENCE ? SMI_BAD_FORMAT : SMI_INTERNAL);
        OB_MARSHALED value = is_null ? dkx_null_value(kind) : readSimple(kind);
        if (journal_.isOn(SMI_JOURNAL_DUMP_ARGUMENTS) && reader_.status() >= 0)
            dumpSimple(value);
        return value;
    }
}

OB_MARSHALED DKX_VALUE_READER::readSimple(uint16_t type) {
    const auto of = [type](const auto& data) {
        return dkx_data_value(type, &data, sizeof data);
    };
    switch (type) {
    case OB_INT:
    case OB_UINT:
    case OB_CHAR: return dkx_word_value(type, reader_.readUShort());
    case OB_BOOL: return dkx_word_value(type, reader_.readBool());
    case OB_LONG:
    case OB_ULONG:
    // The bits of a float are taken as they are, without conversion; writeSimple turns them back
    // into a float.
    case OB_FLOAT: return dkx_word_value(type, reader_.readULong());
    // Widened with its sign, to match the check in writeSimple: 0xFFFFFFFE becomes
    // 0xFFFFFFFFFFFFFFFE.
    case OB_HANDLE: return dkx_word_value(type, static_cast<uint64_t>(int64_t{reader_.readLong()}));
    case OB_DOUBLE: return of(reader_.readDouble());
    case OB_BINARY: return dkx_blob_value(reader_.readBlob());
    case OB_DATE:
    case OB_TIME:
    case OB_DATETIME: return of(dkx_read_moment(reader_));
    case OB_STRING: {
        // A string can be null in two ways: by the bit in its tag, or by coming as no text at all
        // under a plain tag. Both give the same null value, and an empty string stays a string.
        const std::optional<std::u16string> text = reader_.readString();
        return text ? dkx_text_value(*text) : dkx_null_value(type);
    }
    case OB_DEC: {
        const ShrDecimal number = reader_.readDecimal();
        // The peer's sign and scale are checked before the decimal gets into a value, as later
        // code, such as the dump, takes it as it is.
        if (number.negative > 1 || number.scale > SHR_DEC_MAX_SCALE)
            reader_.fail(SMI_BAD_FORMAT);
        return of(number);
    }
    // OB_VOID and OB_ANY have nothing after the tag. A type that has just failed ends here as
    // well, without reading on.
    default: return dkx_word_value(type, 0);
    }
}

void DKX_VALUE_READER::dumpSimple(const OB_MARSHALED& value) {
    const char16_t* null = value.isNull() ? u"NULL " : u"";
    const auto or_null = [&](const std::u16string& text) {
        return value.isNull() ? null : u"value(" + text + u")";
    };
    const auto word = static_cast<uint16_t>(value.word);
    const auto number = static_cast<uint32_t>(value.word);
    switch (value.type) {
    case OB_VOID: return dump(u"Read NO_TYPE:\r\n");
    case OB_ANY: return dump(u"Read ANY: EMPTY\r\n");
    case OB_INT: return dump(u"Read INT: %svalue(%d)\r\n", null, static_cast<int16_t>(word));
    case OB_UINT: return dump(u"Read UINT: %svalue(%u)\r\n", null, word);
    case OB_CHAR: return dump(u"Read CHAR: %svalue(%d)\r\n", null, word);
    case OB_BOOL: return dump(u"Read BOOL: %svalue(%s)\r\n", null, shown(word != 0));
    case OB_LONG: return dump(u"Read LONG: %svalue(%d)\r\n", null, static_cast<int32_t>(number));
    case OB_ULONG:
    case OB_HANDLE: return dump(u"Read ULONG: %svalue(%u)\r\n", null, number);
    case OB_FLOAT: return dump(u"Read FLOAT: %s\r\n", null);
    case OB_DOUBLE: return dump(u"Read DOUBLE: %s\r\n", null);
    case OB_DEC:
        return dump(u"Read DECIMAL: %s\r\n", or_null(shr_dec_to_text(value.dataAs<ShrDecimal>())).c_str());
    case OB_BINARY: return dump(u"Read BLOB: %slength(%ld)\r\n", null, value.dataAs<uint32_t>());
    case OB_STRING:
        return dump(value.isNull() ? u"Read STRING: NULL\r\n" : u"Read STRING: value(%.30s)\r\n",
                    value.text());
    default: return dump(u"Read DATETIME: %s\r\n", or_null(shown(value.dataAs<ShrDateTime>())).c_str());
    }
}

OB_FOREIGN_CLASS DKX_VALUE_READER::readClass() {
    OB_FOREIGN_CLASS type(dkx_read_text(reader_));
    if (!type)
        reader_.fail(SMI_BAD_FORMAT);
    return type;
}

OB_MARSHALED DKX_VALUE_READER::readEnum(bool is_null) {
    // The null bit becomes a flag, and neither name nor number follows it. A number is kept
    // without its sign: -1 is 65535 in the word, and the cast to int16_t makes it -1 again in
    // writeEnum and in the dump.
    OB_MARSHALED value = blank(OB_MARSHALED::WORD, OB_NEW_ENUM | (is_null ? OB_NULL : 0), OB_NO_CLASS);
    if (!is_null) {
        value.class_of = readClass();
        value.word = reader_.readUShort();
    }
    dump(is_null ? u"Read Enum: NULL\r\n" : u"Read Enum: name(%s), value(%d)\r\n", value.class_of.name(),
         static_cast<int16_t>(value.word));
    return value;
}

OB_MARSHALED DKX_VALUE_READER::readNoObject(bool is_null) {
    dump(u"Read Object Reference: %s\r\n", is_null ? u"NULL" : u"UNDEFINED");
    // An undefined object and a null one differ by OB_NULL alone; neither gets a session or an id.
    return blank(OB_MARSHALED::OBJECT, OB_NEW_POINTER | (is_null ? OB_NULL : 0), OB_NO_CLASS);
}

OB_MARSHALED DKX_VALUE_READER::readObjectReference() {
    OB_MARSHALED value = blank(OB_MARSHALED::OBJECT, OB_NEW_POINTER, OB_NO_CLASS);
    // writeObject puts a false here. It has to be read to get to the session's number, but nothing
    // depends on it.
    reader_.readBool();
    const uint32_t session = reader_.readULong();
    const uint32_t id = reader_.readULong();
    // The object is bound to the session this reader reads from. The number that came in the
    // message goes no further than the dump.
    value.session = &peer_;
    value.word = id;
    value.class_of = OB_FOREIGN_CLASS(dkx_read_text(reader_));
    value.as_class = OB_FOREIGN_CLASS(dkx_read_text(reader_));
    dump(u"Read Object Reference: class(%s), asClass(%s), id(%u), session(%u)\r\n", value.class_of.name(),
         value.as_class.name(), id, session);
    return value;
}

// An item needs a byte at least.
template <class Read>
void DKX_VALUE_READER::readItems(uint32_t count, Read read) {
    // This fails before anything is read, so a count of a million with 40 bytes left doesn't start
    // filling a list. The loop also looks at the status before each item, and so stops at the
    // first that fails.
    if (count > reader_.remaining())
        reader_.fail(SMI_ENDS_EARLY);
    if (++depth_ > MAX_DEPTH)
        reader_.fail(SMI_BAD_FORMAT);
    const DKX_DUMP_LEVEL level(journal_);
    for (uint32_t i = 0; i < count && reader_.status() >= 0; ++i)
        read();
    --depth_;
}

OB_MARSHALED DKX_VALUE_READER::readStructure(OB_FOREIGN_CLASS type, const char16_t* name) {
    OB_MARSHALED structure = blank(OB_MARSHALED::STRUCTURE, OB_NEW_POINTER, OB_NO_CLASS);
    structure.class_of = std::move(type);
    const uint32_t count = reader_.readULong();
    dump(u"Read Structure: name(%s), numFields(%u)\r\n", name, count);
    // Fields are read with their tags, so a structure can hold arrays and other structures. Each
    // of these counts a level in readItems.
    readItems(count, [&] { structure.items.push_back(readValue()); });
    return structure;
}

OB_MARSHALED DKX_VALUE_READER::readArray() {
    const uint8_t tag = reader_.readByte();
    const uint8_t kind = tag & KIND;
    const bool of_class = kind == ENUMERATED || kind == STRUCTURE || kind == OBJECT;
    OB_MARSHALED array = blank(OB_MARSHALED::ARRAY, OB_NEW_ARRAY, of_class ? OB_NO_CLASS : kind);
    if (of_class) {
        array.class_of = readClass();
        array.as_class = OB_FOREIGN_CLASS(dkx_read_text(reader_));
        dump(u"Read Array: type(%s), asType(%s)", array.class_of.name(), array.as_class.name());
    } else {
        dump(u"Read Array: type(%d), ", kind);
        // This asks for flags and not is_carried, so an empty array of bytes passes. Its first
        // item would fail in readTagged.
        if (kind == OB_VOID || !flags_of(kind)) // of a type that isn't carried it can still be empty
            reader_.fail(SMI_INTERNAL);
    }
    dump(u"%s", tag & IS_BOUNDED ? u"Bounded" : u"Unbounded");
    array.word = reader_.readUShort();

    const int16_t dimensions = tag & IS_BOUNDED ? reader_.readShort() : 0;
    for (int16_t i = 0; i < dimensions && reader_.status() >= 0; ++i) {
        // Within braces the calls run from left to right, so the lower bound is read first, as it
        // was written. As arguments in round brackets they would have no fixed order.
        array.bounds.push_back({reader_.readLong(), reader_.readLong()});
        dump(DIMENSION, i, array.bounds.back().lower, array.bounds.back().upper);
    }
    const uint32_t count = reader_.readULong();
    dump(u"NumItems(%u)\r\n", count);
    const auto told = static_cast<uint32_t>(array.bounds.size());
    // The bounds must account for the items exactly: dimensions of 2 and 3 elements need a count
    // of 6. A bounded array without dimensions or without items fails as well, and so does a
    // negative number of dimensions, for which the loop reads nothing.
    if (tag & IS_BOUNDED && (!told || !count || ob_count_elements(told, array.bounds.data()) != count))
        reader_.fail(SMI_BAD_FORMAT);

    const bool is_packed = !of_class && OB_MARSHALED::canPack(kind);
    readItems(count, [&] {
        OB_MARSHALED item = kind == STRUCTURE ? readStructure({}, array.class_of.name()) : readValue();
        // In an array of a simple type an item must be of that type, though OB_ANY takes all. The
        // form is checked too, since an array of integers has the type of an integer and would
        // pass by type alone. A null passes whatever its type; if packed, it is made anew as a
        // null of the array's type.
        if (!of_class && kind != OB_ANY && !item.isNull() &&
            (item.type != kind || item.form == OB_MARSHALED::ARRAY))
            reader_.fail(SMI_BAD_FORMAT);
        else if (is_packed)
            array.pack(packed(item.isNull() ? dkx_null_value(kind) : item));
        else
            array.items.push_back(std::move(item));
    });
    return array;
}
