// The engine's own library as a session finds it.
#include "classes/instances/obcreate.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obvtable.h"
#include "classes/types/obenum.h"
#include "classes/types/obfield.h"
#include "classes/types/obtypeio.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "engine/errors/rterror.h"
#include "engine/external/rtexternal.h"
#include "groups/loading/obownclasses.h"
#include "h/kxbuiltins.h"
#include "host/events/fnevent.h"
#include "numbers/classes.h"
#include "support/running_session.h"

namespace {

class SystemTypes : public ::testing::Test, public RunningSession {
protected:
    // The classes are all read at the start because several tests walk through every one of them
    // and use their declarations.
    SystemTypes() { ob_read_all_classes(ctx->sys_group); }

    // The lookup takes the group and the handle by address, so it works on local copies. Only the
    // number is of use here, and a name that it does not find gives OB_NO_ID.
    uint32_t field_number(const char16_t* owner, const char16_t* name) {
        OB_GROUP* group = ctx->sys_group;
        uint16_t handle = system_type(owner);
        OB_FIELD_REFERENCE found;
        return ob_type_field_ref(ctx, &group, &handle, name, group, handle, &found);
    }
};

TEST_F(SystemTypes, HaveTheNumbersThatTheEngineKnowsThemBy) {
    // The left side is looked up by name in the library, and the right side is the number that
    // code is compiled with. If the two part, code that uses the number means another type.
    const std::pair<const char16_t*, uint16_t> types[] = {{u"korvobject", classes::korvobject},
                                                          {u"structure", classes::structure},
                                                          {u"application", classes::application},
                                                          {u"window", classes::window},
                                                          {u"menu", classes::menu},
                                                          {u"SystemFunctions", classes::systemfunctions},
                                                          {u"remoteobject", classes::remoteobject},
                                                          {u"object", 16458},
                                                          {u"timerkind", 16588},
                                                          {u"flsync", 16707}};
    for (const auto& [name, handle] : types)
        EXPECT_EQ(system_type(name), handle);

    const std::pair<const char16_t*, uint32_t> events[] = {
        {u"close", 19}, {u"open", 21}, {u"systemerror", 22}};
    for (const auto& [name, slot] : events) {
        // No expected number is 0, so a lookup that writes nothing cannot pass.
        uint32_t found = 0;
        ob_get_event_token_id(ctx, system_class(u"application"), name, &found);
        EXPECT_EQ(found, slot);
    }
    EXPECT_EQ(field_number(u"runtimeerror", u"line"), 5u);
    EXPECT_EQ(field_number(u"message", u"longparm"), 4u);
    EXPECT_EQ(field_number(u"window", u"__hwnd"), OB_NO_ID);

    int32_t value;
    uint16_t type, group;
    // The test stops here on failure, as the three variables have no value until the lookup has
    // filled them.
    ASSERT_TRUE(ob_enum_reference(ctx, ctx->sys_group, u"xml", &value, &type, &group));
    EXPECT_EQ(value, 15);
    EXPECT_EQ(type, system_type(u"saveastype"));
}

TEST_F(SystemTypes, FieldsHaveTheirInitialValuesAndFunctions) {
    uint32_t count, status;
    OB_FIELD_INFO* fields =
        ob_get_type_field_info(ctx, ctx->sys_group, system_type(u"twsync"), &count, &status, false);
    // The name must be that of a field of twsync, since the entry found is used at once.
    const auto field = [&](std::u16string_view name) {
        return *std::ranges::find(fields, fields + count, name, &OB_FIELD_INFO::name);
    };
    // A string's initial value is in text, while a number's is in value.
    EXPECT_EQ(std::u16string(field(u"logopts").value.text), u"-v+");
    EXPECT_EQ(field(u"twserverversion").value.value, 11u);
    // Of the two function names only the second is set, so the field has a function for one of its
    // two uses.
    EXPECT_EQ(field(u"classdefinition").functions[0], nullptr);
    EXPECT_EQ(std::u16string(field(u"classdefinition").functions[1]), u"getclassdefinition");
    // The array belongs to the caller and is freed after the last look at its entries.
    ob_free_memory(ctx, fields);
}

TEST_F(SystemTypes, EventsTakeWhatTheirSystemEventsPass) {
    // Differences are gathered and compared once at the end, so a failure shows the whole list and
    // not just the first event.
    std::vector<std::u16string> differing;
    for (const OB_TYPE_DESCRIPT* type : ob_own_classes(ctx->sys_group)) {
        for (const OB_PROTOTYPE& prototype : std::span(type->prototypes, type->class_decl->prototypes)) {
            // Functions, and events that are tied to no system event, have nothing to be compared
            // with.
            if (!prototype.is_event() || prototype.event_id == OB_NO_ID)
                continue;
            uint32_t count, by_reference, unused;
            uint16_t passed;
            const char16_t* name;
            // Asked with FN_EVENT_ITSELF, the lookup tells about the event as a whole, and the
            // number of its arguments is what counts here. The loop below asks again with the
            // index of each argument.
            FN_LookupEventDecl(prototype.event_id, &count, &passed, &name, &by_reference, FN_EVENT_ITSELF);
            // The counts are compared first, so the loop runs only if every index is good on both
            // sides. It ends at the first argument that differs.
            bool same = count == prototype.argument_count();
            for (uint32_t i = 0; same && i < count; ++i) {
                const OB_ARGUMENT& argument = ob_proto_arguments(ctx->sys_group, &prototype)[i];
                // The count goes to another variable this time, so that the bound of the loop is
                // left alone.
                FN_LookupEventDecl(prototype.event_id, &unused, &passed, &name, &by_reference, i);
                same =
                    argument.type == passed && (argument.passing() == OB_BY_REFERENCE) == (by_reference != 0);
            }
            // Nothing is put between the class and the event, so the + in a name such as
            // inkedit+gesture comes with the prototype's name.
            if (!same)
                differing.push_back(std::u16string(ob_declared_name(ctx->sys_group, type->decl->handle)) +
                                    ob_proto_name(ctx->sys_group, &prototype));
        }
    }
    // These events are expected to differ. They must stand in the order in which the classes are
    // walked, as the vectors are compared element by element.
    const std::vector<std::u16string> with_own_arguments = {u"inkedit+gesture", u"inkpicture+gesture",
                                                            u"inkpicture+sizechanged"};
    EXPECT_EQ(differing, with_own_arguments);
}

// Both kinds of session reach the same function through each slot.
TEST_F(SystemTypes, PrototypesAndMachineCodeBindAlike) {
    // This second session lives beside the fixture's own, so each class can be looked up in both
    // by the same handle.
    RunningSession compiled({}, 1);
    uint32_t bound = 0;
    for (const OB_TYPE_DESCRIPT* type : ob_own_classes(ctx->sys_group)) {
        const OB_RUNTIME_CLASS* other =
            ob_get_runtime_class(compiled.ctx, compiled.ctx->sys_group, type->decl->handle);
        for (OB_PROTO_ENTRY& entry : std::span(type->proto_entries, type->class_decl->prototypes)) {
            // Only functions of the engine's own library are compared. A prototype without a
            // library, or with another one, is passed over.
            const char16_t* library = ob_proto_library(ctx->sys_group, entry.prototype);
            if (!library || library != std::u16string_view(u"kxvm126.dll"))
                continue;
            // The fixture's session binds the function from its prototype, while the other session
            // has it ready in its class table under the prototype's slot.
            void* function = ot_bind_dll_function(ctx, ctx->sys_group, &entry, u"");
            // Without this check, two functions that are both missing would count as equal.
            ASSERT_NE(function, nullptr);
            ASSERT_EQ(function, reinterpret_cast<void*>(other->native_functions[entry.prototype->vtable_id]));
            ++bound;
        }
    }
    // The lower bound also keeps the test from passing if the walk skips nearly everything.
    EXPECT_GE(bound, 2215u); // New functions add to them.
    // The part after the semicolon does not keep the name from being found. The next check shows
    // that the start of a name is not enough.
    EXPECT_EQ(ot_get_dll_funcptr_by_name(ctx, u"HVDLL(vm)", u"fnAbs;ansi"), reinterpret_cast<void*>(fnAbs));
    EXPECT_EQ(kx_find_builtin("fnAb"), nullptr);
}

// Each create and destroy script gets as far as its built-in function, be that there yet or not.
TEST_F(SystemTypes, EveryClassCanBeginAndEnd) {
    for (const OB_TYPE_DESCRIPT* type : ob_own_classes(ctx->sys_group)) {
        const uint16_t handle = type->decl->handle;
        if (handle == classes::systemfunctions)
            continue;
        // A class that cannot be created gives null and leaves an error pending, so there is
        // nothing to destroy.
        if (OB_OBJECT* instance = ob_create_obinst(ctx, ob_class_key(ctx->sys_group_id, handle)))
            ob_destroy_obinst(ctx, instance);
        // The text is fetched first, because taking the error in the check below clears it for the
        // next class.
        const std::string text = shr_to_utf8(rt_pending_error_text(ctx));
        // For these two classes an error is required, and for every other class it is a failure.
        const bool is_only_ancestor = handle == classes::corbaobject || handle == classes::orb;
        EXPECT_EQ(rt_take_error(ctx) != 0, is_only_ancestor) << handle << text;
        // The stack must be level after each class, also after one that failed, or the next would
        // start on what was left.
        EXPECT_EQ(ctx->stack_top, ctx->stack_base) << handle;
    }
}

TEST_F(SystemTypes, ATimingBeginsWithoutAnInterval) {
    OB_OBJECT* timing = ob_create_obinst(ctx, system_class(u"timing"));
    ASSERT_NE(timing, nullptr);
    // The interval must be null, which is not the same as 0.
    EXPECT_TRUE(ob_get_field_data(ctx, timing, 2)->is_null());
}

TEST(EngineLibrary, IsOnlyThereToBeRead) {
    // Opening for update must fail outright, and deletion must answer as if there were no such
    // library. Neither needs a session.
    EXPECT_EQ(shr_lib_open(u"kxvm126.dll", ShrLibMode::Update), nullptr);
    EXPECT_EQ(shr_lib_delete_file(u"kxvm126.dll"), SHR_LIB_NO_LIBRARY);
}

} // namespace
