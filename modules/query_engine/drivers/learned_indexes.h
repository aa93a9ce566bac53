// Indexes that a link to a SQLite file builds in memory, after it has scanned a table several times for the
// same kind of lookup. The file's own indexes often don't help, because they don't compare texts and dates as
// the report does. Many files have none for their numbers, and the library never writes to the file. A
// learned index only reduces the rows that a statement must test. It may change their order.
#pragma once

#include <map>

#include "query_engine/drivers/driver.h"

namespace varnock::engine {

class LearnedIndexes {
public:
    using Opener = std::function<std::unique_ptr<Cursor>(const Sql& statement)>;

    struct Narrowed {
        Sql statement;
        // While this cursor is open, the database stays as it was when the rows were chosen.
        std::unique_ptr<Cursor> snapshot;
    };

    // Returns the names of the indexes that would help with the request's lookups.
    static std::vector<std::u16string> namesFor(const Request& request);
    // Notes that a request has scanned a whole table because these indexes were missing.
    void noteScan(const std::vector<std::u16string>& names);
    // Returns a statement that reads only the rows found by the best index, or the request's own statement if
    // no index helps.
    Narrowed narrow(const Request& request, const Opener& open);

private:
    struct Entry {
        std::size_t key;  // hash of the row's values in the indexed columns
        std::int64_t rowid;
        auto operator<=>(const Entry&) const = default;
    };
    struct Index {
        int scans = 0;
        bool wasTried = false;
        // Sorted by key. Empty for a table that can't be indexed.
        std::vector<Entry> entries;
    };

    bool isDue(const std::u16string& name) const;
    std::unique_ptr<Cursor> takeSnapshot(const Opener& open);
    std::vector<Entry> learn(const Lookup& lookup, const QETextRules& rules, const Opener& open) const;

    std::timed_mutex lock_;
    // Each key consists of a table, its indexed columns and whether the index ignores letter case.
    std::map<std::u16string, Index> indexes_;
    std::optional<std::int64_t> dataVersion_;
};

}  // namespace varnock::engine
