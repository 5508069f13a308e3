// What scripts do with the items and pictures of lists. The field of a drop-down list is served with the
// edits.
#include "controls/lists/fnlist.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnctlcall.h"
#include "host/events/fnstore.h"
#include "shr/text/shr_text.h"
#include "ws/controls/lists/ws_directory_list.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/draw/ws_image_list.h"
#include "ws/ws_paint.h"

#include <filesystem>

namespace {

// Both take a control's answer, which is negative after an error.
int16_t as_count(intptr_t answer) {
    // A count of 0 passes as a good answer, so an empty list isn't taken for an error.
    return answer < 0 ? FN_FAILED : static_cast<int16_t>(answer);
}

// Controls count their items from 0 and scripts from 1. The answer 0 becomes 1 and the answer 4
// becomes 5, while LB_ERR, which is -1, becomes FN_FAILED rather than 0.
int16_t as_index(intptr_t answer) {
    return answer < 0 ? FN_FAILED : static_cast<int16_t>(answer + 1);
}

// The text is copied, since an event can change the variable that lends it.
intptr_t send_text(FN_CTLDATA& list, uint32_t number, intptr_t item, FnText text) {
    // The temporary string lives until the end of the whole expression, so the control can read it
    // for as long as the message runs.
    return list.send(number, item, std::u16string(text).c_str());
}

// A drop-down list no longer shows its selected item when that is gone, and its text follows.
intptr_t send_removal(FN_CTLDATA& list, uint32_t number, intptr_t item = 0) {
    // This must be read before the message is sent, for afterwards the old text may be gone and no
    // change could be told.
    const std::u16string shown = ws_window_text(list.hwnd);
    const intptr_t answer = list.send(number, item);
    // The message can run scripts that destroy the control, so its window is asked again only
    // while it lives. The field is written only when the text has really changed, and a plain list
    // box has no such text to follow.
    if (FN_IsDropDown(list) && list.alive() && ws_window_text(list.hwnd) != shown)
        FN_CtlStoreText(list, ws_window_text(list.hwnd));
    return answer;
}

// --- Items -------------------------------------------------------------------------------------------------

int16_t add_item(FN_CTLDATA& list, FnText text) {
    // FN_ListMessages gives the message numbers of the list's own family, which lets one function
    // serve list boxes and drop-down lists. The item number 0 has no meaning for this message.
    return as_index(send_text(list, FN_ListMessages(list).add, 0, text));
}

// The index 0 appends. A sorted list box chooses the place itself, but a sorted drop-down list doesn't.
int16_t insert_exactly(FN_CTLDATA& list, FnText text, int32_t index) {
    // An insert message puts the item where it is told, even in a sorted list box, and would break
    // the order. The add message sorts it in, and the answer then tells the place that it got.
    if (!FN_IsDropDown(list) && ws_style(list.hwnd) & LBS_SORT)
        return add_item(list, text);
    // Index 3 is sent as 2, and the new item becomes the third. Index 0 is sent as -1, which the
    // control takes for the end of the list.
    return as_index(send_text(list, FN_ListMessages(list).insert, index - 1, text));
}

// An index beyond the end is brought back to the end: in a list of 4 items, 9 becomes 5 and is
// sent as 4, just behind the last item. A negative index is refused here, since it must not reach
// the control as a place. The sum is made in 32 bits, so that adding 1 can't overflow.
int16_t insert_item(FN_CTLDATA& list, FnText text, int16_t index) {
    const auto count = static_cast<int32_t>(list.send(FN_ListMessages(list).count));
    return index < 0 ? FN_FAILED : insert_exactly(list, text, std::min<int32_t>(index, count + 1));
}

// The control answers with the number of items that are left, so deleting the last one gives 0 and
// not a failure. Index 0 is sent as -1, which the control refuses.
int16_t delete_item(FN_CTLDATA& list, int16_t index) {
    return as_count(send_removal(list, FN_ListMessages(list).remove, index - 1));
}

// The search begins behind the item `after`, whose number the control wants counted from 0. With 0
// it gets -1 and begins at the top; with 3 it gets 2 and looks at the fourth item first.
int16_t find_item(FN_CTLDATA& list, FnText text, int16_t after) {
    return as_index(send_text(list, FN_ListMessages(list).find, after - 1, text));
}

// It takes an index, or a text and the index after which the search begins. 0 says that nothing was selected.
int16_t select_item(FN_CTLDATA& list, FnValue which, std::optional<int16_t> after) {
    const FN_LIST_MESSAGES& messages = FN_ListMessages(list);
    const bool by_text = which.type() == OB_STRING;
    // The message that selects by index is meant for single selection, so a list box of multiple
    // selection is refused before anything is sent. A text isn't stopped here.
    if (!by_text && !FN_IsDropDown(list) && list.style & LBS_MULTIPLESEL)
        return FN_FAILED;
    // Without `after` the search starts from -1, that is at the top. An index of 0 is also sent as
    // -1, which takes the selection away. The control answers that with a negative number too, so
    // it ends as 0 below.
    const intptr_t item =
        by_text ? send_text(list, messages.select_by_text, after.value_or(0) - 1, which.as<FnText>())
                : list.send(messages.select, which.as<int32_t>() - 1);
    // A selection made by a message brings no notification of a change, so the field of a
    // drop-down list has to be brought up to date here.
    if (FN_IsDropDown(list) && list.alive())
        FN_CtlStoreText(list, ws_window_text(list.hwnd));
    return item < 0 ? 0 : as_index(item);
}

// FN_ListItemText counts from 0, as the control does.
std::u16string item_text(FN_CTLDATA& list, int16_t index) {
    return FN_ListItemText(list, index - 1);
}

int16_t total_items(FN_CTLDATA& list) {
    return as_count(list.send(FN_ListMessages(list).count));
}

// The removal goes through send_removal, so a drop-down list that loses its shown text has its
// field emptied with it. What the control answers is only tested for being negative.
int16_t reset(FN_CTLDATA& list) {
    return fn_status(send_removal(list, FN_ListMessages(list).reset) >= 0);
}

// It serves lists of single and of multiple selection alike.
intptr_t first_selected(FN_CTLDATA& list) {
    // After an error the count is negative, and the loop then doesn't run at all.
    const intptr_t count = list.ask(LB_GETCOUNT);
    for (intptr_t item = 0; item < count; ++item) {
        // The answer is positive for a selected item, 0 for another and negative after an error.
        // The message for the current selection wouldn't do, since in a list of multiple selection
        // it tells the item that has the focus.
        if (list.send(LB_GETSEL, item) > 0)
            return item;
    }
    return LB_ERR;
}

// --- Pictures ----------------------------------------------------------------------------------------------

int16_t add_picture(FN_CTLDATA& list, FnText name) {
    auto& pictures = list.state<FN_LIST_PICTURES>();
    // The handle is taken out of its owner while the loader works on it, because the loader gets
    // its address and may put another handle there.
    WsImageList images = pictures.images.release();
    const int32_t index = FN_ResLoadPicture(list.fields(), FN_ListMessages(list).picture_width_field,
                                            list.hwnd, std::u16string(name), &images);
    // This comes before the test for failure, so that the handle has an owner again on both ways
    // out.
    pictures.images.reset(images);
    if (index < 0)
        return FN_FAILED;
    // The size is taken from the image list itself and must be known before the items are fitted
    // to it.
    pictures.size = ws_image_list_size(images);
    FN_ListFitPictures(list);
    // Pictures are counted from 1, so this is the first one of the list.
    if (index == 1)
        ws_invalidate(list.hwnd);
    return static_cast<int16_t>(index);
}

// The image is counted from 0, or is WS_NO_IMAGE for all of them. When the last one goes, the
// image list is given up with it, and the next picture starts a new one. The items keep their
// picture numbers, so the list must be painted again to show what is left.
bool remove_images(FN_CTLDATA& list, int32_t image) {
    WsOwned& images = list.state<FN_LIST_PICTURES>().images;
    if (!ws_image_list_remove(images, image))
        return false;
    if (!ws_image_list_count(images))
        images.reset();
    ws_invalidate(list.hwnd);
    return true;
}

// The test for 1 must stand before the removal: index 0 would reach the image list as -1, which
// there means all images, and would empty it.
int16_t delete_picture(FN_CTLDATA& list, int16_t index) {
    return fn_status(index >= 1 && remove_images(list, index - 1));
}

int16_t delete_pictures(FN_CTLDATA& list) {
    return fn_status(remove_images(list, WS_NO_IMAGE));
}

// It hands on the index of the new item, which may tell of a failure.
int16_t give_picture(FN_CTLDATA& list, int16_t index, int16_t picture) {
    // The picture's number is kept as the data of the item. After a failure there is no item to
    // give it to, so nothing is sent.
    if (index > 0)
        list.send(FN_ListMessages(list).set_data, index - 1, picture);
    return index;
}

// The item is added first, because in a sorted list only the answer tells where it stands. Its
// picture follows in a second message.
int16_t add_pictured_item(FN_CTLDATA& list, FnText text, int16_t picture) {
    return give_picture(list, add_item(list, text), picture);
}

// --- Folders -----------------------------------------------------------------------------------------------

// The listed folder becomes the working one, and the label shows its path.
bool list_folder(FN_CTLDATA& list, FnText pattern, uint16_t kinds, std::optional<OB_OBJECT*> label) {
    // The label is optional: when it is left out or null there is no control to show the path in,
    // and the folder is listed all the same.
    const FN_CTLREF shown_in = FN_ActObjFromInstance(list.context, label.value_or(nullptr));
    const auto fill = FN_IsDropDown(list) ? shr_dirlist_fill_combo : shr_dirlist_fill_list;
    std::u16string path_and_mask(pattern);
    // The list is addressed by its parent and its id, not by its window, so the id must be unique
    // among the parent's children.
    if (!fill(ws_parent(list.hwnd), path_and_mask, ws_window_id(list.hwnd), 0, kinds))
        return false;
    // With an error code the call doesn't throw. If the working folder can't be told, the path is
    // empty, and so is the label.
    if (std::error_code error; shown_in)
        ws_set_window_text(shown_in->hwnd, shr_from_utf8(std::filesystem::current_path(error).native()));
    return true;
}

// When nothing is selected, the choice is an empty one: the variable gets an empty text and the
// answer is false. A file gives false as well, so the name has to be looked at to tell the two
// apart.
bool chosen_in_folder(FN_CTLDATA& list, FnRef selection) {
    const WsDirectoryChoice choice = ws_directory_choice(list.hwnd).value_or(WsDirectoryChoice{});
    selection.set(choice.name);
    return choice.is_folder;
}

} // namespace

