// The script functions that are bound to the grid by name. It passes an edit's messages on to its cell's
// editor, so most are those of edits while there is one.
#include "engine/calls/fncall.h"
#include "rbe/grid/rbe_grid.h"
#include "rowboard/fnrowboard.h"

namespace {

template <class Result>
uint32_t with_editor(COB_THIS* ctx, uint32_t count, KX_BUILTIN_FUNCTION of_edits, Result without) {
    const rbe::Hold object(rbe::Object::of(FN_RowboardEngineObject(ctx, ctx->curr_instance)));
    rbe::Grid* grid = object ? rbe::Grid::of(*object) : nullptr;
    return grid && grid->has_editor() ? of_edits(ctx, count) : fn_return(ctx, without);
}

} // namespace

#define RB_EDIT_FUNCTION(name, without)                                                                      \
    KX_API uint32_t RB_##name(COB_THIS* ctx, uint32_t count) {                                               \
        return with_editor(ctx, count, fnEDIT##name, without);                                               \
    }

RB_EDIT_FUNCTION(CanUndo, false)
RB_EDIT_FUNCTION(Clear, RB_FAILED)
RB_EDIT_FUNCTION(Copy, RB_FAILED)
RB_EDIT_FUNCTION(Cut, RB_FAILED)
RB_EDIT_FUNCTION(LineCount, RB_FAILED)
RB_EDIT_FUNCTION(Paste, RB_FAILED)
RB_EDIT_FUNCTION(Position, RB_FAILED)
RB_EDIT_FUNCTION(ReplaceText, RB_FAILED)
RB_EDIT_FUNCTION(Scroll, RB_FAILED)
RB_EDIT_FUNCTION(SelectedLength, RB_FAILED)
RB_EDIT_FUNCTION(SelectedLine, RB_FAILED)
RB_EDIT_FUNCTION(SelectedStart, RB_FAILED)
RB_EDIT_FUNCTION(SelectedText, u"")
RB_EDIT_FUNCTION(SelectText, RB_FAILED)
RB_EDIT_FUNCTION(TextLine, u"")
RB_EDIT_FUNCTION(Undo, int16_t{RB_FAILED})

// The grid has no form in HTML.
KX_API uint32_t RB_GenerateHTMLForm(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, int16_t{RB_FAILED});
}
