// The border between the engine and the script compiler, a library of its own (modules/compiler): the records
// that both read, the compiler's entry points, and the bridges by which the engine and its hosts reach them.
//
// The library is loaded on first use and stays for the life of the process. When it or an entry point is
// missing, the bridge fails and leaves OB_CM_NO_COMPILER in the session's error list.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

struct OB_BUILD_RECORD;

// --- Source blocks -----------------------------------------------------------------------------------------

enum OB_BLOCK_KIND : uint32_t {
    OB_BLOCK_FORWARD = 0,      // "forward" to "end forward"
    OB_BLOCK_VARIABLES = 1,    // global or shared ones
    OB_BLOCK_CONTINUATION = 2, // of the class source before it, such as "global C C"
    OB_BLOCK_CLASS = 3,        // also a structure or an enumeration
    OB_BLOCK_EVENT = 4,
    OB_BLOCK_FUNCTION = 5,
    OB_BLOCK_PROTOTYPES = 7, // of external functions
    OB_BLOCK_INSTANCE_VARIABLES = 8,
    OB_BLOCK_FORWARD_PROTOTYPES = 9,
    OB_BLOCK_NAMESPACE = 10,
};

// Whole lines, numbered from 1; no two blocks share one. Blank lines between blocks belong to none.
struct OB_SOURCE_BLOCK {
    OB_BLOCK_KIND kind;
    uint32_t first_line;
    uint32_t last_line;
    uint32_t start; // index of the first character; the engine fills it in
};

// The compiler's scanner derives from this. The session keeps and ends it.
struct OB_SCANNER {
    virtual ~OB_SCANNER() = default;
    std::vector<OB_SOURCE_BLOCK> blocks; // of the last scan, in the order of their lines
};

// --- The compiler context ----------------------------------------------------------------------------------

// What the engine itself has to tell the compiler, with the name that goes with it.
enum OB_COMPILER_MESSAGE : uint32_t {
    OB_CM_NO_COMPILER = 600,     // the missing entry point; entered by the bridge
    OB_CM_NO_GROUP = 627,        // no name
    OB_CM_SOURCE_UNUSABLE = 718, // library or entry
    OB_CM_NO_BLOCKS = 719,       // group
    OB_CM_VARIABLE_KIND = 793,   // no name
    OB_CM_NOT_DECLARED = 814,    // routine; a warning
};

struct OB_COMPILE_ERROR {
    uint32_t number;
    uint32_t line;   // in the source entry, from 1; 0 for a message without a place
    uint32_t column; // from 1
    std::u16string text;
    bool warning = false;
    std::u16string entry = {};   // "w_main.win"; the driver fills it in
    std::u16string unknown = {}; // the name that wasn't found, in lower case, if that is what is wrong
};

// A change that the compiler wants made to the source, which is then compiled again.
struct OB_SOURCE_EDIT {
    uint32_t block;
    uint32_t offset;         // in the block
    std::u16string old_text; // empty: the new one is inserted
    std::u16string new_text;
};

// One for a session (`compile_ctx`), made by the bridge on first use and ended with the session.
struct OB_COMPILER {
    COB_THIS* session = nullptr;

    // The compiler sets these while it works, and resets them on every way out.
    bool evaluating = false;                     // an expression of the debugger's: errors are swallowed
    const char16_t* current_namespace = nullptr; // null: none
    const char16_t* const* used_namespaces = nullptr;
    uint32_t used_namespace_count = 0;
    OB_CLASS_KEY external_event_class = OB_NO_CLASS_KEY; // gets the external events of all classes

    // The driver sets these for the time of cm_src_block_compile.
    std::span<const OB_SOURCE_BLOCK> blocks; // where the texts stand in the source entry

    // The compiler leaves these. The driver takes the first two; errors gather until the list is freed.
    std::u16string entry_namespace; // that the compiled group belongs to; empty: none
    std::vector<OB_SOURCE_EDIT> edits;
    std::vector<OB_COMPILE_ERROR> errors;
    // Declarations that a declaration pass left out: they are wrong, or need types or the values of constants
    // that other entries have yet to declare.
    size_t unread_lines = 0;

    // For each global class whose ancestor wasn't found, that one's name. Only these show a cycle of
    // ancestors, since none of its entries is ever compiled.
    std::map<std::u16string, std::u16string> missing_ancestors;

    std::unique_ptr<OB_SCANNER> scanner; // the engine's
};