// --- Both families -----------------------------------------------------------------------------------------

// The two families have names of their own for the same work.
#define FN_FOR_BOTH(list_box, drop_down, body)                                                               \
    uint32_t list_box(COB_THIS* ctx, uint32_t) {                                                             \
        return fn_call_control(ctx, body);                                                                   \
    }                                                                                                        \
    uint32_t drop_down(COB_THIS* ctx, uint32_t count) {                                                      \
        return list_box(ctx, count);                                                                         \
    }

// The parameters of each body say which arguments the script passes. The drop-down function only
// calls the list box function, so a family's differences must be settled inside the body, by
// asking the control that was called on.
FN_FOR_BOTH(fnLISTAddItem, fnCOMBOAddItem, add_item)
FN_FOR_BOTH(fnLISTInsertItem, fnCOMBOInsertItem, insert_item)
FN_FOR_BOTH(fnLISTDeleteItem, fnCOMBODeleteItem, delete_item)
FN_FOR_BOTH(fnLISTFindItem, fnCOMBOFindItem, find_item)
FN_FOR_BOTH(fnLISTSelectItem, fnCOMBOSelectItem, select_item)
FN_FOR_BOTH(fnLISTText, fnCOMBOText, item_text)
FN_FOR_BOTH(fnLISTTotalItems, fnCOMBOTotalItems, total_items)
FN_FOR_BOTH(fnLISTReset, fnCOMBOReset, reset)
FN_FOR_BOTH(fnPLBAddPicture, fnPDDAddPicture, add_picture)
FN_FOR_BOTH(fnPLBDeletePicture, fnPDDDeletePicture, delete_picture)
FN_FOR_BOTH(fnPLBDeletePictures, fnPDDDeletePictures, delete_pictures)
FN_FOR_BOTH(fnPLBAddItem, fnPDDAddItem, add_pictured_item)

