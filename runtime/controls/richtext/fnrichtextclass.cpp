// The class of the rich text edit.
#include "controls/edits/fnedit.h"
#include "controls/richtext/fnrichtext.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnfillers.h"
#include "host/events/fnnotify.h"
#include "host/procedures/fnroad.h"
#include "host/updates/fnupdaters.h"
#include "host/windows/fnassist.h"

using namespace events;

namespace {

// Gathers the object's fields into ctl and into the settings that create_rich_text later gives the
// engine. The settings take colours, pointer name, font and transparency from ctl, so whatever
// fills those has to run before the settings are built.
void FN_FieldGetRichTextEdit(FN_CTLDATA& ctl) {
    using Class = fields::richtextedit;
    const FN_FILLER in(ctl, FN_RICH_TEXT_CLASS, FN_CONTROL_STYLE);
    in.read_common<Class>();
    in.read_border<Class>(in.flag(Class::resizable));
    FN_FieldGetPointer(ctl, Class::init_pointer);
    ctl.backColor = in.color(Class::init_backcolor);
    // The text colour slot of ctl carries the background of the input fields here, and
    // input_field_back_color is mapped from it just below.
    ctl.textColor = in.color(Class::init_inputfieldbackcolor);
    // A transparent background goes through unmapped; only other colours pass FN_ResMapColor. The
    // margins stand in the order left, top, right, bottom.
    FN_ClassData(ctl).get<FN_RICH_TEXT_DATA>() = {
        .input_field_back_color = FN_ResMapColor(ctl.textColor),
        .back_color = FN_IsTransparent(ctl.backColor) ? ctl.backColor : FN_ResMapColor(ctl.backColor),
        .horizontal_bar = in.flag(Class::init_hscrollbar),
        .vertical_bar = in.flag(Class::init_vscrollbar),
        .modified = in.flag(Class::init_modified),
        .word_wrap = in.flag(Class::init_wordwrap),
        .pictures_as_frames = in.flag(Class::init_pictureframe),
        .returns_visible = in.flag(Class::init_returnsvisible),
        .spaces_visible = in.flag(Class::init_spacesvisible),
        .tabs_visible = in.flag(Class::init_tabsvisible),
        .input_fields_visible = in.flag(Class::init_inputfieldsvisible),
        .input_field_names_visible = in.flag(Class::init_inputfieldnamesvisible),
        .ruler_bar = in.flag(Class::init_rulerbar),
        .toolbar = in.flag(Class::init_toolbar),
        .header_footer = in.flag(Class::init_headerfooter),
        .pop_menu = in.flag(Class::init_popmenu),
        .display_only = in.flag(Class::init_displayonly),
        .undo_depth = in.integer(Class::init_undodepth),
        .margins = {in.long_value(Class::init_leftmargin), in.long_value(Class::init_topmargin),
                    in.long_value(Class::init_rightmargin), in.long_value(Class::init_bottommargin)},
        .document_name = in.text(Class::init_documentname),
        .pointer_name = ctl.pointerName,
        .font = ctl.logFont,
        .transparency = ctl.transparency,
    };
}

WsWindow create_rich_text(FN_CTLDATA& ctl, WsCreation creation) {
    // The engine gets the address of this local copy, so the settings can be read through
    // creation.parameter only until this function returns.
    FN_RICH_TEXT_DATA settings = ctl.data<FN_RICH_TEXT_DATA>();
    // Binds the engine's entries if no module is bound yet, and does nothing otherwise. If the
    // module can't be loaded, the entry table stays empty and FN_RICH_TEXT::ask answers
    // RTC_FAILED.
    FN_RtcLoad();
    creation.parameter = &settings;
    return FN_CreateEngineControl(creation);
}

void FN_FieldUpdateRichText(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::richtextedit;
    // The fields from x to height share one row: besides the usual position update, the control's
    // window is sent RTC_MOVED. Transparency goes through FN_RichTextSetState, which leaves a
    // window alone that the engine doesn't know.
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {FN_FIELD_SET::run(Class::x, Class::height),
         {FN_FieldUpdatePosition,
          [](FN_CTLDATA& edit) {
              edit.send(RTC_MOVED);
          }}},
        {Class::transparency, {[](FN_CTLDATA& edit) {
             FN_RichTextSetState(edit.hwnd, edit.transparency);
         }}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

// Does the control's own share of a message, then hands it on to FN_KeysOfManyLines in every case.
// The branches only add side effects; the answer comes from that last call.
FN_ANSWER rich_text_edit(const FN_CTLMESSAGE& message) {
    constexpr uint32_t INPUT_MODE_WAS_RESET = ws_pack(0xCA0, 35); // The engine's input child reports it.
    FN_CTLDATA& ctl = message.ctl;
    if (message.number == WM_SETFOCUS) {
        // When the owner is a sheet, its parent is the MDI client, and that is the window which
        // has to be told to activate the sheet. Focus in the control alone would not do it.
        const FN_WNDINFO* window = FN_ActObjWindowInfo(ctl.owner);
        if (window && window->kind == FN_WNDKIND::Sheet)
            ws_send(ws_parent(ctl.owner), WM_MDIACTIVATE, ctl.owner);
    } else if (message.number == WM_KILLFOCUS) {
        // The notice goes out at each loss of focus; whether the text has changed is not tested
        // here.
        FN_NotifyParent(ctl, FN_REN_MODIFIED);
    } else if (message.number == WM_COMMAND && message.wparam == INPUT_MODE_WAS_RESET) {
        // After the engine's reset the object's own input mode has to be applied again, or the
        // control would go on with the engine's.
        FN_CtlApplyImeMode(ctl.hwnd, fields::richtextedit::init_imemode);
    }
    return FN_KeysOfManyLines(message);
}

FN_CONTROL_PROCEDURE(FN_RichTextEditWnd, .own_way = rich_text_edit, .applies_input_mode = true)

constexpr FN_EVENT_ROW RICH_TEXT_CODES[] = {
    {1, kxm_renpictureselected},
    {2, kxm_reninputfieldselected},
    {3, kxm_rendoubleclicked},
    {4, kxm_renfileexists},
    {5, kxm_renprintheader},
    {6, kxm_renprintfooter},
    {7, kxm_renmodified},
    {8, kxm_renrbuttondown},
    {9, kxm_renhscroll},
    {10, kxm_renvscroll},
    {11, kxm_renlbuttondown},
    {12, kxm_renlbuttonup},
    {13, kxm_renmousemove},
    {14, kxm_renrbuttonup},
    {15, kxm_renkey},
    {16, kxm_rensetfocus},
    {17, kxm_renkillfocus},
    {FN_DRAG_CODES, kxm_rendragdrop, FN_DRAG_EVENTS},
};

// Ties the steps together: fill prepares the settings, create passes them to the engine, and
// update carries later field changes to the window. The commands table turns the engine's
// notification codes into events of the object.
const FN_CONTROL_CLASS rich_text_class({
    .ids = {classes::richtextedit},
    .kind = FN_CTLKIND::RichText,
    .fill = FN_FieldGetRichTextEdit,
    .create = create_rich_text,
    .update = FN_FieldUpdateRichText,
    .procedure = FN_RichTextEditWnd,
    .commands = {RICH_TEXT_CODES},
    .input_mode_field = fields::richtextedit::init_imemode,
});

} // namespace
