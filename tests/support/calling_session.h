// A session whose p-code calls routines and catches errors: it has the classes of run-time errors, the global
// variable `error`, and an application class with routines of the test's.
#pragma once

#include "api/kxtools.h"
#include "engine/calls/rthost.h"
#include "engine/errors/rtexcept.h"
#include "engine/external/rtexternal.h"
#include "engine/instructions/rtrecords.h"
#include "engine/loop/rtenvir.h"
#include "numbers/classes.h"
#include "support/pcode.h"

// Builds classes from routine heads and p-code text, then runs their functions by name and gives
// the results as text. Routines are only declared at first; `complete` works out their slots,
// publishes them as symbols, and then binds the native functions and assembles the scripts. The
// pending lists don't tell classes apart, so a class must be completed before routines of another
// are added. The application is completed by `start`, which also makes the instance that `call`
// runs on, so other classes come before it.
class CallingSession : public PcodeSession {
public:
    CallingSession() {
        const uint16_t runtime_error = classes::runtimeerror;
        // Fills the handles below the error classes, for `runtimeerror` must get the number that
        // classes::runtimeerror has. With 40 for systemfunctions and 50 for runtimeerror, the loop
        // makes 41 to 48, errorinfo becomes 49, and runtimeerror 50.
        for (uint16_t handle = classes::systemfunctions + 1; handle < runtime_error - 1; ++handle)
            add_system_class(shr_format(u"type_%u", handle).c_str(), classes::korvobject, {});
        error_class = add_system_class(u"errorinfo", system_types::NONVISUALOBJECT,
                                       {OB_INT, OB_STRING, OB_STRING, OB_STRING, OB_STRING, OB_INT});
        add_system_class(u"runtimeerror", system_types::NONVISUALOBJECT,
                         {OB_STRING, OB_STRING, OB_STRING, OB_STRING, OB_INT, OB_INT});
        add_system_class(u"nullobjecterror", runtime_error, {});
        add_system_class(u"dividebyzeroerror", runtime_error, {});

        OB_GROUP* system = ctx->sys_group;
        // The variable is declared first because its symbol carries the id, and the instance is
        // assigned last because it finds the variable by name.
        const uint32_t id =
            ob_global_var_declare(ctx, system, u"error", OB_NEW_POINTER, 0, error_class, nullptr);
        ob_add_glbsym_var(ctx, system, u"error", OB_GLBSYM_DECLARATION, error_class,
                          static_cast<uint16_t>(id));
        ot_assign_global_var_obinst(ctx, u"error",
                                    ob_create_obinst(ctx, ob_class_key(system->id, error_class)));
        app = &new_class(u"code", classes::application);
    }

    ScriptClass& new_class(const char16_t* name, uint16_t ancestor) {
        // A deque keeps its elements in place when it grows, so the references given out here,
        // `app` and the owners in the pending routines stay valid.
        return own_classes_.emplace_back(*this, group, name, ancestor);
    }

    void built_in(ScriptClass& owner, const std::string& head, OB_NATIVE_FUNCTION function) {
        const DeclaredRoutine declared(ctx, group, head);
        // The prototype only points into `declared` and `types`, so both must live until the owner
        // has declared it.
        const std::vector<OB_ARGUMENT> types = parameters(ctx, group, declared);
        OB_PROTO_DECLARATION prototype;
        prototype.name = declared.name.c_str();
        prototype.kind = OB_ROUTINE_SYSTEM_DLL;
        prototype.return_type = declared.return_type;
        prototype.arguments = types.data();
        prototype.argument_count = static_cast<uint32_t>(types.size());
        OB_ROUTINE_ENTRY* entry;
        // The function waits here for `complete`, which binds it to the entry of its prototype.
        built_ins_.push_back({{&owner, owner.declare(prototype, &entry), entry}, function});
        routines_.push_back(built_ins_.back().first);
    }

    // Its code is assembled when the class is complete, and its routines have their slots.
    void script(ScriptClass& owner, const std::string& head, const std::string& locals,
                const std::string& code) {
        // The routine is defined with a bare RETURN for now. Its real code may call routines that
        // are added later and have no slot yet.
        scripts_.push_back({define(owner, head, locals, "RETURN"), code});
        routines_.push_back(scripts_.back().first);
    }

