#include "ole/testing/kxtestserver.h"

#include "com/com_types.h"
#include "host/descriptors/fnactobj.h"
#include "host/run/kxproduct.h"
#include "kx_settings.h"
#include "numbers/classes.h"
#include "rowboard/automation/fnx.h"
#include "rowboard/fnrbcall.h"
#include "rtc/rtc.h"
#include "shr/files/shr_settings.h"
#include "ws/ws_byte_reader.h"

namespace {

// --- Members from methods ----------------------------------------------------------------------------------
// The types of a method's parameters say what its member takes. A pointer is an out-argument, which starts
// empty.

using Ok = bool*;
using Text = std::u16string_view;

template <class T>
struct Argument;

template <class T, uint16_t VT>
struct Plain {
    static constexpr uint16_t TYPE = VT;
    const ComVariant& given;
    T get() const {
        if constexpr (VT == VT_BSTR)
            return com_text_view(given.text);
        else
            return static_cast<T>(given.i4);
    }
    void finish() const {}
};

template <class T, uint16_t VT>
struct Out {
    // The variable for an object may still be empty.
    static constexpr uint16_t TYPE = (VT == VT_UNKNOWN || VT == VT_DISPATCH ? VT_VARIANT : VT) | VT_BYREF;
    const ComVariant& given;
    T value = {};
    T* get() { return &value; }
    void finish() const { std::ignore = com_variant_store(given, ComValue(variant())); }

    ComVariant variant() const {
        if constexpr (VT == VT_BOOL)
            return com_variant_bool(value);
        else if constexpr (VT == VT_BSTR)
            return value.empty() ? ComVariant{.type = VT_BSTR, .text = nullptr} : com_variant(value);
        else if constexpr (VT == VT_UNKNOWN || VT == VT_DISPATCH)
            return {.type = VT, .unknown = T(value).detach()};
        else
            return com_variant(value);
    }
};

// clang-format off
template <> struct Argument<int32_t> : Plain<int32_t, VT_I4> {};
template <> struct Argument<OsHandle> : Plain<OsHandle, VT_I4> {};
template <> struct Argument<Text> : Plain<Text, VT_BSTR> {};
template <> struct Argument<int32_t*> : Out<int32_t, VT_I4> {};
template <> struct Argument<float*> : Out<float, VT_R4> {};
template <> struct Argument<double*> : Out<double, VT_R8> {};
template <> struct Argument<bool*> : Out<bool, VT_BOOL> {};
template <> struct Argument<std::u16string*> : Out<std::u16string, VT_BSTR> {};
template <> struct Argument<Counted<KX_UNKNOWN>*> : Out<Counted<KX_UNKNOWN>, VT_UNKNOWN> {};
template <> struct Argument<Counted<IDispatch>*> : Out<Counted<IDispatch>, VT_DISPATCH> {};
// clang-format on

template <auto METHOD>
struct Method;

template <class Self, class... Parameters, void (Self::*METHOD)(Parameters...)>
struct Method<METHOD> {
    static inline const std::initializer_list<ComParameter> PARAMETERS = {
        {u"", Argument<Parameters>::TYPE}...};

    static int32_t call(void* self, ComVariant* given, ComVariant*);
};

class Tester;

template <auto METHOD>
ComMember member(int32_t id, const char16_t* name) {
    return {id, name, DISPATCH_METHOD, VT_VOID, Method<METHOD>::PARAMETERS, Method<METHOD>::call};
}

// --- What the three classes share --------------------------------------------------------------------------

Counted<ComTypeLibrary> describe_classes();

class Tester : public ComDispatchObject<Tester> {
public:
    int32_t QueryInterface(const KX_GUID& interface, void** out) override {
        return ComDispatchObject::QueryInterface(interface == id_ ? IDispatch::IID : interface, out);
    }
    int32_t GetTypeInfoCount(uint32_t* count) override {
        *count = 1;
        return S_OK;
    }
    int32_t GetTypeInfo(uint32_t, uint32_t, ITypeInfo** out) override {
        return describe_classes()->GetTypeInfoOfGuid(id_, out);
    }

protected:
    Tester(const KX_GUID& id, ComMembers members) : ComDispatchObject(members), id_(id) {}

private:
    const KX_GUID id_;
};

template <class Self, class... Parameters, void (Self::*METHOD)(Parameters...)>
int32_t Method<METHOD>::call(void* self, ComVariant* given, ComVariant*) {
    std::tuple<Argument<Parameters>...> arguments{
        Argument<Parameters>{{*given++}}...}; // Braces keep the order.
    std::apply(
        [&](auto&... each) {
            (static_cast<Self&>(Tester::of(self)).*METHOD)(each.get()...);
            (each.finish(), ...);
        },
        arguments);
    return S_OK;
}

// A tester of one control. It keeps no descriptor, so a control that has gone only makes its calls fail.
template <uint16_t CLASS>
class ControlTester : public Tester {
public:
    void Attach(WsWindow window, Ok ok) {
        const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
        *ok = ctl && ctl->is(CLASS);
        window_ = *ok ? window : 0;
    }

protected:
    using Tester::Tester;

