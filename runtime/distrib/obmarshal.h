// Values on their way between the sessions of this process. In this form they belong to no session and no
// heap, so either side may end while they travel.
//
// Structures and arrays travel as copies. Other objects stay where they are: the
// receiver gets a proxy, or the object itself when it comes home.
#pragma once

#include "distrib/obsession.h"

struct OB_MARSHALED {
    enum Form { WORD, DATA, OBJECT, STRUCTURE, ARRAY };

    Form form = WORD;
    uint16_t flags = OB_NULL;
    uint16_t type = OB_VOID;
    uint32_t declared = 0;
    uint64_t word = 0;         // of an array: its elements' flags
    std::string data;          // what lay out of line
    OB_FOREIGN_CLASS class_of; // also an array's element type; of an object, the class of its variable
    Counted<OB_REMOTE_REFERENCE> reference; // null for an invalid object
    std::vector<OB_MARSHALED> items;        // fields or elements
    std::vector<OB_BOUNDS> bounds;          // none for an unbounded array
};

// The value stays the caller's; its class is read in the group. False for one that can't travel.
bool ob_marshal(COB_THIS* ctx, const OBDATA& value, uint16_t group, OB_MARSHALED* out);
// Field by field, like a structure.
bool ob_marshal_copy(COB_THIS* ctx, OB_OBJECT* object, OB_MARSHALED* out);
// With what its declaration says, so that the receiver can have a variable like it.
bool ob_marshal_variable(COB_THIS* ctx, const OB_REFPAK& packet, OB_MARSHALED* out);

// A value that has arrived. It holds its instance, and is freed with what is left in it. Both can run
// scripts, so it is made and ended on a call level, and the collector is paused until it is where it can be
// seen.
class ArrivedValue {
public:
    explicit ArrivedValue(COB_THIS* ctx) : ctx_(ctx) {}
    ~ArrivedValue();
    ArrivedValue(const ArrivedValue&) = delete;
    ArrivedValue& operator=(const ArrivedValue&) = delete;

    bool receive(const OB_MARSHALED& value);

    OBDATA cell = ob_node(uint64_t{0}, OB_NULL, OB_VOID);
    uint16_t group = OB_NO_GROUP; // in which its class is read

private:
    COB_THIS* const ctx_;
};

// Into a cell that has nothing; false for a class that the session doesn't know, or without memory. The cell
// is to be freed in any case.
bool ob_unmarshal(COB_THIS* ctx, const OB_MARSHALED& value, OBDATA* cell, uint16_t* group,
                  OB_HOLDER_KIND holder);
