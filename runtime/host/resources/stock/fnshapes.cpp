// The shapes of which the stock pictures and icons are put together. Their style is flat: outlines of one
// pixel, pale fills, and colour where it carries meaning.
#include "host/resources/stock/fnsketch.h"

namespace {

// A name and the words that draw it. The words are read only when a sketch names the row, so a
// slip in one shows first when that shape is drawn. One blank parts two words, also where a
// literal runs over two source lines: the first half then ends with the blank, since the compiler
// joins the halves without adding one. Otherwise the "W1" and "O7.5,7.5,4.4" of "gear" would merge
// into a single word. A row may name rows above or below it, as the lookup runs over the finished
// table.
constexpr struct Shape {
    // The name has to survive the parsing in Hand. It can't begin with a capital or "+", which
    // Hand::draw() takes for a figure or a badge, and it can't be a colour of the palette, because
    // colours are tried first: a shape called "gold" would only change the colours and draw
    // nothing. Blanks, "@" and "^" would cut it short, and a "~" at its end would be taken off as
    // the sign for mirroring. Case counts, so names here are in small letters.
    const char* name;
    // A row starts with the colours and line width of whoever names it: "arrow" sets no colour and
    // is blue in "blue arrow^1", while "page" brings its own. What a row sets ends with it, so in
    // "text" the grey holds for the lines after "page" and not for the sheet. Later words cover
    // earlier ones: "gear" draws spokes 2.4 wide, over them a disc of radius 4.4, and a paper hole
    // of 1.8 last. A row must not lead back to itself through the shapes it names, since draw()
    // and draw_shape() would then call each other without end.
    const char* sketch;
} SHAPES[] = {
    // Marks. They fill the grid, so that they can be read as badges.
    {"plus", "green W2 L7.5,2,7.5,13 L2,7.5,13,7.5"},
    {"minus", "red W2 L2,7.5,13,7.5"},
    {"cross", "red W2 L3,3,12,12 L12,3,3,12"},
    {"tick", "green W2 L2,8,6,12,13,3"},
    {"play", "green P3,2,13,7.5,3,13"},
    {"halt", "red R3,3,12,12,1"},
    {"pause", "blue R3,2,5,13 R10,2,12,13"},
    {"dot", "red O7.5,7.5,5"},
    {"star", "amber/gold P7.5,1,9.4,5.6,14.3,6,10.6,9.2,11.7,14,7.5,11.4,3.3,14,4.4,9.2,0.7,6,5.6,5.6"},
    {"arrow", "W2 L2,7.5,13,7.5 L8.5,3,13,7.5,8.5,12"},
    {"east", "blue arrow"},
    {"south", "blue arrow^1"},
    {"west", "blue arrow^2"},
    {"north", "blue arrow^3"},
    {"chevron", "W2 L5.5,2.5,10.5,7.5,5.5,12.5"},
    {"wedge", "P4,3,11,7.5,4,12"},
    {"lens", "blue/sky O6,6,4.5 W2 L9.7,9.7,13.5,13.5"},
    {"pencil", "amber/gold P2,13,3,9.5,11,1.5,13.5,4,5.5,12 L9.5,3,12,5.5 ink P2,13,2.4,11.6,3.4,12.6"},
    {"gear", "ink W2.4 L7.5,1.5,7.5,13.5 L1.5,7.5,13.5,7.5 L3.3,3.3,11.7,11.7 L11.7,3.3,3.3,11.7 W1 "
             "O7.5,7.5,4.4 paper O7.5,7.5,1.8"},
    {"eye", "ink/paper O7.5,7.5,7,4.3 blue O7.5,7.5,2.2"},
    {"person", "blue/sky P2,14,2.5,11.5,5,9.5,10,9.5,12.5,11.5,13,14 O7.5,4.5,3"},
    {"bolt", "amber/gold P9,1,3,9,7,9,6,14,12,6,8,6"},
    {"cycle", "green W1.5 A7.5,7.5,5.5,5.5,195,330 L13,1.5,13,5.5,9,5.5 A7.5,7.5,5.5,5.5,15,150 "
              "L2,13.5,2,9.5,6,9.5"},
    {"back", "blue W1.5 L5.5,2,2,5.5,5.5,9 L2,5.5,9,5.5 A9,9.25,4,3.75,-90,90 L9,13,5,13"},
    {"enter", "blue W1.5 L13,3,13,9,2,9 L5.5,5.5,2,9,5.5,12.5"},
    {"question", "W1.5 A7.5,5.5,2.6,2.4,190,430 L8.3,7.8,7.5,8.5,7.5,9.3 L7.5,12,7.5,12.1"},
    {"help", "blue O7.5,7.5,6.5 paper question"},
    {"information", "blue O7.5,7.5,6.5 paper W2 L7.5,7.5,7.5,11 L7.5,4.2,7.5,4.3"},
    {"warning", "amber/gold P7.5,1.5,14.5,13,0.5,13 ink W1.5 L7.5,6,7.5,8.8 L7.5,11,7.5,11.1"},
    {"forbidden", "red/ W2 O7.5,7.5,6 L3.5,3.5,11.5,11.5"},
    {"target", "red/paper O7.5,7.5,6.5 O7.5,7.5,3.7 red O7.5,7.5,1"},
    {"lock", "ink W1.5 A7.5,5,3,3.3,180,360 L4.5,5,4.5,7 L10.5,5,10.5,7 W1 amber/gold R2,7,13,14,1 "
             "L7.5,9.5,7.5,11.5"},
    {"key", "amber W1.5 L7,8,13.5,1.5 L11,4,13.5,6.5 W1 amber/gold O4.7,10.3,3.6"},
    {"funnel", "blue/sky P1,2,14,2,9,8,9,14,6,12,6,8"},
    {"clock", "blue/paper O7.5,7.5,6.5 ink L7.5,3.5,7.5,7.5,10.5,9.5"},
    {"globe", "blue/sky O7.5,7.5,6.5 blue/ O7.5,7.5,2.8,6.5 L1,7.5,14,7.5"},
    {"flag", "red/rose P3,2,13,2,10.5,5.5,13,9,3,9 ink L3,1,3,14"},
    {"bug", "ink L1,6,4,7 L14,6,11,7 L1,10,14,10 L2,14,5,12 L13,14,10,12 L5,1,6,3 L10,1,9,3 O7.5,4.3,2 "
            "red/rose O7.5,9.5,4,4.5 L7.5,5,7.5,14"},
    {"pointer", "ink/paper P4,1,12,9,8.5,9.5,10.3,13.5,8.5,14.3,6.7,10.3,4,12.5"},
    {"spread", "L1,7.5,14,7.5 L3.5,5,1,7.5,3.5,10 L11.5,5,14,7.5,11.5,10"},
    {"move", "blue spread spread^1"},
    {"sum", "blue W1.5 L12,4,12,2,3,2,8,7.5,3,13,12,13,12,11"},
    {"hash", "blue W1.5 L6,2,4.5,13 L11,2,9.5,13 L2.5,5.5,13,5.5 L2,9.5,12.5,9.5"},
    {"equals", "blue W2 L3,5,12,5 L3,10,12,10"},
    {"dollar", "green W1.5 A7.5,5.2,3.3,2.3,340,90 A7.5,9.9,3.5,2.4,-90,160 L7.5,1,7.5,14"},
    {"percent", "blue/ W1.5 O4,4,2 O11,11,2 L12.5,2,2.5,13"},
    {"function", "violet W1.5 A7.5,4,2,2.5,300,180 L5.5,4,4.5,11 A2.5,11,2,2.5,0,110 L2.5,6,8,6 L9.5,8,14,13 "
                 "L14,8,9.5,13"},
    {"letter", "W1.5 L3,13,7.5,2,12,13 L4.7,9.3,10.3,9.3"},
    {"brackets", "violet W1.5 L5,2,2,2,2,13,5,13 L10,2,13,2,13,13,10,13"},
    {"code", "blue W1.5 L4.5,4,1,7.5,4.5,11 L10.5,4,14,7.5,10.5,11 ink L8.7,2.5,6.3,12.5"},
    {"link", "blue/ W1.5 R0.5,5,8.5,10,2.5 R6.5,5,14.5,10,2.5"},
    {"cube", "violet/lilac P7.5,1,13.5,4,13.5,11,7.5,14,1.5,11,1.5,4 L1.5,4,7.5,7,13.5,4 L7.5,7,7.5,14"},
    {"note", "ink/paper R2,1,13,14,1 L5,5,10,5 L5,10,10,10"},
    {"one", "blue O7.5,7.5,7 paper W1.4 L5.5,5.5,8,3.5,8,11.5"},
    {"two", "green O7.5,7.5,7 paper W1.4 A7.5,6,2.6,2.5,190,400 L9.5,7.6,5,11.3,10.3,11.3"},

    // Documents and where they are kept.
    {"page", "ink/paper P3,1,9,1,13,5,13,14,3,14 L9,1,9,5,13,5"},
    {"text", "page grey L5,7,11,7 L5,9,11,9 L5,11,9,11"},
    {"script", "page blue L5,7,8,7 L7,9,11,9 L5,11,8,11"},
    {"report", "page blue R5,9,6,12 green R8,7,9,12 amber L11,10,11,12"},
    {"pages", "ink/paper R1,1,9,11,1 blue/sky R6,4,14,14,1"},
    {"folder", "amber/gold P1,2,6,2,7.5,4,14,4,14,13,1,13 L1,6,14,6"},
    {"opened", "amber/paper P1,2,5,2,6.5,4,12,4,12,13,1,13 amber/gold P3.5,7,15,7,12,13,1,13"},
    {"disk", "blue P1,1,12,1,14,3,14,14,1,14 paper R4,1.5,10,5 sky R4,9,11,13.5 blue L9,2,9,4"},
    {"clipboard", "amber/gold R2,2,13,14,1 ink/paper R5,1,10,4,1"},
    {"paste", "clipboard ink/paper R7,6,14,15 grey L9,9,12,9 L9,12,12,12"},
    {"books", "blue/sky R1,2,4,13 green/mint R5,4,8,13 amber/gold P9,4,11.8,3,14.7,12,11.9,13"},
    {"book", "blue/paper P1,3,5,2.5,7.5,4,10,2.5,14,3,14,12,10,11.5,7.5,13,5,11.5,1,12 L7.5,4,7.5,13"},
    {"tray", "ink L1,9,1,14,14,14,14,9"},
    {"inbox", "tray blue arrow^1@2,0,0.75"},
    {"outbox", "tray green arrow^3@2,0,0.75"},
    {"printer", "ink/paper R4,1,11,5 ink/mist R1,5,14,11,1 ink/paper R4,9,11,14 green L12,7,12.1,7"},
    {"bin", "ink/mist P3,4,12,4,11,14,4,14 L1.5,4,13.5,4 L5.5,4,6,1.5,9,1.5,9.5,4 L6,7,6,11 L9,7,9,11"},
    {"box", "amber/gold R2,5,13,14 R1,2,14,5 L6,8,9,8"},
    {"mail", "blue/sky R1,3,14,12,1 L1.5,3.5,7.5,8.5,13.5,3.5"},
    {"bubble", "blue/sky P1,2,14,2,14,11,7,11,4,14,4,11,1,11"},

    // Data.
    {"database", "blue/sky O7.5,12,5.5,2 sky R2,3,13,12 blue/paper O7.5,3,5.5,2 L2,3,2,12 L13,3,13,12 "
                 "A7.5,7.5,5.5,2,0,180"},
    {"server", "ink/mist R1,2,14,7,1 R1,8,14,13,1 green W1.5 L4,4.5,4.1,4.5 L4,10.5,4.1,10.5"},
    {"sheet", "ink/paper R1,2,14,13 blue R1,2,14,4"},
    {"table", "sheet grey L2,7,13,7 L2,10,13,10 L5,5,5,12 L10,5,10,12"},
    {"rowboard", "sheet gold R2,8,13,9 grey L3,6,12,6 L3,11,12,11"},
    {"tables", "table@0,0,0.7 table@5,5,0.7"},
    {"column", "table blue/sky R5,4,10,13"},
    {"form", "sheet ink L3,7,5,7 L3,10,5,10 sky R7,6.5,12,7.5 R7,9.5,12,10.5"},
    {"pipeline", "database@-1,0,0.6 database@7.5,6.5,0.6 green W1.5 L9,3,12,3,12,5 L3,11,3,13,6,13"},
    {"structure", "ink L4,4,4,12,8,12 L4,7,8,7 blue/sky R1,1,7,4 green/mint R8,6,14,8 R8,11,14,13"},
    {"bars", "blue R2,8,4,13 green R7,3,9,13 amber R12,6,14,13 ink L0,14,15,14"},
    {"sort", "blue W1.5 L3,2,3,13 L0.8,10.5,3,13,5.2,10.5 ink W1 L8,3,9,3 L8,6,11,6 L8,9,13,9 L8,12,15,12"},
    {"overlap", "blue/sky O5,7.5,4.5 green/ O10,7.5,4.5"},
    {"rows", "ink L1,2,14,2 L1,5,10,5 L1,8,14,8 L1,11,10,11 L1,14,14,14"},
    {"list", "blue W2 L2,3,2.1,3 L2,8,2.1,8 L2,13,2.1,13 ink W1 L5,3,14,3 L5,8,14,8 L5,13,14,13"},

    // Windows and controls.
    {"window", "ink/paper R1,2,14,13,1 blue R1,2,14,4,1"},
    {"application", "window green R4,7,6,10 amber R9,7,11,10"},
    {"screen", "ink/sky R1,2,14,11,1 L7.5,11,7.5,14 L4,14,11,14"},
    {"console", "ink R1,2,14,13,1 paper L4,5,6.5,7.5,4,10 L8,10,11,10"},
    {"menu", "blue R1,1,14,3 ink/paper R3,3,12,14 L5,6,10,6 L5,9,10,9 L5,12,8,12"},
    {"frame", "ink/paper R1,1,14,14,1"},
    {"field", "ink/paper R0,4,15,11,1"},
    {"button", "ink/mist R0,4,15,11,2 ink L4,7.5,11,7.5"},
    {"picture", "ink/sky R1,2,14,13,1 green P2,12,6,7,9,10.5,10.5,9,13,12 amber O11,5,1"},
    {"picturebutton", "ink/mist R0,2,15,13,2 picture@2.5,2.5,0.69"},
    {"checkbox", "blue R2,2,13,13,2 paper W1.5 L4.5,8,6.7,10,10.5,5.3"},
    {"radio", "blue/paper O7.5,7.5,6 blue O7.5,7.5,2.7"},
    {"label", "ink letter"},
    {"groupbox", "ink L3,3,1,3,1,13,14,13,14,3,11,3 blue W2 L5.5,3,8.5,3"},
    {"line", "blue W1.5 L2,13,13,2"},
    {"oval", "blue/sky O7.5,7.5,6.5,5"},
    {"rectangle", "blue/sky R1,3,14,12"},
    {"rounded", "blue/sky R1,3,14,12,3"},
    {"edit", "field blue L3,6,3,9 grey L6,8,11,8"},
    {"mask", "field blue W1.5 L3,8.5,4,8.5 L7,8.5,8,8.5 L11,8.5,12,8.5"},
    {"lines", "frame grey L4,4,11,4 L4,7,11,7 L4,10,8,10 blue L10,9,10,12"},
    {"richtext", "frame red letter@2,1,0.5 grey L10,4,12,4 L10,7,12,7 blue L4,11,12,11"},
    {"scrollbar", "ink/mist R0,5,15,10,1 grey R6,7,9,8 ink L3,6.5,2,7.5,3,8.5 L12,6.5,13,7.5,12,8.5"},
    {"progress", "ink/paper R0,5,15,10,1 green R2,7,9,8"},
    {"trackbar", "grey W2 L1,7.5,14,7.5 W1 blue R5,3,8,12,1"},
    {"listbox", "frame blue R3,6,12,8 grey L3,4,12,4 L3,11,12,11"},
    {"dropdown", "ink/paper R1,5,12,14 R1,1,14,5 blue P10,2.5,12,2.5,11,3.7 grey L3,8,10,8 L3,11,10,11"},
    {"swatches", "green R3,4,4,5 amber R3,9,4,10 grey L7,5,11,5 L7,10,11,10"},
    {"picturelist", "frame swatches"},
    {"picturedropdown", "dropdown green R3,7.5,4,8.5 amber R3,10.5,4,11.5"},
    {"listview", "frame blue R4,4,6,6 green R9,4,11,6 amber R4,9,6,11 violet R9,9,11,11"},
    {"tree", "frame grey L4,5,4,11,7,11 L4,8,7,8 amber R3,3,5,5 blue L9,8,12,8 L9,11,12,11"},
    {"tab", "ink/mist R7,2,13,5 ink/paper P1,2,7,2,7,5,14,5,14,13,1,13 blue L1,2,7,2"},
    {"embedded", "frame violet/lilac R4,4,9,9 amber/gold O9.5,9.5,2.5"},
    {"textlink", "blue letter@1.5,0,0.8 L2,14,13,14"},
    {"picturelink", "picture +link"},
    {"calendar",
     "ink/paper R1,2,14,14,1 red R1,2,14,5,1 ink L4,1,4,3 L11,1,11,3 grey L4,8,5,8 L7,8,8,8 L10,8,11,8 "
     "L4,11,5,11 blue R7,10.5,8,11.5"},
    {"film", "ink R1,2,14,13,1 sky R5,3,10,12 paper L3,4,3,4.5 L3,7.2,3,7.8 L3,10.5,3,11 L12,4,12,4.5 "
             "L12,7.2,12,7.8 L12,10.5,12,11"},
    {"stroke", "blue W1.5 A4.5,8,2,3,160,360 A8.5,8,2,3,180,20"},

    // Layout.
    {"ruled", "grey L4,5,11,5 L4,8,11,8 L4,11,8,11"},
    {"aligned", "blue/sky R3,3,13,6 green/mint R3,9,9,12 ink L1,1,1,14"},
    {"centred", "ink L7.5,0,7.5,15 blue/sky R2,3,13,6 green/mint R4,9,11,12"},
    {"spaced", "blue/sky R1,3,4,12 R11,3,14,12 ink L6,7.5,9,7.5"},
    {"sized", "ink L0,3,0,12 L15,3,15,12 blue spread@1.5,1.5,0.81"},
    {"slide", "blue/sky R1,2,4,13 green arrow^2@5.5,3,0.62"},
    {"step", "ink O7.5,13,1.4"},
    {"watch", "ink/sky O3.7,10,2.8 O11.3,10,2.8 L6.5,9.5,8.5,9.5 L1,9,3,3,5,3 L14,9,12,3,10,3"},
    {"build", "amber/gold R1,9,7,14 R8,9,14,14 blue/sky R4,3,11,8"},
};

} // namespace

// Hand::draw_shape() asks with the bare name: it has cut off the place after "@", the sign "~" and
// the quarters after "^" before. Nothing is remembered between calls, so each naming costs a walk
// through the table, and a badge costs two, one for its halo and one for itself. "text +pencil"
// therefore looks up "text", the "page" inside it, and "pencil" twice. The text returned is a
// literal that lives as long as the program, so callers keep the pointer freely and release
// nothing.
const char* FN_FindShape(std::string_view name) {
    // The projection hands over each row's name, and comparing it with a string_view compares the
    // characters, not the addresses. The view carries its own length, which matters because it is
    // mostly a piece cut out of a longer sketch, such as "page" out of "page grey L5,7,11,7", with
    // no zero behind it. The first match wins, so a second row of the same name would never be
    // reached. As the table is a plain array, the result is a plain pointer.
    const Shape* shape = std::ranges::find(SHAPES, name, &Shape::name);
    // For an unknown name the pointer stands one past the last row and must not be read, hence the
    // test before the sketch is taken. An empty name ends here too, since no row has one.
    // draw_shape() asserts that it didn't get null.
    return shape == std::end(SHAPES) ? nullptr : shape->sketch;
}
