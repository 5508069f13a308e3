#include "groups/building/obcompiler.h"

#include "core/context/obcontext.h"
#include "kx_log.h"
#include "os/os_module.h"
#include "shr/text/shr_text.h"

#include <type_traits>
#include <utility>

namespace {

constexpr char16_t COMPILER_LIBRARY[] = u"kxcmp126.dll";

OB_COMPILER* provide_compiler(COB_THIS* ctx) {
    if (!ctx->compile_ctx) {
        auto* compiler = new OB_COMPILER;
        compiler->session = ctx;
        ctx->compile_ctx = compiler;
        const auto end = [](COB_THIS* ended, void*) {
            ended->compile_callback = nullptr;
            delete std::exchange(ended->compile_ctx, nullptr);
        };
        ob_at_context_end(ctx, end, nullptr);
    }
    return ob_compiler(ctx);
}

// Never released: entry points and scanners outlive the runs of sessions.
OsModule* compiler_library() {
    static std::atomic<OsModule*> library;
    if (!library)
        library = os_module_load(COMPILER_LIBRARY);
    return library;
}

// One of the compiler's functions, looked up when it is first called. Without it a call gives 0.
template <class Function>
class EntryPoint {
public:
    constexpr explicit EntryPoint(const char* name) : name_(name) {}

    Function* find(COB_THIS* ctx) {
        OsModule* library = address_ ? nullptr : compiler_library();
        if (library)
            address_ = reinterpret_cast<Function*>(os_module_symbol(library, name_));
        if (!address_) {
            const std::u16string text = u"Cannot find " + shr_from_utf8(name_) + u" in " + COMPILER_LIBRARY;
            kx_log(ctx, OB_LOG_ERRORS, u"%s\n", text.c_str());
            provide_compiler(ctx)->errors.push_back({OB_CM_NO_COMPILER, 0, 0, text});
        }
        return address_;
    }

    template <class... Arguments>
    auto operator()(COB_THIS* ctx, Arguments... arguments) {
        Function* function = find(ctx);
        return function ? function(arguments...) : std::invoke_result_t<Function, Arguments...>();
    }

private:
    const char* name_;
    std::atomic<Function*> address_ = nullptr;
};

#define ENTRY_POINT(function) constinit EntryPoint<decltype(::function)> function(#function)
namespace entry {
ENTRY_POINT(_cm_compiler_error);
ENTRY_POINT(cm_free_error_list);
ENTRY_POINT(cm_is_word_reserved);
ENTRY_POINT(scn_init);
ENTRY_POINT(scn_source);
ENTRY_POINT(cm_src_block_compile);
ENTRY_POINT(cm_evaluate_expression);
ENTRY_POINT(cm_gen_exe_setup);
ENTRY_POINT(cm_gen_group_code);
ENTRY_POINT(cm_gen_finish_up);
} // namespace entry

std::u16string number_text(uint32_t number) {
    return shr_from_utf8(std::to_string(number));
}

} // namespace

// --- Errors ------------------------------------------------------------------------------------------------

bool ob_cm_bind_compiler_error(COB_THIS* ctx) {
    provide_compiler(ctx);
    ctx->compile_callback = entry::_cm_compiler_error.find(ctx);
    return ctx->compile_callback;
}

std::span<const OB_COMPILE_ERROR> ob_cm_errors(const COB_THIS* ctx) {
    const OB_COMPILER* compiler = ob_compiler(ctx);
    return compiler ? compiler->errors : std::span<const OB_COMPILE_ERROR>();
}

std::u16string ob_cm_error_report(const COB_THIS* ctx) {
    std::u16string report;
    for (const OB_COMPILE_ERROR& error : ob_cm_errors(ctx)) {
        std::u16string place = error.entry;
        if (error.line)
            place += u'(' + number_text(error.line) + u',' + number_text(error.column) + u')';
        if (!place.empty())
            report += place + u": ";
        report += (error.warning ? u"warning " : u"error ") + number_text(error.number);
        report += u": " + error.text + u'\n';
    }
    return report;
}

void ob_cm_free_error_list(COB_THIS* ctx) {
    OB_COMPILER* compiler = ob_compiler(ctx);
    if (!compiler || compiler->errors.empty())
        return;
    if (auto* free_list = entry::cm_free_error_list.find(ctx))
        free_list(compiler);
    else
        compiler->errors.clear();
}

// --- Compiling ---------------------------------------------------------------------------------------------

uint32_t ob_cm_is_word_reserved(COB_THIS* ctx, const char16_t* name) {
    return entry::cm_is_word_reserved(ctx, provide_compiler(ctx), name);
}

OB_SCANNER* ob_cm_scn_init(COB_THIS* ctx) {
    OB_COMPILER* compiler = provide_compiler(ctx);
    if (!compiler->scanner)
        compiler->scanner.reset(entry::scn_init(ctx, ctx->log, ctx->heap));
    return compiler->scanner.get();
}

uint32_t ob_cm_scn_source(COB_THIS* ctx, OB_SCANNER* scanner, OB_SOURCE_READER next) {
    return entry::scn_source(ctx, scanner, next);
}

uint32_t ob_cm_src_block_compile(COB_THIS* ctx, uint32_t group, const char16_t* const* texts,
                                 const OB_BLOCK_KIND* kinds, uint32_t count, OB_COMPILE_PASS pass) {
    return entry::cm_src_block_compile(ctx, provide_compiler(ctx), group, texts, kinds, count, pass);
}

uint32_t ob_cm_evaluate_expression(COB_THIS* ctx, const char16_t* expression, OBDATA* out) {
    return entry::cm_evaluate_expression(ctx, provide_compiler(ctx), expression, out);
}

// --- Machine code ------------------------------------------------------------------------------------------

uint32_t ob_cm_gen_exe_setup(COB_THIS* ctx, OB_BUILD_RECORD* build) {
    return entry::cm_gen_exe_setup(ctx, ctx, build);
}

uint32_t ob_cm_gen_group_code(COB_THIS* ctx, OB_BUILD_RECORD* build, uint32_t group) {
    return entry::cm_gen_group_code(ctx, ctx, build, group);
}

uint32_t ob_cm_gen_finish_up(COB_THIS* ctx, OB_BUILD_RECORD* build, uint32_t failed, uint32_t value) {
    return entry::cm_gen_finish_up(ctx, ctx, build, failed, value);
}
