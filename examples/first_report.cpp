// Builds a report of sales, saves it into a file, opens that file again and prints what it shows: on the left
// to a reader in the United States, on the right to one in Germany. Ends with a formula that has a mistake.
#include <algorithm>
#include <cstdio>

#include "fields/formats/default_formats.h"
#include "fields/values/data_value.h"
#include "fields/values/value_formatter.h"
#include "formula/environment/formula_interface.h"
#include "formula/errors/formula_error.h"
#include "model/objects/field_object.h"
#include "model/report/report_definition.h"
#include "model/text/text_object.h"
#include "platform/locale/locale_settings.h"
#include "platform/text/code_page.h"
#include "sales_orders.h"

namespace {

using namespace sales;

constexpr COLORREF red = 0x0000FF;
// Objects stand where their text is printed.
constexpr LONG twipsPerCharacter = 120;

class SalesReport final : public RDReportDocument {
protected:
    std::unique_ptr<ReportDatabase> createDatabase() override { return std::make_unique<OrdersDatabase>(); }
};

void check(ErrorNumber error) {
    if (!error) return;
    const CZErrorInfoPtr info = getCurrentError();
    std::fprintf(stderr, "Error %d: %s\n", static_cast<int>(error.value()),
                 info ? toUtf8(info->formatMessage()).c_str() : "");
    std::exit(1);
}

// --- What the author of a report does.

RDFormulaFieldDefinition& addFormula(RDReportDefinition& report, const CString& name, const CString& text,
                                     QVFormulaSyntax syntax = QVFormulaSyntax::varnock) {
    RDFormulaFieldDefinition* formula = nullptr;
    check(report.getFieldManager()->createFormulaField(name, formula));
    formula->setFormulaText(text, syntax);
    return *formula;
}

void writeReport(RDReportDefinition& report) {
    LogicalFont* font = report.getFontCache()->getFont(u"Liberation Sans", 0, 0, {.size = 200});
    const auto field = [&](const CString& name) {
        RDFieldDefinition* found = nullptr;
        check(report.getFieldManager()->findFieldByFormulaName(name, found));
        return found;
    };
    const auto place = [](LONG column, LONG width) {
        return RECT{column * twipsPerCharacter, 0, (column + width) * twipsPerCharacter, 220};
    };
    const auto write = [&](RDSection& section, LONG column, LONG width,
                           const CString& text) -> RDTextObject& {
        return report.insertObject(std::make_unique<RDTextObject>(&section, text, font, 0), section,
                                   place(column, width));
    };
    const auto show = [&](RDSection& section, LONG column, LONG width,
                          const CString& name) -> RDFieldObject& {
        return report.insertObject(std::make_unique<RDFieldObject>(&section, field(name), font, 0), section,
                                   place(column, width));
    };

    ParameterSettings season;
    season.name = u"Season";
    season.defaultValues.push_back({ValueCopy(ValueType::string, u"Spring 2026"), {}});
    RDPromptingVarFieldDefinition* parameter = nullptr;
    check(report.getFieldManager()->createParameterField(season, parameter));
    addFormula(report, u"Discount",
               u"select case {Orders.Amount}\n  case is >= 2000\n    formula = \"10 %\"\n"
               u"  case is >= 1000\n    formula = \"5 %\"\nend select",
               QVFormulaSyntax::basic);
    addFormula(report, u"Sold",
               u"currencyVar sold; if not IsNull({Orders.Amount}) then sold := sold + {Orders.Amount}; sold");
    addFormula(report, u"Sold so far", u"currencyVar sold; sold");
    report.addGroup(*field(u"Orders.Region"));
    report.addGroup(*field(u"Orders.Customer"));

    RDSection& title = *report.getSection(AreaPairKind::report, 0, 0, true);
    write(title, 0, 30, u"Sales in ").insertFieldElement(field(u"?Season"), font, 0, 9);
    RDSection& headings = *report.getSection(AreaPairKind::page, 0, 0, true);
    write(headings, 2, 10, u"Date");
    write(headings, 19, 6, u"Amount");
    write(headings, 27, 8, u"Discount");
    write(headings, 40, 10, u"Sold so far");
    RDSection& customer = *report.getSection(AreaPairKind::group, 0, 1, true);
    show(customer, 0, 6, u"Orders.Region");
    show(customer, 6, 20, u"Orders.Customer");

    RDSection& order = *report.getSection(AreaPairKind::details, 0, 0, true);
    show(order, 2, 10, u"Orders.Date");
    RDFieldObject& amount = show(order, 13, 12, u"Orders.Amount");
    show(order, 27, 8, u"@Discount");
    show(order, 38, 13, u"@Sold");

    RDSection& regionEnd = *report.getSection(AreaPairKind::group, 0, 0, false);
    write(regionEnd, 0, 30, u"Sold up to ").insertFieldElement(field(u"Orders.Region"), font, 0, 11);
    show(regionEnd, 38, 13, u"@Sold so far");

    // Large amounts come without cents, and the largest in red.
    check(amount.setCondition(ConditionId::decimalPlaces, u"if CurrentFieldValue >= 1000 then 0 else 2",
                              QVFormulaSyntax::varnock));
    auto large = std::make_unique<FieldValueHighlightingItem>();
    large->comparison = HighlightingOperator::greaterOrEqual;
    large->setFirstValue(
        std::make_unique<HighlightingValue>(ValueType::currency, FLValue::currency(500'000)));
    large->fontColour = red;
    amount.addHighlightingItem(std::move(large));
    check(report.compileAllFormulas());
}

// --- What a reader sees: every section where it is due, with the values of the current order.

class Reader {
public:
    explicit Reader(RDReportDefinition& report) : report_(report) {}

    std::vector<std::u16string> read() {
        std::vector<std::u16string> lines;
        for (std::size_t row = 0; row < std::size(orders); ++row) {
            orders_.moveTo(row);
            for (const RDSection* section : report_.sections()) {
                if (!section->objects().empty() && isDue(section->code(), row))
                    lines.push_back(print(*section));
            }
        }
        return lines;
    }

private:
    // Headers come with the first order of their group, footers with the last.
    static bool isDue(const SectionCode& section, std::size_t row) {
        if (section.kind == AreaPairKind::details) return true;
        const std::size_t next = section.isHeader ? row : row + 1;
        if (next == 0 || next == std::size(orders)) return true;
        if (section.kind != AreaPairKind::group) return false;
        const Order& before = orders[next - 1];
        const Order& after = orders[next];
        return TextView(before.region) != after.region ||
               (section.groupNumber == 1 && TextView(before.customer) != after.customer);
    }

    std::u16string print(const RDSection& section) {
        std::u16string line;
        for (const auto& object : section.objects()) {
            const RECT rect = object->getRect();
            const std::u16string text = textOf(*object);
            const bool isAmount =
                object->isFieldObject() && isNumericType(object->getFieldDefinition()->valueType());
            const auto column =
                static_cast<std::size_t>((isAmount ? rect.right : rect.left) / twipsPerCharacter);
            line.resize(std::max(line.size(), column - (isAmount ? std::min(column, text.size()) : 0)), u' ');
            line += text;
        }
        return line;
    }

    std::u16string textOf(const RDReportObject& object) {
        if (!object.isTextObject())
            return textOf(*object.getFieldDefinition(), *object.getFieldFormat(), *object.getFontColour());
        std::u16string text;
        static_cast<const RDTextObject&>(object).content().forEachElement(
            [&](const RDParagraphElement& part) {
                if (part.isField()) {
                    const auto& shown = static_cast<const RDFieldElement&>(part);
                    text += textOf(*shown.getFieldDefinition(), shown.fieldFormat(), shown.fontColour());
                } else {
                    text += TextView(part.getText());
                }
            });
        return text;
    }

    std::u16string textOf(const RDFieldDefinition& field, const RDFieldFormat& options,
                          const RDFontColour& font) {
        const void* stored = nullptr;
        check(orders_.getValue(RecordPlace::current, field, stored));
        DataValueView value(field.valueType(), stored);
        const EvaluationContext context{.currentFieldValue = &value};
        CountedPtr<const RDFieldFormatInstance> format;
        CountedPtr<const RDFontColourInstance> look;
        check(options.evaluate(&orders_, context, field.valueType(), format));
        check(font.evaluate(&orders_, context, nullptr, look));
        check(formatter_.formatForFieldElement(nullptr, field, value, *format, true));
        std::u16string text = look->colour == red ? u"*" : u"";
        return text += formatter_.getFormattedText();
    }

    RDReportDefinition& report_;
    OrdersCursor orders_;
    ValueFormatter formatter_;
};

CountedPtr<SalesReport> open(const CString& path, const char* locale) {
    setUserLocale(locale);
    releaseDefaultFieldFormats();
    const CountedPtr<SalesReport> document(new SalesReport);
    check(document->openReport(path, AccessMode::readOnly, false));
    return document;
}

void printSideBySide(const std::vector<std::u16string>& left, const std::vector<std::u16string>& right) {
    for (std::size_t i = 0; i < left.size(); ++i) {
        // East Asian characters take two columns.
        const auto wide = std::ranges::count_if(left[i], [](char16_t c) { return c >= 0x2E80; });
        const std::size_t width = left[i].size() + static_cast<std::size_t>(wide);
        std::printf("%s%*s%s\n", toUtf8(left[i]).c_str(), static_cast<int>(56 - width), "",
                    toUtf8(right[i]).c_str());
    }
}

void explainMistake(RDReportDefinition& report) {
    const CString text = u"if {Orders.Amount} > 100 then \"large\" else 0";
    RDFormulaFieldDefinition& formula = addFormula(report, u"Size", text);
    const FieldReference used(&formula);
    if (!formula.compile()) return;
    const CZErrorInfoPtr error = getCurrentError();
    const auto* mistake = objectCast<FLFormulaErrorInfo>(error.get());
    if (!mistake) return;
    std::printf("\n%s\n%*s^ %s\n", toUtf8(text).c_str(), mistake->sourceStart(), "",
                toUtf8(mistake->formatMessage()).c_str());
}

}  // namespace

int main(int argumentCount, char** arguments) {
    const CString path = fromUtf8(argumentCount > 1 ? arguments[1] : "sales.rpt");
    setUserLocale("en-US");
    {
        const CountedPtr<SalesReport> document(new SalesReport);
        if (!document->newDocument()) return 1;
        writeReport(*document->reportDefinition());
        if (!document->saveDocument(path, 0)) return 1;
    }
    const auto american = Reader(*open(path, "en-US")->reportDefinition()).read();
    const auto german = Reader(*open(path, "de-DE")->reportDefinition()).read();
    std::printf("%s as it looks in the United States and in Germany; amounts in red have a *\n\n",
                toUtf8(path).c_str());
    printSideBySide(american, german);
    explainMistake(*open(path, "en-US")->reportDefinition());
    return 0;
}
