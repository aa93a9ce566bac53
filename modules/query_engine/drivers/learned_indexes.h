// No index of a SQLite file serves the report's comparison of texts and dates, many files have none for their
// numbers, and we only read them. So a link that has gone through a table several times for the same kind of
// lookup learns once which rows have which key. That only narrows a statement: its conditions still decide.
// The order of its rows may change.
#pragma once

#include <map>

#include "query_engine/drivers/driver.h"

namespace varnock::engine {

class LearnedIndexes {
public:
    using Opener = std::function<std::unique_ptr<Cursor>(const Sql& statement)>;

    struct Narrowed {
        Sql statement;
        // While this is open, the database stays as it was when the rows were chosen.
        std::unique_ptr<Cursor> snapshot;
    };

    // Of the indexes that would serve the request's lookups.
    static std::vector<std::u16string> namesFor(const Request& request);
    // A request that lacked these indexes has gone through a whole table.
    void noteScan(const std::vector<std::u16string>& names);
    // The request's own statement, where nothing that is learned serves it.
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
        // In order. None for a table that can't be learned.
        std::vector<Entry> entries;
    };

    bool isDue(const std::u16string& name) const;
    std::unique_ptr<Cursor> takeSnapshot(const Opener& open);
    std::vector<Entry> learn(const Lookup& lookup, const QETextRules& rules, const Opener& open) const;

    std::timed_mutex lock_;
    // By table, columns and text rules.
    std::map<std::u16string, Index> indexes_;
    std::optional<std::int64_t> dataVersion_;
};

}  // namespace varnock::engine
