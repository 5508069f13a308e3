// The system class `tracefile`, which hands a script the records of a recording as new instances, with names
// in place of ids.
#include "activity/analysis/obactivitymodel.h"
#include "classes/instances/obcreate.h"
#include "core/values/otassign.h"
#include "native/fnlevel.h"
#include "numbers/classes.h"
#include "numbers/fields.h"

namespace {

using enum ActivityResult;

// It stays with its instance from `open` to `close`, even when opening has failed.
struct Reader final : TalvicLevelObject {
    Reader() : TalvicLevelObject(OB_HOLDER_WEAK) {}
    const char16_t* className() const override { return u"TraceFile"; }

    ShrDecimal seconds(uint64_t ticks) const {
        return ob_activity_ticks_to_seconds(ticks, file.header().ticks_per_second);
    }

    ActivityFile file;
    std::unique_ptr<ActivityGroupMap> names; // Without them the names of classes and routines are empty.
    ActivityResult last_error = success;
};

uint32_t ask_reader(COB_THIS* ctx, const auto& without, const auto& ask) {
    Reader* reader = ob_this_level_object<Reader>(ctx);
    return reader ? fn_return(ctx, ask(*reader)) : fn_return(ctx, without);
}

// --- Activities --------------------------------------------------------------------------------------------

const char16_t* script_class_of(OB_ACTIVITY kind) {
    switch (kind) {
    case OB_ACTIVITY_CALL: return u"TraceRoutine";
    case OB_ACTIVITY_LINE: return u"TraceLine";
    case OB_ACTIVITY_SQL: return u"TraceESQL";
    case OB_ACTIVITY_USER: return u"TraceUser";
    case OB_ACTIVITY_ERROR: return u"TraceError";
    case OB_ACTIVITY_BEGIN: return u"TraceBeginEnd";
    case OB_ACTIVITY_COLLECT: return u"TraceGarbageCollect";
    default: return u"TraceObject";
    }
}

void fill_activity(COB_THIS* ctx, OB_OBJECT* activity, const ActivityNode& record, const Reader& reader) {
    const auto set = [&](uint32_t field, const auto& value) {
        OB_REFPAK* packet =
            ot_build_simple_refpak(ctx, ob_get_field_data(ctx, activity, field), ctx->sys_group_id);
        FnRef(ctx, packet).set(value);
        ot_free_refpak(ctx, packet);
    };
    set(fields::traceactivitynode::activitytype, static_cast<enums::traceactivity>(record.kind));
    set(fields::traceactivitynode::category, static_cast<enums::tracecategory>(record.category));
    set(fields::traceactivitynode::timervalue, reader.seconds(record.time));

    ActivityGroupMap* names = reader.names.get();
    switch (record.kind) {
    case OB_ACTIVITY_CALL:
        set(fields::traceroutine::objectid, record.object());
        if (names) {
            const ActivityRoutineName name = names->routineName(record.type(), record.routine());
            set(fields::traceroutine::libraryname, names->libraryName(record.type()));
            set(fields::traceroutine::classname, names->routineClassName(record.type()));
            set(fields::traceroutine::name, name.signature);
            set(fields::traceroutine::isevent, name.is_event);
        }
        break;
    case OB_ACTIVITY_CREATE:
    case OB_ACTIVITY_DESTROY:
        set(fields::traceobject::objectid, record.object());
        set(fields::traceobject::iscreate, record.kind == OB_ACTIVITY_CREATE);
        if (names) {
            set(fields::traceobject::libraryname, names->libraryName(record.type()));
            set(fields::traceobject::classname, names->qualifiedClassName(record.type()));
        }
        break;
    case OB_ACTIVITY_USER:
        set(fields::traceuser::message, record.text);
        set(fields::traceuser::argument, static_cast<int32_t>(record.value()));
        break;
    case OB_ACTIVITY_ERROR:
        set(fields::traceerror::message, record.text);
        set(fields::traceerror::severity, static_cast<int32_t>(record.value()));
        break;
    case OB_ACTIVITY_LINE: set(fields::traceline::linenumber, record.value()); break;
    case OB_ACTIVITY_SQL: set(fields::traceesql::name, ob_activity_statement_name(record.value())); break;
    case OB_ACTIVITY_BEGIN: set(fields::tracebeginend::message, record.text); break;
    default: break;
    }
}

} // namespace

uint32_t traceFile_Open(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnThis self, FnText name) {
        if (ctx->flags & OB_FLAG_NO_ACTIVITIES)
            return tracegeneralerror;
        if (ob_get_level_object(ctx, self.instance))
            return filealreadyopenerror;
        const auto reader = std::make_shared<Reader>();
        ob_adopt_level_object(ctx, self.instance, reader);
        if (const ActivityResult result = reader->file.open(std::u16string(name)); result != success)
            return result;
        reader->names = ActivityGroupMap::create(ctx, reader->file);
        return reader->names ? success : sourcekxlerror;
    });
}

uint32_t traceFile_Close(COB_THIS* ctx, uint32_t) {
    return ask_reader(ctx, filenotopenerror, [&](Reader& reader) {
        ob_delete_level_object(ctx, &reader);
        return success;
    });
}

uint32_t traceFile_NextActivity(COB_THIS* ctx, uint32_t) {
    Reader* reader = ob_this_level_object<Reader>(ctx);
    const std::optional<ActivityNode> record = reader ? reader->file.nextActivity() : std::nullopt;
    if (!record) {
        if (reader)
            reader->last_error = tracenomorenodes;
        return fn_return(ctx, FnObject<classes::traceactivitynode>{}, true);
    }
    OBDATA activity;
    if (ob_create_object_using(ctx, &activity, nullptr, script_class_of(record->kind)) < 0)
        return 0;
    fill_activity(ctx, activity.instance, *record, *reader);
    ot_set_return_val(ctx, &activity);
    return 1;
}

uint32_t traceFile_Reset(COB_THIS* ctx, uint32_t) {
    return ask_reader(ctx, filenotopenerror, [](Reader& reader) { return reader.file.reset(); });
}

uint32_t traceFile_GetLastError(COB_THIS* ctx, uint32_t) {
    return ask_reader(ctx, filenotopenerror, [](Reader& reader) { return reader.last_error; });
}

uint32_t traceFile_GetNumberOfActivities(COB_THIS* ctx, uint32_t) {
    return ask_reader(ctx, int32_t{0}, [](Reader& reader) {
        return static_cast<int32_t>(reader.file.header().activity_count);
    });
}

uint32_t traceFile_GetFileName(COB_THIS* ctx, uint32_t) {
    return ask_reader(ctx, FnText(u""), [](Reader& reader) { return reader.file.name(); });
}

uint32_t traceFile_GetApplicationName(COB_THIS* ctx, uint32_t) {
    return ask_reader(ctx, FnText(u""), [](Reader& reader) { return reader.file.header().application; });
}

uint32_t traceFile_GetCollectionTime(COB_THIS* ctx, uint32_t) {
    return fn_read_level_object<Reader>(
        ctx, [](Reader& reader) { return reader.seconds(reader.file.header().time_skew); });
}
