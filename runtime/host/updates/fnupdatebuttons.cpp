// The updaters of buttons, static texts, pictures and animations.
#include "controls/drawn/fnanimation.h"
#include "controls/drawn/fnowner.h"
#include "controls/drawn/fnpicture.h"
#include "host/procedures/fnkeys.h"
#include "host/procedures/fnradio.h"
#include "host/updates/fnupdaters.h"
#include "host/windows/fnactobj.h"
#include "shr/text/shr_text.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

namespace {

void FN_FieldUpdateChecked(FN_CTLDATA& ctl, uint32_t field) {
    const bool on = ctl.fields().flag(field);
    // A radio button that goes on is first offered to its group, since its neighbours may have to
    // go off. When the group has dealt with it, no message is sent here; otherwise the button is
    // checked by itself.
    if (on && ctl.is(classes::radiobutton) && FN_RadioGroupCheck(ctl))
        return;
    // Field numbers count only within their class, so the class is tested before the number is
    // compared.
    const bool third = ctl.is(classes::checkbox) && field == fields::checkbox::thirdstate;
    // A false value unchecks, whichever field it came from. A true thirdstate gives the
    // indeterminate mark, and a true checked the ordinary one.
    ctl.send(BM_SETCHECK, !on ? BST_UNCHECKED : third ? BST_INDETERMINATE : BST_CHECKED);
}

// These buttons paint their own border, which runs round their text.
template <class Class>
void update_framed(FN_CTLDATA& ctl, uint32_t field, FN_UPDATE_ROWS own) {
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {Class::text, {FN_FieldUpdateText, FN_Repaint}},
        {Class::borderstyle, {FN_Repaint}},
        {Class::righttoleft, {FN_CtlRecreateControl}},
    };
    // The rows of the class itself go first, and the shared ones are tried only when none of them
    // took the field. A class can thus replace a shared row by naming the same field.
    if (!FN_UpdateByRows(ctl, field, own))
        FN_UpdateControl<Class>(ctl, field, ROWS);
}

void resize(FN_CTLDATA& ctl, WsSize size) {
    // A size with a side of zero or less would make the control vanish, so the present one is
    // kept.
    if (size.width <= 0 || size.height <= 0)
        return;
    ws_set_window_pos(ctl.hwnd, 0, WsRect::of(size), SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
}

// --- Pictures ----------------------------------------------------------------------------------------------

// A button fits itself to its image as that is loaded.
void FN_FieldUpdateOriginalSize(FN_CTLDATA& ctl) {
    // The setup has to come first, because the size used below is that of the image it leaves in
    // the state. With no image there, the control keeps its size and is only repainted.
    FN_OwnerInit(ctl);
    const std::optional<WsPicture>& image = ctl.state<FN_PICTURE_STATE>().image;
    if (image && ctl.data<FN_PICTURE_DATA>().original_size && !ctl.is(classes::picturebutton))
        resize(ctl, image->own_size());
    FN_Repaint(ctl);
}

void update_picture_name(FN_CTLDATA& ctl) {
    // Assigning a name equal to that of the present image costs no reload and no repaint. For
    // another name the old image is freed before the control is set up again, never after, or the
    // new one would be lost.
    if (shr_names_equal(ctl.state<FN_PICTURE_STATE>().name, FN_PictureName(ctl)))
        return;
    FN_PictureFree(ctl);
    FN_FieldUpdateOriginalSize(ctl);
}

// --- Animations --------------------------------------------------------------------------------------------

void FN_FieldUpdateOwnerDrawn(FN_CTLDATA& ctl, uint32_t field) {
    FN_OwnerInit(ctl);
    // These two fields change how the animation plays or is painted, not how large it is. For any
    // other field the window takes the size that the setup left in the state.
    if (field != fields::animation::autoplay && field != fields::animation::transparent)
        resize(ctl, ctl.state<FN_ANIMATION_STATE>().size);
}

void give_up_original_size(FN_CTLDATA& ctl, uint32_t field) {
    // Runs after the position step, so the rectangle is already the new one. An animation of 100
    // by 80 that is widened to 150 loses its originalsize, while an assigned 0, or a size equal to
    // its own, leaves the field set.
    if (!ctl.fields().integer(field) || ctl.rect().size() == ctl.state<FN_ANIMATION_STATE>().size)
        return;
    ctl.fields().set_flag(fields::animation::originalsize, false);
    // The descriptor must learn of the cleared field before the next step of the row sets the
    // animation up again.
    FN_FieldGetRefresh(ctl);
}

// Compares the name in the state with the one in the descriptor, so the same name assigned twice
// doesn't start the animation afresh.
void update_animation_name(FN_CTLDATA& ctl, uint32_t field) {
    if (!shr_names_equal(ctl.state<FN_ANIMATION_STATE>().name, ctl.data<FN_ANIMATION_DATA>().name))
        FN_FieldUpdateOwnerDrawn(ctl, field);
}

} // namespace

