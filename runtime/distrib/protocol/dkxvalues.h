// Script values in messages. Each begins with a tag, whose top bit marks a null value, which has nothing
// more:
//
//   a type's code   its item; longlong, byte and the types of statements aren't carried
//   0x78            by reference: as-name, u16 flags, the value
//   0x79            an array: u8 the elements' tag with the top bit for a bounded one; for classes the
//                   name and the as-name; u16 flags; if bounded i16 dimensions and i32 pairs; u32 count; the
//                   elements, structures without tag and name
//   0x7A            an enumerated value: its type's name, i16
//   0x7C            a structure: its class's name, u32 count, the fields
//   0x7D            no object
//   0x7E            an object: bool, u32 session id, u32 object id, its class's name, as-name
//
// The as-name is the declared class, as which a receiver sees an object whose own class he doesn't have.
#pragma once

#include "distrib/manager/smi.h"
#include "distrib/obmarshaling.h"

// Values of the built-in types.
OB_MARSHALED dkx_null_value(uint16_t type);
OB_MARSHALED dkx_word_value(uint16_t type, uint64_t word);
OB_MARSHALED dkx_data_value(uint16_t type, const void* data, size_t size);
OB_MARSHALED dkx_text_value(const std::u16string& text);
OB_MARSHALED dkx_blob_value(std::span<const uint8_t> bytes); // which stay where they are

ShrDateTime dkx_read_moment(SMI_MESSAGE_ITER& reader); // one that no calendar has fails the reader

class DKX_VALUE_WRITER {
public:
    DKX_VALUE_WRITER(SMI_MESSAGE& message, SMI_JOURNAL& journal, SMI_ERROR& fault)
        : message_(message), journal_(journal), fault_(fault) {}

    // After a failure the message is good for nothing. Without an as-name the value's own one is written.
    [[nodiscard]] bool writeValue(const OB_MARSHALED& value, const char16_t* as_name = nullptr);
    [[nodiscard]] bool writeReference(const OB_MARSHALED& value, const char16_t* as_name = nullptr);

    // The peer makes a proxy of each, so the connection must keep each once whenever it sends the message.
    std::vector<Counted<OB_REMOTE_REFERENCE>> exported;

private:
    template <class... Values>
    void dump(const char16_t* format, Values... values) {
        journal_.print(SMI_JOURNAL_DUMP_ARGUMENTS, format, values...);
    }
    bool refuse(uint32_t place);
    template <class Write>
    bool writeItems(const OB_MARSHALED& whole, Write write);

    bool writeSimple(const OB_MARSHALED& value);
    bool writeEnum(const OB_MARSHALED& value);
    bool writeArray(const OB_MARSHALED& array, const char16_t* as_name);
    void writeObject(const OB_MARSHALED& value, const char16_t* as_name);
    bool writeStructure(const OB_MARSHALED& structure, bool is_element);

    SMI_MESSAGE& message_;
    SMI_JOURNAL& journal_;
    SMI_ERROR& fault_;
    uint32_t depth_ = 0;
};

// What it can't take fails the message's reader. It takes no flags from the peer that say how a value is
// stored, and its values may point into the message.
class DKX_VALUE_READER {
public:
    DKX_VALUE_READER(SMI_MESSAGE_ITER& reader, SMI_JOURNAL& journal, OB_IREMOTE_SESSION& peer)
        : reader_(reader), journal_(journal), peer_(peer) {}

    OB_MARSHALED readValue() { return readTagged(reader_.readByte()); }
    OB_MARSHALED_ARGUMENT readArgument(); // which alone may be passed by reference

private:
    template <class... Values>
    void dump(const char16_t* format, Values... values) {
        journal_.print(SMI_JOURNAL_DUMP_ARGUMENTS, format, values...);
    }

    OB_MARSHALED readTagged(uint8_t tag);
    OB_MARSHALED readSimple(uint16_t type);
    void dumpSimple(const OB_MARSHALED& value);
    OB_MARSHALED readEnum(bool is_null);
    OB_MARSHALED readArray();
    OB_MARSHALED readNoObject(bool is_null);
    OB_MARSHALED readObjectReference();
    OB_MARSHALED readStructure(OB_FOREIGN_CLASS type, const char16_t* name);
    OB_FOREIGN_CLASS readClass();
    template <class Read>
    void readItems(uint32_t count, Read read);

    SMI_MESSAGE_ITER& reader_;
    SMI_JOURNAL& journal_;
    OB_IREMOTE_SESSION& peer_;
    uint32_t depth_ = 0;
};

// Indents the dump of values while it lives.
class DKX_DUMP_LEVEL {
public:
    explicit DKX_DUMP_LEVEL(SMI_JOURNAL& journal) : journal_(journal) {
        journal_.indent(SMI_JOURNAL_DUMP_ARGUMENTS);
    }
    ~DKX_DUMP_LEVEL() { journal_.outdent(SMI_JOURNAL_DUMP_ARGUMENTS); }
    DKX_DUMP_LEVEL(const DKX_DUMP_LEVEL&) = delete;
    DKX_DUMP_LEVEL& operator=(const DKX_DUMP_LEVEL&) = delete;

private:
    SMI_JOURNAL& journal_;
};