    WsWindow window_ = 0; // No function finds anything without one.
};

// Gives what a function writes into a buffer of that many characters.
template <int16_t CAPACITY = 256>
std::u16string written_by(const auto& fill) {
    char16_t buffer[CAPACITY] = {};
    fill(buffer, CAPACITY);
    return {buffer, std::ranges::find(buffer, u'\0')};
}

// --- Rowboards ---------------------------------------------------------------------------------------------

class CoIKXTEST_RB final : public ControlTester<classes::rowboard> {
public:
    CoIKXTEST_RB() : ControlTester(KXTEST_ROWBOARD, members()) {}
    static ComMembers members();

    void GetCurrentColumn(int32_t* column) { *column = window_ ? FNX_RowboardGetCurrentColumn(window_) : 0; }
    void SetCurrentColumn(int32_t column) { FNX_RowboardSetCurrentColumn(window_, column); }
    void GetCurrentRow(int32_t* row) { *row = FNX_RowboardGetCurrentRow(window_); }
    void SetCurrentRow(int32_t row) { FNX_RowboardSetCurrentRow(window_, row); }
    void GetRowCount(int32_t* count) { *count = FNX_RowboardGetRowCount(window_); }

    void GetBandAtPointer(std::u16string* band) {
        *band = written_by(std::bind_front(FNX_RowboardGetBandAtPointer, window_));
    }
    void GetObjectAtPointer(std::u16string* name, Ok ok) {
        *name = written_by(std::bind_front(FNX_RowboardGetObjectAtPointer, window_));
        *ok = window_;
    }

    void GetItemNumber(double* number) {
        if (FNX_RowboardGetItemNumber(window_, row(), column(), number) != 1)
            *number = 0;
    }
    void GetItemString(std::u16string* text) {
        *text = written_by<INT16_MAX>(std::bind_front(FNX_RowboardGetItemString, window_, row(), column()));
    }
    // The month counts from 0.
    void GetItemDateTime(int32_t row, int32_t column, int32_t* year, int32_t* month, int32_t* day,
                         int32_t* hour, int32_t* minute, int32_t* second, int32_t* fraction, Ok ok) {
        ShrDateTime at = {};
        *ok = FNX_RowboardGetItemDateTime(window_, row, column, &at) == 1;
        if (*ok)
            std::tie(*year, *month, *day, *hour, *minute, *second, *fraction) =
                std::tuple(at.year(), at.month_from_0, at.day, at.hour, at.minute, at.second, at.microsecond);
    }

    void Describe(Text expression, std::u16string* answer) {
        if (!window_)
            return;
        *answer = fn_rb_lent(fn_rb(rbpos::window_describe, window_, std::u16string(expression).c_str()));
        fn_rb(rbpos::free_window_answer, window_);
    }
    void GetChild(Text column, int32_t* child, Ok ok) {
        *child = FNX_RowboardGetChild(window_, std::u16string(column).c_str());
        *ok = *child;
    }
    void SaveAs(int32_t format, int32_t with_titles, Text file, Ok ok) {
        *ok = FNX_RowboardSaveAs(window_, format, std::u16string(file).c_str(), with_titles) == 1;
    }

    void SelectRow(int32_t row, int32_t selected, Ok ok) {
        *ok = FNX_RowboardSelectRow(window_, row, selected) == 1;
    }
    void GetSelectedRow(int32_t* row, Ok ok) {
        *row = std::max(fn_rb(rbpos::next_selected, object(), 0), 0);
        *ok = *row;
    }
    void IsSelected(int32_t row, bool* selected) { *selected = fn_rb(rbpos::is_selected, object(), row) > 0; }
    void SetAllEvents(Ok ok) { *ok = FNX_RowboardSetAllEvents(window_) == 1; }

private:
    RbHandle object() const { return static_cast<RbHandle>(ws_window_word(window_, 0)); }
    int32_t row() const { return FNX_RowboardGetCurrentRow(window_); }
    int16_t column() const { return FNX_RowboardGetCurrentColumn(window_); }
};

// --- Rich text ---------------------------------------------------------------------------------------------

class CoIKXTEST_RTE final : public ControlTester<classes::richtextedit> {
public:
    CoIKXTEST_RTE() : ControlTester(KXTEST_RICH_TEXT, members()) {}
    static ComMembers members();

