// Reads a trace file that was closed, record by record.
#pragma once

#include "trace/file/obtraceformat.h"

class TraceFile {
public:
    // A file is refused unless its header and both tables are whole. After a failure nothing has changed.
    TraceResult open(const std::u16string& name);
    TraceResult close();
    TraceResult reset(); // The next record is the first one again.

    // There is none behind the last record, and where the file is damaged. A later call may find more then.
    std::optional<TraceActivityNode> nextActivity();

    // These are of the last file that could be opened, also once it is closed.
    const std::u16string& name() const { return name_; }
    const TraceFileHeader& header() const { return header_; }
    const TraceTables& tables() const { return tables_; }

private:
    std::u16string name_;
    TraceFileHeader header_;
    TraceTables tables_;
    std::optional<TraceInput> input_;
};
