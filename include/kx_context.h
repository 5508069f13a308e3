// The runtime context: one session of the engine, with the state of its object manager, interpreter and
// windows.
//
// A context belongs to one thread at a time, the one that has it bound (runtime/core/context/kxthread.h).
// Only the fields declared atomic may be touched by other threads. Contexts made by a runtime started from an
// executable have a parent, share its library list and groups, and must end before it.
#pragma once

#include "kx_errorpolicy.h"
#include "kx_tables.h"
#include "kx_unknown.h"
#include "shr/services/shr_log.h"

#include <memory>
#include <mutex>
#include <string>
#include <vector>

class OB_ICONTEXT;
class OB_OBJECT_SYSTEM;
class OB_REQUEST_QUEUE;
class OB_RUNTIME_CLASS;
struct FN_TASKINFO;
struct OB_GROUP_TABLE;
struct OB_GroupLoader;
struct OB_LIBRARY;
struct OB_PCODE_BLOCK;
struct OB_PROTO_WORK;
struct OB_ROUTINE_ENTRY;
struct OB_ROUTINE_FRAME;
struct OB_RTINST_STACK;
struct OB_CLASS_REF;
struct RT_DLL_CACHE;
struct RT_GOSUB_RECORD;
struct RT_RUN;
struct RT_TRY_RECORD;

enum OB_MODE : uint32_t {
    OB_MODE_RUN = 0,      // an application run from the development environment
    OB_MODE_BUILD = 1,    // executables and libraries are being built
    OB_MODE_DEPLOYED = 2, // a deployed application
    OB_MODE_MINIMUM = 3,  // a minimum runtime: a run-time error ends it at once
    OB_MODE_EVALUATE = 4, // expressions are evaluated; kept across a run
    OB_MODE_DESIGN = 5,   // no run; the state after creation
    OB_MODE_REPORT_APPLICATION = 6,
    OB_MODE_COMPILE_LIST = 7,
    OB_MODE_REPORT_OBJECT = 8,
};

// Results left in `last_error`.
enum OB_LAST_ERROR : uint32_t {
    OB_ERROR_NONE = 0,
    OB_ERROR_OPEN = 1,        // library or entry can't be opened or read
    OB_ERROR_SECTION = 2,     // a section of the entry is damaged, or memory ran out
    OB_ERROR_WRITE = 3,       // the entry couldn't be written in full
    OB_ERROR_VERSION = 5,     // the format is too old
    OB_ERROR_NO_ENTRY = 6,    // no such entry
    OB_ERROR_PARTIAL = 7,     // a partially built group in a mode that can't use one
    OB_ERROR_NO_ANCESTOR = 8, // an ancestor isn't found
    OB_ERROR_ANCESTOR = 9,    // an ancestor doesn't fit
    OB_ERROR_NO_GROUP = 10,   // no empty group could be made
    OB_ERROR_FORMAT = 14,     // the format flag is missing
};

// Bits of `flags` and `service_flags`.
constexpr uint32_t OB_FLAGS_FROM_EXECUTABLE = 0x3;
constexpr uint32_t OB_FLAG_NO_ACTIVITIES = 0x4;
constexpr uint32_t OB_FLAG_NATIVE_INTERFACE = 0x8;
constexpr uint32_t OB_SERVICE_NO_INTERNET = 0x8;

// Whether menus of locked groups can be made. A creation can be asked to refuse them, and does so to its end.
enum class OB_LOCKED_MENUS : uint32_t { Allowed, RefusedByNext, Refused };

// The arguments of the built-in function being called. They are the caller's own cells: `stride` bytes apart,
// since they may be slots of the evaluation stack. Who takes an argument's data clears the cell.
struct RT_ARGUMENTS {
    OBDATA* first;
    uint32_t stride;
    uint32_t count;
    const uint16_t* groups = nullptr; // of class-typed arguments
    uint32_t next = 0;
    struct RT_CONVERTED_ARGUMENT* converted = nullptr; // made by the getters
};

// Runs when the context ends, while its groups and pools are still there.
struct OB_END_HOOK {
    void (*run)(COB_THIS* ctx, void* data);
    void* data;
    OB_END_HOOK* next;
};

class ob_this : public KX_UNKNOWN {
protected:
    ~ob_this() = default;
};

