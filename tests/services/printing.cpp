// Pages are read back by poppler. CUPS is stood in for.
#include "os/os_library.h"
#include "services/application.h"
#include "shr/printing/shr_print.h"
#include "shr/printing/shr_spooler.h"
#include "support/window_test.h"
#include "ws/draw/ws_picture.h"
#include "ws/draw/ws_text.h"

#include <regex>

namespace {

// Where a word begins, in thousandths of an inch.
WsPoint place_of(const std::string& word, const std::string& file, int page) {
    // The page is given as both first and last, so coordinates from other pages can't answer. The
    // file name stands in single quotes because names such as "_Report 1.pdf" contain a space.
    const std::string number = std::to_string(page);
    const std::string boxes =
        Command("pdftotext -bbox -f " + number + " -l " + number + " '" + file + "' -").rest();
    std::smatch found;
    // The word must fill everything between its tags, so "line1" is not found in "line10". It goes
    // into the pattern unescaped: a caller who wants a literal dot has to write it as "20\\.000".
    // Only the first match counts. A word that is not on the page gives -1000 for both
    // coordinates, which is why tests compare with 0 to learn whether a word is there at all.
    if (!std::regex_search(boxes, found,
                           std::regex("xMin=\"([-.0-9]+)\" yMin=\"([-.0-9]+)\"[^>]*>" + word + '<')))
        return {-1000, -1000};
    // PDF coordinates are in points, 72 to the inch: an xMin of 72 becomes 1000, and a yMin of 36
    // becomes 500. The cast drops the fraction, so comparisons need a little tolerance.
    return {static_cast<int32_t>(std::stod(found[1]) * 1000 / 72),
            static_cast<int32_t>(std::stod(found[2]) * 1000 / 72)};
}

// The first page with 100 pixels to the inch.
WsSurface picture_of(const std::string& file) {
    // A pixel is 10 thousandths of an inch here, so something printed at 1000, 3500 is looked for
    // at 100, 350. Each call writes the same page.png, so the picture is read before another call
    // can replace it.
    Command("pdftoppm -png -r 100 -singlefile '" + file + "' page").rest();
    // With KX_PICTURES set to a folder, a copy named after the PDF stays there for a person to
    // look at. No check depends on it.
    if (const char* folder = std::getenv("KX_PICTURES"))
        Command("cp page.png '" + std::string(folder) + '/' + file + ".png'").rest();
    return WsPicture::from_file(u"page.png").value().image();
}

using Printing = ApplicationTest;

// One script goes through the drawing functions on page 1, then lets 100 lines run over the end of
// page 2. The checks then read the PDF in three ways: its structure, the places of its words and
// the colors of its pixels.
TEST_F(Printing, ScriptsPrintPagesThatReadBack) {
    write("red.png", ws_encode_png(WsSurface({48, 48}, ws_pixel(ws_rgb(255, 0, 0)))));
    build("app", R"(long job, i
        job = PrintOpen("../Report 1")
        PrintDefineFont(job, 1, "Times New Roman", -24, 700, default!, roman!, false, true)
        PrintText(job, "Heading", 1000, 500, 1)
        PrintDefineFont(job, 2, "ＭＳ 明朝", -10, 400, fixed!, roman!, false, false)
        PrintText(job, "株式会社", 4000, 500, 2)
        PrintText(job, "請求書", 1000, 1000)
        say(PrintX(job) = 1000 + PrintWidth(job, "請求書") and PrintY(job) = 1000)
        Print(job, 3000, "tabbed", 5000)
        Print(job, "beside")
        say(PrintX(job) = 250 and PrintY(job) = 1000 + PrintSetFont(job, 0))
        PrintLine(job, 1000, 1500, 7000, 1500, 40)
        PrintRect(job, 1000, 2000, 1500, 1000, 40)
        PrintRoundRect(job, 3000, 2000, 1500, 1000, 200, 200, 20)
        PrintOval(job, 5000, 2000, 1500, 1000, 10)
        PrintBitmap(job, "red.png", 1000, 3500, 0, 0)
        PrintBitmap(job, "red.png", 1000, 11000, 200, 100)
        Open(w_blue)
        say(w_blue.Print(job, 3000, 3500))
        say(PrintScreen(job, 1000, 6000, 5000, 4000))
        Close(w_blue)
        PrintPage(job)
        for i = 1 to 100
            Print(job, 500, "line" + String(i))
        next
        ChangeDirectory("/") // as the dialogs for files do
        say(PrintClose(job))
        Print(PrintOpen("forgotten"), "text"))",
          {{"w_blue.srw", R"(global type w_blue from window
        integer width = 768
        integer height = 341
        long backcolor = 16711680
        boolean border = false
        boolean titlebar = false
        boolean resizable = false
        end type
        type cb_1 from commandbutton within w_blue
        integer x = 100
        integer y = 60
        integer width = 400
        integer height = 100
        string text = "OK 確定"
        end type)"}});
    // The five answers are, in order: the cursor after a text at a given place, the cursor after a
    // finished line, the window, the screen and the closing of the job.
    EXPECT_EQ(run("./app"), "true|true|1|1|1");
    const std::string file = "_Report 1.pdf";
    // This one name holds three rules. The "../" of the title becomes "_", so a title can't lead
    // out of the folder. The file lands where the application began, although the script has
    // changed to "/" before closing. The job "forgotten", which is never closed, leaves no file.
    EXPECT_EQ(Command("ls *.pdf").rest(), file);
    // The paper is 8268 by 11693 thousandths of an inch: 8268 * 72 / 1000 = 595.296 points, and
    // 11693 gives 841.896.
    EXPECT_EQ(Command("pdfinfo *.pdf | grep -E '^Page(s| size)' | tr -s ' '").rest(),
              "Pages: 3|Page size: 595.296 x 841.896 pts (A4)");

    // Column 4 is the width of an image and column 11 its object number. The script prints red.png
    // twice, at two sizes, and both must refer to one object, so that a repeated picture is stored
    // once.
    EXPECT_EQ(Command("pdfimages -list *.pdf | awk '$4 == 48 {print $11}' | uniq | wc -l").rest(), "1");
    EXPECT_NE(Command("pdffonts *.pdf").rest().find("UDMincho"), std::string::npos);

    // "tabbed" starts at 3000 and takes the cursor on to 5000, where "beside" then begins on the
    // same line. "line1" shows that a new page starts 250 down, whatever the cursor was on the
    // page before.
    const std::tuple<const char*, int, WsPoint> words[] = {{"Heading", 1, {1000, 500}},
                                                           {"請求書", 1, {1000, 1000}},
                                                           {"tabbed", 1, {3000, 1000}},
                                                           {"beside", 1, {5000, 1000}},
                                                           {"line1", 2, {500, 250}}};
    for (const auto& [word, page, place] : words) {
        EXPECT_NEAR(place_of(word, file, page).x, place.x, 2) << word;
        EXPECT_NEAR(place_of(word, file, page).y, place.y, 20) << word;
    }
    // No PrintPage comes between the hundred lines, so finding the last of them on page 3 shows
    // that a full page is followed by a new one by itself.
    EXPECT_NEAR(place_of("line100", file, 3).x, 500, 2);

    constexpr WsColor BLACK = ws_rgb(0, 0, 0), WHITE = ws_rgb(255, 255, 255), RED = ws_rgb(255, 0, 0),
                      BLUE = ws_rgb(0, 0, 255);
    // The probes lie on both sides of edges. The bitmap has 48 pixels, which at 96 to the inch are
    // 500 thousandths: from 1000 it ends at 1500, so pixel 148 is red and 152 white. The blue
    // window starts at 300, 350 and is 2 inches by 1, so it ends at 500, 450: 494 is blue, 503 is
    // white, and so is 453 downwards.
    const std::pair<WsPoint, WsColor> probes[] = {
        {{400, 150}, BLACK}, {{100, 250}, BLACK}, {{150, 250}, WHITE}, {{148, 398}, RED},
        {{152, 398}, WHITE}, {{494, 444}, BLUE},  {{503, 444}, WHITE}, {{494, 453}, WHITE}};
    const WsSurface page = picture_of(file);
    for (const auto& [point, color] : probes)
        EXPECT_EQ(page.color_at(point), color) << point;
    EXPECT_GT(ws_blue(page.color_at({105, 630})), 250); // the window on the screen, which is smoothed
    EXPECT_LT(ws_red(page.color_at({105, 630})), 5);
}

// Covers paging in both directions: down through the rows, and across when the columns are wider
// than the paper. The same rowboard is printed as a job of its own and inside a job that already
// has a cover.
TEST_F(Printing, RowboardsBreakBetweenTheirRowsAndColumns) {
    build("app", R"(n_items items
        long job, i
        items = create n_items
        items.dataobject = "d_items"
        for i = 1 to 90
            items.ImportString(String(i) + "~t商品" + String(i) + "~tcity" + String(Int(i / 38)) + "~t" + String(i * 20.5) + "~tnote" + String(i))
        next
        items.GroupCalc()
        say(items.Print())
        items.Modify("note.width = 2400")
        job = PrintOpen("wide")
        Print(job, "Cover")
        items.job = job
        say(PrintRowboard(job, items))
        Print(job, "Closing")
        say(PrintClose(job))
        items.dataobject = "d_high"
        for i = 1 to 12
            items.ImportString("row" + String(i + 10) + "~t2024-03-" + String(i + 10))
        next
        items.SetDetailHeight(1, 1, 9000)
        say(items.Print())
        Open(w_right)
        w_right.rb.ImportString("aligned")
        say(w_right.rb.Print())
        Close(w_right))",
          {{"w_right.srw", R"(global type w_right from window
        end type
        type rb from rowboard within w_right
        boolean righttoleft = true
        string dataobject = "d_right"
        end type)"},
           {"d_right.srd", "rowboard 1\nfield name string"},
           {"n_items.sru", R"(global type n_items from datastore
        end type
        type variables
        long job
        end variables
        event printpage; PrintText(job, "sheet" + String(pagenumber), 750, 11200); end event)"},
           {"d_items.srd", R"text(rowboard 1
        field id long, title "Number"
        field name string, title "Name"
        field city string, title "City"
        field price decimal 2, title "Price", shown "#,##0.00"
        field note string, title "Remark"
        formula part decimal 2, is "sum(price)", in group 1, title "Part", shown "#,##0.00"
        formula total decimal 2, is "sum(price)", in foot, title "Total", shown "#,##0.00"
        group city
        )text"},
           {"d_high.srd", R"text(rowboard 1
        field name string, width 1700
        field day date, hidden
        formula one string, is "'one'", in foot, width 800
        formula two string, is "'two'", in foot, width 800
        formula three string, is "'three'", in foot, width 800
        chart left column, category day, value "1"
        chart middle column, category day, value "1"
        chart right column, category day, value "1"
        )text"}});
    EXPECT_EQ(run("./app"), "1|1|1|1|1");
    // pdftotext ends each page with a form feed, and awk takes that as its record separator, so
    // the record number is the page number. The word is an awk pattern: "Cover|Closing" finds the
    // pages of either.
    const auto pages_with = [](const char* file, const std::string& word) {
        return Command("pdftotext " + std::string(file) + " - | awk -v RS='\\f' '/" + word + "/ {print NR}'")
            .rest();
    };
    EXPECT_EQ(pages_with("d_items.pdf", "Number"), "1|2|3");
    // The city is Int(i / 38), so rows 1 to 37 make the first group, and note37 is its last row.
    EXPECT_EQ(pages_with("d_items.pdf", "note37"), "1");
    EXPECT_EQ(pages_with("d_items.pdf", "note90"), "3");
    // The prices are i * 20.5 for i from 1 to 90, so the total is 20.5 * 4095 = 83,947.50. It
    // belongs to the foot and so appears on the last page only.
    EXPECT_EQ(pages_with("d_items.pdf", "83,947.50"), "3");
    // The wider note column no longer fits beside the others, so each of the three pages of rows
    // takes two sheets: 1 cover + 3 * 2 sheets + 1 closing page = 8. The sheets of one page of
    // rows follow each other, which puts "Number" on 2, 4 and 6 and "Remark" on 3, 5 and 7.
    EXPECT_EQ(pages_with("wide.pdf", "Cover|Closing"), "1|8");
    EXPECT_EQ(pages_with("wide.pdf", "Number"), "2|4|6");
    // In the event, pagenumber counts the sheets of the rowboard and not the pages of the job: the
    // cover is page 1, so sheet 3 is page 4.
    EXPECT_EQ(pages_with("wide.pdf", "sheet3"), "4");
    EXPECT_EQ(pages_with("wide.pdf", "Remark"), "3|5|7");
    EXPECT_NEAR(place_of("Remark", "wide.pdf", 3).x, 800, 50);
    EXPECT_EQ(pages_with("d_high.pdf", "row11"), "1");
    EXPECT_EQ(pages_with("d_high.pdf", "two"), "3");
    // The slashes are escaped because the word ends up between the slashes of an awk pattern. The
    // field for the day is hidden, so the date can only come from the axis of a chart.
    EXPECT_EQ(pages_with("d_high.pdf", "2024\\/03\\/11"), "3");
    EXPECT_GT(place_of("three", "d_high.pdf", 4).x, 2000);
    // The text stands near the right edge because the control, and not the rowboard definition, is
    // set to righttoleft. The file takes its name from the dataobject.
    EXPECT_GT(place_of("aligned", "d_right.pdf", 1).x, 6000);
    picture_of("d_items.pdf");
}

// The letterhead is on the first page, so that the next ones have more room.
TEST_F(Printing, LettersWrapTheirFieldsAndGoOnWhereTheLastPageHasEnded) {
    write("red.png", ws_encode_png(WsSurface({48, 48}, ws_pixel(ws_rgb(255, 0, 0)))));
    write("wide.html", "<img src='red.png' width=3000 height=1000>");
    // The field gets 20 copies of a text of 23 characters, far more than one line holds. In the
    // header, "~r~nhead" has 6 characters, so Fill gives 12 lines on page 1, 6 on page 2 and 4 on
    // page 3. The room for the body therefore differs from page to page, and the text has to go on
    // exactly where the page before stopped.
    build("app", "Open(w_letter)", {{"w_letter.srw", R"(global type w_letter from window
        end type
        event open; long i
        string words
        rte.InputFieldInsert("matter")
        rte.InputFieldChangeData("matter", Fill("one word after another ", 23 * 20) + "closing")
        for i = 1 to 120
            rte.ReplaceText("~r~nline" + String(i))
        next
        for i = 1 to 2000
            words += "word" + String(i) + " "
        next
        rte.ReplaceText("~r~n" + words)
        rte.ShowHeadFoot(true, true); rte.InputFieldInsert("head")
        PrintSetPrinter("PDF")
        say(rte.Print(1, "", true, false))
        rte.rightmargin = 1000
        rte.InsertDocument("wide.html", true)
        say(rte.SaveDocument("wide.pdf"))
        Close(this)
        end event
        type rte from richtextedit within w_letter
        boolean headerfooter = true
        string documentname = "letter"
        end type
        event printheader
        InputFieldChangeData("head", "page" + String(currentpage) + Fill("~r~nhead", 6 * 12 / currentpage))
        rightmargin = 500 * currentpage // for the next letter
        end event)"}});
    EXPECT_EQ(run("./app"), "1|1");
    const std::string lines = "pdftotext letter.pdf - | grep -o 'line[0-9]*' | ";
    // The first count shows that no line is lost at a page break. The second drops neighbours that
    // are equal, so a line printed at the end of one page and again at the start of the next would
    // make it smaller than 120.
    EXPECT_EQ(Command(lines + "wc -l").rest(), "120");
    EXPECT_EQ(Command(lines + "uniq | wc -l").rest(), "120");
    // These words are one long paragraph, so the page breaks fall inside it and not between
    // paragraphs.
    EXPECT_EQ(Command("pdftotext letter.pdf - | grep -oE 'word[0-9]+' | wc -l").rest(), "2000");
    EXPECT_GT(place_of("closing", "letter.pdf", 1).y, 0);
    // The paper is 8268 wide, so 7268 is one inch from its right edge. Without wrapping, the end
    // of the field would lie beyond it.
    EXPECT_LT(place_of("closing", "letter.pdf", 1).x, 7268);
    const WsSurface page = picture_of("wide.pdf"); // The picture is as wide as the text, and keeps its shape.
    // With a right margin of 1000 the text ends at 7268, which is pixel 727: 720 is red and 735
    // white. The picture was declared 3000 by 1000 and is scaled down to the text, so its height
    // must shrink too: row 250 is still inside it and row 400 below it.
    const std::pair<WsPoint, WsColor> probes[] = {{{720, 200}, ws_rgb(255, 0, 0)},
                                                  {{735, 200}, ws_rgb(255, 255, 255)},
                                                  {{400, 250}, ws_rgb(255, 0, 0)},
                                                  {{400, 400}, ws_rgb(255, 255, 255)}};
    for (const auto& [point, color] : probes)
        EXPECT_EQ(page.color_at(point), color) << point;
}

// Rows grow with their wrapped text, unless a script has set their height, and a row may be longer
// than a page. On a page that continues a group, the name of the group stands where the first page
// has the column titles.
TEST_F(Printing, RowsHoldTheirTextsAndNextPagesNameTheirGroups) {
    build("app", R"(datastore visits
        long i, length
        visits = create datastore
        visits.dataobject = "d_visits"
        for i = 1 to 60
            length = 400
            if i = 3 then length = 12000 // It needs several pages.
            visits.ImportString("Elm Street~t1~tbell" + String(i) + Fill(" and so on", length) + " end" + String(i))
        next
        visits.GroupCalc()
        visits.SetDetailHeight(2, 2, 80)
        say(visits.Print()))",
          {{"d_visits.srd", R"text(rowboard 1
        field street string, hidden
        field hours long, width 300
        field note string, width 1200
        formula total long, is "sum(hours)", in group 1, title "Total"
        group street
        )text"}});
    EXPECT_EQ(run("./app"), "1");
    const std::string file = "d_visits.pdf";
    EXPECT_GT(place_of("end1", file, 1).y, place_of("bell1", file, 1).y + 500);
    EXPECT_GT(place_of("bell2", file, 1).y, place_of("end1", file, 1).y);
    EXPECT_LT(place_of("end2", file, 1).y, 0) << "a script has given it the height of one line";
    // Of the 60 rows only row 2 loses its end, since its height is fixed at 80, which leaves 59.
    // Row 3 counts as well, so a text that spans several pages is printed to its end.
    EXPECT_EQ(Command("pdftotext " + file + " - | grep -o 'end[0-9]*' | sort | uniq | wc -l").rest(), "59");
    EXPECT_GT(place_of("Total", file, 1).y, 0);
    EXPECT_GT(place_of("Elm", file, 2).y, 0);
    EXPECT_LT(place_of("Total", file, 2).y, 0);
}

// The columns add up to 3000 units at first, which is shrunk to fit one page. With the city at
// 1800 they are 3800, which is too much to shrink, and a second page is used.
TEST_F(Printing, RowboardsThatAreALittleTooWideFitThePaper) {
    build("app", R"(datastore deeds
        deeds = create datastore
        deeds.dataobject = "d_deeds"
        deeds.ImportString("1~tAda~tEmden")
        say(deeds.Print())
        deeds.Modify("city.width = 1800")
        say(deeds.Print()))",
          {{"d_deeds.srd", R"text(rowboard 1
        field id long, width 200
        field name string, width 1800
        field city string, width 1000
        formula top string, is "'Deeds of the year ' + string(id)", in head
        )text"}});
    EXPECT_EQ(run("./app"), "1|1");
    // The shell sorts "d_deeds (2).pdf" before "d_deeds.pdf", because a space comes before a dot.
    // The second print, with its 2 pages, is therefore listed first.
    EXPECT_EQ(Command("for file in *.pdf; do pdfinfo \"$file\" | grep Pages; done | tr -s ' '").rest(),
              "Pages: 2|Pages: 1");
    EXPECT_LT(place_of("Emden", "d_deeds.pdf", 1).x, 7500);
    EXPECT_GT(place_of("year", "d_deeds.pdf", 1).x, 1200); // beyond the column of its field
}

// The two columns don't fit side by side, so the price goes to page 2. Its total and even the long
// title of that total must go along, and not start on page 1 where there would be room to the
// left. A negative place means that the word is not on the page.
TEST_F(Printing, ATotalIsOnThePageOfItsColumnAlone) {
    build("app", R"(datastore sales
        sales = create datastore
        sales.dataobject = "d_sales"
        sales.ImportString("much~t5")
        say(sales.Print()))",
          {{"d_sales.srd", R"text(rowboard 1
        field note string, width 2400
        field price decimal 2, width 1200
        formula total decimal 2, is "sum(price)", in foot, title "All that was sold in this year and before"
        )text"}});
    EXPECT_EQ(run("./app"), "1");
    EXPECT_LT(place_of("sold", "d_sales.pdf", 1).x, 0);
    EXPECT_LT(place_of("5.00", "d_sales.pdf", 1).x, 0);
    EXPECT_GT(place_of("5.00", "d_sales.pdf", 2).x, 0);
}

// The event refuses to print while there is only one page, so the loop adds rows until the list
// just needs a second one. At that size it is the foot that no longer fits. The second print,
// "d_list (2).pdf", must show the last row on page 2 with it, so that a foot never stands there
// alone.
TEST_F(Printing, TheLastRowGoesWithTheFoot) {
    build("app", R"(n_list list
        list = create n_list
        list.dataobject = "d_list"
        do
            list.SetItem(list.InsertRow(0), "name", "row")
        loop while list.Print() < 0
        list.SetItem(list.RowCount(), "name", "last")
        list.Print())",
          {{"n_list.sru", R"(global type n_list from datastore
        end type
        event printstart; if pagesmax = 1 then return 1
        end event)"},
           {"d_list.srd", "rowboard 1\nfield name string\nformula total long, is \"count(name)\", in foot"}});
    EXPECT_EQ(run("./app"), "");
    EXPECT_GT(place_of("last", "d_list (2).pdf", 2).x, 0);
}

TEST_F(Printing, ChartsHaveTheSignsOfTheirObject) {
    build("app", R"(datastore sales
        sales = create datastore
        sales.dataobject = "d_sales"
        sales.SetCultureFormat("de-DE")
        sales.ImportString("much~t20000")
        say(sales.Print()))",
          {{"d_sales.srd", R"text(rowboard 1
        field note string
        field price decimal 2, hidden
        chart all column, category note, value "price"
        )text"}});
    EXPECT_EQ(run("./app"), "1");
    // German puts a dot between the thousands. It is escaped so that "20,000" can't match. The
    // price column is hidden, so the number must come from the chart, which has to follow the
    // culture of its datastore.
    EXPECT_GT(place_of("20\\.000", "d_sales.pdf", 1).y, 0);
}

// Without a size the graph is printed as large as it is in the window, otherwise as large as the
// script asks. A negative width is refused with -1, and the job still closes well.
TEST_F(Printing, GraphsAreDrawnForThePaper) {
    build("app", R"(long job
        Open(w_sales)
        w_sales.gr.AddData(w_sales.gr.AddSeries("North"), 40, "Spring")
        job = PrintOpen("Sales")
        say(w_sales.gr.Print(job, 1000, 1000))
        PrintPage(job)
        say(w_sales.gr.Print(job, 2000, 3000, 5000, 2500))
        say(w_sales.gr.Print(job, 0, 0, -1, 100))
        say(PrintClose(job))
        Close(w_sales))",
          {{"w_sales.srw", R"(global type w_sales from window
        end type
        type gr from graph within w_sales
        integer width = 960
        integer height = 854
        string title = "Visitors"
        end type)"}});
    EXPECT_EQ(run("./app"), "1|1|-1|1");
    // The last value is the lower edge of the graph. On page 1 its own height is 2.5 inches, so
    // 1000 + 2500 = 3500. On page 2 the script gives the height: 3000 + 2500 = 5500. The title has
    // to be near the upper left corner and the category in the last inch above the edge.
    for (const auto& [page, corner, end] :
         {std::tuple(1, WsPoint{1000, 1000}, 3500), std::tuple(2, WsPoint{2000, 3000}, 5500)}) {
        const WsPoint title = place_of("Visitors", "Sales.pdf", page),
                      below = place_of("Spring", "Sales.pdf", page);
        EXPECT_TRUE(title.x > corner.x && title.x < corner.x + 300) << title;
        EXPECT_TRUE(title.y > corner.y && title.y < corner.y + 300) << title;
        EXPECT_TRUE(below.y > end - 1000 && below.y < end) << below;
    }
}

TEST_F(Printing, WhatPaintsAWindowPrintsTheSame) {
    // The paper is in thousandths of an inch, while the painter goes on counting in screen pixels,
    // 96 to the inch. So x = 192 is 2000 on paper, and a paper of 4000 by 2000 becomes a picture
    // of 400 by 200 pixels.
    const ShrPrintJob job = shr_print_open({.printer = SHR_PDF_PRINTER, .paper = {4000, 2000}});
    const WsOwned dc = shr_print_dc(job, WS_DENSITY_ACROSS);
    const WsPainter painter(dc);
    {
        // The clip ends with this block. The text below starts at 192, outside the clipped area,
        // so it appears only if the clip has been taken back. The fill reaches from 48 to 192 but
        // is cut at 96, which is pixel 100 of the picture: 98 is green and 102 white.
        const auto clip = painter.clip_to({0, 0, 96, 96});
        painter.fill({48, 48, 192, 192}, ws_rgb(0, 255, 0));
    }
    painter.text(u"cell", {192, 96, 300, 120}, ws_rgb(0, 0, 0), DT_SINGLELINE);
    EXPECT_FALSE(shr_print_page_is_blank(job));
    EXPECT_GE(ws_surface_like(dc, {100, 100}).size().width, 300)
        << "pixels of the screen are coarse on paper";
    write("painted.pdf", shr_print_take_pdf(job).value());
    // The device context is still held after the PDF has been taken from its job, so drawing on it
    // must be harmless.
    painter.text(u"too late", {0, 0, 300, 120}, ws_rgb(0, 0, 0));

    EXPECT_NEAR(place_of("cell", "painted.pdf", 1).x, 2000, 2);
    const WsSurface page = picture_of("painted.pdf");
    EXPECT_EQ(page.size(), (WsSize{400, 200}));
    EXPECT_EQ(page.color_at({98, 98}), ws_rgb(0, 255, 0));
    EXPECT_EQ(page.color_at({102, 98}), ws_rgb(255, 255, 255));
}

TEST_F(Printing, TheLinesOfAHatchKeepTheirColor) {
    // The painted area of 192 by 96 pixels is 200 by 100 in the picture. Ten pixels are left out
    // on each side, so that the edge of the shape has no part in the result.
    constexpr WsRect HATCHED = {10, 10, 190, 90};
    const ShrPrintJob job = shr_print_open({.printer = SHR_PDF_PRINTER, .paper = {2000, 1000}});
    const WsOwned dc = shr_print_dc(job, WS_DENSITY_ACROSS);
    const WsOwned brush(ws_create_hatch_brush(HS_DIAGCROSS, ws_rgb(255, 0, 0)));
    ws_set_back_mode(dc, WsBackMode::Transparent);
    ws_brush_path(dc, WsPath().polygon({{0, 0}, {192, 0}, {192, 96}, {0, 96}}), brush);
    write("hatch.pdf", shr_print_take_pdf(job).value());

    const WsSurface page = picture_of("hatch.pdf");
    // Red and white both have a red part of 255, and so has each mixture of them, so a smoothed
    // rim may not lower it. The green part tells them apart: a low value proves that there are
    // lines, a high one that there are gaps between them.
    int32_t least_red = 255, least_green = 255, most_green = 0;
    for (int32_t y = HATCHED.top; y < HATCHED.bottom; ++y) {
        for (int32_t x = HATCHED.left; x < HATCHED.right; ++x) {
            const WsColor color = page.color_at({x, y});
            least_red = std::min<int32_t>(least_red, ws_red(color));
            least_green = std::min<int32_t>(least_green, ws_green(color));
            most_green = std::max<int32_t>(most_green, ws_green(color));
        }
    }
    EXPECT_GT(least_red, 250) << "neither the lines nor their rims are darker";
    EXPECT_LT(least_green, 100);
    EXPECT_GT(most_green, 200);
}

TEST_F(Printing, ATextThatFitsItsCellIsNotCut) {
    // Each cell is exactly as large as the measured text. A row of 23 screen pixels is 23.96
    // pixels of the picture, so the eight rows fall on different fractions of a pixel, and a clip
    // that is rounded too tightly would show in one of them. The page without clipping is the
    // measure.
    const auto page_with = [&](uint32_t format) {
        constexpr int32_t ROW_HEIGHT = 23;
        const ShrPrintJob job = shr_print_open({.printer = SHR_PDF_PRINTER, .paper = {1000, 2000}});
        const WsOwned dc = shr_print_dc(job, WS_DENSITY_ACROSS);
        const WsPainter painter(dc);
        const WsSize size = ws_text_extent(0, u"E0");
        for (int32_t y = 10; y < 180; y += ROW_HEIGHT)
            painter.text(u"E0", WsRect::at({10, y}, size), ws_rgb(0, 0, 0), DT_SINGLELINE | format);
        write("cells.pdf", shr_print_take_pdf(job).value());
        return picture_of("cells.pdf");
    };
    EXPECT_TRUE(page_with(0) == page_with(DT_NOCLIP));
}

TEST_F(Printing, AFullDiskIsAFailureAndLeavesNoFile) {
    build("app", "long job\njob = PrintOpen()\nPrint(job, 'text')\nsay(PrintClose(job))");
    // The limit lets a file grow to one block only. A process that goes beyond it is normally
    // killed by SIGXFSZ. The shell ignores the signal, and the application inherits that, so the
    // write fails with an error that PrintClose can report.
    EXPECT_EQ(run("trap '' XFSZ; ulimit -f 1; ./app"), "-1");
    EXPECT_EQ(Command("ls *.pdf 2>/dev/null").rest(), "");
}

// The dialogs for files change the working folder, and a script learns of a failure only that there was one.
TEST_F(Printing, ASettingWithoutARootMeansAFolderWhereTheApplicationBegan) {
    build("app", R"(long job
        RegistrySet("Printing", "Folder", "bills")
        ChangeDirectory("/")
        job = PrintOpen("bill")
        Print(job, "text")
        say(PrintClose(job)))");
    // The folder doesn't exist yet, so the job fails, and only the error output says why. It must
    // name the full path from where the application began, although the script was in "/" when it
    // opened the job.
    EXPECT_EQ(run("./app"), "-1");
    EXPECT_NE(read("errors").find(std::filesystem::absolute("bills")), std::string::npos) << read("errors");
    std::filesystem::create_directory("bills");
    EXPECT_EQ(run("./app"), "1");
    EXPECT_TRUE(std::filesystem::exists("bills/bill.pdf"));
}

// --- Printers ----------------------------------------------------------------------------------------------

// The printer "jammed" has labels, which only the question for its defaults tells. "laser" is the default.
class Cups {
public:
    // The state is static because the table below holds plain functions, which can't carry an
    // object. The log grows over a whole job, so tests take it with std::exchange before they
    // start the next one.
    static inline std::string log;
    static inline std::string received;
    static inline std::string chosen_option, chosen_paper; // what lpoptions has chosen for "laser"
    // While this is set the list of printers is empty, as if the print service were not there for
    // a moment.
    static inline bool restarts;

    Cups() {
        log.clear();
        chosen_option = "media";
        chosen_paper = "Letter";
        restarts = false;
        // Only the address of the table is handed over, so the object must outlive each use of the
        // printing functions. That is why it can't be copied and why the destructor takes the
        // table back.
        shr_replace_cups(&functions_);
    }
    ~Cups() { shr_replace_cups(nullptr); }
    Cups(const Cups&) = delete;
    Cups& operator=(const Cups&) = delete;

private:
    static int list(http_t*, cups_dest_t** out) {
        static char laser[] = "laser", jammed[] = "jammed";
        static cups_option_t options[1];
        static cups_dest_t printers[] = {{jammed, nullptr, 0, 0, nullptr}, {laser, nullptr, 1, 1, options}};
        // Filled again on each call, because a test may have assigned new strings since, and the
        // old pointers into them would no longer hold. The arrays are static since the caller gets
        // a pointer to them and the function that frees them does nothing.
        options[0] = {chosen_option.data(), chosen_paper.data()};
        *out = printers;
        return restarts ? 0 : std::size(printers);
    }

    // What knows the names of papers is the library's own.
    template <class Function>
    static Function* real(const char* name) {
        // The type comes from the declaration in the CUPS header, so the cast fits the real
        // function. The symbol itself is looked up while the program runs, which means that
        // libcups.so.2 must be installed for these tests.
        return reinterpret_cast<Function*>(
            os_module_symbol(os_library_load(u"libcups.so.2", "Printers"), name));
    }

    // The entries are matched to the members of ShrCups by position, so their order has to follow
    // that struct.
    const ShrCups functions_ = {
        list,
        [](int, cups_dest_t*) {},
        [](http_t*, const char* printer, const char* title, int count, cups_option_t* options) {
            log += std::string(printer) + ' ' + title;
            for (const cups_option_t& option : std::span(options, count))
                log += std::string(" ") + option.name + '=' + option.value;
            // The number of the job. CUPS uses 0 for a failure, so it must be something else.
            return 7;
        },
        [](http_t*, const char*, int, const char*, const char* format, int) {
            log += std::string(" ") + format;
            return HTTP_STATUS_CONTINUE;
        },
        [](http_t*, const char* bytes, size_t count) {
            // The length is used, so zero bytes survive. Each call replaces what was there, so
            // only the bytes of the last write can be checked.
            received.assign(bytes, count);
            return HTTP_STATUS_CONTINUE;
        },
        [](http_t*, const char* printer) {
            // Only the end of the document fails for "jammed": the job is created and its bytes
            // are accepted first. Closing must then return false and cancel the job, which the log
            // shows.
            return printer[0] == 'j' ? IPP_STATUS_ERROR_NOT_POSSIBLE : IPP_STATUS_OK;
        },
        [](http_t*, const char*, int, int) {
            log += " cancelled";
            return IPP_STATUS_OK;
        },
        [](http_t*, const char* name, const char*) {
            cups_dest_t* printers = nullptr;
            const int count = list(nullptr, &printers);
            // The comparison minds upper and lower case. A job for "JAMMED" can therefore succeed
            // in finding its printer only if the name is first matched with the list.
            const auto found = std::ranges::find(std::span(printers, count), std::string_view(name),
                                                 [](const cups_dest_t& each) { return each.name; });
            return found == std::span(printers, count).end() ? nullptr : &*found;
        },
        // The printer itself stands for what is known of it, and for its paper.
        [](http_t*, cups_dest_t* printer) { return reinterpret_cast<cups_dinfo_t*>(printer); },
        [](cups_dinfo_t*) {},
        [](http_t*, cups_dest_t* printer, cups_dinfo_t*, const char*) {
            return reinterpret_cast<ipp_attribute_t*>(printer);
        },
        [](http_t*, cups_dest_t*, cups_dinfo_t*, const char*, const char* value) {
            return static_cast<int>(std::string_view(value) == "iso_a6_105x148mm");
        },
        [](ipp_attribute_t* paper, int, const char**) {
            // The label of 4 by 6 inches is what makes a job for "jammed" 4000 by 6000. The
            // pointer is still the printer that was passed in under other types, so its name can
            // be read again here.
            return reinterpret_cast<cups_dest_t*>(paper)->name[0] == 'j' ? "custom_label_4x6in"
                                                                         : "iso_a4_210x297mm";
        },
        real<decltype(pwgMediaForPWG)>("pwgMediaForPWG"),
        real<decltype(pwgMediaForPPD)>("pwgMediaForPPD"),
        real<decltype(pwgMediaForSize)>("pwgMediaForSize"),
    };
};

// The bases are built from left to right and destroyed in reverse, so the table of functions is
// taken back before the rest of the fixture goes. Each test has its own object and so starts with
// an empty log and "Letter".
class Spooler : public Printing, protected Cups {};

TEST_F(Spooler, TakesOneJobAndRefusesAnother) {
    EXPECT_EQ(shr_printer_list(), u"jammed\t\t\nlaser\t\t\nPDF\tPDF\tFILE:");
    EXPECT_EQ(shr_printer_get(), u"laser\t\t");
    ShrPrintJob job = shr_print_open({.document = u"bill", .copies = 2});
    EXPECT_TRUE(shr_print_at_cursor(job, u"text"));
    // A job is either drawn or raw. This one already has text, so bytes are refused, but it can
    // still be closed and printed.
    EXPECT_FALSE(shr_print_send(job, u"bytes", -1));
    EXPECT_TRUE(shr_print_close(job));
    EXPECT_EQ(std::exchange(log, {}), "laser bill copies=2 media=na_letter_8.5x11in "
                                      "multiple-document-handling=separate-documents-collated-copies "
                                      "application/pdf");
    EXPECT_TRUE(received.starts_with("%PDF"));

    // 8270 by 5830 is A5 lying on its side: 210 mm are 8268 and 148 mm are 5827. Small differences
    // are allowed, and the paper is ordered under its upright name.
    job = shr_print_open({.document = u"flyer", .paper = {8270, 5830}});
    EXPECT_TRUE(shr_print_page(job));
    EXPECT_TRUE(shr_print_close(job));
    EXPECT_EQ(std::exchange(log, {}), "laser flyer copies=1 media=iso_a5_148x210mm application/pdf");

    job = shr_print_open({.document = u"bill", .printer = u"JAMMED"});
    EXPECT_TRUE(shr_print_page(job));
    EXPECT_FALSE(shr_print_close(job));
    EXPECT_TRUE(log.ends_with("cancelled"));
}

TEST_F(Spooler, PrintsOnThePaperThatThePrinterHas) {
    // The sizes follow from the names. "a5" is 148 by 210 mm: 148 / 25.4 * 1000 = 5827.
    // "w288h144.1" counts points: 288 / 72 is 4 inches. "62x29" counts millimetres: 62 / 25.4 is
    // 2.441 inches. If no full size can be read, as for a tray or a roll without a length, the
    // default paper A4 is used, but the chosen name is still passed on. A size that the job asks
    // for goes before the choice of the user.
    struct {
        std::u16string printer;
        std::string option, chosen;
        WsSize asked, paper;
        std::string media;
    } const cases[] = {
        {u"jammed", "", "", {}, {4000, 6000}, ""},
        {u"laser", "", "", {}, SHR_PAPER_A4, ""},
        {u"laser", "media", "a5", {}, {5827, 8268}, "media=iso_a5_148x210mm "},
        {u"laser", "media", "A6,Upper", {}, {4134, 5827}, "media=A6,Upper "},
        {u"laser", "PageSize", "A6.Fullbleed", {}, {4134, 5827}, "media=A6.Fullbleed "},
        {u"laser", "media", "Upper", {}, SHR_PAPER_A4, "media=Upper "},
        {u"laser", "media", "custom_roll_80x0mm", {}, SHR_PAPER_A4, "media=custom_roll_80x0mm "},
        {u"laser", "pagesize", "w288h144.1", {}, {4000, 2000}, "media=w288h144.1 "}, // in any case
        {u"laser", "PageSize", "62x29", {}, {2441, 1142}, "media=62x29 "},           // in millimetres
        {u"laser", "media", "Letter", {5830, 4130}, {5830, 4130}, "media=iso_a6_105x148mm "},
        {u"laser", "", "", {4130, 9500}, {4130, 9500}, ""}, // an envelope, which it lacks
    };
    for (const auto& [printer, option, chosen, asked, paper, media] : cases) {
        // Set before the job is opened, since opening it is what reads the options of the printer.
        chosen_option = option;
        chosen_paper = chosen;
        const ShrPrintJob job = shr_print_open({.document = u"x", .printer = printer, .paper = asked});
        EXPECT_EQ(shr_print_paper(job), paper) << chosen;
        EXPECT_TRUE(shr_print_page(job));
        EXPECT_EQ(shr_print_close(job), printer == u"laser");
        const std::string expected = shr_to_utf8(printer) + " x copies=1 " + media + "application/pdf";
        // Only the beginning is compared, because the log of "jammed" goes on with " cancelled".
        // Taking the log also empties it for the next case.
        EXPECT_TRUE(std::exchange(log, {}).starts_with(expected)) << expected;
    }
}

TEST_F(Spooler, KeepsItsDefaultPrinterWhileItRestarts) {
    restarts = true;
    EXPECT_EQ(shr_printer_get(), u"PDF\tPDF\tFILE:");
    restarts = false;
    EXPECT_EQ(shr_printer_get(), u"laser\t\t");
    restarts = true;
    // Once "laser" has been the default, an empty list must not send the job to the PDF printer
    // instead: 0 means that no job was opened. When the list is back, a job opens again, which the
    // successful cancel shows.
    EXPECT_EQ(shr_print_open({.document = u"receipt"}), 0u);
    restarts = false;
    EXPECT_TRUE(shr_print_cancel(shr_print_open({.document = u"receipt"})));
}

TEST_F(Spooler, GetsRawBytes) {
    const ShrPrintJob job = shr_print_open({});
    EXPECT_FALSE(shr_print_send(job, u"Grüße", -1)) << "the code page has no such letters";
    EXPECT_TRUE(shr_print_send(job, u"\x1B@#あ", u'#'));
    EXPECT_FALSE(shr_print_at_cursor(job, u"text"));
    EXPECT_TRUE(shr_print_close(job));
    EXPECT_TRUE(log.ends_with(CUPS_FORMAT_RAW));
    // '#' is given as the sign for a zero byte, and あ takes the two bytes 82 A0. The length 5 is
    // needed because the literal would otherwise end at the zero. The refused text before it has
    // left nothing behind, and neither has the text drawn after it.
    EXPECT_EQ(received, std::string("\x1B@\0\x82\xA0", 5));
}

class PrintDialog : public WindowTest {
protected:
    void answer(std::initializer_list<uint32_t> keys) {
        // The dialog doesn't return until it is closed, so the keys are arranged before it opens
        // and pressed while it is up. They are copied into a vector because the list itself is
        // gone once the calling statement has ended.
        meanwhile([this, keys = std::vector(keys)] {
            if (const char* folder = std::getenv("KX_PICTURES"))
                ws_write_png(door.picture(ws_active_window()), std::string(folder) + "/page_setup.png");
            for (const uint32_t key : keys)
                press(key);
        });
    }

    WsSize paper_after(std::initializer_list<uint32_t> keys, WsChoice expected) {
        answer(keys);
        EXPECT_EQ(shr_printer_setup_dialog(form()), expected);
        // A job opened without a printer or paper takes what the dialog has left, so its paper
        // shows the setting. It is cancelled so that nothing is printed. The setting itself
        // remains, and the next call in the same test starts from it.
        const ShrPrintJob job = shr_print_open({});
        const WsSize paper = shr_print_paper(job);
        shr_print_cancel(job);
        return paper;
    }
};

TEST_F(PrintDialog, IsWorkedWithTheKeys) {
    EXPECT_EQ(paper_after({VK_DOWN, VK_ESCAPE}, WsChoice::Cancelled), SHR_PAPER_A4);
    // 16535 by 11693 is A3 on its side, 420 by 297 mm: the first Down chooses the size and the one
    // after Tab the direction. The Ups on the next line lead back to upright A4, so the dialog
    // must open with the last choice.
    EXPECT_EQ(paper_after({VK_DOWN, VK_TAB, VK_DOWN, VK_RETURN}, WsChoice::Chosen), (WsSize{16535, 11693}));
    EXPECT_EQ(paper_after({VK_UP, VK_TAB, VK_UP, VK_RETURN}, WsChoice::Chosen), SHR_PAPER_A4);
}

TEST_F(PrintDialog, ChoosesNothingByItself) {
    constexpr WsSize LABEL = {4000, 6000};
    const Cups cups;
    EXPECT_TRUE(shr_printer_set(u"JAMMED"));
    EXPECT_EQ(paper_after({VK_HOME, VK_RETURN}, WsChoice::Chosen), LABEL);
    // Confirming without a change must keep the label of the printer, although it is not one of
    // the usual sizes.
    EXPECT_EQ(paper_after({VK_RETURN}, WsChoice::Chosen), LABEL);
    Cups::restarts = true;
    // With an empty list the dialog can't show the current printer. Confirming it then must not
    // replace that printer by another, so "jammed" is still there when the list returns.
    answer({VK_RETURN});
    EXPECT_EQ(shr_print_setup(form()), WsChoice::Chosen);
    Cups::restarts = false;
    EXPECT_EQ(shr_printer_get(), u"jammed\t\t");
    EXPECT_EQ(paper_after({VK_DOWN, VK_RETURN}, WsChoice::Chosen), SHR_PAPER_A4);
    // "jammed" exists only as long as the object above, so the choice goes back to a printer that
    // is there without it.
    EXPECT_TRUE(shr_printer_set(SHR_PDF_PRINTER));
}

} // namespace
