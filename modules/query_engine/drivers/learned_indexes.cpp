#include "query_engine/drivers/learned_indexes.h"

#include <array>
#include <bit>
#include <cmath>
#include <ranges>

#include "query_engine/drivers/sqlite_link.h"
#include "query_engine/values.h"

namespace varnock::engine {

namespace {

// Building an index takes about as long as this many scans.
constexpr int scansBeforeLearning = 3;
// The most rows that all indexes of a link may have together. They then take 128 MiB.
constexpr std::size_t maxLearnedRows = 8 << 20;
constexpr std::size_t maxLearnedIndexes = 64;
// An index helps only if it finds fewer than one in this many rows; otherwise a scan is as fast.
constexpr std::size_t minSelectivity = 4;

std::u16string learnedIndexName(const Lookup& lookup, const QETextRules& rules) {
    Sql name = sqliteDialect()->quoted(lookup.table);
    for (const QEField& column : lookup.columns) {
        name.add(sqliteDialect()->quoted(column.name));
        name.add(integerText(static_cast<std::int64_t>(column.type)));
        name.add(integerText(column.length));
    }
    if (rules.matchCase) name.add(u"case");
    return std::move(name.text);
}

// A hash function. Values that are equal for the report have the same hash, and few others do.
class LookupHasher {
public:
    explicit LookupHasher(const QETextRules& rules) : appendSortKey_(rules.createSortKeyMaker()) {}

    std::size_t operator()(std::span<const QEValue> values) {
        key_.clear();
        for (const QEValue& value : values) {
            if (value.kind == QEValue::Kind::text) appendSortKey_(value.text, key_);
            if (value.kind == QEValue::Kind::integer) appendWhole(static_cast<double>(value.integer));
            if (value.kind == QEValue::Kind::real) appendWhole(value.real);
            if (value.isMoment()) appendSortKey_(isoText(value), key_);
        }
        return std::hash<std::string_view>()({reinterpret_cast<const char*>(key_.data()), key_.size()});
    }

private:
    void appendWhole(double number) {
        const auto bytes = std::bit_cast<std::array<BYTE, sizeof number>>(std::abs(std::round(number)));
        key_.insert(key_.end(), bytes.begin(), bytes.end());
    }

    QETextRules::SortKeyMaker appendSortKey_;
    std::vector<BYTE> key_;
};

std::int64_t firstNumberOf(Cursor& rows) {
    QEValue value;
    return rows.fetch({&value, 1}) ? value.integer : 0;
}

// Whether the table's rowids can be read. Views, virtual tables and tables "without rowid" have none, and a
// column named `_rowid_` hides them.
bool hasRowids(const CString& table, const LearnedIndexes::Opener& open) {
    Sql question =
        u"SELECT count(*) FROM pragma_table_list(?) AS t WHERE type = 'table' AND NOT wr AND NOT EXISTS "
        u"(SELECT 1 FROM pragma_table_xinfo(t.name) WHERE name = '_rowid_' COLLATE NOCASE)";
    question.values.push_back(QEValue::ofText(table));
    return firstNumberOf(*open(question)) == 1;
}

// Adds a condition on the rowids to the request's statement. Binds them as one value, so that the statement's
// text is the same for every key.
Sql withRowids(const Request& request, const Lookup& lookup, std::ranges::range auto rowids) {
    CString list;
    for (const std::int64_t rowid : rowids) list += (list.empty() ? u"" : u",") + integerText(rowid);
    Sql statement = request.statement;
    statement.text.insert(request.conditionsEnd, u" AND " + sqliteDialect()->quoted(lookup.alias) +
                                                     u"._rowid_ IN (SELECT value FROM json_each(?))");
    statement.values.push_back(QEValue::ofText(u"[" + list + u"]"));
    return statement;
}

}  // namespace

std::vector<std::u16string> LearnedIndexes::namesFor(const Request& request) {
    std::vector<std::u16string> names;
    for (const Lookup& lookup : request.lookups)
        names.push_back(learnedIndexName(lookup, *request.textRules));
    return names;
}

void LearnedIndexes::noteScan(const std::vector<std::u16string>& names) {
    const std::lock_guard hold(lock_);
    if (indexes_.size() > maxLearnedIndexes) indexes_.clear();
    for (const std::u16string& name : names) {
        Index& index = indexes_[name];
        index.scans = std::min(index.scans + 1, scansBeforeLearning);
    }
}

LearnedIndexes::Narrowed LearnedIndexes::narrow(const Request& request, const Opener& open) {
    const auto hold = lockForJob(lock_);
    std::unique_ptr<Cursor> snapshot;
    const Lookup* best = nullptr;
    std::span<const Entry> fewest;
    for (const Lookup& lookup : request.lookups) {
        const std::u16string name = learnedIndexName(lookup, *request.textRules);
        if (!snapshot && isDue(name)) snapshot = takeSnapshot(open);
        if (!isDue(name)) continue;
        Index& index = indexes_.at(name);
        if (!index.wasTried) index.entries = learn(lookup, *request.textRules, open);
        index.wasTried = true;
        const std::span<const Entry> found = std::ranges::equal_range(
            index.entries, LookupHasher(*request.textRules)(lookup.values), {}, &Entry::key);
        if (found.size() < index.entries.size() / minSelectivity && (!best || found.size() < fewest.size())) {
            best = &lookup;
            fewest = found;
        }
    }
    if (!best) return {request.statement, nullptr};
    return {withRowids(request, *best, fewest | std::views::transform(&Entry::rowid)), std::move(snapshot)};
}

bool LearnedIndexes::isDue(const std::u16string& name) const {
    const auto found = indexes_.find(name);
    return found != indexes_.end() && found->second.scans == scansBeforeLearning;
}

// Opens a cursor that keeps a snapshot of the database. Drops all indexes if somebody has written to the
// database since they were built.
std::unique_ptr<Cursor> LearnedIndexes::takeSnapshot(const Opener& open) {
    std::unique_ptr<Cursor> snapshot = open(u"PRAGMA data_version");
    const std::int64_t version = firstNumberOf(*snapshot);
    if (std::exchange(dataVersion_, version).value_or(version) != version) indexes_.clear();
    return snapshot;
}

std::vector<LearnedIndexes::Entry> LearnedIndexes::learn(const Lookup& lookup, const QETextRules& rules,
                                                         const Opener& open) const {
    if (!hasRowids(lookup.table, open)) return {};
    const Sql table = sqliteDialect()->quoted(lookup.table);
    const auto count = static_cast<std::size_t>(firstNumberOf(*open(u"SELECT count(*) FROM " + table)));
    std::size_t total = count;
    for (const auto& [name, index] : indexes_) total += index.entries.size();
    if (total > maxLearnedRows) return {};

    Sql columns;
    for (const QEField& column : lookup.columns)
        columns.add(table + u"." + sqliteDialect()->quoted(column.name));
    const std::unique_ptr<Cursor> rows = open(u"SELECT " + columns + u", _rowid_ FROM " + table);
    LookupHasher hash(rules);
    std::vector<Entry> entries;
    entries.reserve(count);
    for (std::vector<QEValue> row(lookup.columns.size() + 1); rows->fetch(row);) {
        const std::span values = std::span(row).first(lookup.columns.size());
        for (std::size_t i = 0; i < values.size(); ++i)
            convertValue(values[i], lookup.columns[i].type, lookup.columns[i].length);
        entries.push_back({hash(values), row.back().integer});
    }
    std::ranges::sort(entries);
    return entries;
}

}  // namespace varnock::engine