// Null until the session has used the compiler.
inline OB_COMPILER* ob_compiler(const COB_THIS* ctx) {
    return ctx->compile_ctx;
}

// --- The compiler's entry points ---------------------------------------------------------------------------

enum OB_COMPILE_PASS : uint32_t {
    OB_PASS_DECLARATIONS = 0, // leaves a partial group, which others can be compiled against
    OB_PASS_SCRIPTS = 1,
    OB_PASS_ALL = 2,
};

using OB_SOURCE_READER = uint32_t (*)(); // the next character; 0 at the end and ever after

// Defined by the compiler library alone; the engine finds them by name.
extern "C" {
// Enters an OB_COMPILER_MESSAGE into the error list; `name` may be null.
KX_API void _cm_compiler_error(OB_COMPILER* compiler, uint32_t message, const char16_t* name);
KX_API void cm_free_error_list(OB_COMPILER* compiler);
KX_API uint32_t cm_is_word_reserved(OB_COMPILER* compiler, const char16_t* name);

KX_API OB_SCANNER* scn_init(ShrLog* log, ShrHeap* heap); // made with new
// 1: scanned. A scanner has no error list, so lines that make no sense go into a block all the same, and the
// compiler reports them.
KX_API uint32_t scn_source(OB_SCANNER* scanner, OB_SOURCE_READER next);

// Compiles the blocks into the group, which is empty; 1 when there was no error. The session is in
// OB_MODE_MINIMUM. The texts are lent: each is to be copied into its holder (classes/sources/obscript.h),
// since the source entry is written anew from there.
KX_API uint32_t cm_src_block_compile(OB_COMPILER* compiler, uint32_t group, const char16_t* const* texts,
                                     const OB_BLOCK_KIND* kinds, uint32_t count, OB_COMPILE_PASS pass);
// The expression is that of the routine in which the session stands; 1 with a value that is the caller's.
KX_API uint32_t cm_evaluate_expression(OB_COMPILER* compiler, const char16_t* expression, OBDATA* out);

// Machine code; 0 is failure.
KX_API uint32_t cm_gen_exe_setup(COB_THIS* ctx, OB_BUILD_RECORD* build);
KX_API uint32_t cm_gen_group_code(COB_THIS* ctx, OB_BUILD_RECORD* build, uint32_t group);
KX_API uint32_t cm_gen_finish_up(COB_THIS* ctx, OB_BUILD_RECORD* build, uint32_t failed, uint32_t value);
}

// --- Bridges -----------------------------------------------------------------------------------------------

// From now on the engine's findings reach the error list; false without a compiler.
bool ob_cm_bind_compiler_error(COB_THIS* ctx);
// Nothing unless that was done.
inline void ob_tell_compiler(const COB_THIS* ctx, uint32_t message, const char16_t* name) {
    if (ctx->compile_ctx && ctx->compile_callback)
        ctx->compile_callback(ob_compiler(ctx), message, name);
}

// Errors and warnings since the list was last freed, oldest first; good until the compiler is called again.
KX_API std::span<const OB_COMPILE_ERROR> ob_cm_errors(const COB_THIS* ctx);
// One line for each: "w_main.win(12,5): error 31: text".
KX_API std::u16string ob_cm_error_report(const COB_THIS* ctx);
KX_API void ob_cm_free_error_list(COB_THIS* ctx);

KX_API uint32_t ob_cm_is_word_reserved(COB_THIS* ctx, const char16_t* name);
OB_SCANNER* ob_cm_scn_init(COB_THIS* ctx); // the session's, made on first use
uint32_t ob_cm_scn_source(COB_THIS* ctx, OB_SCANNER* scanner, OB_SOURCE_READER next);
uint32_t ob_cm_src_block_compile(COB_THIS* ctx, uint32_t group, const char16_t* const* texts,
                                 const OB_BLOCK_KIND* kinds, uint32_t count, OB_COMPILE_PASS pass);
KX_API uint32_t ob_cm_evaluate_expression(COB_THIS* ctx, const char16_t* expression, OBDATA* out);
uint32_t ob_cm_gen_exe_setup(COB_THIS* ctx, OB_BUILD_RECORD* build);
uint32_t ob_cm_gen_group_code(COB_THIS* ctx, OB_BUILD_RECORD* build, uint32_t group);
uint32_t ob_cm_gen_finish_up(COB_THIS* ctx, OB_BUILD_RECORD* build, uint32_t failed, uint32_t value);
