// The SQL of SQLite, which compares as the report does by calling the functions of
// drivers/sqlite_functions.h.
#pragma once

#include "query_engine/sql/dialect.h"

namespace varnock::engine {

class SqliteDialect final : public Dialect {
public:
    bool isExact() const override { return true; }
    bool asksReport() const override { return true; }
    bool hasLooseTypes() const override { return true; }
    bool nestsQueries() const override { return true; }

    CString literal(const QEValue& value) const override;
    Sql concatenation(const Sql& first, const Sql& second) const override;
    QEValue unquoted(const QEValue& value) const override;
    // Returns an empty text, so that even a query for the columns alone has rows: their values tell the types
    // of columns that are declared without one.
    TextView withoutRows() const override { return {}; }

    Sql selected(const Term& term) const override;
    std::optional<Sql> linked(const Term& term, const QEField& other) const override;
    Sql nullable(const Term& term) const override;
    std::optional<Sql> comparable(const Term& term) const override;
    std::optional<Sql> orderAgainst(const Term& term, const QEValue& value,
                                    const ValueWriter& write) const override;
    std::optional<Sql> rounded(const Term& term) const override;
    std::optional<Sql> isWithin(const Term& term, std::span<const ValueCell> cells,
                                const ValueWriter& write) const override;
    std::optional<Sql> indexable(const Term& term) const override;
    Sql rare(const Sql& condition, TextView share) const override {
        return u"likelihood(" + condition + u", " + share + u")";
    }
    Sql roughly(const Term& term, const QEBound& low, const QEBound& high,
                const ValueWriter& write) const override;
    Sql openEnd(const Term& term) const override;
    std::optional<Sql> like(const Term& term, TextView pattern, const ValueWriter& write) const override;
    std::optional<Sql> startsWith(const Term& term, TextView prefix, const ValueWriter& write) const override;
    Sql key(const Term& term) const override;
    Sql summary(const Term& term, QESummary operation) const override;
};

}  // namespace varnock::engine
