#include "ole/dialogs/kxroiinsertdialog.h"

#include "com/com_embedding.h"
#include "numbers/texts.h"
#include "ole/dialogs/kxroiclasstree.h"
#include "ole/dialogs/kxroidialog.h"
#include "ole/dialogs/kxroiicondialog.h"
#include "ole/hosting/kxolecontrolcodes.h"
#include "ole/kxroi.h"
#include "os/os_module.h"
#include "os/os_path.h"
#include "shr/services/shr_log.h"
#include "shr/text/shr_text.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/buttons/ws_static.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/controls/tabs/ws_tab.h"
#include "ws/controls/text/ws_edit.h"

namespace {

using Module = std::unique_ptr<OsModule, decltype(&os_module_release)>;

// --- Registering -------------------------------------------------------------------------------------------

struct Registering {
    const char* entry;
    uint32_t caption;
    uint32_t no_entry;
    uint32_t failed;
};
constexpr Registering REGISTER = {"DllRegisterServer", texts::ole_register_caption,
                                  texts::ole_no_register_entry, texts::ole_not_registered};
constexpr Registering UNREGISTER = {"DllUnregisterServer", texts::ole_unregister_caption,
                                    texts::ole_no_unregister_entry, texts::ole_not_unregistered};

// No module says that it can register itself, so the user is always asked before its entry is called.
bool call_server(WsWindow owner, const std::u16string& path, const Registering& work) {
    const auto tell = [&](uint32_t text, uint32_t style, const std::u16string& more = {}) {
        return ws_message_box(owner, path + u"\n" + kx_message(text) + more, kx_message(work.caption),
                              MB_TASKMODAL | style);
    };
    const Module module(os_module_load_placed(path.c_str()), os_module_release);
    auto* entry =
        module ? reinterpret_cast<int32_t (*)()>(os_module_symbol(module.get(), work.entry)) : nullptr;
    if (!entry) {
        tell(module ? work.no_entry : texts::ole_server_not_loaded, MB_ICONEXCLAMATION);
        return false;
    }
    if (tell(texts::ole_not_self_registering, MB_OKCANCEL | MB_ICONQUESTION) != IDOK)
        return false;
    const int32_t result = com_guarded(entry);
    if (result < 0)
        tell(work.failed, MB_ICONEXCLAMATION, shr_format(u" <SCODE=%i>", result));
    return result >= 0;
}

// --- The dialog --------------------------------------------------------------------------------------------

// The pages share most of their controls, so these all lie in the dialog itself, below a row of tabs.
class InsertDialog final : KXROI_DIALOG {
public:
    InsertDialog(const KXROI_UIINSERTOBJECT& request, KXROI_INSERTCHOICE& choice)
        : request_(request), choice_(choice) {}

    bool ask() {
        if (!create(request_.owner, kx_message(texts::ole_insert_caption), SIZE))
            return false;
        add_controls();
        const Kind first = choice_.kind == Kind::Link ? Kind::File : choice_.kind;
        for (const Page& page : PAGES) {
            if (!(request_.pages & page.bit))
                continue;
            const WsTabItem tab = {.mask = TCIF_TEXT, .text = WsTextBuffer::to_set(kx_message(page.title))};
            send(TABS, TCM_INSERTITEM, pages_.size(), ws_address(&tab));
            if (page.kind == first)
                send(TABS, TCM_SETCURSEL, pages_.size());
            pages_.push_back(&page);
        }
        if (pages_.empty())
            return false;
        send(AS_ICON, BM_SETCHECK, choice_.as_icon);
        send(LINK, BM_SETCHECK, choice_.kind == Kind::Link);
        ws_set_window_text(item(FILE_NAME), choice_.file);
        show_page();
        return run(is(Kind::File) ? FILE_NAME : CLASSES) == IDOK;
    }

private:
    using Kind = KXROI_INSERTCHOICE::Kind;
    enum : uint16_t {
        HELP = 99,
        TABS,
        FILE_NAME = 1152,
        LINK = 2102,
        CLASSES,
        AS_ICON,
        FILE_TYPE = 2107,
        REGISTER_SERVER = 2115,
        UNREGISTER_SERVER,
        RESULT = 2123,
        BROWSE = 2128,
        CHANGE_ICON = 2131
    };
    struct Page {
        Kind kind;
        uint32_t bit;
        uint32_t title;
        uint32_t help_context;
    };
    static constexpr Page PAGES[] = {{Kind::NewObject, KXROI_NEW_PAGE, texts::ole_new_page, 309},
                                     {Kind::File, KXROI_FILE_PAGE, texts::ole_file_page, 310},
                                     {Kind::Control, KXROI_CONTROL_PAGE, texts::ole_control_page, 311}};
    static constexpr WsSize SIZE = {520, 400};
    static constexpr WsPoint ICON_PLACE = {384, 124};
    static constexpr WsRect RESULT_IMAGE = WsRect::at({32, 296}, WS_ICON_SIZE);

