// The example of that name, as an executable that a user works with real keys and clicks.
#include "os/os_module.h"
#include "support/child_process.h"
#include "support/virtual_desktop.h"
#include "support/working_folder.h"

namespace fs = std::filesystem;

namespace {

const std::string FRAME = "Orders.*";

std::string ask_database(const std::string& query) {
    return ChildProcess({"sqlite3", "orders.db", query}).finish().second;
}

TEST(Orders, AreEditedSavedAndPrintedOnADesktop) {
    const WorkingFolder folder;
    const fs::path engine = fs::path(os_program_path()).parent_path().parent_path();
    ASSERT_EQ(ChildProcess({engine / "kxbuild", KX_EXAMPLES "/orders", "-o", "orders"}).finish(),
              std::pair(0, std::string()));

    VirtualDesktop desktop;
    ChildProcess orders({"./orders"});
    desktop.with_window(FRAME, "windowfocus --sync");

    // The first customer moves, and orders 777 tins of a tea, which brings its price.
    desktop.press("Tab");
    desktop.type("Perth");
    desktop.press("ctrl+n");
    desktop.type("d");
    desktop.press("Return Tab");
    desktop.type("777");
    desktop.press("ctrl+s ctrl+p ctrl+q");

    EXPECT_EQ(orders.finish(), std::pair(0, std::string()));
    EXPECT_EQ(ask_database("select c.city, p.name, s.price = p.price from sale s, customer c, product p "
                           "where s.quantity = 777 and c.id = s.customer and p.id = s.product"),
              "Perth|Darjeeling|1\n");
    const std::string printed = ChildProcess({"pdftotext", "Open orders.pdf", "-"}).finish().second;
    for (const char* text : {"24,864.00", "Open orders by customer"})
        EXPECT_NE(printed.find(text), std::string::npos) << text;
}

} // namespace
