// Reads an activity file that was closed, record by record.
#pragma once

#include "activity/file/obactivityformat.h"

class ActivityFile {
public:
    // A file is refused unless its header and both tables are whole. After a failure nothing has changed.
    ActivityResult open(const std::u16string& name);
    ActivityResult close();
    ActivityResult reset(); // The next record is the first one again.

    // There is none behind the last record, and where the file is damaged. A later call may find more then.
    std::optional<ActivityNode> nextActivity();

    // Name, header and tables are of the last file that could be opened, also once it is closed.
    const std::u16string& name() const { return name_; }
    const ActivityFileHeader& header() const { return header_; }
    const ActivityTables& tables() const { return tables_; }

private:
    std::u16string name_;
    ActivityFileHeader header_;
    ActivityTables tables_;
    std::optional<ActivityInput> input_;
};
