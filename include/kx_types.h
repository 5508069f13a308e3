// The value model: the one cell in which every script value lives, and the numbers that name types, classes
// and groups. What the cells' operations do is told in runtime/core.
#pragma once

#include "shr/values/shr_datetime.h"
#include "shr/values/shr_decimal.h"

#include <bit>
#include <cstdint>

struct COB_THIS;
class OB_OBJECT;
struct OB_GROUP;
struct OB_NARRAY;
struct OB_REFPAK;

// --- Numbers of groups, classes and names ------------------------------------------------------------------

constexpr uint16_t OB_NO_GROUP = 0xFFFF;
constexpr uint16_t OB_NO_ID = 0xFFFF; // of names, variables, routines, fields ...

// A type word is a value type code, or from 0x4000 up a class handle: the kind of table in the top two bits,
// the index in that table below them. A handle means something only together with a group.
enum OB_HANDLE_KIND : uint16_t {
    OB_HANDLE_VALUE = 0,  // no class: a value type code
    OB_HANDLE_SYSTEM = 1, // in the system type group, whatever group goes with the handle
    OB_HANDLE_GROUP = 2,  // in the group that goes with the handle
    OB_HANDLE_NONE = 3,
};
constexpr uint16_t OB_NO_CLASS = 0xC000;

constexpr OB_HANDLE_KIND ob_handle_kind(uint16_t type) {
    return static_cast<OB_HANDLE_KIND>(type >> 14);
}
constexpr uint16_t ob_handle_index(uint16_t handle) {
    return handle & 0x3FFF;
}
constexpr uint16_t ob_make_handle(OB_HANDLE_KIND kind, uint32_t index) {
    return static_cast<uint16_t>(kind << 14 | (index & 0x3FFF));
}
constexpr bool ob_is_class_type(uint16_t type) { // OB_NO_CLASS included
    return type >= 0x4000;
}
constexpr bool ob_names_class(uint16_t type) {
    return type >= 0x4000 && type < OB_NO_CLASS;
}

// A class or element type together with its group: group id in the low half, type word in the high half.
using OB_CLASS_KEY = uint32_t;
constexpr OB_CLASS_KEY OB_NO_CLASS_KEY = 0xFFFFFFFF;
constexpr OB_CLASS_KEY ob_class_key(uint16_t group, uint16_t type) {
    return static_cast<uint32_t>(type) << 16 | group;
}
constexpr uint16_t ob_key_group(OB_CLASS_KEY key) {
    return static_cast<uint16_t>(key);
}
constexpr uint16_t ob_key_type(OB_CLASS_KEY key) {
    return static_cast<uint16_t>(key >> 16);
}

// --- Value types -------------------------------------------------------------------------------------------

enum OB_VALUE_TYPE : uint16_t {
    OB_VOID = 0,
    OB_INT = 1,
    OB_LONG = 2,
    OB_FLOAT = 3,
    OB_DOUBLE = 4,
    OB_DEC = 5,
    OB_STRING = 6,
    OB_BOOL = 7,
    OB_ANY = 8,
    OB_UINT = 9,
    OB_ULONG = 10,
    OB_BINARY = 11,
    OB_DATE = 12,
    OB_TIME = 13,
    OB_DATETIME = 14,
    OB_CURSOR = 15,
    OB_PROC = 16,
    OB_BASIC = 17,
    OB_CHAR = 18,
    OB_HANDLE = 19,
    OB_LONGLONG = 20,
    OB_BYTE = 21,
    OB_VALUE_TYPES = 22,
};

// --- The flags word of a cell ------------------------------------------------------------------------------

constexpr uint16_t OB_NULL = 0x0001;

// Bits 1-5, a number whose meaning depends on the type.
constexpr uint16_t OB_SUBKIND = 0x003E;
constexpr uint16_t ob_subkind(uint16_t flags) {
    return (flags & OB_SUBKIND) >> 1;
}
constexpr uint16_t ob_with_subkind(uint16_t flags, uint32_t subkind) {
    return static_cast<uint16_t>((flags & ~OB_SUBKIND) | (subkind << 1 & OB_SUBKIND));
}
constexpr uint16_t OB_DEC_NO_SCALE = 31;      // DEC: decimal places, or this
constexpr uint16_t OB_BINARY_FIXED = 1;       // BINARY: its length is declared
constexpr uint16_t OB_CLASS_ENUM = 1;         // class types: an enumerated value, held in the cell
constexpr uint16_t OB_CLASS_AUTOMATIC = 2;    // class types: the instance is made with the variable
constexpr uint16_t OB_STATEMENT_INDIRECT = 1; // CURSOR, PROC: the constant lies in another group

