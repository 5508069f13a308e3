// Values on their way between sessions. In this form they belong to no session and no heap, so either side
// may end while they travel. A transport between processes writes its bytes from this form, and reads them
// into it.
//
// Structures and arrays travel as copies. Other objects stay where they are, and the receiver gets a proxy.
// Within the process an object that comes home is itself again.
#pragma once

#include "distrib/obremotesession.h"

#include <array>
#include <cstring>
#include <span>

class SMI_ERROR;

// A transport's reader makes flags and data as the type demands, and bounds that fit the items. It can't know
// the classes: those are checked when the value arrives.
struct OB_MARSHALED {
    enum Form : uint8_t { WORD, DATA, OBJECT, STRUCTURE, ARRAY };

    Form form = WORD;
    uint16_t flags = OB_NULL;
    uint16_t type = OB_VOID; // a class's handle means nothing to the receiver
    uint32_t declared = 0;
    uint64_t word = 0;               // of an array: its elements' flags; of a peer's object: its id
    std::string data;                // what lay out of line; of an array, its packed elements; of a structure
                                     // that may have another version there, the words of ob_named_fields
    std::span<const uint8_t> bytes;  // what follows that: a blob's bytes, which lie elsewhere
    std::shared_ptr<OB_BLOB> blob;   // in which they lie, if nobody else keeps them
    OB_FOREIGN_CLASS class_of;       // also an array's element type
    OB_FOREIGN_CLASS as_class;       // of the variable or field; it serves a receiver who lacks the other
    std::vector<OB_MARSHALED> items; // fields, or elements that aren't packed
    std::vector<OB_BOUNDS> bounds;   // none for an unbounded array

    // An object has one of these, unless it is null or invalid.
    Counted<OB_REMOTE_REFERENCE> reference; // it lives in this process
    Counted<OB_IREMOTE_SESSION> session;    // it is a peer's
    RootHolder lent;                        // it stays with this session (OB_BORDER::lends_objects)

    bool isNull() const { return form != ARRAY && flags & OB_NULL; }
    bool isInvalidObject() const { return form == OBJECT && !reference && !session && !lent; }

    // A value without data counts as zero or empty.
    template <class Data>
    Data dataAs() const {
        Data copy = {};
        std::memcpy(&copy, data.data(), std::min(data.size(), sizeof copy));
        return copy;
    }
    const char16_t* text() const {
        return data.empty() ? u"" : reinterpret_cast<const char16_t*>(data.data());
    }
    std::span<const uint8_t> blobBytes() const;

    // The elements of an array whose values all have one size may be packed, since a large one would take
    // much memory otherwise. Of what lies out of line the cell tells the size.
    struct Packed {
        OBDATA cell;
        std::array<char, 16> data;
    };
    static bool canPack(uint16_t type);
    void pack(const Packed& element) { data.append(reinterpret_cast<const char*>(&element), sizeof element); }
    uint32_t packedCount() const {
        return form == ARRAY ? static_cast<uint32_t>(data.size() / sizeof(Packed)) : 0;
    }
    Packed packed(uint32_t index) const {
        Packed element;
        std::memcpy(&element, data.data() + index * sizeof element, sizeof element);
        return element;
    }
};

// Where a value leaves or enters a session.
struct OB_BORDER {
    OB_BORDER(COB_THIS* ctx, SMI_ERROR* fault = nullptr, bool lends_objects = false)
        : ctx(ctx), fault(fault), lends_objects(lends_objects) {}

    // Outside the process proxies are exported like other objects, and nothing that arrives is trusted.
    bool isOutside() const { return fault; }

    COB_THIS* ctx;
    SMI_ERROR* fault; // receives why a value was refused; null when the other side is in this process
    // No object is exported. The transport works on the session's own thread, and itself turns instances into
    // bytes and bytes into instances.
    bool lends_objects;
};

// --- Out ---------------------------------------------------------------------------------------------------

// The value stays the caller's; its class is read in the group. False for one that can't travel.
[[nodiscard]] bool ob_marshal(OB_BORDER border, const OBDATA& value, uint16_t group, OB_MARSHALED* out);
// The same for an argument or a result. On its way out of the process a blob isn't copied: what the value
// owns goes over, and what it borrows must stay until the operation is over.
[[nodiscard]] bool ob_marshal_passed(OB_BORDER border, OBDATA* value, uint16_t group, OB_MARSHALED* out);
// Field by field, like a structure.
[[nodiscard]] bool ob_marshal_copy(OB_BORDER border, OB_OBJECT* object, OB_MARSHALED* out);
// With what its declaration says, so that the receiver can have a variable like it.
[[nodiscard]] bool ob_marshal_variable(OB_BORDER border, const OB_REFPAK& packet, OB_MARSHALED* out);

// --- In ----------------------------------------------------------------------------------------------------

// What the receiver expects. A value from outside is converted to that, or refused.
struct OB_DECLARED {
    OB_CLASS_KEY type = ob_class_key(OB_NO_GROUP, OB_ANY);
    bool array = false;
};
OB_DECLARED ob_declared_field(COB_THIS* ctx, OB_OBJECT* object, const OBDATA& field);

// Into a cell that has nothing; false for a value that the session can't have, or without memory. The cell is
// to be freed in any case.
[[nodiscard]] bool ob_unmarshal(OB_BORDER border, const OB_MARSHALED& value, OB_DECLARED declared,
                                OBDATA* cell, uint16_t* group, OB_HOLDER_KIND holder);

// A value that has arrived. It holds its instance, and is freed with what is left in it. Both can run
// scripts, so it is made and ended on a call level, and the collector is paused until it is where it can be
// seen.
class ArrivedValue {
public:
    explicit ArrivedValue(OB_BORDER border) : border_(border) {}
    ~ArrivedValue();
    ArrivedValue(const ArrivedValue&) = delete;
    ArrivedValue& operator=(const ArrivedValue&) = delete;

    [[nodiscard]] bool receive(const OB_MARSHALED& value, OB_DECLARED declared = {}) {
        return ob_unmarshal(border_, value, declared, &cell, &group, OB_HOLDER_ROOT);
    }

    OBDATA cell = ob_node(uint64_t{0}, OB_NULL, OB_VOID);
    uint16_t group = OB_NO_GROUP; // in which its class is read

private:
    const OB_BORDER border_;
};
