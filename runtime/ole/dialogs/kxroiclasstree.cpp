#include "ole/dialogs/kxroiclasstree.h"

#include "numbers/texts.h"
#include "ole/dialogs/kxroiclasses.h"
#include "ole/dialogs/kxroidialog.h"
#include "ole/hosting/kxoleclassinfo.h"
#include "ole/hosting/kxolecontrolcodes.h"
#include "ole/kxroi.h"
#include "shr/text/shr_text.h"

#include <map>
#include <set>

namespace {

// The name of a property stands before its "[" or at the end, and that of any other member before its "(".
std::u16string name_in(std::u16string_view declaration, KXOLE_MEMBERS members) {
    declaration = declaration.substr(0, declaration.find(members == KXOLE_MEMBERS::Properties ? u'[' : u'('));
    declaration = declaration.substr(0, declaration.find_last_not_of(u' ') + 1);
    return std::u16string(declaration.substr(declaration.rfind(u' ') + 1));
}

class ClassTree {
public:
    explicit ClassTree(WsWindow tree) : tree_(tree) {
        for (const char16_t* name : IMAGES)
            ws_image_list_add(images_, KXROI_StockImage(name, WS_SMALL_ICON_SIZE));
        ws_send(tree, TVM_SETIMAGELIST, TVSIL_NORMAL, images_);
    }

    void add_roots() {
        add_root(texts::ole_insertable_root, INSERTABLE, KXROI_CLASSKIND::Insertable);
        add_root(texts::ole_controls_root, CONTROLS, KXROI_CLASSKIND::Control);
        add_root(texts::ole_automation_root, PROGRAMMABLE, KXROI_CLASSKIND::Programmable);
    }

    void reveal(const KX_GUID& class_id) {
        const WsTreeHandle item = add_class(TVI_ROOT, {class_id, KXROI_UserTypeOfClass(class_id)}, CONTROLS);
        fill(item);
        ws_send(tree_, TVM_EXPAND, TVE_EXPAND, item);
    }

    void fill(WsTreeHandle item) {
        const KXROI_WAITCURSOR waiting;
        if (auto filler = fillers_.extract(item))
            filler.mapped()(item);
    }

    std::optional<std::u16string> paste_text(WsTreeHandle item) const {
        const auto found = paste_texts_.find(item);
        return found == paste_texts_.end() ? std::nullopt : std::optional(found->second);
    }

private:
    enum Image { INSERTABLE, CONTROLS, PROGRAMMABLE, METHODS, EVENTS, PROPERTIES, INFORMATION, MEMBER, FACT };
    static constexpr const char16_t* IMAGES[] = {u"Insert!",        u"Ole!",       u"Run!",
                                                 u"PasteFunction!", u"ScriptYes!", u"Properties!",
                                                 u"Help!",          u"Parameter!", u"StaticText!"};
    using Filler = std::function<void(WsTreeHandle item)>;

    WsTreeHandle add(WsTreeHandle parent, const std::u16string& text, int32_t image, Filler filler = {}) {
        const WsTreeInsert insertion = {
            .parent = parent,
            .item = {.mask = TVIF_TEXT | TVIF_IMAGE | TVIF_SELECTEDIMAGE | TVIF_CHILDREN,
                     .text = WsTextBuffer::to_set(text.c_str()),
                     .image = image,
                     .selected_image = image,
                     .children = filler != nullptr}};
        const WsTreeHandle item = ws_send(tree_, TVM_INSERTITEM, 0, ws_address(&insertion));
        if (filler)
            fillers_[item] = std::move(filler);
        return item;
    }

    void add_root(uint32_t text, Image image, KXROI_CLASSKIND kind) {
        add(TVI_ROOT, kx_message(text), image, [=, this](WsTreeHandle root) {
            for (const KXROI_CLASS& each : KXROI_EnumRegisteredClasses(kind))
                add_class(root, each, image);
        });
    }

    WsTreeHandle add_class(WsTreeHandle parent, const KXROI_CLASS& one, Image usual) {
        const WsSurface bitmap = KXROI_ToolboxBitmap(one.id);
        const WsTreeHandle item =
            add(parent, one.name, bitmap.empty() ? usual : ws_image_list_add(images_, bitmap),
                [this, id = one.id](WsTreeHandle opened) { add_categories(opened, id); });
        const auto lasting = com_registry_text(com_class_key(one.id) + u"\\VersionIndependentProgID");
        if (const auto prog_id = lasting ? lasting : com_prog_id_of_class(one.id))
            paste_texts_[item] = *prog_id;
        return item;
    }

    void add_categories(WsTreeHandle item, const KX_GUID& class_id) {
        const WsTreeHandle information = add(item, kx_message(texts::ole_class_information), INFORMATION);
        add(information, u"GUID = " + com_guid_text(class_id), FACT);
        add_keys(information, com_class_key(class_id), class_id);
        Counted<ITypeInfo> type;
        if (KXOLE_TypeInfoOfClass(class_id, &type))
            return;
        add_members(item, type, KXOLE_MEMBERS::Properties, texts::ole_properties_page, PROPERTIES);
        add_members(item, type, KXOLE_MEMBERS::Events, texts::ole_events_page, EVENTS);
        add_members(item, type, KXOLE_MEMBERS::Methods, texts::ole_methods_page, METHODS);
    }

    void add_keys(WsTreeHandle parent, const std::u16string& key, const KX_GUID& class_id) {
        for (const std::u16string& name : com_registry_keys(key)) {
            const std::u16string path = key + u"\\" + name, value = com_registry_text(path).value_or(u"");
            const bool is_library = shr_names_equal(name, u"TypeLib");
            const WsTreeHandle item =
                add(parent, name + (is_library ? u" - GUID" : u"") + (value.empty() ? u"" : u" = " + value),
                    FACT);
            if (std::u16string library; is_library && !KXOLE_TypeLibPathOfClass(class_id, &library))
                add(item, u"TypeLib = " + library, FACT);
            else if (shr_names_equal(name, u"Korvex"))
                add_keys(item, path, class_id);
        }
    }

