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

// 0 or an OB_LAST_ERROR. What has no stored form is found before the section begins. The classes' overrides
// were collected before (obvtable.h), and are released here.
uint32_t ob_typedef_write(COB_THIS* ctx, OB_TYPEDEF_TABLE* table);
// The table, attached to the group, whose other sections were read before; null when the entry is damaged or
// memory ran out, with nothing left behind. Its classes have no virtual tables yet.
OB_TYPEDEF_TABLE* ob_typedef_read(COB_THIS* ctx, uint32_t growth, OB_GROUP* group, ShrSubpool subpool);

// Virtual tables and images anew, after an ancestor changed: 1, or 0 when a class can't get them; a session
// that runs no application always gets 1.
uint32_t ob_build_typedef_tables(COB_THIS* ctx, OB_GROUP* group);