void FN_FieldUpdateCancel(FN_CTLDATA& ctl) {
    const bool cancels = ctl.data<FN_BUTTON_DATA>().cancel;
    FN_WNDINFO* info = FN_ActObjWindowInfo(ctl.owner);
    // Covers two cases at once: a button that cancels and is recorded already, and one that
    // doesn't and isn't. In both, the record stays as it is.
    if (!info || cancels == (info->cancel_button == ctl.hwnd))
        return;
    // The record is changed before the former holder is touched, so whatever runs from then on
    // finds the new button in place. Two classes can hold the role, and each has its own number
    // for the field.
    const FN_CTLREF before = FN_ActObjFromHwnd(std::exchange(info->cancel_button, cancels ? ctl.hwnd : 0));
    if (before && cancels) {
        before->fields().set_flag(before->is(classes::olecustomcontrol) ? fields::olecustomcontrol::cancel
                                                                        : fields::commandbutton::cancel,
                                  false);
        FN_FieldGetRefresh(*before);
    }
}

void FN_FieldUpdateDefault(FN_CTLDATA& ctl) {
    const bool is_default = ctl.data<FN_BUTTON_DATA>().is_default;
    FN_WNDINFO* info = FN_ActObjWindowInfo(ctl.owner);
    // Passing this test means that the button takes the role or gives it up. Any other button only
    // has its own mark set at the end, and the window's record is left alone.
    if (info && (is_default || info->declared_default == ctl.hwnd)) {
        info->declared_default = is_default ? ctl.hwnd : 0;
        const WsWindow before = std::exchange(info->current_default, info->declared_default);
        if (before && before != ctl.hwnd)
            FN_SetButtonDefault(before, false);
    }
    FN_SetButtonDefault(ctl.hwnd, is_default);
}

void FN_FieldUpdateCheckBox(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::checkbox;
    // The layout and the kind of a check box are part of the style it is made with, so those
    // fields need a new window, while its marks are set by message.
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::automatic, Class::lefttext, Class::threestate}, {FN_CtlRecreateControl}},
        {{Class::checked, Class::thirdstate}, {FN_FieldUpdateChecked}},
    };
    update_framed<Class>(ctl, field, ROWS);
}

void FN_FieldUpdateRadioButton(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::radiobutton;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::automatic, Class::lefttext}, {FN_CtlRecreateControl}},
        {Class::checked, {FN_FieldUpdateChecked}},
    };
    update_framed<Class>(ctl, field, ROWS);
}

void FN_FieldUpdateGroupBox(FN_CTLDATA& ctl, uint32_t field) {
    // With no rows of its own, a group box goes straight to the shared ones.
    update_framed<fields::groupbox>(ctl, field, {});
}

void FN_FieldUpdateCommandButton(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::commandbutton;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {Class::cancel, {FN_FieldUpdateCancel}},
        {Class::default_, {FN_FieldUpdateDefault}},
        {Class::flatstyle, {FN_CtlRecreateControl}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

void FN_FieldUpdatePictureButton(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::picturebutton;
    // Text needs a repaint besides the window text, since the button draws itself. Both picture
    // names lead to the same step, which decides by the name in use whether there is anything to
    // load.
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {Class::text, {FN_FieldUpdateText, FN_Repaint}},
        {{Class::originalsize, Class::map3dcolors}, {FN_FieldUpdateOriginalSize}},
        {{Class::picturename, Class::disabledname}, {update_picture_name}},
        {{Class::htextalign, Class::vtextalign, Class::textcolor, Class::backcolor}, {FN_Repaint}},
        {Class::korvtiptext, {FN_FieldUpdateTip}},
    };
    // Fields not listed above, such as cancel and default_, are left to the command button's
    // updater, so a row added there works for picture buttons too.
    if (!FN_UpdateByRows(ctl, field, ROWS))
        FN_FieldUpdateCommandButton(ctl, field);
}

// It is painted from its descriptor, so its window never gets the text.
void FN_FieldUpdateStaticText(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::statichyperlink;
    // The border's colour needs the frame invalidated as well as the contents. The brush is made
    // anew before the repaint, which would otherwise use the old pattern or colour.
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::text, Class::alignment, Class::focusrectangle, Class::disabledlook}, {FN_Repaint}},
        {Class::bordercolor, {[](FN_CTLDATA& text) { ws_invalidate_frame(text.hwnd); }, FN_Repaint}},
        // A pattern is drawn in the text's colour.
        {{Class::fillpattern, Class::textcolor}, {FN_CtlResCreateBrush, FN_Repaint}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

void FN_FieldUpdatePicture(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::picturehyperlink;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::originalsize, Class::map3dcolors}, {FN_FieldUpdateOriginalSize}},
        {Class::picturename, {update_picture_name}},
        {{Class::invert, Class::focusrectangle}, {FN_Repaint}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

void FN_FieldUpdateAnimation(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::animation;
    // The order within the size row matters: the window moves, the new size is compared with the
    // animation's own, and only then is the animation set up again. The row without steps lists
    // fields for which nothing is done.
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::width, Class::height},
         {FN_FieldUpdatePosition, give_up_original_size, FN_FieldUpdateOwnerDrawn}},
        {{Class::originalsize, Class::autoplay, Class::transparent}, {FN_FieldUpdateOwnerDrawn}},
        {Class::animationname, {update_animation_name}},
        {{Class::dragicon, Class::transparency}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}
