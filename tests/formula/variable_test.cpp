// Variables of formulas: scopes, values in sets, and their records.
#include "support/formula_fixture.h"

namespace varnock {
namespace {

class Variables : public FormulaTest {};

TEST_F(Variables, KeepTheirValuesByScope) {
    addColumn(u"Orders", u"Amount", ValueType::number);
    records.rows = {{number(5)}, {number(7)}};
    const CString global = u"global numberVar total; total := total + {Orders.Amount}; total";
    const CString local = u"local numberVar total; total := total + {Orders.Amount}; total";
    EXPECT_EQ(valueOf(global), number(5));
    EXPECT_EQ(valueOf(local), number(5));
}

}  // namespace
}  // namespace varnock
