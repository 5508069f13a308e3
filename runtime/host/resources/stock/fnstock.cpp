/*
 * Holds the tables of stock icons and cursors and finds their rows by name. A row either carries a
 * sketch in the language of FN_DrawSketch() or leaves it null and goes by an id of the window
 * layer. The lookups take the table as a span, so the same search serves any table of such rows.
 */
#include "host/resources/stock/fnstock.h"

#include "shr/text/shr_text.h"

namespace {

// Ids are not unique here: "Hand!", "StopSign!" and "Error!" share one, so an id doesn't lead back
// to a single name.
constexpr FN_STOCK_ROW ICONS[] = {
    {u"AppRectangle!", nullptr, IDI_APPLICATION},
    {u"Hand!", nullptr, IDI_HAND},
    {u"StopSign!", nullptr, IDI_HAND},
    {u"Error!", nullptr, IDI_HAND},
    {u"Question!", nullptr, IDI_QUESTION},
    {u"Exclamation!", nullptr, IDI_EXCLAMATION},
    {u"Warning!", nullptr, IDI_EXCLAMATION},
    {u"Asterisk!", nullptr, IDI_ASTERISK},
    {u"Information!", nullptr, IDI_ASTERISK},
    {u"WinLogo!", nullptr, IDI_WINLOGO},
    {u"Application5!", "application", 1000},
    {u"Window!", "window", 1002},
    {u"Menu5!", "menu", 1004},
    {u"Structure5!", "structure", 1008},
    {u"Function!", "function", 1018},
    {u"UserObject5!", "cube", 1022},
    {u"Form!", "form", 1030},
    {u"DosEdit5!", "text +pencil", 1052},
    {u"Project!", "folder +gear", 1076},
    {u"WebKXWizard!", "globe +star", 1100},
    {u"OleGenReg!", "embedded +gear", 1102},
    {u"Database!", "database", 1014},
    {u"Query5!", "database +lens", 1032},
    {u"DataPipeline!", "pipeline", 1064},
    {u"Library5!", "books", 1020},
    {u"CreateLibrary5!", "books +plus", 1610},
    {u"LibraryList5!", "books +note", 1118},
    {u"Debug5!", "bug", 1026},
    {u"Rowboard5!", "rowboard", 1006},
    {u"Report5!", "report", 1034},
    {u"RunReport5!", "report +play", 1060},
    {u"LibraryOpen!", "book", 1636},
    {u"DisplayCurrentLibrary!", "books +eye", 1638},
    {u"AppIcon!", nullptr, IDI_WINLOGO},
    {u"ZephraProfile!", "database +person", 1126},
    {u"ServerProfile!", "server +person", 1164},
    {u"NimbrelProfile!", "globe +person", 1166},
};

constexpr FN_STOCK_ROW CURSORS[] = {
    {u"Arrow!", nullptr, IDC_ARROW},
    {u"IBeam!", nullptr, IDC_IBEAM},
    {u"HourGlass!", nullptr, IDC_WAIT},
    {u"Cross!", nullptr, IDC_CROSS},
    {u"UpArrow!", nullptr, IDC_UPARROW},
    {u"Size!", nullptr, IDC_SIZEALL},
    {u"Icon!", nullptr, IDC_ARROW},
    {u"SizeNWSE!", nullptr, IDC_SIZENWSE},
    {u"SizeNESW!", nullptr, IDC_SIZENESW},
    {u"SizeWE!", nullptr, IDC_SIZEWE},
    {u"SizeNS!", nullptr, IDC_SIZENS},
    {u"NoPointer!", nullptr, IDC_NO},
    {u"AppStarting!", nullptr, IDC_APPSTARTING},
    {u"Help!", nullptr, IDC_HELP},
    {u"HyperLink!", nullptr, FN_LINK_CURSOR_ID},
};

} // namespace

std::span<const FN_STOCK_ROW> FN_ResGetIconTable() {
    return ICONS;
}

std::span<const FN_STOCK_ROW> FN_ResGetCursorTable() {
    return CURSORS;
}

const FN_STOCK_ROW* FN_FindStock(std::span<const FN_STOCK_ROW> table, std::u16string_view name) {
    // Names without the mark are no stock names and are turned away before the table is searched.
    if (!name.ends_with(u'!'))
        return nullptr;
    const auto row =
        std::ranges::find_if(table, [&](auto& each) { return shr_names_equal(each.name, name); });
    // The pointer leads into the caller's table and is valid as long as that is.
    return row == table.end() ? nullptr : &*row;
}

uint16_t FN_FindStockId(std::span<const FN_STOCK_ROW> table, std::u16string_view name) {
    const FN_STOCK_ROW* row = FN_FindStock(table, name);
    // The id is cut to 16 bits, so ids in the tables must stay below 65536. A row that left its id
    // at 0 would look like an unknown name.
    return row ? row->id : 0;
}

uint16_t FN_ResGetCursorID(std::u16string_view name) {
    return FN_FindStockId(CURSORS, name);
}
