// The row engine's border: two tables of operations at fixed positions, and what travels through them.
//
// rbepos.inc gives each position its one signature. An operation takes the interface first and leaves its
// result in a last argument, which the caller has set to a failure. So a dead handle, or a window without an
// object, does nothing and fails. An object is used on its session's thread only.
#pragma once

#include "db/db_value.h"
#include "os/os_handle.h"

#include <array>
#include <type_traits>
#include <vector>

class OB_OBJECT;
struct COB_THIS;
struct DBI_CONNECTION;
struct DBI_LOGIN;
struct IKX_ResultSet;
struct OB_BLOB;
struct WsCreation;

constexpr char16_t RB_MODULE[] = u"kxrbe126.dll";

// --- Numbers -----------------------------------------------------------------------------------------------

using RbHandle = OsHandle;
using RbWindow = OsHandle;
using RbColumn = int16_t;

using RbStatus = int32_t;
constexpr RbStatus RB_DONE = 0;
constexpr RbStatus RB_FAILED = -1;
constexpr RbStatus RB_DAMAGED = -5; // a state buffer
constexpr RbStatus RB_NULL_ITEM = -6;

enum class RbType : int32_t {
    None = 0,
    String = 1,
    Number = 2, // a double
    DateTime = 3,
    Date = 4,
    Time = 5,
    Decimal = 10,
    Real = 11, // a float
    Long = 12,
    ULong = 13,
};

constexpr bool rb_is_number(RbType type) {
    return type == RbType::Number || type >= RbType::Decimal;
}

constexpr bool rb_is_moment(RbType type) {
    return type >= RbType::DateTime && type <= RbType::Time;
}

// The three enumerations have the values of the scripts' `rbbuffer`, `rbitemstatus` and `border`.
enum class RbBuffer : uint16_t { Current, Deleted, Filtered };
enum class RbState : uint16_t { Unchanged, Modified, New, NewModified };
enum class RbBorder : uint16_t {};

// A row's indicator is 0 for none, 1 for an arrow, or the address of a WsPicture, which is copied. Its
// offsets are a packed point.
constexpr uint32_t RB_NO_OFFSETS = 0xFFFFFFFF;

enum class RbTransfer { Move = 1, Copy = 2 };
enum class RbScroll { ToRow = 1315, NextRow, PriorRow, NextPage, PriorPage };

// --- Records -----------------------------------------------------------------------------------------------

// Each of these buffers holds a text with its terminator.
using RbErrors = std::array<char16_t, 256>;
using RbPointerText = std::array<char16_t, 256>;
using RbColumnName = std::array<char16_t, 392>;

// A number is a double, unless it is a real or a decimal. Dates and times have no marks.
struct RbArgument {
    RbType type = RbType::None;
    bool is_array = false;
    std::vector<DbValue> values; // There is just one, unless it is an array.
    bool is_boolean = false;     // The numbers stand for true and false.
    bool is_longlong = false;    // The decimals were 64-bit integers.
};
using RbArguments = std::vector<RbArgument>;

enum class RbImportType : uint8_t { ByName = 0, Text = 1, Other = 2, Xml = 4, Csv = 8 };
enum class RbImportSource : uint8_t { Clipboard = 1, String = 2, File = 4, TypedFile = 8, Refused = 0x80 };

// A type is negative when titles are wanted.
enum RbSaveType : int32_t { RB_SAVE_TEXT = 2, RB_SAVE_CSV = 3, RB_SAVE_XML = 17 };
enum class RbEncoding : int32_t { Ansi = 2, Utf8 = 4, Utf16Le = 8, Utf16Be = 9 };

struct RbImport {
    const char16_t* source = nullptr; // the text or the file's name; none for the clipboard
    RbImportSource from = RbImportSource::File;
    RbImportType type = RbImportType::ByName;
    int32_t first_row = 1;
    int32_t last_row = -1;
    RbColumn first_column = -1;
    RbColumn last_column = -1;
    RbColumn first_destination = -1;
};

struct RbWebService {
    std::u16string endpoint;
    bool integrated_authentication;
    std::u16string authentication_mode, user_domain, user_name, password, certificate_file, proxy_host;
    uint16_t proxy_port;
    std::u16string proxy_user_name, proxy_password;
    int32_t timeout;
};

// --- Notifications -----------------------------------------------------------------------------------------
// They go to the window's parent as WM_COMMAND with the code in the high word, or to an object's RbNotify.

using RbNotify = intptr_t (*)(RbWindow window, uint32_t message, uintptr_t wparam, intptr_t lparam,
                              COB_THIS* ctx, OB_OBJECT* instance);

