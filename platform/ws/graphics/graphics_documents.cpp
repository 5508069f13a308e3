// PDF files. cairo writes each page out when it ends, and the fonts at the very end.
#include "ws/graphics/graphics_parts.h"
#include "ws/graphics/graphics_unicode.h"

#include <cairo-pdf.h>

namespace {

// Its pages refer to Pango's fonts, so they end under the lock.
class Document final : public WsDocument {
public:
    Document(std::u16string_view title, double width, double height)
        : pages(cairo_pdf_surface_create_for_stream(append, &file, width, height)) {
        cairo_pdf_surface_set_metadata(pages.get(), CAIRO_PDF_METADATA_TITLE, to_utf8(title).c_str());
    }

    ~Document() override {
        const GraphicsLock lock;
        pages.reset();
    }

    void end_page() override {
        const GraphicsLock lock;
        cairo_surface_show_page(pages.get());
        page_is_blank = true;
    }

    std::optional<std::string> finish() override {
        const GraphicsLock lock;
        // Writes out what is still due, the fonts among it, so the status counts only after this
        // and `file` is whole only then.
        cairo_surface_finish(pages.get());
        if (cairo_surface_status(pages.get()) != CAIRO_STATUS_SUCCESS)
            return std::nullopt;
        return std::move(file);
    }

    Cairo open(int32_t density) {
        // Takes no lock: draw_line comes here with the lock held, and it can't be taken twice.
        Cairo cairo(cairo_create(pages.get()));
        // Callers count in dots and cairo in points: at a density of 144, 288 dots are two inches,
        // or 144 points.
        cairo_scale(cairo.get(), POINTS_PER_INCH / density, POINTS_PER_INCH / density);
        page_is_blank = false;
        return cairo;
    }

private:
    static cairo_status_t append(void* file, const unsigned char* bytes, unsigned count) {
        static_cast<std::string*>(file)->append(reinterpret_cast<const char*>(bytes), count);
        return CAIRO_STATUS_SUCCESS;
    }

    // Declared before `pages`, so it is there before cairo gets its address and outlives the last
    // write through `append`.
    std::string file;
    Owned<cairo_surface_t, cairo_surface_destroy> pages;
};

} // namespace

std::unique_ptr<WsDocument> make_document(std::u16string_view title, double width, double height) {
    return std::make_unique<Document>(title, width, height);
}

Cairo open_page(WsDocument& document, int32_t density) {
    // The cast is unchecked, so the document must come from make_document.
    return static_cast<Document&>(document).open(density);
}
