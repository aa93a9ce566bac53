// The SQL of PostgreSQL, which compares texts as the report does if it has ICU's collation of the user's
// locale.
#pragma once

#include "query_engine/sql/dialect.h"

namespace varnock::engine {

class PostgresDialect final : public Dialect {
public:
    // `order` is ICU's collation of the user's locale, or empty if the server lacks it. `letters` is a
    // collation that changes case letter by letter.
    PostgresDialect(TextView order, TextView letters);

    bool isExact() const override { return !order_.empty(); }
    bool nestsQueries() const override { return true; }

    CString literal(const QEValue& value) const override;
    Sql concatenation(const Sql& first, const Sql& second) const override;
    Sql argument(const QEParameter& parameter, Sql value) const override;
    TextView withoutRows() const override { return u" LIMIT 0"; }
    Sql columnsByCatalogue(const QETable&, TextView source) const override;

    Sql selected(const Term& term) const override;
    Sql nullable(const Term& term) const override;
    Sql isNull(const Term& term) const override;
    Sql isNotNull(const Term& term) const override;
    std::optional<Sql> comparable(const Term& term) const override;
    std::optional<Sql> rounded(const Term& term) const override;
    std::optional<Sql> isWithin(const Term& term, std::span<const ValueCell> cells,
                                const ValueWriter& write) const override;
    std::optional<Sql> indexable(const Term& term) const override;
    Sql roughly(const Term& term, const QEBound& low, const QEBound& high,
                const ValueWriter& write) const override;
    Sql openEnd(const Term& term) const override;
    Sql comparableText(const Term& term, TextView text, const ValueWriter& write) const override;
    std::optional<Sql> like(const Term& term, TextView pattern, const ValueWriter& write) const override;
    std::optional<Sql> startsWith(const Term& term, TextView prefix, const ValueWriter& write) const override;
    TextView direction(bool descending) const override {
        return descending ? u" DESC NULLS LAST" : u" NULLS FIRST";
    }
    std::optional<Sql> linked(const Term& term, const QEField& other) const override;
    Sql key(const Term& term) const override;
    Sql summary(const Term& term, QESummary operation) const override;

private:
    Sql inReportOrder(const Sql& text, bool matchCase) const;

    // COLLATE clauses, or empty if the server lacks ICU's collation of the user's locale.
    Sql order_;
    Sql letters_;
};

}  // namespace varnock::engine
