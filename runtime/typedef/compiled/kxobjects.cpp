// The machine code of the four objects in the engine's own library. It does what their scripts in ../objects
// do, and changes with them.
#include "classes/instances/obcreate.h"
#include "classes/instances/obobjloc.h"
#include "classes/types/obtype.h"
#include "core/arrays/otarray.h"
#include "core/context/obcurent.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/values/otassign.h"
#include "engine/calls/fncall.h"
#include "host/descriptors/fnfields.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "numbers/slots.h"
#include "shr/text/shr_text.h"
#include "typedef/compiled/kxstubframe.h"

namespace {

extern OB_COMPILED_GROUP default_application, plugin_keyword, plugin_information, activex_information;

template <OB_COMPILED_GROUP& GROUP, StatementFrame::Statements STATEMENTS>
uint32_t routine(COB_THIS* ctx, uint32_t) {
    return StatementFrame::run(ctx, GROUP, STATEMENTS);
}

// The tables of a group that has one class, with all but the first of the rows.
template <uint16_t HANDLE, const auto& ROWS>
constexpr OB_VTABLE_CLASS ONLY_CLASS = {HANDLE, std::size(ROWS) - 1, 1};
template <uint16_t HANDLE, const auto& ROWS>
constexpr OB_VTABLE_INFO TABLES = {ROWS, std::size(ROWS), &ONLY_CLASS<HANDLE, ROWS>, 1};

constexpr uint16_t APPLICATION_HANDLE = 0x8007, SERVICE_HANDLE = 0x8001;

// --- The default application -------------------------------------------------------------------------------

enum Variable : uint32_t { SQLCA, SQLDA, SQLSA, ERROR, MESSAGE };

OBDATA* cell_of(const StatementFrame& frame, Variable variable) {
    return frame.ctx->curr_group ? ob_shared_lv(frame.ctx, frame.ctx->curr_group, variable) : nullptr;
}

bool create_into(StatementFrame& frame, Variable variable, uint16_t system_class) {
    COB_THIS* ctx = frame.ctx;
    OBDATA made = {};
    if (ob_create_object(ctx, &made, ctx->sys_group, system_class) != 1 || ctx->pending_exception)
        return false;
    OBDATA* cell = cell_of(frame, variable);
    return cell && ot_assign_lvalue_obinst(ctx, cell, made.instance, made.is_null());
}

bool create_application(StatementFrame& frame) {
    const OBDATA* name = frame.field_packet(fields::application::appname);
    return name && FnRef(frame.ctx, name->packet).set(u"__kx_default_application") &&
           create_into(frame, MESSAGE, classes::message) && create_into(frame, SQLCA, classes::transaction) &&
           create_into(frame, SQLDA, classes::dynamicdescriptionarea) &&
           create_into(frame, SQLSA, classes::dynamicstagingarea) &&
           create_into(frame, ERROR, classes::error);
}

bool destroy_application(StatementFrame& frame) {
    return std::ranges::all_of(std::array{SQLCA, SQLDA, SQLSA, ERROR, MESSAGE}, [&](Variable variable) {
        OB_OBJECT* instance = FnValue(frame.ctx, cell_of(frame, variable)).as<OB_OBJECT*>();
        return !instance || (ob_destroy_rtinst(frame.ctx, instance) && !frame.ctx->pending_exception);
    });
}

constexpr OB_VTABLE_FUNC APPLICATION_ROWS[] = {
    {0, nullptr},
    {slots::korvobject::on_create, routine<default_application, create_application>},
    {slots::korvobject::on_destroy, routine<default_application, destroy_application>},
};
constinit OB_COMPILED_GROUP default_application = {u"__kx_default_application.apl",
                                                   TABLES<APPLICATION_HANDLE, APPLICATION_ROWS>};

// --- The keywords of the plug-in ---------------------------------------------------------------------------

bool get_keywords(StatementFrame& frame) {
    constexpr uint32_t NAMES = 4, VALUES = 5;
    COB_THIS* ctx = frame.ctx;
    OBDATA *name = ot_get_next_evaled_arg(ctx), *values = ot_get_next_lvalue_arg(ctx);
    OB_OBJECT* instance = frame.instance();
    if (!instance || !name || !values)
        return false;

    const auto item = [&](uint32_t field, uint32_t index) {
        return FnValue(ctx, ot_get_field_item_lv(ctx, instance, field, index));
    };
    const FnValue wanted(ctx, name);
    uint32_t count = 0, hits = 0;
    ob_get_array_field(ctx, instance, NAMES, &count);
    for (uint32_t index = 0; index < count && !wanted.is_null(); ++index) {
        const FnValue known = item(NAMES, index);
        if (known.is_null() ||
            shr_compare_lowered(wanted.as<const char16_t*>(), known.as<const char16_t*>()) != 0)
            continue;
        const FnValue value = item(VALUES, index);
        OBDATA lent = ob_node(value.as<const char16_t*>(), OB_NEW_POINTER | OB_REF_READONLY | value.is_null(),
                              OB_STRING);
        OB_NARRAY* array = FnRef(ctx, ot_arg_packet(values)).value().as<OB_NARRAY*>();
        OBDATA* target = array ? ot_array_index(ctx, array, hits++) : nullptr;
        if (!target || !ot_set_lvalue(ctx, OB_NO_GROUP, target, &lent, false))
            return false;
    }
    if (hits)
        return fn_return<int16_t>(ctx, 1);

    OBDATA arguments[] = {*name, *values};
    arguments[0].flags |= OB_REF_READONLY;
    if (!frame.invoke(slots::contextkeyword::getcontextkeywords, arguments,
                      ob_get_runtime_class(ctx, ctx->sys_group, classes::contextkeyword)))
        return false;
    const FnValue answer(ctx, &frame.result());
    return fn_return<int16_t>(ctx, answer.is_null() || answer.as<int16_t>() == -1 ? -1 : 1);
}

constexpr OB_VTABLE_FUNC KEYWORD_ROWS[] = {
    {0, nullptr},
    {slots::contextkeyword::getcontextkeywords, routine<plugin_keyword, get_keywords>},
};
constinit OB_COMPILED_GROUP plugin_keyword = {u"plugincontextkeyword.udo",
                                              TABLES<SERVICE_HANDLE, KEYWORD_ROWS>};

// --- The names of the two hosts ----------------------------------------------------------------------------

struct HostName {
    const char16_t *usual, *secure;
};
constexpr HostName PLUGIN = {u"Korvex Window Plug-in", u"Korvex Window Plug-in Secure"};
constexpr HostName PLUGIN_SHORT = {u"KXWinPlugin", u"KXWinPluginScr"};
constexpr HostName ACTIVEX = {u"Korvex Window ActiveX", u"Korvex Window ActiveX Secure"};
constexpr HostName ACTIVEX_SHORT = {u"KXRX70", u"KXRXS70"};

template <const HostName& NAME>
bool tell_name(StatementFrame& frame) {
    constexpr uint32_t IS_SECURE_MODE = 3;
    const FN_FIELDS own = {frame.ctx, frame.instance()};
    return own.instance &&
           FnArguments(frame.ctx).next<FnRef>().set(own.flag(IS_SECURE_MODE) ? NAME.secure : NAME.usual) &&
           fn_return<int16_t>(frame.ctx, 1);
}

template <OB_COMPILED_GROUP& GROUP, const HostName& NAME, const HostName& SHORT_NAME>
constexpr OB_VTABLE_FUNC NAME_ROWS[] = {
    {0, nullptr},
    {slots::contextinformation::getname, routine<GROUP, tell_name<NAME>>},
    {slots::contextinformation::getshortname, routine<GROUP, tell_name<SHORT_NAME>>},
};
constinit OB_COMPILED_GROUP plugin_information = {
    u"plugincontextinformation.udo",
    TABLES<SERVICE_HANDLE, NAME_ROWS<plugin_information, PLUGIN, PLUGIN_SHORT>>};
constinit OB_COMPILED_GROUP activex_information = {
    u"rtxcontextinformation.udo",
    TABLES<SERVICE_HANDLE, NAME_ROWS<activex_information, ACTIVEX, ACTIVEX_SHORT>>};

} // namespace

#define REGISTRATION_ENTRY(name, group)                                                                      \
    KX_API void getVtableInfo_##name(COB_THIS* ctx, uint32_t id, const OB_VTABLE_INFO** out) {               \
        ob_register_compiled_group(ctx, &group, id, out);                                                    \
    }
REGISTRATION_ENTRY(__kx_default_application, default_application)
REGISTRATION_ENTRY(plugincontextkeyword, plugin_keyword)
REGISTRATION_ENTRY(plugincontextinformation, plugin_information)
REGISTRATION_ENTRY(rtxcontextinformation, activex_information)
#undef REGISTRATION_ENTRY
