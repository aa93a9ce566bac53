// Indexes that a link to a SQLite file builds in memory. The file's own indexes can't be used for the
// report's comparison of texts and dates, many files have none for their numbers, and files are only read. So
// after several scans of a table for the same kind of lookup, the link learns which rows have which key. This
// only narrows down the rows of a statement: its conditions still decide. The order of the rows may change.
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
        std::size_t key;  // a hash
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
    // The key is made of the table, the columns and the text rules.
    std::map<std::u16string, Index> indexes_;
    std::optional<std::int64_t> dataVersion_;
};

}  // namespace varnock::engine