    void add_members(WsTreeHandle item, const Counted<ITypeInfo>& type, KXOLE_MEMBERS members, uint32_t title,
                     Image image) {
        static const std::u16string OF_ALL_OBJECTS[] = {u"GetIDsOfNames",    u"GetTypeInfo",    u"AddRef",
                                                        u"GetTypeInfoCount", u"QueryInterface", u"Invoke",
                                                        u"Release"};
        const std::span<const std::u16string> excluded =
            members == KXOLE_MEMBERS::Methods ? OF_ALL_OBJECTS : std::span<const std::u16string>();
        std::set<std::pair<std::u16string, std::u16string>> sorted; // by the name in lower case
        for (const std::u16string& declaration : KXOLE_EnumTypeInfoDecls(type, members, excluded)) {
            std::u16string name = name_in(declaration, members);
            std::ranges::transform(name, name.begin(), shr_lower_unit);
            sorted.emplace(name, declaration);
        }
        const WsTreeHandle category = sorted.empty() ? 0 : add(item, kx_message(title), image);
        for (const auto& [lowered, declaration] : sorted)
            paste_texts_[add(category, declaration, MEMBER)] = u"." + name_in(declaration, members);
    }

    const WsWindow tree_;
    const WsOwned images_{ws_create_image_list(WS_SMALL_ICON_SIZE)};
    std::map<WsTreeHandle, Filler> fillers_; // of the items that haven't been opened yet
    std::map<WsTreeHandle, std::u16string> paste_texts_;
};

thread_local std::map<WsWindow, std::shared_ptr<ClassTree>> loaded_trees;
thread_local std::optional<std::u16string> paste_text;

std::shared_ptr<ClassTree> classes_in(WsWindow tree) {
    const auto found = loaded_trees.find(tree);
    return found == loaded_trees.end() ? nullptr : found->second;
}

class Browser final : KXROI_DIALOG {
public:
    void show(WsWindow owner, const KX_GUID& class_id) {
        constexpr WsSize SIZE = {520, 420};
        if (!create(owner, kx_message(texts::ole_browser_caption), SIZE))
            return;
        const WsWindow tree = add_field(WS_TREE_VIEW_CLASS, TREE, {16, 16, 504, 366},
                                        TVS_HASBUTTONS | TVS_HASLINES | TVS_LINESATROOT | TVS_SHOWSELALWAYS);
        add_button(SHOW_PASTE_TEXT, {16, 378, 176, 404}, texts::ole_paste_text_button);
        add_answers(SIZE);
        if (!KXROI_FindListLoadTree(tree, 0, false, &class_id))
            run(TREE);
        KXROI_TreeViewCleanup(tree);
    }

private:
    enum : uint16_t { SHOW_PASTE_TEXT = 2134, TREE = 3107 };

    std::optional<intptr_t> on_message(const WsMessage& message) override {
        if (ws_notice_code(message) == TVN_ITEMEXPANDING)
            KXROI_TreeViewExpand(item(TREE), *ws_record<WsTreeNotify>(message.lparam));
        return std::nullopt;
    }

    void on_command(uint16_t id, uint16_t code) override {
        if (const char16_t* text = id == SHOW_PASTE_TEXT ? KXROI_TreeViewGetPasteText(item(TREE)) : nullptr)
            ws_message_box(window(), std::u16string(text), ws_window_text(window()), MB_OK);
        WsDialog::on_command(id, code);
    }
};

} // namespace

int32_t KXROI_FindListLoadTree(WsWindow tree, WsWindow second, bool reload, const KX_GUID* only) {
    constexpr int32_t NOT_RELOADED = -4011;
    for (const WsWindow each : {tree, second})
        ws_send(each, TVM_DELETEITEM, 0, TVI_ROOT);
    if (const int32_t failure = KXROI_EnsureApplication())
        return failure;
    if (reload)
        return KXROI_Pack(NOT_RELOADED, roi::no_start);
    const std::shared_ptr<ClassTree> classes = loaded_trees[tree] = std::make_shared<ClassTree>(tree);
    if (only)
        classes->reveal(*only);
    else
        classes->add_roots();
    ws_send(tree, TVM_SELECTITEM, TVGN_CARET, ws_send(tree, TVM_GETNEXTITEM, TVGN_ROOT));
    return 0;
}

void KXROI_TreeViewExpand(WsWindow tree, const WsTreeNotify& notification) {
    if (const std::shared_ptr<ClassTree> classes = classes_in(tree)) {
        classes->fill(notification.new_item.item);
        ws_send(tree, TVM_SELECTITEM, TVGN_CARET, notification.new_item.item);
    }
}

const char16_t* KXROI_TreeViewGetPasteText(WsWindow tree) {
    const std::shared_ptr<ClassTree> classes = classes_in(tree);
    paste_text = classes ? classes->paste_text(ws_send(tree, TVM_GETNEXTITEM, TVGN_CARET)) : std::nullopt;
    return paste_text ? paste_text->c_str() : nullptr;
}

void KXROI_TreeViewFreePasteText() {
    paste_text.reset();
}

void KXROI_TreeViewCleanup(WsWindow tree) {
    ws_send(tree, TVM_SETIMAGELIST, TVSIL_NORMAL, 0);
    loaded_trees.erase(tree);
    KXROI_TreeViewFreePasteText();
}

void KXROI_BrowseClasses(WsWindow owner, const KX_GUID& class_id) {
    Browser().show(owner, class_id);
}
