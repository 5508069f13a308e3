// Printing: an object's pages go into a job, its own or a script's, with their events.
#include "classes/queries/obclassinfo.h"
#include "host/descriptors/fnfields.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "rbe/files/rbe_pages.h"
#include "rbe/rbe_operations.h"
#include "shr/printing/shr_print.h"
#include "shr/text/shr_texts.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/buttons/ws_static.h"
#include "ws/dialogs/ws_dialog.h"
#include "ws/ws_screen.h"

namespace rbe {
namespace {

class Printout;

// This is kept with the object, so running is what lets print_pages refuse a second printout of
// the same object, and what cancel_print finds. It points to a Printout on the stack of
// print_pages, whose constructor sets it and whose destructor clears it.
struct PrintState {
    Printout* running = nullptr;
};

// The right and bottom values are edges measured from the paper's corner, not widths. The product
// is taken in 64 bits so that it can't overflow before the division, which drops fractions.
// Margins that are wider than the paper give a negative size, which is_ready turns down.
WsRect within_margins(WsSize paper, const Margins& margins, int32_t pixels_per_inch) {
    const auto pixels = [=](int32_t thousandths) {
        return static_cast<int32_t>(int64_t{thousandths} * pixels_per_inch / SHR_PRINT_DENSITY);
    };
    return {pixels(margins.left), pixels(margins.top), pixels(paper.width - margins.right),
            pixels(paper.height - margins.bottom)};
}

// An event may change the definition, and the pages are then cut anew. Other rows end the printing.
class Printout {
public:
    Printout(Object& object, ShrPrintJob job) : object_(object), job_(job) {
        object_.state<PrintState>().running = this;
    }
    ~Printout() { object_.state<PrintState>().running = nullptr; }
    Printout(const Printout&) = delete;
    Printout& operator=(const Printout&) = delete;

    // The first is_ready cuts the pages, without which page_count has nothing to count. The second
    // one is needed because the event's script may have changed the object.
    bool start() {
        constexpr int32_t STOP = 1;
        return is_ready() && object_.notify(RbEvent::PrintStart, {page_count()}) != STOP && is_ready();
    }

    int32_t page_count() const { return pages_->count(); }
    int32_t next_page() const { return done_ + 1; }
    // The failure is tested first, so a printout that has failed is over whatever its pages are.
    bool is_over() const { return failed_ || done_ >= page_count(); }
    // It only sets the mark. A page that is being drawn goes on, and the loops stop when they next
    // ask is_over.
    void cancel() { failed_ = true; }

    // What the event puts into a script's job stands on the same page.
    void print_page() {
        constexpr int32_t SKIP = 1, FIRST_COPY = 1;
        // A page that already has something on it is ended first, so that the event and the
        // object's page begin on a blank one.
        if (!shr_print_page_is_blank(job_) && !shr_print_page(job_))
            return cancel();
        const bool skips = object_.notify(RbEvent::PrintPage, {next_page(), FIRST_COPY}) == SKIP;
        // The rows' part of the stamp has to be compared before is_ready, which takes over the new
        // stamp when it cuts the pages anew, and other rows would then go unnoticed.
        failed_ |= object_.stamp().second != stamp_.second || !is_ready();
        // The new cut may have fewer pages. If two are done and only two are left, is_over holds
        // and nothing is drawn.
        if (!skips && !is_over())
            failed_ |= !draw(next_page());
        // Skipped pages count here too, so the next event gets the next number, but printed_
        // leaves them out.
        ++done_;
    }

    // The event also comes after a failure or a cancel, as long as the object can go on, and gets
    // the number of pages that were really printed.
    bool end() {
        if (object_.can_go_on())
            object_.notify(RbEvent::PrintEnd, {printed_});
        return !failed_;
    }

private:
    bool is_ready() {
        if (failed_ || !object_.can_go_on())
            return false;
        if (pages_ && object_.stamp() == stamp_)
            return true;
        // Pages needs a room that isn't empty.
        if (room_at(WS_DENSITY_DOWN).width() <= 0 || room_at(WS_DENSITY_DOWN).height() <= 0)
            return false;
        // The stamp is taken before the cut, because formulas may run scripts while the rows are
        // measured. The comparison at the end then finds rows that changed meanwhile.
        stamp_ = object_.stamp();
        cut(WS_DENSITY_DOWN);
        shrink_to_fit();
        return object_.stamp().second == stamp_.second && object_.can_go_on();
    }

    // The margins that an object has by itself are for sheets, and too much for labels and receipts.
    WsRect room_at(int32_t density) const {
        constexpr int32_t POSTCARD_WIDTH = 3937;
        constexpr Margins NARROW = {SHR_PRINT_EDGE, SHR_PRINT_EDGE, SHR_PRINT_EDGE, SHR_PRINT_EDGE};
        const WsSize paper = shr_print_paper(job_);
        const Margins& own = object_.definition().margins;
        // The shorter side decides, so turning the paper makes no difference: 3000 by 11000 is
        // narrow, 4000 by 6000 isn't. Only margins that equal the default ones are replaced.
        const bool is_narrow = std::min(paper.width, paper.height) < POSTCARD_WIDTH;
        return within_margins(paper, is_narrow && own == Margins() ? NARROW : own, density);
    }

    // The pages are measured in pixels of this density, so draw must ask for a device context of
    // the same one.
    void cut(int32_t density) {
        density_ = density;
        pages_.emplace(object_, room_at(density));
    }