uint32_t fnPDDInsertItem(COB_THIS* ctx, uint32_t) {
    // It goes through insert_item, so an index beyond the end appends and a negative one fails.
    // The failure passes through give_picture unchanged.
    return fn_call_control(ctx, [](FN_CTLDATA& list, FnText text, int16_t picture, int16_t index) {
        return give_picture(list, insert_item(list, text, index), picture);
    });
}

// Unlike the others it refuses an index beyond the end.
uint32_t fnPLBInsertItem(COB_THIS* ctx, uint32_t) {
    // In an unsorted list of 4 items, index 5 is sent as 4 and appends, while 6 is sent as 5 and
    // is refused by the control.
    return fn_call_control(ctx, [](FN_CTLDATA& list, FnText text, int16_t picture, int16_t index) {
        return give_picture(list, insert_exactly(list, text, index), picture);
    });
}

// The ban is tested before anything else, so a forbidden call leaves both the list and the working
// folder as they were.
uint32_t fnDirList(COB_THIS* ctx, uint32_t) {
    return fn_is_forbidden(ctx, u"DirList") ? 1 : fn_call_control(ctx, list_folder);
}

uint32_t fnDirSelect(COB_THIS* ctx, uint32_t) {
    return fn_is_forbidden(ctx, u"DirSelect") ? 1 : fn_call_control(ctx, chosen_in_folder);
}

