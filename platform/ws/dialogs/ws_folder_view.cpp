#include "ws/dialogs/ws_folder_view.h"

#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"
#include "shr/values/shr_local_time.h"
#include "ws/controls/dates/ws_days.h"
#include "ws/controls/views/ws_list_view.h"
#include "ws/draw/ws_painter.h"
#include "ws/draw/ws_redrawing.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

#include <fnmatch.h>
#include <sstream>
#include <sys/stat.h>

namespace fs = std::filesystem;

namespace {

enum Column : int32_t { NAME_COLUMN, SIZE, MODIFIED };
enum Image : int32_t { FOLDER_IMAGE, FILE_IMAGE };

constexpr WsSize IMAGE_SIZE = {16, 16};
constexpr int32_t SIZE_COLUMN = 90;
constexpr int32_t MODIFIED_COLUMN = 124;
constexpr int64_t KILOBYTE = 1024;

// The shape, which is made for the usual size, is drawn in white on black, and its brightness becomes the
// colour's opacity.
WsSurface image_of(WsPath shape, WsSize size, WsColor color, bool filled) {
    const WsOffscreen paper(size);
    const WsColor white = ws_rgb(WS_OPAQUE, WS_OPAQUE, WS_OPAQUE);
    const double scale = double(size.width) / IMAGE_SIZE.width;
    shape.transform(scale, {});
    filled ? ws_fill_path(paper.dc(), shape, white) : ws_stroke_path(paper.dc(), shape, white, scale);
    WsSurface image = paper.surface();
    for (WsPixel& pixel : image.pixels())
        pixel = ws_faded(ws_pixel(color), ws_green(ws_pixel_color(pixel)));
    return image;
}

WsSurface folder_image(WsSize size) {
    const WsPath folder = WsPath().polygon(
        {{1, 3}, {2, 2}, {6, 2}, {8, 4}, {14, 4}, {15, 5}, {15, 13}, {14, 14}, {2, 14}, {1, 13}});
    return image_of(folder, size, ws_color(COLOR_WARNING), true);
}

WsSurface file_image(WsSize size) {
    WsPath sheet = WsPath().polygon({{3.5, 1.5}, {9.5, 1.5}, {13.5, 5.5}, {13.5, 14.5}, {3.5, 14.5}});
    WsSurface image = image_of(sheet, size, ws_color(COLOR_WINDOW), true);
    sheet.polyline({{9.5, 1.5}, {9.5, 5.5}, {13.5, 5.5}});
    image.blend({}, image_of(sheet, size, ws_color(COLOR_GRAYTEXT), false), image.bounds());
    return image;
}

bool matches(const std::string& patterns, const std::string& name) {
    std::istringstream all(patterns);
    for (std::string pattern; std::getline(all >> std::ws, pattern, ';');) {
        pattern.erase(pattern.find_last_not_of(' ') + 1);
        if (pattern == "*.*" || fnmatch(pattern.c_str(), name.c_str(), FNM_CASEFOLD | FNM_NOESCAPE) == 0)
            return true;
    }
    return false;
}

std::u16string detail(const fs::path& path, int32_t column) {
    struct stat status;
    if (stat(path.c_str(), &status) != 0)
        return {};
    if (column == SIZE)
        return S_ISDIR(status.st_mode)
                   ? u""
                   : shr_from_utf8(std::to_string((status.st_size + KILOBYTE - 1) / KILOBYTE) + " KB");
    const ShrDateTime changed = shr_datetime_local(status.st_mtime);
    return ws_show_time(shr_text(ShrText::FileTime), ws_system_time(changed));
}

} // namespace

void WsFolderView::attach(WsWindow list) {
    list_ = list;
    images_.reset(ws_create_image_list(IMAGE_SIZE));
    for (const auto draw : {folder_image, file_image}) {
        WsSurface image = draw(IMAGE_SIZE);
        image.set_drawing(ws_keep_last(draw));
        ws_image_list_add(images_, image);
    }
    ws_send(list, LVM_SETIMAGELIST, LVSIL_SMALL, images_);
    ws_send(list, LVM_SETEXTENDEDLISTVIEWSTYLE, 0, LVS_EX_FULLROWSELECT);
    const auto add_column = [&](int32_t index, const char16_t* title, int32_t width, uint32_t format) {
        const WsListColumn column = {LVCF_FMT | LVCF_WIDTH | LVCF_TEXT, format, width,
                                     WsTextBuffer::to_set(title)};
        ws_send(list, LVM_INSERTCOLUMN, index, ws_address(&column));
    };
    add_column(NAME_COLUMN, shr_text(ShrText::NameColumn),
               ws_client_rect(list).width() - SIZE_COLUMN - MODIFIED_COLUMN - WS_SCROLL_BAR_WIDTH,
               LVCFMT_LEFT);
    add_column(SIZE, shr_text(ShrText::SizeColumn), SIZE_COLUMN, LVCFMT_RIGHT);
    add_column(MODIFIED, shr_text(ShrText::ModifiedColumn), MODIFIED_COLUMN, LVCFMT_LEFT);
}

bool WsFolderView::show(const fs::path& folder, std::u16string_view patterns) {
    const std::string narrow_patterns = shr_to_utf8(patterns);
    std::vector<WsFolderEntry> found;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error); !error && entry != fs::directory_iterator();
         entry.increment(error)) {
        const std::string name = entry->path().filename();
        std::error_code ignored;
        const bool is_folder = entry->is_directory(ignored);
        if (!name.starts_with('.') && (is_folder || matches(narrow_patterns, name)))
            found.push_back({shr_from_utf8(name), is_folder});
    }
    if (error)
        return false;
    std::ranges::sort(found, [](const WsFolderEntry& a, const WsFolderEntry& b) {
        return a.is_folder != b.is_folder ? a.is_folder
                                          : shr_compare_lowered(a.name.c_str(), b.name.c_str()) < 0;
    });

    ws_send(list_, LVM_DELETEALLITEMS);
    folder_ = folder;
    entries_ = std::move(found);
    for (const WsFolderEntry& entry : entries_) {
        const WsListItem item = {.mask = LVIF_TEXT | LVIF_IMAGE,
                                 .item = INT32_MAX,
                                 .text = {LPSTR_TEXTCALLBACK},
                                 .image = entry.is_folder ? FOLDER_IMAGE : FILE_IMAGE};
        ws_send(list_, LVM_INSERTITEM, 0, ws_address(&item));
    }
    ws_send(list_, LVM_ENSUREVISIBLE, 0);
    return true;
}

std::vector<WsFolderEntry> WsFolderView::selection() const {
    std::vector<WsFolderEntry> selected;
    for (intptr_t item = -1;
         ws_is_window(list_) && (item = ws_send(list_, LVM_GETNEXTITEM, item, LVNI_SELECTED)) >= 0;)
        selected.push_back(entries_[item]);
    return selected;
}

void WsFolderView::clear_selection() const {
    constexpr uintptr_t ALL_ITEMS = -1;
    const WsListItem state = {.state_mask = LVIS_SELECTED};
    ws_send(list_, LVM_SETITEMSTATE, ALL_ITEMS, ws_address(&state));
}

void WsFolderView::answer(intptr_t display_request) const {
    const auto* request = ws_record<const WsListItemNotify>(display_request);
    if (!request)
        return;
    const WsListItem& item = request->item;
    const std::u16string& name = entries_[item.item].name;
    item.text.receive(item.sub_item == NAME_COLUMN ? name
                                                   : detail(folder_ / shr_to_utf8(name), item.sub_item));
}