    // Columns that are only a little too wide are printed smaller, and not on twice the paper.
    void shrink_to_fit() {
        constexpr int32_t MOST_PIXELS_PER_INCH = WS_DENSITY_DOWN * 5 / 4;
        // The columns keep their width in pixels while the room gets more pixels with the density.
        // Were WS_DENSITY_DOWN 96, the limit would be 120, and columns of 800 pixels in a room of
        // 750 would fit at 103.
        const auto fits = [&, width = pages_->columns_width()](int32_t density) {
            return room_at(density).width() >= width;
        };
        int32_t density = WS_DENSITY_DOWN;
        while (density < MOST_PIXELS_PER_INCH && !fits(density))
            density++;
        // The loop may also end at the limit without a fit. The first cut then stays, with its
        // columns on several pages.
        if (density > WS_DENSITY_DOWN && fits(density))
            cut(density);
    }

    bool draw(int32_t page) {
        const WsOwned dc = shr_print_dc(job_, density_);
        pages_->draw(page, WsPainter(dc));
        // Drawing may run scripts, so the page is ended only if the whole stamp is still the same.
        // Here even another definition is a failure, as the page may be half drawn by the old one.
        const bool is_drawn = object_.stamp() == stamp_ && object_.can_go_on() && shr_print_page(job_);
        printed_ += is_drawn;
        return is_drawn;
    }

    Object& object_;
    const ShrPrintJob job_;
    std::optional<Pages> pages_;
    int32_t density_ = WS_DENSITY_DOWN;
    Object::Stamp stamp_;
    int32_t done_ = 0, printed_ = 0;
    bool failed_ = false;
};

// The box drives the printing: its step prints one page at a time, so that a click on the button
// can come in between.
class CancelBox final : WsDialog {
public:
    // It returns when the printout is over.
    void show(WsWindow owner, Printout& printout) {
        constexpr uint16_t LABEL = 100;
        constexpr WsSize CLIENT = {260, 3 * WS_DIALOG_MARGIN + 2 * WS_DIALOG_BUTTON.height};
        // Without a box nothing is lost, since the loop in print_pages prints the pages instead.
        if (!create(owner, shr_text(ShrText::Printing), CLIENT))
            return;
        add(WS_STATIC_CLASS, LABEL,
            WsRect::at({0, WS_DIALOG_MARGIN}, {CLIENT.width, WS_DIALOG_BUTTON.height}),
            SS_CENTER | SS_CENTERIMAGE);
        const WsPoint corner = {(CLIENT.width - WS_DIALOG_BUTTON.width) / 2,
                                CLIENT.height - WS_DIALOG_MARGIN - WS_DIALOG_BUTTON.height};
        add(WS_BUTTON_CLASS, IDCANCEL, WsRect::at(corner, WS_DIALOG_BUTTON), WS_TABSTOP | BS_DEFPUSHBUTTON,
            ws_answer_name(IDCANCEL));
        const auto tell_page = [&] {
            ws_set_window_text(item(LABEL), shr_text(ShrText::PageOf, {number_text(printout.next_page()),
                                                                       number_text(printout.page_count())}));
        };
        const auto step = [&] {
            printout.print_page();
            // The label is set only while pages are left, so it doesn't name a page beyond the
            // last.
            printout.is_over() ? end(IDOK) : tell_page();
        };
        tell_page();
        if (run(IDCANCEL, WsModality::Thread, step) != IDOK)
            printout.cancel();
    }
};

// A single page is printed before anybody could cancel it.
bool print_pages(Object& object, ShrPrintJob job, bool with_cancel_box) {
    if (object.state<PrintState>().running)
        return false;
    Printout printout(object, job);
    if (!printout.start())
        return false;
    if (with_cancel_box && printout.page_count() > 1 && ws_user_is_present())
        CancelBox().show(object.owner_of_dialogs(), printout);
    // This prints all pages when there was no box, and none after one, as the printout is then
    // over or cancelled.
    while (!printout.is_over())
        printout.print_page();
    return printout.end();
}

// It is a control's title, or else the name of the Rowboard object.
Text document_name(const Object& object) {
    const FN_FIELDS owner = {object.ctx, object.instance.get()};
    const uint16_t type = owner.instance ? ob_get_obinst_system_class(object.ctx, owner.instance) : 0;
    if (type != classes::rowboard)
        return type == classes::datastore ? owner.text(fields::datastore::dataobject) : Text();
    const Text title = owner.text(fields::rowboard::title);
    return title.empty() ? owner.text(fields::rowboard::dataobject) : title;
}

// print_pages neither closes nor cancels a job, as it may be a script's, so that is done here for
// the object's own job.
int32_t print_alone(Object& object, bool with_cancel_box, bool asks) {
    const ShrPrintJob job =
        shr_print_open({.document = document_name(object), .asks = asks, .owner = object.owner_of_dialogs()});
    if (job && print_pages(object, job, with_cancel_box))
        return outcome(shr_print_close(job));
    shr_print_cancel(job);
    return RB_FAILED;
}

} // namespace

int32_t op::print(Object& object, bool with_cancel_box) {
    return print_alone(object, with_cancel_box, false);
}

int32_t op::print_with_dialog(Object& object, bool with_cancel_box) {
    return print_alone(object, with_cancel_box, true);
}

int32_t op::print_into_job(Object& object, uint32_t job) {
    return outcome(print_pages(object, job, false));
}

// It fails when the object isn't printing.
int32_t op::cancel_print(Object& object) {
    Printout* running = object.state<PrintState>().running;
    if (running)
        running->cancel();
    return outcome(running);
}

} // namespace rbe