    void add_controls() {
        constexpr uint32_t LONGEST_FILE = 256;
        constexpr int32_t ROW_HEIGHT = 20;
        constexpr WsRect FIRST_BUTTON = {376, 56, 504, 82};
        add(WS_TAB_CLASS, TABS, {16, 18, 504, 41}, WS_TABSTOP);
        add_field(WS_LIST_BOX_CLASS, CLASSES, {16, 56, 364, 252},
                  LBS_NOTIFY | LBS_OWNERDRAWFIXED | LBS_HASSTRINGS | LBS_NOINTEGRALHEIGHT | WS_VSCROLL);
        add_field(WS_EDIT_CLASS, FILE_NAME, {16, 56, 364, 82}, ES_AUTOHSCROLL);
        add(WS_STATIC_CLASS, FILE_TYPE, {128, 92, 364, 114}, SS_RIGHT | SS_NOPREFIX | SS_CENTERIMAGE);
        add_button(LINK, {16, 92, 120, 114}, texts::ole_link_choice, BS_AUTOCHECKBOX);
        add_button(BROWSE, FIRST_BUTTON, texts::ole_browse_button);
        add_button(AS_ICON, {376, 92, 512, 114}, texts::ole_icon_choice, BS_AUTOCHECKBOX);
        add_button(CHANGE_ICON, FIRST_BUTTON.moved({0, 142}), texts::ole_icon_button);
        add_button(REGISTER_SERVER, FIRST_BUTTON.moved({0, 34}), texts::ole_register_button);
        add_button(UNREGISTER_SERVER, FIRST_BUTTON.moved({0, 68}), texts::ole_unregister_button);
        add(WS_STATIC_CLASS, RESULT, {80, 290, 492, 336}, SS_NOPREFIX);
        add_answers(SIZE);
        if (request_.has_help)
            add_button(HELP, WsRect::at({16, 358}, WS_DIALOG_BUTTON), texts::ole_help_button);
        send(CLASSES, LB_SETITEMHEIGHT, 0, ROW_HEIGHT);
        send(FILE_NAME, EM_LIMITTEXT, LONGEST_FILE);
    }

    // --- What is shown -------------------------------------------------------------------------------------

    bool is(Kind kind) const { return page_->kind == kind; }
    bool shows_icon() const { return !is(Kind::Control) && is_checked(AS_ICON); }

    const KXROI_CLASS* selected() const {
        const size_t index = send(CLASSES, LB_GETCURSEL);
        return !is(Kind::File) && index < classes_.size() ? &classes_[index] : nullptr;
    }

    void show_page() {
        page_ = pages_[std::max<intptr_t>(send(TABS, TCM_GETCURSEL), 0)];
        send(CLASSES, LB_RESETCONTENT);
        bitmaps_.clear();
        classes_ = is(Kind::File) ? KXROI_CLASSES()
                                  : KXROI_EnumOfferedClasses(is(Kind::Control) ? KXROI_CLASSKIND::Control
                                                                               : KXROI_CLASSKIND::Insertable,
                                                             request_.excluded);
        for (const KXROI_CLASS& each : classes_) {
            bitmaps_.push_back(is(Kind::Control) ? KXROI_ToolboxBitmap(each.id) : WsSurface());
            send(CLASSES, LB_ADDSTRING, 0, ws_address(each.name.c_str()));
        }
        send(CLASSES, LB_SETCURSEL, 0);
        take_subject();
    }

    // Another class or file has its own icon.
    void take_subject() {
        const std::u16string file = text_of(FILE_NAME);
        KX_GUID class_id = {};
        const bool has_class =
            is(Kind::File) && !objection_to(file) && com_class_of_file(file, &class_id) >= 0;
        ws_set_window_text(item(FILE_TYPE), has_class ? KXROI_UserTypeOfClass(class_id) : u"");
        icon_ = usual_icon();
        is_file_new_ = false;
        refresh();
    }