// Bits 6-7: what the value word stands for.
constexpr uint16_t OB_REFERENCE = 0x00C0;
constexpr uint16_t OB_REF_PLAIN = 0x0000;
constexpr uint16_t OB_REF_GLOBAL = 0x0040;   // in declarations: a global variable of another group
constexpr uint16_t OB_REF_PACKET = 0x0080;   // an OB_REFPAK: an argument passed by reference
constexpr uint16_t OB_REF_READONLY = 0x00C0; // an argument that the callee may only read

constexpr uint16_t OB_DEFINED = 0x0100; // the entry of a table exists; also set by all who write a value
// Tells a group's two families of variables apart; in declarations: the initial value is set.
constexpr uint16_t OB_SHARED_KIND = 0x0200;

// Bits 10-12: where the value is.
constexpr uint16_t OB_STORAGE = 0x1C00;
enum OB_STORAGE_KIND : uint16_t {
    OB_KIND_NONE = 0,     // not typed yet
    OB_KIND_WORD = 1,     // 16 bits in the cell
    OB_KIND_REAL = 2,     // a single-precision real in the cell
    OB_KIND_POINTER = 3,  // an address: out-of-line data, the slot's own room, an instance or an array
    OB_KIND_CONSTANT = 4, // a reference into a constant pool
    OB_KIND_TABLE = 5,    // entries of the type table; never a script value
    OB_KIND_HANDLE = 6,   // a HANDLE in the cell, as wide as an address
    OB_KIND_LONG = 7,     // 32 bits in the cell; for BINARY the declared length of a value not made yet
};
constexpr OB_STORAGE_KIND ob_storage(uint16_t flags) {
    return static_cast<OB_STORAGE_KIND>((flags & OB_STORAGE) >> 10);
}
constexpr uint16_t ob_with_storage(uint16_t flags, OB_STORAGE_KIND kind) {
    return static_cast<uint16_t>((flags & ~OB_STORAGE) | kind << 10);
}

constexpr uint16_t OB_IS_ARRAY = 0x2000; // the value is an OB_NARRAY, the type word its element type

// The flags of a value just computed, by storage kind.
constexpr uint16_t OB_NEW_WORD = 0x0500;
constexpr uint16_t OB_NEW_REAL = 0x0900;
constexpr uint16_t OB_NEW_POINTER = 0x0D00;
constexpr uint16_t OB_NEW_HANDLE = 0x1900;
constexpr uint16_t OB_NEW_LONG = 0x1D00;
constexpr uint16_t OB_NEW_ARRAY = 0x2D00;
constexpr uint16_t OB_NEW_ENUM = 0x0502;

// --- Cells -------------------------------------------------------------------------------------------------

// A blob: its length, then its bytes. Blobs in constant pools lie at even addresses only, hence the packing.
struct [[gnu::packed]] OB_BLOB {
    uint32_t size;

    uint8_t* bytes() { return reinterpret_cast<uint8_t*>(this) + sizeof(OB_BLOB); }
    const uint8_t* bytes() const { return reinterpret_cast<const uint8_t*>(this) + sizeof(OB_BLOB); }
};

// A CURSOR or PROC value that a cell owns: the 64 stored bytes of the constant, with what the run time adds.
struct OB_STATEMENT {
    uint8_t record[64];
    uint16_t group; // the group that owns the constant; names inside the record are offsets into its pool
    uint32_t columns;
};

struct OB_SLOT_ROLE {
    uint16_t group; // in which a class handle is read; OB_NO_GROUP for all other types
    uint8_t flags;
    uint8_t unused;
};
constexpr uint8_t OB_SLOT_LVALUE = 1;      // the value is the address of a variable's cell
constexpr uint8_t OB_SLOT_OWNS_PACKET = 2; // the slot ends its OB_REFPAK when it is discarded

constexpr uint32_t OB_DECLARED_ANY = 0xFFFFFFFF;

