#include "ole/hosting/kxolecontroldialogs.h"

#include "com/com_classes.h"
#include "com/com_hosting.h"
#include "numbers/texts.h"
#include "ole/hosting/kxoledescriptor.h"
#include "ole/kxroi.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/buttons/ws_static.h"
#include "ws/dialogs/ws_choosers.h"
#include "ws/dialogs/ws_dialog.h"
#include "ws/dialogs/ws_property_sheet.h"
#include "ws/ws_position.h"

namespace {

// Its controls stand in rows, at the left or at the right.
class RowDialog : protected WsDialog {
protected:
    static constexpr int32_t LEFT_WIDTH = 280, RIGHT_WIDTH = 140,
                             ROW = WS_DIALOG_BUTTON.height + WS_DIALOG_GAP;

    bool create_with_rows(WsWindow owner, uint32_t caption, int32_t rows) {
        return create(owner, kx_message(caption),
                      {right(0).right + WS_DIALOG_MARGIN, right(rows - 1).bottom + WS_DIALOG_MARGIN});
    }
    static WsRect left(int32_t row) {
        return WsRect::at({WS_DIALOG_MARGIN, WS_DIALOG_MARGIN + row * ROW},
                          {LEFT_WIDTH, WS_DIALOG_BUTTON.height});
    }
    static WsRect right(int32_t row) {
        return WsRect::at({left(row).right + WS_DIALOG_MARGIN, left(row).top},
                          {RIGHT_WIDTH, WS_DIALOG_BUTTON.height});
    }
    void add_label(uint16_t id, int32_t row, std::u16string_view text) {
        add(WS_STATIC_CLASS, id, left(row), SS_NOPREFIX, text);
    }
    void add_button(uint16_t id, const WsRect& place, std::u16string_view text, uint32_t style = 0) {
        add(WS_BUTTON_CLASS, id, place, WS_TABSTOP | style, text);
    }
    bool is_checked(uint16_t id) const { return ws_send(item(id), BM_GETCHECK); }
    void check(uint16_t id, bool checked) const { ws_send(item(id), BM_SETCHECK, checked); }
};

// --- Paste Special -----------------------------------------------------------------------------------------

class PasteSpecialDialog final : RowDialog {
public:
    explicit PasteSpecialDialog(KXOLE_PASTECHOICE& choice) : choice_(choice) {}

    bool ask(WsWindow owner, const KXOLE_OBJECTDESCRIPTOR& offered) {
        if (!create_with_rows(owner, texts::ole_paste_special_caption, 4))
            return false;
        add_label(0, 0, offered.user_type);
        add_label(0, 1, offered.source);
        add_button(EMBED, left(2), kx_message(texts::ole_paste), BS_RADIOBUTTON);
        add_button(LINK, left(3), kx_message(texts::ole_paste_link), BS_RADIOBUTTON);
        add_button(IDOK, right(0), ws_answer_name(IDOK), BS_DEFPUSHBUTTON);
        add_button(IDCANCEL, right(1), ws_answer_name(IDCANCEL));
        add_button(ICON, right(3), kx_message(texts::ole_as_icon), BS_AUTOCHECKBOX);
        ws_enable_window(item(EMBED), choice_.can_embed);
        ws_enable_window(item(LINK), choice_.can_link);
        on_command(choice_.can_embed ? EMBED : LINK, BN_CLICKED);
        return run(IDOK) == IDOK;
    }

private:
    static constexpr uint16_t EMBED = 100, LINK = 101, ICON = 102;

    void on_command(uint16_t id, uint16_t code) override {
        if (code == BN_CLICKED && (id == EMBED || id == LINK))
            choice_.as_link = id == LINK;
        check(EMBED, !choice_.as_link);
        check(LINK, choice_.as_link);
        choice_.as_icon = is_checked(ICON);
        WsDialog::on_command(id, code);
    }

    KXOLE_PASTECHOICE& choice_;
};

// --- Links -------------------------------------------------------------------------------------------------

class LinksDialog final : RowDialog {
public:
    explicit LinksDialog(Counted<IOleObject> link) : link_(std::move(link)) {}

    void show(WsWindow owner) {
        if (!create_with_rows(owner, texts::ole_links_caption, 4))
            return;
        add_label(SOURCE, 0, {});
        add_label(TYPE, 1, {});
        add_button(AUTOMATIC, left(3), kx_message(texts::ole_automatic_link), BS_AUTOCHECKBOX);
        add_button(IDOK, right(0), ws_answer_name(IDOK), BS_DEFPUSHBUTTON);
        add_button(UPDATE, right(1), kx_message(texts::ole_update_link));
        add_button(OPEN, right(2), kx_message(texts::ole_open_source));
        add_button(CHANGE, right(3), kx_message(texts::ole_change_source));
        refresh();
        run(IDOK);
    }

private:
    static constexpr uint16_t SOURCE = 100, TYPE = 101, AUTOMATIC = 102, UPDATE = 103, OPEN = 104,
                              CHANGE = 105;