    KXROI_ICON usual_icon() const {
        return is(Kind::File) ? KXROI_IconOfFile(text_of(FILE_NAME))
                              : KXROI_IconOfClass(selected() ? selected()->id : IID_NULL);
    }

    std::u16string result_text() const {
        if (is(Kind::File) && is_checked(LINK))
            return kx_message(shows_icon() ? texts::ole_result_link_icon : texts::ole_result_link);
        if (is(Kind::File))
            return kx_message(texts::ole_result_file) +
                   std::u16string(shows_icon() ? kx_message(texts::ole_result_as_icon) : u"");
        if (!selected())
            return kx_message(texts::ole_result_nothing);
        const std::u16string& name = selected()->name;
        const uint32_t text = !is(Kind::Control)
                                  ? (shows_icon() ? texts::ole_result_new_icon : texts::ole_result_new)
                              : name.empty() ? texts::ole_result_some_control
                                             : texts::ole_result_control;
        return shr_format(kx_message(text), name.c_str());
    }

    void refresh() {
        const bool file = is(Kind::File), control = is(Kind::Control);
        const bool has_subject = file ? !text_of(FILE_NAME).empty() : selected() != nullptr;
        const struct {
            uint16_t id;
            bool shown, enabled;
        } STATES[] = {
            {CLASSES, !file, true},
            {FILE_NAME, file, true},
            {FILE_TYPE, file, true},
            {LINK, file, has_subject},
            {BROWSE, true,
             file || (has_subject && !com_registry_keys(com_class_key(selected()->id)).empty())},
            {AS_ICON, !control, has_subject},
            {CHANGE_ICON, shows_icon(), has_subject},
            {REGISTER_SERVER, control, true},
            {UNREGISTER_SERVER, control, selected() && !selected()->server.empty()},
            {IDOK, true, has_subject},
        };
        for (const auto& [id, shown, enabled] : STATES) {
            ws_show_window(item(id), shown ? SW_SHOWNA : SW_HIDE);
            ws_enable_window(item(id), enabled);
        }
        ws_set_window_text(item(RESULT), result_text());
        ws_redraw_window(window(), RDW_INVALIDATE | RDW_ALLCHILDREN);
    }

    void paint(WsPainter& painter) override {
        constexpr WsRect RESULT_TITLE = {16, 258, 504, 278}, RESULT_FRAME = {16, 280, 504, 344};
        painter.text(kx_message(texts::ole_result_group), RESULT_TITLE, ws_color(COLOR_WINDOWTEXT));
        painter.rounded_box(RESULT_FRAME, WS_NO_COLOR, ws_color(COLOR_LINE));
        constexpr const char16_t* OBJECTS[] = {u"Ole!", u"ArrangeIcons!"};
        constexpr const char16_t* LINKS[] = {u"StaticHyperLink!", u"PictureHyperLink!"};
        const bool links = is(Kind::File) && is_checked(LINK);
        const char16_t* result = (links ? LINKS : OBJECTS)[shows_icon()];
        ws_draw_surface(painter.dc(), RESULT_IMAGE, KXROI_StockImage(result, RESULT_IMAGE.size()));
        if (const WsSurface icon = shows_icon() ? com_labelled_icon(icon_.label, icon_.image) : WsSurface();
            !icon.empty())
            ws_draw_surface(painter.dc(), WsRect::at(ICON_PLACE, icon.size()), icon);
    }

    void draw_class(const WsDrawItem& row) const {
        constexpr int32_t BITMAP_ROOM = 23, INDENT = 4;
        const WsPainter painter(row.dc);
        painter.fill(row.rect, ws_color(COLOR_WINDOW));
        const WsLook look = {.focused = true, .selected = (row.state & ODS_SELECTED) != 0};
        const WsColor color = painter.item(row.rect, look, ws_color(COLOR_WINDOWTEXT));
        if (static_cast<size_t>(row.item) >= bitmaps_.size())
            return;
        WsRect room = row.rect, name = row.rect;
        name.left = room.right = room.left + (is(Kind::Control) ? BITMAP_ROOM : INDENT);
        if (const WsSurface& bitmap = bitmaps_[row.item]; !bitmap.empty())
            ws_draw_surface(row.dc, room.centered(WS_SMALL_ICON_SIZE), bitmap);
        painter.text(classes_[row.item].name, name, color);
    }

    // --- What the user does --------------------------------------------------------------------------------

