// The type table of a group: every class, enumeration and reference to a class elsewhere that the group
// knows, with all that hangs on a class. Records with a checked size are stored as they stand.
#pragma once

#include "kx_context.h"
#include "kx_object.h"

// --- Types -------------------------------------------------------------------------------------------------

enum OB_TYPE_KIND : uint16_t {
    OB_TYPE_CLASS = 0,
    OB_TYPE_ENUM = 1,
    OB_TYPE_INIT_SOURCE = 2,
    OB_TYPE_INDIRECT = 3,
    OB_TYPE_VAR_BLOCK = 4,
    OB_TYPE_INHERITED = 5, // a nested class of an ancestor, found again after loading
};

constexpr uint16_t OB_DECL_IN_USE = 0x0001;
constexpr uint16_t OB_DECL_HAS_PROTO_SOURCE = 0x0010;
constexpr uint16_t OB_DECL_HAS_VAR_SOURCE = 0x0020;
constexpr uint16_t OB_DECL_HAS_PROTO_SECTION = 0x0040;
constexpr uint16_t OB_DECL_SOURCE_REPLACED = 0x0080;
constexpr uint16_t OB_DECL_AUTOMATIC = 0x0100; // instances are made with their variables

struct OB_TYPE_DECL {
    uint16_t flags;
    uint16_t handle;
    uint16_t target;       // enumerations: number of values; inherited classes: the real class's handle
    uint16_t target_group; // inherited classes: a handle that leads to the real class's group
    uint32_t zero[2];

    bool in_use() const { return flags & OB_DECL_IN_USE; }
    OB_TYPE_KIND kind() const { return static_cast<OB_TYPE_KIND>(flags >> 1 & 7); }
};
static_assert(sizeof(OB_TYPE_DECL) == 16);

struct OB_CLASS_DECL {
    uint16_t ancestor; // handles; OB_NO_CLASS for none
    uint16_t enclosing;
    uint16_t prototypes;
    uint16_t functions;
    uint16_t events;
    uint16_t local_events;
    uint16_t last_source_slot;
    uint16_t last_function;
    uint16_t slots;          // of the virtual table
    uint16_t function_slots; // inherited ones included
    uint16_t event_slots;
    uint16_t event_map_entries;
    uint16_t overrides; // only while saving and loading
    uint16_t indirect_functions;
    uint16_t image_fields;
    uint16_t base_image_fields;
};
static_assert(sizeof(OB_CLASS_DECL) == 32);

// In the class table the lookup entry's node has the descriptor's index or the external reference's as value,
// and one of these in the bits that elsewhere tell the reference kind.
constexpr uint16_t OB_ENTRY_KIND = 0x00C0;
constexpr uint16_t OB_ENTRY_DECLARED = 0x0000;
constexpr uint16_t OB_ENTRY_EXTERNAL = 0x0040;
constexpr uint16_t OB_ENTRY_INHERITED = 0x0080;
constexpr uint16_t OB_ENTRY_FLAGS = 0x1500;

struct OB_ENUM_VALUE {
    uint32_t name; // in the pool of the enumeration value table
    uint16_t value;
    uint16_t unused;
};
static_assert(sizeof(OB_ENUM_VALUE) == 8);

// --- Prototypes --------------------------------------------------------------------------------------------

enum OB_ROUTINE_KIND : uint16_t {
    OB_ROUTINE_SCRIPT = 0,
    OB_ROUTINE_SCRIPT_EVENT = 1,
    OB_ROUTINE_DLL = 2,
    OB_ROUTINE_SYSTEM_DEFINITION = 3,
    OB_ROUTINE_REMOTE_PROCEDURE = 4,
    OB_ROUTINE_SYSTEM_DLL = 5,
    OB_ROUTINE_NATIVE = 6,
};

enum OB_PASSING : uint16_t { OB_BY_VALUE = 0, OB_BY_REFERENCE = 1, OB_VARIABLE_LIST = 2, OB_READ_ONLY = 3 };

struct OB_PROTOTYPE {
    uint32_t name;      // in the typedef pool; events carry a leading "+"
    uint32_t signature; // in the argument pool
    uint32_t arguments; // in the argument pool
    uint32_t alias;     // in the typedef pool, or OB_NO_CONST
    uint32_t library;
    uint16_t vtable_id;
    uint16_t module;
    uint16_t routine;
    uint16_t system_function;
    uint16_t return_type;
    uint16_t flags;
    uint16_t event_id;
    uint16_t flags2;
    uint32_t zero[2];
    uint32_t throws; // in the typedef pool

    uint32_t argument_count() const { return flags & 0xFF; }
    bool is_event() const { return flags & 0x0100; }
    OB_ROUTINE_KIND kind() const { return static_cast<OB_ROUTINE_KIND>(flags >> 9 & 7); }
    uint32_t access() const { return flags >> 12 & 3; }
    uint32_t origin() const { return flags >> 14; }
    bool is_obsolete() const { return flags2 & 1; }
    bool is_local() const { return flags2 & 2; }
    bool is_external() const { return flags2 & 8; }
    uint32_t throws_count() const { return flags2 >> 8; }
};
static_assert(sizeof(OB_PROTOTYPE) == 48);