    void GetLineCount(int32_t* count) { *count = FNX_RteLineCount(window_); }
    void GetLineLength(int32_t line, int32_t* length, Ok ok) {
        *length = FNX_RteLineLength(window_, line);
        *ok = window_;
    }
    void GetLine(int32_t line, std::u16string* text, Ok ok) {
        *text = written_by(std::bind_front(FNX_RteGetLine, window_, line));
        *ok = !text->empty();
    }

    void GetSelection(int32_t* start_line, int32_t* start_column, int32_t* end_line, int32_t* end_column,
                      Ok ok) {
        *ok = window_ && FNX_RteGetSelection(window_, start_line, start_column, end_line, end_column) == 1;
    }
    void SetSelection(int32_t from_line, int32_t from_column, int32_t to_line, int32_t to_column, Ok ok) {
        *ok = FNX_RteSetSelection(window_, from_line, from_column, to_line, to_column) > 0;
    }

    void SetCaret(int32_t line, int32_t column, Ok ok) {
        *ok = line >= 1 && column >= 1 && ws_send(window_, RTC_MOVE_CARET, column, line) >= 1;
    }
    void GetCaret(int32_t* line, int32_t* column, Ok ok) {
        int32_t unused = 0;
        const RtcSelectionCells cells = {line, column, &unused, &unused, 2};
        *ok = ws_send(window_, RTC_GET_SELECTION, 0, ws_address(&cells)) > 0;
    }

    // The control has no fourth value, and nothing for the two bytes.
    void GetCharFormat(int32_t* answer, int32_t* half_points, int32_t* color, int32_t* effects, int32_t*,
                       int32_t*, int32_t*, std::u16string* face, Ok ok) {
        RtcCharacterFormat format = {};
        *answer = FNX_RteGetCharFormat(window_, &format);
        std::tie(*half_points, *color, *effects) = std::tie(format.half_points, format.color, format.effects);
        face->assign(format.face, std::ranges::find(format.face, u'\0'));
        *ok = window_;
    }

    void GetCurrentBand(int32_t* band, Ok ok) {
        *band = window_ ? FNX_RteGetCurrentBand(window_) : 0;
        *ok = *band > 0;
    }
    void SetCurrentBand(int32_t band, Ok ok) { *ok = window_ && FNX_RteSetCurrentBand(window_, band) != -1; }
};

// --- Windows -----------------------------------------------------------------------------------------------

class CoIKXTEST final : public Tester {
public:
    CoIKXTEST() : Tester(KXTEST_GENERAL, members()) {}
    static ComMembers members();

    void GetVersion(float* version) { *version = KX_MAJOR_VERSION + KX_MINOR_VERSION / 10.0f; }
    void GetVersionInfo(int32_t* major, int32_t* minor, int32_t* release, int32_t* build, int32_t* variant,
                        Ok ok) {
        std::tie(*major, *minor, *release, *build, *variant, *ok) = std::tuple(
            KX_MAJOR_VERSION, KX_MINOR_VERSION, KX_FIXES_VERSION, KX_BUILD_NUMBER, KX_BUILD_VARIANT, true);
    }

    void IsKorvObject(WsWindow window, bool* is) { *is = FNX_IsKorvObject(window); }
    void GetClassName(WsWindow window, std::u16string* name) {
        *name = written_by<64>(std::bind_front(FNX_ObjectClassName, window));
    }
    void GetIUnknown(WsWindow window, Counted<KX_UNKNOWN>* object) {
        FNX_ObjectIUnknown(window, object->receive());
    }

    // The class is an id in braces, or a ProgID.
    void GetTester(WsWindow window, Text name, Counted<IDispatch>* tester, Ok ok) {
        const std::optional<KX_GUID> id =
            com_guid_from_text(name) ? com_guid_from_text(name) : com_class_of_prog_id(name);
        *tester = id == KXTEST_ROWBOARD    ? attached<CoIKXTEST_RB>(window)
                  : id == KXTEST_RICH_TEXT ? attached<CoIKXTEST_RTE>(window)
                                           : nullptr;
        *ok = tester->get();
    }

