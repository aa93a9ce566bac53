// Compiles any text as a formula, and runs it. The first letter chooses the syntax: "b" stands for Basic.
#include "platform/text/code_page.h"
#include "support/formula_fixture.h"

using namespace varnock;

namespace {

class Formulas : public FormulaTest {
public:
    Formulas() {
        addColumn(u"T", u"n", ValueType::number);
        addColumn(u"T", u"s", ValueType::string);
        addColumn(u"T", u"d", ValueType::dateTime);
        addColumn(u"T", u"b", ValueType::boolean);
        records.rows = {{number(-7.25), text(u"a b"), {}, truth(true)}, {number(3), text(u"2024"), {}, {}}};
    }
    void TestBody() override {}
    using FormulaTest::errorOf;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static Formulas formulas;
    if (size == 0) return 0;
    const CString formula = fromUtf8({reinterpret_cast<const char*>(data) + 1, size - 1});
    [[maybe_unused]] const ErrorNumber error =
        formulas.errorOf(formula, data[0] == 'b' ? QVFormulaSyntax::basic : QVFormulaSyntax::varnock);
    return 0;
}