// --- List boxes --------------------------------------------------------------------------------------------

uint32_t fnSelectedIndex(COB_THIS* ctx, uint32_t) {
    // When nothing is selected, LB_ERR becomes FN_FAILED.
    return fn_call_control(ctx, [](FN_CTLDATA& list) { return as_index(first_selected(list)); });
}

uint32_t fnSelectedItem(COB_THIS* ctx, uint32_t) {
    // The index stays counted from 0 here, and it is LB_ERR when nothing is selected.
    return fn_call_control(ctx, [](FN_CTLDATA& list) { return FN_ListItemText(list, first_selected(list)); });
}

uint32_t fnState(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& list, int16_t index) {
        // The answer is 1 for a selected item and 0 for another. An index below 1 fails without
        // asking the control, and one beyond the end fails by the control's own answer.
        return index < 1 ? FN_FAILED : as_count(list.send(LB_GETSEL, index - 1));
    });
}

// The index 0 stands for all items.
uint32_t fnSetState(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& list, int16_t index, bool selected) {
        // This message takes the state first and the item second, the other way round than
        // LB_GETSEL. It works only with multiple selection; any other list box answers with an
        // error, and the call fails.
        return fn_status(list.send(LB_SETSEL, selected, index - 1) >= 0);
    });
}

uint32_t fnTop(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& list) { return as_index(list.send(LB_GETTOPINDEX)); });
}

uint32_t fnSetTop(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& list, int16_t index) {
        // Item 3 is sent as 2. The control may stop short of it when too few items follow to fill
        // the box.
        return fn_status(list.send(LB_SETTOPINDEX, index - 1) >= 0);
    });
}

uint32_t fnTotalSelected(COB_THIS* ctx, uint32_t) {
    // A list of single selection answers this with an error, so there the result is FN_FAILED and
    // not 0 or 1.
    return fn_call_control(ctx, [](FN_CTLDATA& list) { return as_count(list.send(LB_GETSELCOUNT)); });
}