// The cell: a variable, a field, an array element, an argument or the head of an evaluation-stack slot.
// Values narrower than the word fill it with zeros above them; readers take the width of the type.
struct OBDATA {
    union {
        uint64_t value;
        void* data;
        char16_t* text;
        OB_BLOB* blob;
        double* number;
        int64_t* longlong;
        ShrDecimal* decimal;
        ShrDateTime* datetime;
        OB_STATEMENT* statement;
        OB_OBJECT* instance;
        OB_NARRAY* array;
        OB_REFPAK* packet;
        OBDATA* cell;
    };
    uint16_t flags;
    uint16_t type;
    // By the cell's role: for variables, fields and elements what their declaration said that the value may
    // hide (OB_DECLARED_ANY, or the length of a fixed blob; else 0); for stack slots the class group and
    // marks.
    union {
        uint32_t declared;
        OB_SLOT_ROLE slot;
    };

    bool is_null() const { return flags & OB_NULL; }
    bool is_array() const { return flags & OB_IS_ARRAY; }
    bool is_packet() const { return (flags & OB_REFERENCE) == OB_REF_PACKET; }
    OB_STORAGE_KIND storage() const { return ob_storage(flags); }

    // An instance or null, in no array and behind no packet.
    bool is_object() const {
        return ob_names_class(type) && storage() == OB_KIND_POINTER && !is_array() && !is_packet();
    }
    float real() const { return std::bit_cast<float>(static_cast<uint32_t>(value)); }
    void set_real(float real) { value = std::bit_cast<uint32_t>(real); }
};
static_assert(sizeof(OBDATA) == 16);

// A node written anew: value, flags and type, with nothing declared.
inline OBDATA ob_node(uint64_t value, uint16_t flags, uint16_t type) {
    OBDATA node;
    node.value = value;
    node.flags = flags;
    node.type = type;
    node.declared = 0;
    return node;
}
inline OBDATA ob_node(const void* data, uint16_t flags, uint16_t type) {
    return ob_node(reinterpret_cast<uint64_t>(data), flags, type);
}

// An element of the evaluation stack. Doubles, 64-bit integers, decimals, date-times and packets of cells
// live in the slot's own room, to which its value then points: so slots are never copied bytewise but by
// ot_slot_copy.
struct OB_VALUE_SLOT {
    OBDATA node;
    alignas(8) uint8_t room[16];

    OB_VALUE_SLOT() = default;
    OB_VALUE_SLOT(const OB_VALUE_SLOT&) = delete;
    OB_VALUE_SLOT& operator=(const OB_VALUE_SLOT&) = delete;
};
static_assert(sizeof(OB_VALUE_SLOT) == 32);

inline bool ot_in_own_room(const OBDATA* node) {
    return node->data == static_cast<const void*>(node + 1);
}

// Copies the cell and its room. Whoever had out-of-line data shares it with the copy: one of them must forget
// it.
inline void ot_slot_copy(OB_VALUE_SLOT* to, const OB_VALUE_SLOT* from) {
    to->node = from->node;
    __builtin_memcpy(to->room, from->room, sizeof to->room);
    if (ot_in_own_room(&from->node) && (from->node.storage() == OB_KIND_POINTER || from->node.is_packet()))
        to->node.data = to->room;
}

// --- Stored cells ------------------------------------------------------------------------------------------

// A cell as libraries hold it. Addresses are never stored: a cell that holds one is written as 0 and gets its
// initial value anew after reading.
struct OB_STORED_NODE {
    uint32_t value;
    uint16_t flags;
    uint16_t type;
};
static_assert(sizeof(OB_STORED_NODE) == 8);

OB_STORED_NODE ob_store_node(const OBDATA& node);
OBDATA ob_load_node(const OB_STORED_NODE& stored); // a HANDLE is sign-extended

// --- Packets -----------------------------------------------------------------------------------------------

enum OB_REFPAK_KIND : uint16_t { OB_REFPAK_CELL = 0, OB_REFPAK_FIELD = 1, OB_REFPAK_ITEM = 2 };

using OB_UPDATE_CALLBACK = int32_t (*)(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, uint32_t item);

// An argument passed by reference, or any other l-value that travels as a value.
struct OB_REFPAK {
    OB_REFPAK_KIND kind;
    uint16_t group; // in which a class type is read, else OB_NO_GROUP
    uint16_t type;
    uint16_t flags;
    union {
        OBDATA* cell;        // OB_REFPAK_CELL
        OB_OBJECT* instance; // the others
    };
};
static_assert(sizeof(OB_REFPAK) == sizeof(OB_VALUE_SLOT::room));

// A packet of a field or item. It holds its instance as a root holder, through the word `instance`.
struct OB_MEMBER_REFPAK : OB_REFPAK {
    uint32_t field;
    uint32_t item; // from 0
    OB_UPDATE_CALLBACK update;
};