struct OB_ARGUMENT {
    uint32_t name;     // in the typedef pool, or OB_NO_CONST
    uint32_t arraydef; // in the typedef pool, 0 for none
    uint16_t type;
    uint16_t flags;

    bool is_array() const { return flags & 1; }
    OB_PASSING passing() const { return static_cast<OB_PASSING>(flags >> 1 & 3); }
};
static_assert(sizeof(OB_ARGUMENT) == 12);

struct OB_PROTO_ENTRY {
    OB_PROTOTYPE* prototype;
    std::atomic<void*> entry_point; // of routine kinds 2 and 5 once it is bound
    std::atomic<uint32_t>
        binding; // how long that is good (runtime/engine/external/rtexternal.h); 0: not bound
};

// --- Routines ----------------------------------------------------------------------------------------------

struct OB_PCODE_LINE {
    uint16_t line;
    uint16_t offset; // bytes into the code
};
static_assert(sizeof(OB_PCODE_LINE) == 4);

struct OB_PCODE_BLOCK {
    uint16_t* code; // opcode and operand words
    OB_PCODE_LINE* lines;
    uint32_t code_size; // bytes
    uint32_t line_count;
    uint32_t max_stack; // slots
    uint32_t code_growth;
    uint32_t line_growth;
    void* buffers[2]; // the compiler's, freed with the block
    void* prepared;   // the interpreter's translation of the code, in the same sub-pool
};

struct OB_ROUTINE_RECORD {
    uint16_t in_use;
    uint16_t prototype;
};
static_assert(sizeof(OB_ROUTINE_RECORD) == 4);

struct OB_ROUTINE_ENTRY {
    OB_ROUTINE_RECORD* record;
    char16_t* source;
    uint32_t source_length;
    OB_PCODE_BLOCK* pcode;
    LookSymTable variables; // arguments first
    OB_CONPOOL* pool;
};

struct OB_ROUTINE_LIST {
    OB_ROUTINE_ENTRY* entries;
    OB_ROUTINE_RECORD* records;
    uint32_t capacity;
    uint32_t used;
    uint32_t growth;
};

// --- Slots -------------------------------------------------------------------------------------------------

// A routine that can be called on an instance, by number: OB_NO_ID in all words for an empty slot.
struct OB_VTABLE_SLOT {
    uint16_t routine;
    uint16_t prototype;
    uint16_t group; // that defines it
    uint16_t handle;
};

struct OB_EVENT_SLOT {
    uint16_t event_id;
    uint16_t slot;
};
static_assert(sizeof(OB_EVENT_SLOT) == 4);

struct OB_OVERRIDE {
    uint16_t slot;
    uint16_t prototype;
    uint16_t handle;
};
static_assert(sizeof(OB_OVERRIDE) == 6);

struct OB_INDIRECT_FUNCTION {
    uint32_t name;
    uint32_t word;
    uint16_t words[4];
};
static_assert(sizeof(OB_INDIRECT_FUNCTION) == 16);

// --- Descriptors -------------------------------------------------------------------------------------------

constexpr uint32_t OB_NOT_COMPUTED = 0xFFFFFFFF;

struct OB_SOURCE_TEXT {
    char16_t* text;
    uint32_t length; // UTF-16 units
};

struct OB_TYPE_DESCRIPT {
    OB_TYPE_DECL* decl;
    OB_CLASS_DECL* class_decl; // classes only, as is all but the last but one below
    OB_SOURCE_TEXT source;
    LookSymTable fields;
    OB_PROTOTYPE* prototypes;
    OB_PROTO_ENTRY* proto_entries;
    LookSymTable modules; // routine names
    OB_ROUTINE_LIST* routines;
    OB_VTABLE_SLOT* vtable;
    OB_EVENT_SLOT* event_map;
    OB_OVERRIDE* overrides;
    OB_INDIRECT_FUNCTION* indirect_functions;
    OBDATA* image; // what the fields of a new instance start with
    OB_SOURCE_TEXT variable_source;
    OB_SOURCE_TEXT proto_source;
    OB_SOURCE_TEXT proto_section;
    OB_ENUM_VALUE* enum_values; // enumerations
    std::atomic<OB_RUNTIME_CLASS*> runtime_class;
};

// Slots are only ever added. A descriptor and its declarations share a block of their own, so that they never
// move while types are declared.
struct OB_TYPE_DESCRIPT_TABLE {
    OB_TYPE_DESCRIPT** descriptors; // by slot
    uint32_t capacity;
    uint32_t growth;
    uint32_t used;
    uint32_t classes_used;
    ShrSubpool subpool;
};

struct OB_TYPEDEF_TABLE {
    LookSymTable classes;
    LookSymTable enum_values;
    OB_CONPOOL* pool; // prototype and library names
    OB_TYPE_DESCRIPT_TABLE* types;
    OB_CONPOOL* argument_pool; // signatures and argument lists
};