    ComMoniker source() const {
        ComMoniker name;
        com_invoke(link_, &IOleLink::GetSourceMoniker, &name);
        return name;
    }

    void refresh() const {
        ComLinkUpdate option = OLEUPDATE_ONCALL;
        com_invoke(link_, &IOleLink::GetUpdateOptions, &option);
        check(AUTOMATIC, option == OLEUPDATE_ALWAYS);
        ws_set_window_text(item(SOURCE), source().display_name());
        ws_set_window_text(item(TYPE), com_user_type(link_, USERCLASSTYPE_FULL).value_or(u""));
    }

    // The items stay those of the file before.
    void change_source() const {
        const WsChosenPaths chosen = ws_choose_files_to_open({.owner = window(), .path = source().file});
        if (chosen.paths.empty())
            return;
        com_invoke(link_, &IOleLink::SetSourceMoniker, {chosen.paths[0], source().items}, IID_NULL);
        com_invoke(link_, &IOleObject::Update);
    }

    void on_command(uint16_t id, uint16_t code) override {
        switch (code == BN_CLICKED ? id : 0) {
        case AUTOMATIC:
            com_invoke(link_, &IOleLink::SetUpdateOptions,
                       is_checked(AUTOMATIC) ? OLEUPDATE_ALWAYS : OLEUPDATE_ONCALL);
            break;
        case UPDATE: com_invoke(link_, &IOleObject::Update); break;
        case OPEN:
            com_invoke(link_, &IOleObject::DoVerb, OLEIVERB_OPEN, nullptr, nullptr, window(), {});
            break;
        case CHANGE: change_source(); break;
        default: return WsDialog::on_command(id, code);
        }
        refresh();
    }

    const Counted<IOleObject> link_;
};

// --- Property pages ----------------------------------------------------------------------------------------

class PageSite final : public ComObject<IPropertyPageSite> {
public:
    explicit PageSite(uint32_t locale) : locale_(locale) {}

    int32_t OnStatusChange(uint32_t) override { return S_OK; }
    int32_t GetLocaleID(uint32_t* out) override {
        *out = locale_;
        return S_OK;
    }

private:
    const uint32_t locale_;
};

WsSheetPage sheet_page(const Counted<IPropertyPage>& page) {
    ComPageInfo info = {};
    com_invoke(page, &IPropertyPage::GetPageInfo, &info);
    const ComOwnedName title(info.title), description(info.description), help_file(info.help_file);
    const auto fill = [=](WsWindow parent, const WsRect& place) {
        com_invoke(page, &IPropertyPage::Activate, parent, place, true);
        com_invoke(page, &IPropertyPage::Show, SW_SHOW);
    };
    const auto apply = [=] {
        if (com_invoke(page, &IPropertyPage::IsPageDirty) == S_OK)
            com_invoke(page, &IPropertyPage::Apply);
    };
    return {title ? title.get() : u"", info.size, fill, apply};
}

} // namespace

bool KXOLE_PasteSpecialDialog(WsWindow owner, const KXOLE_OBJECTDESCRIPTOR& offered,
                              KXOLE_PASTECHOICE* choice) {
    return !KXROI_IsServerHosted() && PasteSpecialDialog(*choice).ask(owner, offered);
}

void KXOLE_LinksDialog(WsWindow owner, const Counted<IOleObject>& link) {
    if (!KXROI_IsServerHosted())
        LinksDialog(link).show(owner);
}

int32_t KXOLE_PropertyPagesDialog(WsWindow owner, const Counted<IOleObject>& object,
                                  std::span<const KX_GUID> classes, uint32_t locale) {
    if (KXROI_IsServerHosted())
        return E_FAIL;
    const Counted site(new PageSite(locale));
    KX_UNKNOWN* served = object.get();
    std::vector<Counted<IPropertyPage>> pages;
    std::vector<WsSheetPage> shown;
    for (const KX_GUID& class_id : classes) {
        Counted<IPropertyPage> page;
        if (com_create(class_id, nullptr, CLSCTX_INPROC_SERVER, IPropertyPage::IID, com_receive(page)) < 0)
            continue;
        com_invoke(page, &IPropertyPage::SetPageSite, site.get());
        com_invoke(page, &IPropertyPage::SetObjects, 1, &served);
        shown.push_back(sheet_page(pages.emplace_back(page)));
    }
    if (pages.empty())
        return E_FAIL;
    KXPropertySheet(owner, kx_message(texts::ole_control_caption), shown);
    for (const Counted<IPropertyPage>& page : pages) {
        com_invoke(page, &IPropertyPage::Deactivate);
        com_invoke(page, &IPropertyPage::SetObjects, 0, nullptr);
        com_invoke(page, &IPropertyPage::SetPageSite, nullptr);
    }
    return S_OK;
}
