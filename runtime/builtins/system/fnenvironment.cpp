// The world round the application: what it runs on, and the other programs that it starts.
#include "core/values/otassign.h"
#include "engine/calls/fncall.h"
#include "engine/calls/rtroutine.h"
#include "host/descriptors/fnfields.h"
#include "host/descriptors/fntask.h"
#include "host/run/kxproduct.h"
#include "kx_errors.h"
#include "numbers/fields.h"
#include "numbers/texts.h"
#include "os/os_desktop.h"
#include "os/os_path.h"
#include "os/os_process.h"
#include "shr/text/shr_text.h"
#include "ws/ws_screen.h"

#include <climits>

namespace {

#if defined(__x86_64__)
constexpr enums::cputype PROCESSOR = enums::cputype::pentium;
#else
constexpr enums::cputype PROCESSOR = enums::cputype::othercpu;
#endif

constexpr int64_t SCREEN_COLORS = int64_t{1} << 32; // Pixels have 32 bits.

// It is the language of the engine's own texts.
int32_t language_number() {
    constexpr int32_t ENGLISH = 9;
    constexpr std::pair<FnText, int32_t> BY_NAME[] = {
        {u"French", 1036},  {u"Danish", 1030}, {u"German", 1031},  {u"Dutch", 1043},   {u"Italian", 1040},
        {u"Norwegian", 20}, {u"Spanish", 10},  {u"Swedish", 1053}, {u"Japanese", 1041}};
    for (const auto& [name, number] : BY_NAME) {
        if (shr_names_equal(name, kx_message(texts::language)))
            return number;
    }
    return ENGLISH;
}

int16_t describe_environment(COB_THIS* ctx, FnNotNullRef variable) {
    using Class = fields::environment;
    const FN_FIELDS out = {ctx, variable.value().as<OB_OBJECT*>()};
    if (!out.instance)
        return -1;
    const bool executable = ctx->taskinfo && ctx->taskinfo->run_flags & FN_RUN_IS_EXECUTABLE;
    out.set_choice(Class::kxtype, executable ? enums::kxtype::enterprise : enums::kxtype::desktop);
    out.set_integer(Class::kxmajorrevision, KX_MAJOR_VERSION);
    out.set_integer(Class::kxminorrevision, KX_MINOR_VERSION);
    out.set_integer(Class::kxfixesrevision, KX_FIXES_VERSION);
    out.set_integer(Class::kxbuildnumber, KX_BUILD_NUMBER);
    out.set_flag(Class::machinecode, ctx->code_kind == RT_MACHINE_CODE);
    out.set_integer(Class::language, language_number());
    out.set_choice(Class::charset, enums::charset::charsetdefault);

    const OsVersion system = os_system_version();
    out.set_choice(Class::ostype, enums::ostype::windowsnt);
    out.set_integer(Class::osmajorrevision, system.major);
    out.set_integer(Class::osminorrevision, system.minor);
    out.set_integer(Class::osfixesrevision, 0);
    out.set_choice(Class::cputype, PROCESSOR);
    out.set_flag(Class::win16, false);
    out.set_integer(Class::processbitness, sizeof(void*) * CHAR_BIT);

    const WsSize screen = ws_screen_size();
    out.set_long(Class::screenwidth, screen.width);
    out.set_long(Class::screenheight, screen.height);
    ot_assign_lvalue_longlong(ctx, ob_get_field_data(ctx, out.instance, Class::numberofcolors), SCREEN_COLORS,
                              0);
    return 1;
}

// The desktop decides how the program's window appears.
int16_t run_program(FnText command_line, std::optional<enums::windowstate>) {
    std::vector<std::string> arguments = os_split_command_line(shr_to_utf8(command_line));
    if (!arguments.empty() && arguments.front().find_first_of("/\\:") != std::string::npos)
        arguments.front() = os_full_path(arguments.front());
    return os_start_program(arguments) ? 1 : -1;
}

} // namespace

uint32_t fnGetEnvironment(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, describe_environment);
}

uint32_t fnRun(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"Run", run_program);
}

// This system has no script host to give the text to.
uint32_t fnDoScript(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"DoScript", [](FnText, FnRef result) -> int16_t {
        result.set(FnText());
        return -1;
    });
}
