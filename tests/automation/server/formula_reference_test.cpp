// Checks docs/formula-reference.md, whose tables are generated from functions.inc. After a change of that
// file, run this test with REFERENCE=write.
#include <regex>

#include "support/full_report.h"

namespace varnock {
namespace {

using namespace host;

struct Entry {
    enum Kind { heading, word, otherWord, basicWord, description } kind;
    std::string text = {}, more = {}, example = {};
};

const Entry entries[] = {
#define FAMILY(title, text) {Entry::heading, title, text},
#define FUNCTION(number, name, ...) {Entry::word, #name},
#define CONSTANT(number, name, ...) {Entry::word, #name},
#define ALIAS(name, other) {Entry::otherWord, #other},
#define FIRST_SYNTAX_ALIAS(name, other) {Entry::otherWord, #other},
#define BASIC_ALIAS(name, other) {Entry::basicWord, #other},
#define ABOUT(arguments, text, example) {Entry::description, arguments, text, example},
#include "formula/builtin_functions/functions.inc"
};

std::string tablesOfFunctions() {
    std::string text, names;
    for (const Entry& entry : entries) {
        switch (entry.kind) {
            case Entry::heading:
                EXPECT_EQ(names, "") << "these functions need an ABOUT in functions.inc";
                text += "\n### " + entry.text + "\n\n" + (entry.more.empty() ? "" : entry.more + "\n\n") +
                        "| | | |\n|---|---|---|\n";
                break;
            case Entry::word:
                names += (names.empty() ? "`" : ", `") + entry.text + "`";
                break;
            case Entry::otherWord:
                names += (names.empty() ? "`" : names.ends_with(')') ? ", `" : " or `") + entry.text + "`";
                break;
            case Entry::basicWord:
                names += " (Basic: `" + entry.text + "`)";
                break;
            case Entry::description:
                text += "| " + std::exchange(names, {}) +
                        (entry.text.empty() ? "" : " (" + entry.text + ")") + " | " + entry.more + " | " +
                        (entry.example.empty() ? "" : "`" + entry.example + "`") + " |\n";
                break;
        }
    }
    EXPECT_EQ(names, "") << "these functions need an ABOUT in functions.inc";
    return text;
}

class FormulaReference : public ModelTest {
protected:
    FormulaReference() {
        report.AddGroup(0, columnOf(report, "Product"), qvGCAnyValue, qvAscendingOrder);
        addFormula(report, "Amount", "{Orders.Quantity} * {Orders.Price}");
        report.ReportAlerts().Add("Large", "A large order", true, "{Orders.Quantity} > 1000");
        // The examples distinguish capital and small letters.
        report.CaseInsensitiveSQLData(false);
    }
    // Adds the formula to the details and returns it, or none if it has an error.
    std::optional<FormulaFieldDefinition> add(const std::string& text) {
        const auto formula = addFormula(report, ("F" + std::to_string(count_++)).c_str(), text.c_str());
        const auto [isGood, message] = formula.Check();
        EXPECT_TRUE(isGood) << text << "\n" << message;
        if (!isGood) return {};
        sectionOf(report, "D").AddFieldObject(formula, 0, 0);
        return formula;
    }

    Report report = newReport({"Orders"});

private:
    int count_ = 0;
};

TEST_F(FormulaReference, HasEveryFunctionAndTrueExamples) {
    const std::string path = PROJECT_SOURCES "/docs/formula-reference.md";
    const std::string text = folder.read(path);
    const std::string own = text.substr(0, text.find("\n### "));
    const std::string made = own + tablesOfFunctions();
    if (std::getenv("REFERENCE")) folder.write(path, made);
    EXPECT_TRUE(folder.read(path) == made) << "functions.inc has changed: run this test with REFERENCE=write";

    // Code blocks contain whole formulas. Of the code within sentences, only comparisons are tried, and must
    // be true.
    const std::regex fences("```(vb)?\n([^`]+)```"), code("`([^`\n]+)`"),
        relation(" (=|in|like|startsWith) ");
    for (std::sregex_iterator one(own.begin(), own.end(), fences), end; one != end; ++one) {
        const bool isBasic = (*one)[1].matched;
        report.FormulaSyntax(isBasic ? qvBasicSyntaxFormula : qvVarnockSyntaxFormula);
        add((*one)[2]);
    }
    report.FormulaSyntax(qvVarnockSyntaxFormula);
    std::vector<std::pair<std::string, FormulaFieldDefinition>> examples;
    const auto addExample = [&](const std::string& example) {
        if (const auto formula = add(example)) examples.emplace_back(example, *formula);
    };
    const std::string prose = std::regex_replace(own, fences, "");
    for (std::sregex_iterator one(prose.begin(), prose.end(), code), end; one != end; ++one) {
        if (const std::string span = (*one)[1]; std::regex_search(span, relation)) addExample(span);
    }
    for (const Entry& entry : entries) {
        if (entry.example.starts_with("if ")) {
            // Examples that begin with "if" return a colour, so they are used as the condition for one.
            sectionOf(report, "D")
                .AddFieldObject("{Orders.Quantity}", 0, 0)
                .ConditionFormula(qvColorConditionFormulaType, entry.example);
        } else if (!entry.example.empty()) {
            addExample(entry.example);
        }
    }
    std::vector<std::string> wrong;
    const auto listening = sectionOf(report, "D").format([&] {
        for (const auto& [example, formula] : std::exchange(examples, {})) {
            const Value value = formula.Value();
            if (value.variant().vt != VT_BOOL || !value.as<bool>()) wrong.push_back(example);
        }
    });
    exportTo(report, pdf);
    EXPECT_THAT(examples, testing::IsEmpty());
    EXPECT_THAT(wrong, testing::IsEmpty());
}

}  // namespace
}  // namespace varnock
