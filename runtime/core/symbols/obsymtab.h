// Names that a group or class declares in quantity: lookup tables indexed by id, the pool with their names,
// and the symbol table that finds an id by its name.
//
// Names compare exactly. Several entries may have one name; they are found in the order of their declaration.
// Ids are never used again. A table read from a library finds deleted names too, with entries that aren't
// defined.
//
// Threads that share a table may all look for names and follow ids in it at once; who declares, renames or
// deletes must have it to himself.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

enum OB_SYMBOL_ERROR : uint32_t {
    OB_SYMBOL_OK = 0,
    OB_SYMBOL_EXISTS = 1,  // while the context's dup_sym_error is on
    OB_SYMBOL_REFUSED = 2, // the pool or table can't grow
    OB_SYMBOL_MISSING = 3, // no symbol table, or no such name
};

// --- Looksym tables ----------------------------------------------------------------------------------------
// An id is OB_NO_ID when the name isn't there or can't be declared; `error`, which may be null, tells why.

// False without memory, with the record empty.
bool ob_init_looksym(COB_THIS* ctx, LookSymTable* table, uint32_t buckets, uint32_t lookup_growth,
                     uint32_t pool_growth, ShrSubpool subpool);
void ob_del_looksym(COB_THIS* ctx, LookSymTable* table);
bool ob_looksym_reset(COB_THIS* ctx, LookSymTable* table); // empty again, with its sizes kept

uint32_t ob_looksym_declare(COB_THIS* ctx, LookSymTable* table, const char16_t* name, uint32_t* error);
// Gives a new id whether or not the name is there.
uint32_t ob_dup_looksym_declare(COB_THIS* ctx, LookSymTable* table, const char16_t* name, uint32_t* error);
KX_API uint32_t ob_looksym_reference(COB_THIS* ctx, LookSymTable* table, const char16_t* name);
uint32_t ob_looksym_next_reference(COB_THIS* ctx, LookSymTable* table, uint32_t id); // with the same name
uint32_t ob_looksym_rename(COB_THIS* ctx, LookSymTable* table, const char16_t* name,
                           const char16_t* new_name); // an OB_SYMBOL_ERROR
void ob_looksym_delete(COB_THIS* ctx, LookSymTable* table, uint32_t id);

// 0 or an OB_LAST_ERROR. A table above OB_LOOKUP_MAX_STORED entries has no stored form.
uint32_t ob_looksym_write(COB_THIS* ctx, const LookSymTable* table);
// 0, or 1 for a damaged entry, with the record empty.
uint32_t ob_looksym_read(COB_THIS* ctx, LookSymTable* table, ShrSubpool subpool);
bool ob_looksym_skip(COB_THIS* ctx);                               // false when the entry is cut short
void ob_looksym_free_var_data(COB_THIS* ctx, LookSymTable* table); // what the cells own

// --- Variables in such a table -----------------------------------------------------------------------------

// `flags` are the cell's, `declaration` a word kept for the declarer.
KX_API uint32_t ob_var_declare(COB_THIS* ctx, LookSymTable* table, const char16_t* name, uint16_t flags,
                               uint16_t declaration, uint16_t type, uint32_t* error);
KX_API uint32_t ob_array_declare(COB_THIS* ctx, LookSymTable* table, const char16_t* name, uint16_t flags,
                                 uint16_t declaration, uint16_t element_type, const OB_ARRAYDEF* definition,
                                 uint32_t* error);

// --- Lookup tables -----------------------------------------------------------------------------------------

OB_LOOKUP* ob_init_lookup(COB_THIS* ctx, uint32_t growth, OB_CONPOOL* pool, ShrSubpool subpool);
void ob_del_lookup(COB_THIS* ctx, OB_LOOKUP* lookup);
// Shares the pool. The cells are copied as they stand: who keeps their values must make them his own.
OB_LOOKUP* ob_lookup_copy(COB_THIS* ctx, const OB_LOOKUP* lookup, ShrSubpool subpool);
// Makes room for the id; instances held by the cells learn where these are now.
bool ob_lookup_reserve(COB_THIS* ctx, OB_LOOKUP* lookup, uint32_t id);
// The entries of a table may lie right behind it, in a block of its maker's. Growing replaces them, and this
// frees the new ones only.
inline OB_LOOKUP_ENTRY* ob_lookup_own_entries(OB_LOOKUP* lookup) {
    return reinterpret_cast<OB_LOOKUP_ENTRY*>(lookup + 1);
}
void ob_free_lookup_entries(COB_THIS* ctx, OB_LOOKUP* lookup);
uint32_t ob_lookup_write(COB_THIS* ctx, const OB_LOOKUP* lookup); // of OB_LOOKUP_MAX_STORED entries at most
// Null for a damaged entry, which includes names that don't lie in the pool.
OB_LOOKUP* ob_lookup_read(COB_THIS* ctx, uint32_t growth, OB_CONPOOL* pool, ShrSubpool subpool);

// --- Symbol tables -----------------------------------------------------------------------------------------

struct OB_SYMBOL {
    uint32_t name; // reference in the pool
    uint16_t id;   // OB_NO_ID: no symbol
};

struct OB_SYMTAB {
    ShrHash* symbols;
    OB_CONPOOL* pool;
    uint32_t next_id; // for the next new name
};

OB_SYMTAB* ob_init_symtab(COB_THIS* ctx, uint32_t buckets, OB_CONPOOL* pool, ShrSubpool subpool);
// With the names of the lookup table.
OB_SYMTAB* ob_build_symtab(COB_THIS* ctx, uint32_t buckets, const OB_LOOKUP* lookup);
void ob_del_symtab(COB_THIS* ctx, OB_SYMTAB* table);
bool ob_sym_insert(OB_SYMTAB* table, OB_SYMBOL symbol); // false without memory
OB_SYMBOL ob_sym_declare(COB_THIS* ctx, OB_SYMTAB* table, const char16_t* name, uint32_t* error);
OB_SYMBOL ob_dup_sym_declare(COB_THIS* ctx, OB_SYMTAB* table, const char16_t* name, uint32_t* error);
uint32_t ob_sym_reference(COB_THIS* ctx, const OB_SYMTAB* table, const char16_t* name);
uint32_t ob_sym_next_reference(COB_THIS* ctx, OB_SYMTAB* table, OB_SYMBOL symbol);
OB_SYMBOL ob_sym_rename(COB_THIS* ctx, OB_SYMTAB* table, const char16_t* name, const char16_t* new_name,
                        uint32_t* error);
void ob_sym_delete(COB_THIS* ctx, OB_SYMTAB* table, OB_SYMBOL symbol);