    std::optional<intptr_t> on_message(const WsMessage& message) override {
        const auto* item =
            message.number == WM_DRAWITEM ? ws_record<const WsDrawItem>(message.lparam) : nullptr;
        if (item)
            draw_class(*item);
        else if (page_ && ws_notice_code(message) == TCN_SELCHANGE)
            show_page();
        else
            return std::nullopt;
        return true;
    }

    void on_command(uint16_t id, uint16_t code) override {
        if (!page_)
            return;
        switch (id) {
        case IDOK: return confirm();
        case IDCANCEL: return end(IDCANCEL);
        case HELP: return show_help();
        case BROWSE: return browse();
        case CHANGE_ICON: return change_icon();
        case LINK:
        case AS_ICON: return refresh();
        case CLASSES: return code == LBN_DBLCLK ? confirm() : code == LBN_SELCHANGE ? take_subject() : void();
        case FILE_NAME:
            is_file_new_ |= code == EN_CHANGE;
            return code == EN_CHANGE                      ? refresh()
                   : code == EN_KILLFOCUS && is_file_new_ ? take_subject()
                                                          : void();
        case REGISTER_SERVER:
            while (const auto file = ask_for_file(texts::ole_control_files)) {
                if (call_server(window(), *file, REGISTER))
                    return show_page();
            }
            break;
        case UNREGISTER_SERVER:
            if (selected() && call_server(window(), selected()->server, UNREGISTER))
                show_page();
        }
    }

    void browse() {
        if (selected()) {
            KXROI_BrowseClasses(window(), selected()->id);
        } else if (const auto file = is(Kind::File) ? ask_for_file(texts::ole_all_files) : std::nullopt) {
            ws_set_window_text(item(FILE_NAME), *file);
            take_subject();
        }
    }

    void change_icon() {
        KXROI_ICON usual = usual_icon();
        if (is(Kind::File))
            KXROI_TakeFirstIcon(KXROI_ProgramOfFile(text_of(FILE_NAME)), &usual);
        icon_ = KXROI_UIChangeIcon(window(), icon_, usual).value_or(icon_);
        refresh();
    }

    void show_help() const {
        using Help = void(WsWindow owner, uint32_t context);
        const Module module(os_module_load(u"kxsys126.dll"), os_module_release);
        if (auto* help = module
                             ? reinterpret_cast<Help*>(os_module_symbol(module.get(), "KX_HelpForDialogEx"))
                             : nullptr)
            std::ignore = os_run_guarded([&] { help(window(), page_->help_context); });
    }

    void confirm() {
        const std::u16string file = is(Kind::File) ? text_of(FILE_NAME) : u"";
        if (file.empty() && !selected())
            return;
        if (const std::optional<uint32_t> objection = is(Kind::File) ? objection_to(file) : std::nullopt)
            return refuse_file(*objection, FILE_NAME);
        if (is(Kind::File) && is_file_new_)
            take_subject();
        choice_ = {.kind = is(Kind::File) && is_checked(LINK) ? Kind::Link : page_->kind,
                   .class_id = selected() ? selected()->id : IID_NULL,
                   .file = file.empty() ? file : shr_from_utf8(os_full_path(shr_to_utf8(file))),
                   .as_icon = shows_icon(),
                   .icon = shows_icon() ? com_labelled_icon(icon_.label, icon_.image) : WsSurface()};
        end(IDOK);
    }

    const KXROI_UIINSERTOBJECT& request_;
    KXROI_INSERTCHOICE& choice_;
    std::vector<const Page*> pages_;
    const Page* page_ = nullptr; // It is null until the controls are complete.
    KXROI_CLASSES classes_;
    std::vector<WsSurface> bitmaps_;
    KXROI_ICON icon_;
    bool is_file_new_ = false; // The icon is still that of another name.
};

} // namespace

bool KXROI_UIInsertObject(const KXROI_UIINSERTOBJECT& request, KXROI_INSERTCHOICE* choice) {
    if (!KXROI_IsServerHosted())
        return InsertDialog(request, *choice).ask();
    shr_log_printf(SHR_LOG_ALL, u"%s: a server shows no dialog\r\n", kx_message(texts::ole_insert_caption));
    return false;
}

int32_t KXOLE_InsertObjectDialog(WsWindow owner, KXROI_INSERTCHOICE* choice) {
    return KXROI_UIInsertObject({.owner = owner}, choice) ? 0 : roi::cancelled;
}
