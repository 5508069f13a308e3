// The library's entry points (groups/building/obcompiler.h).
#include "compiler/cm_group.h"
#include "compiler/syntax/cm_blocks.h"
#include "compiler/syntax/cm_scanner.h"
#include "groups/loading/obgrptab.h"

using namespace cm;

namespace {

Text text_of(uint32_t message, TextView name) {
    switch (message) {
    case OB_CM_NO_GROUP: return u"no new group can be made";
    case OB_CM_SOURCE_UNUSABLE: return join(u"the source in '", name, u"' can't be used");
    case OB_CM_NO_BLOCKS: return join(u"the source of '", name, u"' is empty");
    case OB_CM_VARIABLE_KIND: return u"a variable of this kind has no value while compiling";
    case OB_CM_NOT_DECLARED: return join(u"no ancestor declares '", name, u"'");
    default: return join(u"message ", message, u" ", name);
    }
}

// Answers 0, which the machine code entries hand on; without a compiler the reason is lost.
uint32_t refuse(OB_COMPILER* compiler, TextView why) {
    if (compiler)
        compiler->errors.push_back({static_cast<uint32_t>(Fault::Unsupported), 0, 0, Text(why)});
    return 0;
}

uint32_t refuse_machine_code(COB_THIS* ctx) {
    return refuse(ob_compiler(ctx), u"this compiler makes no machine code: build with p-code");
}

} // namespace

void _cm_compiler_error(OB_COMPILER* compiler, uint32_t message, const char16_t* name) {
    compiler->errors.push_back(
        {message, 0, 0, text_of(message, name ? name : u""), message == OB_CM_NOT_DECLARED});
}

void cm_free_error_list(OB_COMPILER* compiler) {
    compiler->errors.clear();
}

// Case doesn't matter, since the name is looked up in lower case.
uint32_t cm_is_word_reserved(OB_COMPILER*, const char16_t* name) {
    return is_reserved(lower_case(name));
}

// Made with new and not from the heap passed in, so it has to end with delete.
OB_SCANNER* scn_init(ShrLog*, ShrHeap*) {
    return new OB_SCANNER;
}

// Pulls units from the reader until it answers 0, then replaces the scanner's blocks by those
// found in the whole text.
uint32_t scn_source(OB_SCANNER* scanner, OB_SOURCE_READER next) {
    Text source;
    while (const uint32_t unit = next())
        source += static_cast<char16_t>(unit);
    scanner->blocks = find_blocks(source);
    return 1;
}

// Without data for the group the message is added and the answer is 0; the && keeps compile_group
// from being reached with a null group.
uint32_t cm_src_block_compile(OB_COMPILER* compiler, uint32_t group, const char16_t* const* texts,
                              const OB_BLOCK_KIND* kinds, uint32_t count, OB_COMPILE_PASS pass) {
    OB_GROUP* data = ob_group_data(compiler->session, group);
    if (!data)
        _cm_compiler_error(compiler, OB_CM_NO_GROUP, nullptr);
    return data && compile_group(compiler, data, {texts, count}, kinds, pass);
}

uint32_t cm_gen_exe_setup(COB_THIS* ctx, OB_BUILD_RECORD*) {
    return refuse_machine_code(ctx);
}

uint32_t cm_gen_group_code(COB_THIS* ctx, OB_BUILD_RECORD*, uint32_t) {
    return refuse_machine_code(ctx);
}

uint32_t cm_gen_finish_up(COB_THIS* ctx, OB_BUILD_RECORD*, uint32_t, uint32_t) {
    return refuse_machine_code(ctx);
}
