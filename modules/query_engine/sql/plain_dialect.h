// Standard SQL with the database's own comparisons, as query files expect them.
#pragma once

#include "query_engine/sql/dialect.h"

namespace varnock::engine {

class PlainDialect final : public Dialect {
public:
    bool isExact() const override { return true; }
    bool keepsOwnComparison() const override { return true; }
    std::optional<Sql> comparable(const Term& term) const override { return term.sql; }

    std::optional<Sql> like(const Term& term, TextView pattern, const ValueWriter& write) const override {
        std::u16string text(pattern);
        for (std::size_t i = 0; i < text.size(); ++i) {
            // Keeps the "?" of "{?", which begins the mark of a parameter.
            if (text[i] == u'?' && (i == 0 || text[i - 1] != u'{')) text[i] = u'_';
            if (text[i] == u'*') text[i] = u'%';
        }
        return term.sql + u" LIKE " + write(QEValue::ofText(text));
    }
    std::optional<Sql> startsWith(const Term& term, TextView prefix,
                                  const ValueWriter& write) const override {
        return term.sql + u" LIKE " + write(QEValue::ofText(CString(prefix) + u"%"));
    }
};

}  // namespace varnock::engine
