// What scripts do with the pictures of list views and trees. They count them from 1.
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnctlcall.h"
#include "numbers/fields.h"
#include "ws/controls/views/ws_list_view.h"
#include "ws/controls/views/ws_tree_view.h"

namespace {

// One of a control's image lists.
struct Pictures {
    uint32_t message; // It gives the control the list.
    uint32_t which;
    uint32_t width_field;
    int32_t fillers = 0; // So many images stand before the first picture.

    WsOwned& list(FN_CTLDATA& view) const { return view.state<FN_VIEW_PICTURES>().images[which]; }

    // The control then lays itself out and paints anew.
    void hand_over(FN_CTLDATA& view) const { view.send(message, which, list(view).get()); }

    int16_t add(FN_CTLDATA& view, const std::u16string& name) const {
        WsImageList images = list(view).release();
        int32_t count = 0;
        do
            count = FN_ResLoadPicture(view.fields(), width_field, view.hwnd, name, &images);
        while (count > 0 && count <= fillers);
        list(view).reset(images);
        hand_over(view);
        return count < 0 ? fn_status(false) : static_cast<int16_t>(count - fillers);
    }

    // WS_NO_IMAGE stands for all.
    bool remove(FN_CTLDATA& view, int32_t image) const {
        if (!ws_image_list_remove(list(view), image))
            return false;
        if (ws_image_list_count(list(view)) <= fillers)
            list(view).reset();
        hand_over(view);
        return true;
    }

    bool set_overlay(FN_CTLDATA& view, int32_t overlay, int32_t picture) const {
        if (!ws_image_list_set_overlay(list(view), picture - 1, overlay))
            return false;
        hand_over(view);
        return true;
    }
};

constexpr Pictures LARGE = {LVM_SETIMAGELIST, LVSIL_NORMAL, fields::listview::largepicturewidth};
constexpr Pictures SMALL = {LVM_SETIMAGELIST, LVSIL_SMALL, fields::listview::smallpicturewidth};
constexpr Pictures LIST_STATES = {LVM_SETIMAGELIST, LVSIL_STATE, fields::listview::statepicturewidth};
constexpr Pictures TREE = {TVM_SETIMAGELIST, TVSIL_NORMAL, fields::treeview::picturewidth};
// A tree's state 0 has no picture, and a copy of the first one fills its place.
constexpr Pictures TREE_STATES = {TVM_SETIMAGELIST, TVSIL_STATE, fields::treeview::statepicturewidth, 1};

uint32_t add_picture(COB_THIS* ctx, const Pictures& pictures) {
    return fn_call_control(
        ctx, [&](FN_CTLDATA& view, FnText name) { return pictures.add(view, std::u16string(name)); });
}

uint32_t delete_picture(COB_THIS* ctx, const Pictures& pictures) {
    return fn_call_control(ctx, [&](FN_CTLDATA& view, int16_t number) {
        return fn_status(number >= 1 && pictures.remove(view, number - 1 + pictures.fillers));
    });
}

uint32_t delete_pictures(COB_THIS* ctx, const Pictures& pictures) {
    return fn_call_control(ctx,
                           [&](FN_CTLDATA& view) { return fn_status(pictures.remove(view, WS_NO_IMAGE)); });
}

} // namespace

uint32_t fnLVAddLargePicture(COB_THIS* ctx, uint32_t) {
    return add_picture(ctx, LARGE);
}

uint32_t fnLVDeleteLargePicture(COB_THIS* ctx, uint32_t) {
    return delete_picture(ctx, LARGE);
}

uint32_t fnLVDeleteLargePictures(COB_THIS* ctx, uint32_t) {
    return delete_pictures(ctx, LARGE);
}

uint32_t fnLVAddSmallPicture(COB_THIS* ctx, uint32_t) {
    return add_picture(ctx, SMALL);
}

uint32_t fnLVDeleteSmallPicture(COB_THIS* ctx, uint32_t) {
    return delete_picture(ctx, SMALL);
}

uint32_t fnLVDeleteSmallPictures(COB_THIS* ctx, uint32_t) {
    return delete_pictures(ctx, SMALL);
}

uint32_t fnLVAddStatePicture(COB_THIS* ctx, uint32_t) {
    return add_picture(ctx, LIST_STATES);
}

uint32_t fnLVDeleteStatePicture(COB_THIS* ctx, uint32_t) {
    return delete_picture(ctx, LIST_STATES);
}

uint32_t fnLVDeleteStatePictures(COB_THIS* ctx, uint32_t) {
    return delete_pictures(ctx, LIST_STATES);
}

uint32_t fnTVAddPicture(COB_THIS* ctx, uint32_t) {
    return add_picture(ctx, TREE);
}

uint32_t fnTVDeletePicture(COB_THIS* ctx, uint32_t) {
    return delete_picture(ctx, TREE);
}

uint32_t fnTVDeletePictures(COB_THIS* ctx, uint32_t) {
    return delete_pictures(ctx, TREE);
}

uint32_t fnTVAddStatePicture(COB_THIS* ctx, uint32_t) {
    return add_picture(ctx, TREE_STATES);
}

uint32_t fnTVDeleteStatePicture(COB_THIS* ctx, uint32_t) {
    return delete_picture(ctx, TREE_STATES);
}

uint32_t fnTVDeleteStatePictures(COB_THIS* ctx, uint32_t) {
    return delete_pictures(ctx, TREE_STATES);
}

uint32_t fnLVSetOverlayPicture(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& view, int16_t overlay, int16_t picture) {
        const bool large = LARGE.set_overlay(view, overlay, picture);
        return fn_status(SMALL.set_overlay(view, overlay, picture) || large);
    });
}

uint32_t fnTVSetOverlayPicture(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& tree, int16_t overlay, int16_t picture) {
        return fn_status(TREE.set_overlay(tree, overlay, picture));
    });
}
