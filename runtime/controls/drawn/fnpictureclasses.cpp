// The classes of static texts, pictures, their hyperlinks, and animations.
#include "controls/drawn/fnanimation.h"
#include "controls/drawn/fnpainters.h"
#include "controls/drawn/fnpicture.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnfillers.h"
#include "host/events/fnnotify.h"
#include "host/events/fnstore.h"
#include "host/procedures/fnroad.h"
#include "host/updates/fnupdaters.h"
#include "host/windows/fnmicrohelp.h"
#include "os/os_desktop.h"
#include "shr/text/shr_text.h"
#include "ws/controls/animation/ws_animate.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

using namespace events;

namespace {

// BS_OWNERDRAW makes Windows send WM_DRAWITEM to the parent instead of painting the button, and
// FN_WindowDrawItem takes it from there to the `draw` of the class.
constexpr uint32_t DRAWN_STYLE = FN_CONTROL_STYLE | BS_OWNERDRAW;

// The frame's microhelp bar tells where a link leads while the pointer is over it.
void show_link_target(const FN_CTLMESSAGE& message) {
    constexpr uint32_t TIMER = 20;
    constexpr uint32_t TIMER_MS = 500;
    const std::u16string& url = message.ctl.data<FN_LINK_DATA>().url;
    const WsWindow link = message.window;
    if (message.number == WM_MOUSEMOVE) {
        // The timer runs only once the bar has taken the text, so a running timer means that there
        // may be something to clear. Further moves over the link start it afresh.
        if (!url.empty() && FN_SetMicroHelp(ws_top_level(link), url))
            ws_timer_set(link, TIMER, TIMER_MS);
        return;
    }
    // No WM_MOUSEMOVE comes once the pointer is outside, so each tick, twice a second, compares
    // its place on the screen with the window.
    const bool has_left = message.number == WM_TIMER && message.wparam == TIMER &&
                          !ws_window_rect(link).contains(ws_pointer_position());
    // Killing the timer succeeds only if it was running, so the text is cleared once for each time
    // it was shown. WM_DESTROY is included because a link can go while the pointer is still over
    // it.
    if ((has_left || message.number == WM_DESTROY) && ws_timer_kill(link, TIMER)) {
        const WsWindow frame = ws_top_level(link);
        // Only the link's own text is taken away. The comparison lets the bar hold just the
        // beginning: with a url of "page/one", a bar showing "page" is cleared, while one showing
        // "Ready" is left as it is.
        if (url.starts_with(ws_stored_text(FN_FindChildByClass(frame, FN_MICROHELP_CLASS))))
            FN_SetMicroHelp(frame, {});
    }
}

// The link is opened whatever the event answered, and that answer is handed back unchanged. What
// os_open_link returns is dropped.
int32_t open_clicked_link(FN_CTLDATA& ctl, const WsMessage&, uint32_t event, int32_t result) {
    if (event == kxm_bnclicked && ctl.is(classes::statichyperlink, classes::picturehyperlink))
        static_cast<void>(os_open_link(shr_to_utf8(ctl.data<FN_LINK_DATA>().url)));
    return result;
}

// --- Static texts ------------------------------------------------------------------------------------------

void FN_FieldGetStaticText(FN_CTLDATA& ctl) {
    using Class = fields::statictext;
    // The filler is given the window class and style first; the calls below add to them what the
    // fields ask for.
    const FN_FILLER in(ctl, WS_BUTTON_CLASS, DRAWN_STYLE);
    in.read_common<Class>();
    in.read_border<Class>();
    in.style_if(Class::righttoleft, BS_RIGHT);
    in.ex_style_if(Class::righttoleft, FN_EX_READS_RIGHT);
    FN_ClassData(ctl).get<FN_STATIC_DATA>() = {
        .alignment = in.alignment(Class::alignment),
        .fill_pattern = in.choice<enums::fillpattern>(Class::fillpattern),
        .border_color = in.color(Class::bordercolor),
        .focus_rectangle = in.flag(Class::focusrectangle),
        .disabled_look = in.flag(Class::disabledlook),
    };
    // FN_LINK_DATA is filled for the hyperlink class alone, so code that reads it must check the
    // class first, as static_text and open_clicked_link do.
    if (ctl.is(classes::statichyperlink))
        FN_ClassData(ctl).get<FN_LINK_DATA>().url = in.text(fields::statichyperlink::url);
}

// It is painted from its descriptor, so its window never gets the text.
void FN_FieldUpdateStaticText(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::statichyperlink;
    // The coloured border lies in the non-client area, so its row invalidates the frame besides
    // repainting the text. The brush comes before the repaint in its row, since the repaint needs
    // the new one.
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::text, Class::alignment, Class::focusrectangle, Class::disabledlook}, {FN_Repaint}},
        {Class::bordercolor, {[](FN_CTLDATA& text) { ws_invalidate_frame(text.hwnd); }, FN_Repaint}},
        // A pattern is drawn in the text's colour.
        {{Class::fillpattern, Class::textcolor}, {FN_CtlResCreateBrush, FN_Repaint}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

FN_ANSWER static_text(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    if (ctl.is(classes::statichyperlink))
        show_link_target(message);
    switch (message.number) {
    case WM_ENABLE:
        // Without the disabled look the text is painted alike in both states, so there is nothing
        // to redraw.
        if (ctl.data<FN_STATIC_DATA>().disabled_look)
            ws_invalidate(ctl.hwnd);
        break;
    case WM_SETTEXT:
        FN_CtlStoreTextField(ctl, fields::statictext::text, std::u16string(ws_text(message.lparam)));
        ws_invalidate(ctl.hwnd);
        break;
    // This and the length come from the descriptor, where the text is kept, so they agree with
    // what is painted.
    case WM_GETTEXT: return ws_answer_text(ctl.text, message.wparam, message.lparam);
    case WM_GETTEXTLENGTH: return ctl.text.size();
    case WM_ERASEBKGND: // A translucent text is blended with its background as it is drawn.
        // With a transparency of 50 and a solid back colour the condition is true, and the message
        // is answered as if the erasing were done. With a transparency of 0 it is false and
        // erasing goes its usual way.
        return FN_UnlessZero(ctl.transparency > 0 && !FN_IsTransparent(ctl.backColor));
    case WM_NCPAINT: {
        // The default path comes first, or it would paint over the coloured border. The control
        // may be gone when it returns, hence the check before ctl is used again.
        const intptr_t answer = FN_CtlDefaultPath(message);
        if (ctl.alive())
            FN_StaticTextNCPaint(ctl);
        return answer;
    }
    case WM_PRINT: {
        const intptr_t answer = FN_CtlDefaultPath(message);
        // WM_PRINT names the parts it wants in lparam, so the border is added only if the
        // non-client area is among them. It goes into the DC of the message, not that of the
        // window.
        if (ctl.alive() && message.lparam & PRF_NONCLIENT)
            FN_StaticTextPrintBorder(ctl, message.dc());
        return answer;
    }
    }
    return std::nullopt;
}

FN_CONTROL_PROCEDURE(FN_StaticTextWnd, .own_way = static_text, .map = FN_MESSAGE_MAP::Button,
                     .focus_code = FN_BN_SETFOCUS, .erasing = FN_ERASING::ByEngine)

const FN_CONTROL_CLASS static_text_class({
    .ids = {classes::statictext, classes::statichyperlink},
    .kind = FN_CTLKIND::Button,
    .fill = FN_FieldGetStaticText,
    .update = FN_FieldUpdateStaticText,
    .draw = FN_PaintUnlessPressed<FN_DrawStaticText>,
    .procedure = FN_StaticTextWnd,
    .commands = {FN_BUTTON_CODES},
    .after_command = open_clicked_link,
    .coloring = FN_COLORING::Text,
    .worked_by_keys = false,
});

// --- Pictures ----------------------------------------------------------------------------------------------

void FN_FieldGetPicture(FN_CTLDATA& ctl) {
    using Class = fields::picture;
    // Only the fields are copied here. The image itself is read later by FN_PictureLoad, the
    // `load` of the class, which works from this data.
    const FN_FILLER in(ctl, WS_BUTTON_CLASS, DRAWN_STYLE);
    in.read_common<Class>();
    in.read_border<Class>();
    auto& picture = FN_ClassData(ctl).get<FN_PICTURE_DATA>();
    picture.name = in.text(Class::picturename);
    picture.original_size = in.flag(Class::originalsize);
    picture.map_3d_colors = in.flag(Class::map3dcolors);
    picture.invert = in.flag(Class::invert);
    picture.focus_rectangle = in.flag(Class::focusrectangle);
    picture.tip = in.text(Class::korvtiptext);
    if (ctl.is(classes::picturehyperlink))
        FN_ClassData(ctl).get<FN_LINK_DATA>().url = in.text(fields::picturehyperlink::url);
}

void FN_FieldUpdatePicture(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::picturehyperlink;
    // The name has a step of its own that compares first, so assigning the same name doesn't load
    // the picture again. Inverting and the focus rectangle are added while painting, so a repaint
    // is enough for them.
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::originalsize, Class::map3dcolors}, {FN_FieldUpdateOriginalSize}},
        {Class::picturename, {FN_FieldUpdatePictureName}},
        {{Class::invert, Class::focusrectangle}, {FN_Repaint}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

FN_ANSWER picture(const FN_CTLMESSAGE& message) {
    // Both steps see each message of a hyperlink. Their timers don't clash: the link's has the id
    // 20 and the animation's 13, and each step passes over the other's ticks.
    if (message.ctl.is(classes::picturehyperlink))
        show_link_target(message);
    return FN_PictureNextFrame(message);
}

FN_CONTROL_PROCEDURE(FN_PictureWnd, .own_way = picture, .map = FN_MESSAGE_MAP::Button,
                     .focus_code = FN_BN_SETFOCUS)

const FN_CONTROL_CLASS picture_class({
    .ids = {classes::picture, classes::picturehyperlink},
    .kind = FN_CTLKIND::Button,
    .fill = FN_FieldGetPicture,
    .update = FN_FieldUpdatePicture,
    .load = FN_PictureLoad,
    .unload = FN_PictureFree,
    .draw = FN_PaintUnlessPressed<FN_DrawPicture>,
    .paint_with_container = FN_PictureFollowContainer,
    .procedure = FN_PictureWnd,
    .commands = {FN_BUTTON_CODES},
    .after_command = open_clicked_link,
    .worked_by_keys = false,
});

// --- Animations --------------------------------------------------------------------------------------------

void FN_FieldGetAnimation(FN_CTLDATA& ctl) {
    using Class = fields::animation;
    // The control is itself an owner-drawn button, like the pictures; the clip is played by a
    // child window inside it.
    const FN_FILLER in(ctl, WS_BUTTON_CLASS, DRAWN_STYLE);
    in.read_common<Class>();
    in.read_border<Class>();
    FN_ClassData(ctl).get<FN_ANIMATION_DATA>() = {
        .name = in.text(Class::animationname),
        .tip = in.text(Class::korvtiptext),
        .original_size = in.flag(Class::originalsize),
        .auto_play = in.flag(Class::autoplay),
        .transparent = in.flag(Class::transparent),
    };
}

// The clip is loaded before the size is read, because the state should describe the new one.
// Playing by itself and transparency don't change the size, so they skip the resizing.
void FN_FieldUpdateOwnerDrawn(FN_CTLDATA& ctl, uint32_t field) {
    FN_OwnerInit(ctl);
    if (field != fields::animation::autoplay && field != fields::animation::transparent)
        FN_ResizeControl(ctl, ctl.state<FN_ANIMATION_STATE>().size);
}

// For a clip of 100 by 50, a width of 120 makes the control 120 by 50, so the flag is cleared and
// the data read again from the fields. A width of 100 matches the clip and a width of 0 is passed
// over, so both leave the flag alone.
void give_up_original_size(FN_CTLDATA& ctl, uint32_t field) {
    if (!ctl.fields().integer(field) || ctl.rect().size() == ctl.state<FN_ANIMATION_STATE>().size)
        return;
    ctl.fields().set_flag(fields::animation::originalsize, false);
    FN_FieldGetRefresh(ctl);
}

// The state has the name of the clip that is loaded and the data the one just assigned. If they
// are equal, the clip isn't loaded again.
void update_animation_name(FN_CTLDATA& ctl, uint32_t field) {
    if (!shr_names_equal(ctl.state<FN_ANIMATION_STATE>().name, ctl.data<FN_ANIMATION_DATA>().name))
        FN_FieldUpdateOwnerDrawn(ctl, field);
}

void FN_FieldUpdateAnimation(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::animation;
    // For width and height the order matters: the position is applied first, so that
    // give_up_original_size compares the new rectangle, and the reload comes last, so that it
    // finds the refreshed data. The row without steps leaves nothing to run for its fields.
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::width, Class::height},
         {FN_FieldUpdatePosition, give_up_original_size, FN_FieldUpdateOwnerDrawn}},
        {{Class::originalsize, Class::autoplay, Class::transparent}, {FN_FieldUpdateOwnerDrawn}},
        {Class::animationname, {update_animation_name}},
        {{Class::dragicon, Class::transparency}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

// Its child plays the clip.
FN_ANSWER animation(const FN_CTLMESSAGE& message) {
    // The notification code is in the high word of wparam for WM_COMMAND only. Other messages get
    // 0, which is neither ACN_START nor ACN_STOP.
    const uint16_t code = message.number == WM_COMMAND ? ws_high(message.wparam) : 0;
    // The parent gets the engine's own codes, which ANIMATION_CODES turns into the events for
    // start and stop.
    if (code == ACN_START || code == ACN_STOP)
        FN_NotifyParent(message.ctl, code == ACN_START ? FN_ACN_START : FN_ACN_STOP);
    else if (message.asks_for_colors())
        return FN_UnlessZero(FN_CtlColorMessage(0, ws_parent(message.lparam), message.dc()));
    return std::nullopt;
}

FN_CONTROL_PROCEDURE(FN_AnimationWnd, .own_way = animation, .map = FN_MESSAGE_MAP::Button,
                     .focus_code = FN_BN_SETFOCUS)

constexpr FN_EVENT_ROW ANIMATION_CODES[] = {
    {FN_ACN_START, kxm_animatestart},
    {FN_ACN_STOP, kxm_animatestop},
    {FN_DRAG_CODES, kxm_bndragdrop, FN_DRAG_EVENTS},
};

// Its child, which plays the clip, covers it.
bool draw_animation(FN_CTLDATA&, const WsDrawItem&) {
    // True claims WM_DRAWITEM, so it doesn't go on to default processing.
    return true;
}

// FN_FieldUpdateOwnerDrawn reaches FN_AnimationInit through `load` here, by way of FN_OwnerInit.
const FN_CONTROL_CLASS animation_class({
    .ids = {classes::animation},
    .fill = FN_FieldGetAnimation,
    .update = FN_FieldUpdateAnimation,
    .load = FN_AnimationInit,
    .unload = FN_AnimationRelease,
    .draw = draw_animation,
    .procedure = FN_AnimationWnd,
    .commands = {FN_BUTTON_CODES, ANIMATION_CODES},
    .worked_by_keys = false,
});

} // namespace