// Name, code, and the bit of the event mask that asks for it; the high word's bits count on from 32.
// clang-format off
#define RB_MASKED_EVENTS(X) \
    X(EditChanged, 0x90C, 30)       X(DbError, 0x600, 29)          X(WsError, 0x601, 46) \
    X(DragDrop, 0xA00, 28)          X(DragEnter, 0xA01, 27)        X(DragLeave, 0xA02, 26) \
    X(DragWithin, 0xA03, 25)        X(DropDown, 0x917, 24)         X(GraphCreate, 0x918, 23) \
    X(ScrollHorizontal, 0x90D, 22)  X(ItemChanged, 0x100, 21)      X(ItemFocusChanged, 0x700, 20) \
    X(ItemError, 0x200, 19)         X(Key, 0x916, 18)              X(LoseFocus, 0x905, 17) \
    X(Clicked, 0x501, 16)           X(DoubleClicked, 0x500, 15)    X(LeftButtonUp, 0x909, 14) \
    X(MessageText, 0x922, 13)       X(MouseMove, 0x907, 12)        X(PrintEnd, 0x915, 11) \
    X(PrintMarginChange, 0x919, 10) X(PrintPage, 0x914, 9)         X(PrintStart, 0x913, 8) \
    X(RightDoubleClicked, 0x502, 6) X(RightButtonDown, 0x90A, 5)   X(RightButtonUp, 0x90B, 4) \
    X(Resize, 0x910, 3)             X(RetrieveEnd, 0x301, 2)       X(RetrieveRow, 0x302, 1) \
    X(RetrieveStart, 0x300, 0)      X(RowFocusChanged, 0x800, 63)  X(GetFocus, 0x906, 62) \
    X(SqlPreview, 0x90F, 61)        X(TabDownOut, 0x903, 60)       X(UpdateEnd, 0x401, 57) \
    X(UpdateStart, 0x400, 56)       X(ScrollVertical, 0x90E, 55)   X(RowFocusChanging, 0x802, 54) \
    X(HtmlContextApplied, 0xC00, 53) X(Expanding, 0xC01, 52)       X(Collapsing, 0xC02, 51) \
    X(Expanded, 0xC03, 50)          X(Collapsed, 0xC04, 49)        X(TreeNodeSelecting, 0xC05, 48) \
    X(TreeNodeSelected, 0xC06, 47)  X(RichTextLimit, 0xC10, 45)    X(RichTextStyleChanged, 0xC11, 44) \
    X(RichTextLoseFocus, 0xC12, 43)
// clang-format on

enum class RbEvent : uint16_t {
    TabOut = 0x900, // Keys and buttons are always told, up to `ButtonClicked`.
    BackTabOut = 0x901,
    TabUpOut = 0x902,
    ProcessEnter = 0x904,
    ButtonClicking = 0x933,
    ButtonClicked = 0x934,
#define RB_EVENT(name, code, bit) name = code,
    RB_MASKED_EVENTS(RB_EVENT)
#undef RB_EVENT
};

constexpr uint64_t RB_BASE_MASK = 0x0C000000'80000080;

// --- The interfaces ----------------------------------------------------------------------------------------

enum class RbInterface { External, Semantic };
enum class RbSubject { Object, Window, None };

using RbOperation = void (*)();
struct RbFunctions {
    const RbOperation* table;
};

// The module exports one of this type under each of the two names.
using RbCreateFunctions = RbFunctions* (*)();
constexpr const char* RB_CREATE_FUNCTIONS[] = {"CreateExternalFunctions", "CreateSemanticFunctions"};

template <RbInterface INTERFACE, uint32_t NUMBER, RbSubject SUBJECT, class Signature>
struct RbPosition;

template <RbInterface INTERFACE, uint32_t NUMBER, RbSubject SUBJECT, class Result, class... Arguments>
struct RbPosition<INTERFACE, NUMBER, SUBJECT, Result(Arguments...)> {
    static constexpr RbInterface interface = INTERFACE;

    static Result call(RbFunctions* functions, OsHandle subject,
                       Arguments... arguments) requires(SUBJECT != RbSubject::None) {
        return enter<OsHandle, Arguments...>(functions, subject, arguments...);
    }
    static Result call(RbFunctions* functions, Arguments... arguments) requires(SUBJECT == RbSubject::None) {
        return enter<Arguments...>(functions, arguments...);
    }

private:
    // Without an interface the answer is the failure too: -1 for a number, and else nothing.
    template <class... All>
    static Result enter(RbFunctions* functions, All... all) {
        if constexpr (std::is_void_v<Result>) {
            if (functions)
                reinterpret_cast<void (*)(RbFunctions*, All...)>(functions->table[NUMBER])(functions, all...);
        } else {
            using Operation = void (*)(RbFunctions*, All..., Result*);
            Result result{};
            if constexpr (std::is_same_v<Result, int32_t>)
                result = RB_FAILED;
            if (functions)
                reinterpret_cast<Operation>(functions->table[NUMBER])(functions, all..., &result);
            return result;
        }
    }
};

namespace rbpos {
#define RBE_POSITION(interface, number, subject, Result, name, ...)                                          \
    constexpr RbPosition<RbInterface::interface, number, RbSubject::subject, Result(__VA_ARGS__)> name;
#define RBE_UNANSWERED RBE_POSITION
#include "rbe/rbepos.inc"
} // namespace rbpos