    void GetMenuString(WsMenu menu, int32_t id, std::u16string* text, Ok ok) {
        *text = written_by(std::bind_front(FNX_GetMenuString, menu, id));
        *ok = !text->empty();
    }

private:
    template <class Class>
    static Counted<IDispatch> attached(WsWindow window) {
        const Counted<Class> tester = new Class;
        bool ok = false;
        tester->Attach(window, &ok);
        return ok ? tester.get() : nullptr;
    }
};

// --- The tables --------------------------------------------------------------------------------------------

#define MEMBER(id, name) member<&Self::name>(id, u"" #name)

// clang-format off
ComMembers CoIKXTEST::members() {
    using Self = CoIKXTEST;
    static const ComMember ALL[] = {
        MEMBER(1, GetVersion), MEMBER(2, GetVersionInfo), MEMBER(3, IsKorvObject), MEMBER(4, GetClassName),
        MEMBER(5, GetIUnknown), MEMBER(6, GetTester), MEMBER(7, GetMenuString),
    };
    return ALL;
}

ComMembers CoIKXTEST_RB::members() {
    using Self = CoIKXTEST_RB;
    static const ComMember ALL[] = {
        MEMBER(1, Attach), MEMBER(2, GetCurrentColumn), MEMBER(3, SetCurrentColumn), MEMBER(4, GetCurrentRow),
        MEMBER(5, SetCurrentRow), MEMBER(6, GetRowCount), MEMBER(7, GetBandAtPointer), MEMBER(8, GetItemNumber),
        MEMBER(9, GetItemString), MEMBER(10, Describe), MEMBER(11, GetChild), MEMBER(12, GetItemDateTime),
        MEMBER(13, GetObjectAtPointer), MEMBER(14, SaveAs), MEMBER(15, SelectRow), MEMBER(16, GetSelectedRow),
        MEMBER(17, IsSelected), MEMBER(18, SetAllEvents),
    };
    return ALL;
}

ComMembers CoIKXTEST_RTE::members() {
    using Self = CoIKXTEST_RTE;
    static const ComMember ALL[] = {
        MEMBER(1, Attach), MEMBER(2, GetLineCount), MEMBER(3, GetSelection), MEMBER(4, SetSelection),
        MEMBER(5, GetLineLength), MEMBER(6, GetLine), MEMBER(7, GetCharFormat), MEMBER(8, SetCaret),
        MEMBER(9, GetCaret), MEMBER(10, GetCurrentBand), MEMBER(11, SetCurrentBand),
    };
    return ALL;
}
// clang-format on

#undef MEMBER

Counted<ComTypeLibrary> describe_classes() {
    constexpr uint32_t ENGLISH = 9;
    const Counted<ComTypeLibrary> library = new ComTypeLibrary;
    library->attributes = {.guid = KXTEST_LIBRARY, .locale = ENGLISH, .major = 1};
    library->documentation.name = u"KXTEST";
    const auto add = [&](const char16_t* name, const KX_GUID& id, ComMembers members) {
        ComTypeInfo& type = *library->add_type(TKIND_DISPATCH, name);
        type.guid = id;
        type.add_members(members);
    };
    add(u"IKXTEST", KXTEST_GENERAL, CoIKXTEST::members());
    add(u"IKXTEST_RB", KXTEST_ROWBOARD, CoIKXTEST_RB::members());
    add(u"IKXTEST_RTE", KXTEST_RICH_TEXT, CoIKXTEST_RTE::members());
    return library;
}

// One session of a thread offers the classes for all.
thread_local struct Offer {
    const FN_TASKINFO* task;
    uint32_t cookies[3];
} offered;

template <class Class>
uint32_t offer(const KX_GUID& id) {
    return com_register_factory(id, ComFactory<Class>::make().get());
}

} // namespace

// --- The server --------------------------------------------------------------------------------------------

void KXTestServer::create(const FN_TASKINFO& task) {
    const auto setting = shr_settings_get(settings::test_server.place, settings::test_server.name);
    if (!offered.task && setting && setting->type != ShrSettingType::Text &&
        setting->bytes.size() == sizeof(uint32_t) && WsByteReader(setting->bytes).u32())
        offered = {&task,
                   {offer<CoIKXTEST>(KXTEST_GENERAL), offer<CoIKXTEST_RB>(KXTEST_ROWBOARD),
                    offer<CoIKXTEST_RTE>(KXTEST_RICH_TEXT)}};
}

void KXTestServer::destroy(const FN_TASKINFO& task) {
    if (offered.task != &task)
        return;
    for (const uint32_t cookie : std::exchange(offered, {}).cookies)
        com_revoke_factory(cookie);
}