    // For each routine f the code gets the symbols f (its call record), f.slot and f.id.
    void complete(ScriptClass& owner) {
        // The slots read in the first loop below need the completed class. All symbols are made
        // before any script is assembled, so routines can call each other in either direction.
        owner.complete();
        ob_reset_proto_work(ctx); // for the application, which was begun first
        ob_build_instance_image(ctx, group, owner.handle);
        for (const Routine& routine : std::exchange(routines_, {})) {
            const char16_t* stored = ob_get_class_name_ptr(ctx, owner.type, routine.id);
            // A name stored with a leading plus gets its symbol without it, while the call record
            // keeps the stored form.
            const std::string name = shr_to_utf8(stored + (*stored == u'+'));
            const auto vtable_id = static_cast<uint16_t>(slot(owner, routine.id));
            add_call(name, std::u16string(stored).c_str(), vtable_id);
            symbols[name + ".slot"] = {vtable_id};
            symbols[name + ".id"] = {static_cast<uint16_t>(routine.id)};
        }
        for (const auto& [routine, function] : std::exchange(built_ins_, {})) {
            // Prototypes and their entries are parallel arrays, so the position in one serves for
            // the other.
            const ptrdiff_t index = ob_routine_prototype(owner.type, routine.id) - owner.type->prototypes;
            ot_bind_for_good(&owner.type->proto_entries[index], reinterpret_cast<void*>(function));
        }
        for (auto [routine, code] :
             std::exchange(scripts_, {})) { // entries have moved while others were added
            routine.entry =
                ob_fetch_routine(owner.type, ob_routine_prototype(owner.type, routine.id)->routine, nullptr);
            assemble(routine, code);
        }
    }

    void add_call(const std::string& symbol, const char16_t* name, uint16_t vtable_id = 0,
                  uint16_t handle = OB_NO_CLASS) {
        // Both the name and the record lie in the group's pool, and OB_GROUP_CONST marks their
        // references so; constants that the assembler adds itself go into the routine's pool.
        const RT_CALL_RECORD record = {vtable_id, handle,
                                       ob_add_const_text(ctx, group->pool, name) | OB_GROUP_CONST};
        symbols[symbol] = two_words(
            ob_add_const_data(ctx, group->pool, &record, record.KIND, 1, sizeof record) | OB_GROUP_CONST);
    }

    // Completes the application and makes its instance.
    void start() {
        complete(*app);
        // Only a completed class can be instantiated here: its routines and instance image are
        // made in the line before.
        rt_set_class_handle(ctx, ob_class_key(group->id, app->handle), create(*app));
        self = {0, ctx->appl_instance};
    }

    // Runs a function of the application: its result, or "failed" and why.
    std::string call(const char16_t* name, std::vector<OBDATA> arguments = {}) {
        const uint32_t result = rtRoutineExecByName(ctx, name, &self, arguments.data(),
                                                    static_cast<uint32_t>(arguments.size()), 0, 1);
        // Checked after failed calls too: an error must unwind every call and leave nothing on the
        // stack.
        EXPECT_EQ(ctx->call_depth, 0u);
        EXPECT_EQ(ctx->stack_top, ctx->stack_base);
        if (result != RT_RAN)
            return "failed " + std::to_string(result) + " " + std::to_string(rt_take_error(ctx));
        // The value is turned into a text of its own before the return value is freed.
        const std::string value = describe(rtReturnValGet(ctx)->node);
        rtReturnValFree(ctx);
        return value;
    }

    std::string shared(const char16_t* name) {
        return describe(
            ob_looksym_entry(&group->shared, ob_looksym_reference(ctx, &group->shared, name))->node);
    }

    ScriptClass* app;
    RT_CALL self = {};
    uint16_t error_class;

private:
    // Its own fields follow the one that it inherits.
    uint16_t add_system_class(const char16_t* name, uint16_t ancestor, const std::vector<uint16_t>& fields) {
        OB_GROUP* system = ctx->sys_group;
        const OB_TYPE_DECLARATION declaration = {name, OB_HANDLE_SYSTEM, OB_TYPE_CLASS, ancestor};
        uint32_t status;
        const uint16_t handle = ob_type_declare(ctx, system, &declaration, &status);
        ob_add_glbsym_class(ctx, system, name, OB_GLBSYM_DECLARATION, 0, system->id, handle, handle);
        // The fields are declared between these steps and the instance image, which is built last
        // so that it has room for them.
        ob_type_init_process(ctx, system, handle, false);
        ob_type_decl_process(ctx, system, handle);
        for (size_t i = 0; i < fields.size(); ++i) {
            const std::u16string field_name = shr_format(u"field_%u", i);
            // The flags depend on the field's type, and OB_DEFINED is added to them.
            const uint16_t flags = OB_DEFINED | ot_type_node_flags(ctx, ob_class_key(system->id, fields[i]));
            const OB_FIELD_DECLARATION field = {field_name.c_str(), flags, 0, fields[i]};
            uint32_t has_value;
            ob_type_field_decl(ctx, system, handle, &field, &has_value, &status);
        }
        ob_build_instance_image(ctx, system, handle);
        return handle;
    }

    std::deque<ScriptClass> own_classes_;
    std::vector<Routine> routines_;
    std::vector<std::pair<Routine, OB_NATIVE_FUNCTION>> built_ins_;
    std::vector<std::pair<Routine, std::string>> scripts_;
};
