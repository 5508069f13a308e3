// The type table's section in a compiled group.
//
// A table that was read can be followed without tests:
// - every class slot has its class declaration, every slot in use a known kind and a handle in the class
//   table;
// - a class in use has its routine list, its symbol tables, and as many prototypes, overrides, events and
//   image fields as its declaration says, functions and events counted right;
// - a prototype's name, signature, arguments, alias, library and THROWS list lie in their pools, and the
//   names of events begin with "+"; its slot, routine and name are OB_NO_ID or there;
// - routines and their names lead to a prototype that is there, or to OB_NO_ID;
// - overrides and events lead to slots and prototypes that are there; the names of enumerated values lie in
//   their pool; array cells of images are constants.
// Handles of classes, references to global symbols, constants that cells refer to and the names of functions
// behind fields are checked where they are used.
#pragma once

#include "kx_group.h"

#include <span>

// 0 or an OB_LAST_ERROR. What has no stored form is found before the section begins. The classes' overrides
// were collected before (obvtable.h), and are released here.
uint32_t ob_typedef_write(COB_THIS* ctx, OB_TYPEDEF_TABLE* table);
// The table, attached to the group, whose other sections were read before; null when the entry is damaged or
// memory ran out, with nothing left behind. Its classes have no virtual tables yet.
OB_TYPEDEF_TABLE* ob_typedef_read(COB_THIS* ctx, uint32_t growth, OB_GROUP* group, ShrSubpool subpool);

// Whether values can be made from the cells, and freed again.
bool ob_has_sound_cells(const LookSymTable& table);

// --- Classes that are read on first use --------------------------------------------------------------------
// A program uses a few of the many system classes. So of a class whose bytes stay in memory (ob_entry_stays)
// only the declarations are read with the table. Whoever finds it through ob_declared_descriptor has all of
// it. Who goes through the slots themselves meets classes without parts, or reads them all before.

// What a type is, for who needs no more of it; null when the group doesn't define it.
const OB_TYPE_DECL* ob_type_declaration(const OB_GROUP* group, uint16_t handle);

void ob_leave_unread(OB_TYPE_DESCRIPT* type, std::span<const uint8_t> parts);
bool ob_is_unread(const OB_TYPE_DESCRIPT* type);
void ob_read_all_classes(const OB_GROUP* group);
// Behind these: gives the class its parts and its virtual table. False when they are unsound.
bool ob_read_class(OB_GROUP* group, OB_TYPE_DESCRIPT* type, std::span<const uint8_t> parts);

// Virtual tables and images anew, after an ancestor changed: 1, or 0 when a class can't get them; a session
// that runs no application always gets 1.
uint32_t ob_build_typedef_tables(COB_THIS* ctx, OB_GROUP* group);