// Made and ended by runtime/core/context/obcontext.h only. References aren't counted.
struct COB_THIS final : ob_this {
    int32_t QueryInterface(const KX_GUID& interface, void** out) override;
    uint32_t AddRef() override { return 1; }
    uint32_t Release() override { return 1; }

    ShrLog* log = nullptr;
    ShrHeap* heap = nullptr;

    // What running code reads and writes all the time: it lies together.
    uint32_t pc = 0; // byte offset in the code of pcode_block
    uint32_t return_flag = 0;
    std::atomic<uint32_t> stop = 0;
    uint32_t call_depth = 0;
    OB_PCODE_BLOCK* pcode_block = nullptr;
    RT_RUN* run = nullptr; // of the innermost block (runtime/engine/loop/rtrun.h)
    // The evaluation stack: its addresses stay the same as long as the context lives.
    OB_VALUE_SLOT* stack_top = nullptr;
    OB_VALUE_SLOT* stack_base = nullptr;
    uint32_t stack_capacity = 0; // slots
    OB_CLASS_KEY exec_class = 0; // of the code being executed
    OB_GROUP* curr_group = nullptr;
    OB_ROUTINE_ENTRY* curr_routine = nullptr; // open for declarations, or of the call in progress
    OB_ROUTINE_FRAME* curr_frame = nullptr;
    OB_OBJECT* curr_instance = nullptr;
    OB_OBJECT* pending_exception = nullptr;
    OB_OBJECT* saved_exception = nullptr;
    std::shared_ptr<class CallSites> call_sites; // what calls have found (runtime/engine/loop/rtsites.h)
    OB_VALUE_SLOT* return_value = nullptr;       // receives a built-in function's result
    OB_VALUE_SLOT* call_return = nullptr;        // the result of the last routine call
    RT_ARGUMENTS args = {};
    OB_RTINST_STACK* rtinst_stack = nullptr;
    ShrList* group_stack = nullptr;
    ShrList* routines_in_use = nullptr;
    OB_OBJECT* eval_expr_instance = nullptr;
    RT_TRY_RECORD* try_stack = nullptr;
    RT_GOSUB_RECORD* gosub_stack = nullptr;
    uint32_t release_skip = 0;       // topmost stack slots that hold no instance alive
    uint32_t debug_line = 0xFFFF;    // where the debugger hook last ran
    uint32_t reported_line = 0xFFFF; // last told to the log or a recording
    uint32_t records_activities = 0;
    ShrList* watchpoints = nullptr; // of RT_WATCHPOINT; while it is there, blocks run in the slow loop
    OB_MODE mode = OB_MODE_DESIGN;
    uint32_t code_kind = 0; // 1: groups compiled to machine code

    // The rest of the interpreter.
    struct RT_DEFERRED* deferred = nullptr; // data that has lost its owner while slots still borrow it
    OB_CLASS_KEY appl_class = ob_class_key(0, OB_NO_CLASS);
    OB_OBJECT* appl_instance = nullptr; // a root holder
    FN_TASKINFO* taskinfo = nullptr;
    uint32_t clear_new_data = 1; // class data is zeroed as it is read, and ancestors are checked
    uint32_t halting = 0;
    uint32_t halt_close_depth = 0;
    uint32_t line_index = 0;
    int32_t pending_jump = -1;
    struct OB_COMPILER* compile_ctx = nullptr;                  // the compiler's context while it is attached
    std::shared_ptr<struct RT_DEBUGGER> debugger;               // while one is attached
    OBDATA* native_frame = nullptr;                             // cells of the compiled stub that is running
    uint32_t native_call_kind = 0;                              // their number
    const struct RT_NATIVE_LOCATION* native_location = nullptr; // of machine code, for errors
    RT_DLL_CACHE* dll_modules = nullptr;                        // of the root context

    // Errors.
    RT_ERROR_POLICY error_policy;
    // The host sets the callback (runtime/engine/errors/rterror.h); the word is its own and is never read
    // here.
    void (*error_callback)(const struct RT_ERROR_STRUCT* error, uint32_t* result, uint32_t* action) = nullptr;
    void* error_callback_data = nullptr;
    std::shared_ptr<struct RT_ERROR_STATE> errors;
    uint32_t exit_code = 0;

    // Libraries and groups. A child runtime borrows them from its parent.
    ShrList* lib_list = nullptr; // of OB_LIBRARY
    OB_GROUP_TABLE* group_slots = nullptr;
    bool borrowed_tables = false;
    OB_GROUP* sys_group = nullptr;
    uint16_t sys_group_id = 0;
    OB_GroupLoader* group_loader = nullptr;
    struct ShrLibrary* open_lib = nullptr;
    char16_t* appl_name = nullptr;
    char16_t* appl_lib = nullptr;
    char16_t* module_path = nullptr;
    char16_t* engine_module = nullptr; // whose appended library holds the system types; null for the default
    ShrArray* mc_group_map = nullptr;  // machine-code groups' numbers to group ids; of the root context
    uint32_t last_error = OB_ERROR_NONE;
    uint32_t flags = 0;
    uint32_t runtime_on = 0;
    bool returns_to_evaluate = false; // The run has interrupted that mode.

    // The library entry being read, whole; readers take their bytes through runtime/groups/storage/obentry.h.
    uint8_t* io_buffer = nullptr;
    uint32_t io_offset = 0;
    uint32_t io_size = 0;

    // Builds and declarations.
    struct ShrLibrary* build_output = nullptr;
    class ResourceSet* build_names = nullptr;
    const ShrList* build_libraries =
        nullptr; // of OB_BUILD_LIBRARY (groups/loading/obproject.h), while a build runs
    ShrList* link_errors = nullptr;
    uint32_t link_error_flag = 0;
    uint32_t link_in_progress = 0;
    uint32_t dup_sym_error = 0;
    void (*compile_callback)(OB_COMPILER* compiler, uint32_t message, const char16_t* name) = nullptr;
    OB_PROTO_WORK* proto_work = nullptr; // prototypes being declared
    ShrArray* enum_work = nullptr;       // values of the enumeration being declared

    // Memory, instances and their collection.
    static constexpr ShrSubpool info_subpool = SHR_BASE_POOL;    // results of queries
    static constexpr ShrSubpool table_subpool = SHR_BASE_POOL;   // library list, names, group slots
    static constexpr ShrSubpool session_subpool = SHR_BASE_POOL; // the session's own records
    ShrSubpool lvalue_subpool = SHR_BASE_POOL;                   // all script values
    uint32_t last_serial = 0;                                    // of the instances made
    ShrList* initialising_instances = nullptr;
    OB_LOCKED_MENUS locked_menus = OB_LOCKED_MENUS::Allowed;
    struct OB_RELEASE* release = nullptr; // of instances that nothing holds any more, while it is in progress
    OB_OBJECT_SYSTEM* marked = nullptr;   // by the collector, with what they refer to still to be marked
    uint32_t gc_interval = 500;           // ms
    uint32_t gc_last_tick = 0;
    uint32_t gc_running = 0;

    // The session among others.
    COB_THIS* parent = nullptr;
    // One lock for a chain of parents, ended with the last of its contexts.
    std::shared_ptr<std::recursive_mutex> session_cs;
    std::atomic<uint32_t> owner_thread = 0xFFFFFFFF;
    std::atomic<uint32_t> session_active = 0;
    OB_REQUEST_QUEUE* request_queue = nullptr;
    class OB_DISPATCH_HANDLER* dispatch_handler = nullptr;
    class OB_ISESSION* session_object = nullptr;
    OB_ICONTEXT* host_context = nullptr;
    OB_ICONTEXT* default_context = nullptr;
    uint32_t service_flags = 0; // any bit: a protected session
    uint32_t plugin_mode = 0;
    // The call depths at which messages that the window system dispatched began: work nested in one ends when
    // its depth is reached again.
    std::vector<uint32_t> level_marks;
    OB_END_HOOK* end_hooks = nullptr;

    // Each later subsystem keeps what it has for the session in a record of its own, which it makes on first
    // use and ends itself. It adds nothing else here.
    struct OB_ACTIVITY_RECORDER* activity_recorder = nullptr; // of the recording
    struct RTDB_SESSION* sql = nullptr;
    struct KX_EXTENSION_STATE* extensions = nullptr;
    struct KX_REFLECTION_STATE* reflection = nullptr;

    COB_THIS() = default;
    COB_THIS(const COB_THIS&) = delete;
    COB_THIS& operator=(const COB_THIS&) = delete;
};
