// Builds a report of sales, saves it into a file, opens that file again and prints what the report shows,
// first to a reader in the United States, then a part of it to one in Germany. Ends with a formula that has a
// mistake.
#include <algorithm>
#include <cstdio>
#include <numeric>

#include "fields/formats/default_formats.h"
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

constexpr LONG twipsPerCharacter = 120;
constexpr COLORREF red = 0x0000FF;

class SalesReport final : public RDReportDocument {
public:
    RDReportDefinition& report() const { return *reportDefinition(); }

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

// --- The author's work.

class Author {
public:
    explicit Author(RDReportDefinition& report)
        : report_(report),
          fields_(*report.getFieldManager()),
          font_(report.getFontCache()->getFont(u"Liberation Sans", 0, 0, {.size = 200})) {}

    RDFieldDefinition* field(const CString& name) {
        RDFieldDefinition* found = nullptr;
        check(fields_.findFieldByFormulaName(name, found));
        return found;
    }
    void addFormula(const CString& name, const CString& text,
                    QVFormulaSyntax syntax = QVFormulaSyntax::varnock) {
        RDFormulaFieldDefinition* formula = nullptr;
        check(fields_.createFormulaField(name, formula));
        formula->setFormulaText(text, syntax);
    }
    void addParameter(const CString& name, const char16_t* defaultValue) {
        ParameterSettings settings;
        settings.name = name;
        settings.defaultValues.push_back({ValueCopy(ValueType::string, defaultValue), {}});
        RDPromptingVarFieldDefinition* parameter = nullptr;
        check(fields_.createParameterField(settings, parameter));
    }
    void groupBy(const CString& fieldName) {
        auto pair = std::make_unique<RDGroupAreaPair>(static_cast<WORD>(report_.getGroupCount()), report_);
        RDGroupAreaPair& group = *pair;
        report_.addAreaPair(std::move(pair), true);
        group.setGroupOptions(RDGroupOptions(field(fieldName), 0, QVSortDirection::ascending));
    }
    // Names in braces become fields.
    void write(RDSection& section, LONG column, TextView text) {
        auto object = std::make_unique<RDTextObject>(&section, u"", font_, 0);
        RDTextObject& added = *object;
        place(std::move(object), section, column, 40);
        std::u16string plain;
        std::vector<std::pair<LONG, CString>> embedded;
        for (std::size_t i = 0; i < text.size(); ++i) {
            const std::size_t end = text[i] == u'{' ? text.find(u'}', i) : TextView::npos;
            if (end == TextView::npos) {
                plain += text[i];
            } else {
                embedded.emplace_back(static_cast<LONG>(plain.size()), text.substr(i + 1, end - i - 1));
                i = end;
            }
        }
        added.setText(TextView(plain));
        for (auto one = embedded.rbegin(); one != embedded.rend(); ++one) {
            added.insertFieldElement(field(one->second), font_, 0, one->first);
        }
    }
    RDFieldObject& show(RDSection& section, LONG column, const CString& fieldName) {
        auto object = std::make_unique<RDFieldObject>(&section, field(fieldName), font_, 0);
        RDFieldObject& added = *object;
        place(std::move(object), section, column, 13);
        return added;
    }
    void setCondition(RDFieldObject& object, ConditionId option, const CString& text) {
        const ConditionDescription& described = describeCondition(option);
        RDFormulaFieldDefinition* formula = nullptr;
        check(fields_.createFormulaField(described.name, formula, FormulaKind::condition,
                                         described.attributeCode, static_cast<LONG>(option),
                                         object.getFieldDefinition(), &object));
        formula->setFormulaText(text, QVFormulaSyntax::varnock);
        object.setConditionFormula(formula, static_cast<LONG>(option));
    }
    RDSection& section(AreaPairKind kind, bool header, WORD group = 0) {
        return *report_.getSection(kind, 0, group, header);
    }

    void writeReport();

private:
    void place(std::unique_ptr<RDReportObject> object, RDSection& section, LONG column, LONG width) {
        const LONG left = column * twipsPerCharacter;
        report_.insertObject(std::move(object), section, {left, 0, left + width * twipsPerCharacter, 220});
    }

    RDReportDefinition& report_;
    RDFieldManager& fields_;
    LogicalFont* font_;
};

void Author::writeReport() {
    addParameter(u"Season", u"Spring 2026");
    addFormula(u"Sold so far", u"currencyVar sold; sold");
    addFormula(u"Running total",
               u"currencyVar sold; if not IsNull({Orders.Amount}) then sold := sold + {Orders.Amount}; sold");
    addFormula(u"Discount",
               u"select case {Orders.Amount}\n  case is >= 2000\n    formula = \"10 %\"\n"
               u"  case is >= 1000\n    formula = \"5 %\"\n  case else\n    formula = \"none\"\nend select",
               QVFormulaSyntax::basic);
    groupBy(u"Orders.Region");
    groupBy(u"Orders.Customer");

    write(section(AreaPairKind::report, true), 0, u"SALES, {?Season}");
    RDSection& heading = section(AreaPairKind::page, true);
    write(heading, 4, u"Date");
    write(heading, 18, u"Amount");
    write(heading, 32, u"Discount");
    write(heading, 44, u"Running total");
    write(section(AreaPairKind::group, true, 0), 0, u"{Orders.Region}");
    write(section(AreaPairKind::group, true, 1), 2, u"{Orders.Customer}");

    RDSection& details = section(AreaPairKind::details, true);
    show(details, 4, u"Orders.Date");
    RDFieldObject& amount = show(details, 18, u"Orders.Amount");
    show(details, 32, u"@Discount");
    show(details, 44, u"@Running total");
    write(section(AreaPairKind::group, false, 0), 2, u"Sold up to {Orders.Region}: {@Sold so far}");
    write(section(AreaPairKind::report, false), 0, u"SOLD IN ALL: {@Sold so far}");

    // Large amounts come without cents, and the largest in red.
    setCondition(amount, ConditionId::decimalPlaces, u"if CurrentFieldValue >= 1000 then 0 else 2");
    auto rule = std::make_unique<FieldValueHighlightingItem>();
    rule->comparison = HighlightingOperator::greaterOrEqual;
    rule->setFirstValue(
        std::make_unique<HighlightingValue>(ValueType::currency, FLValue::currency(5000 * 100)));
    rule->fontColour = red;
    RDFieldObject::HighlightingRules rules;
    rules.push_back(std::move(rule));
    amount.setHighlightingItems(rules);
    check(report_.compileAllFormulas());
}

// --- The reader's view: every section with the values of the current order.

class Reader {
public:
    Reader(RDReportDefinition& report, std::size_t most)
        : report_(report), cursor_(inGroupOrder(report, most)) {
        report.getFormulaInterface()->setRecordSource(&cursor_);
    }
    ~Reader() { report_.getFormulaInterface()->setRecordSource(nullptr); }

    void read() {
        const LONG groups = report_.getGroupCount();
        print(AreaPairKind::report, true);
        print(AreaPairKind::page, true);
        for (std::size_t row = 0; row < cursor_.size(); ++row) {
            cursor_.moveTo(row);
            const LONG firstNew = row == 0 ? 0 : firstDifference(row - 1, row);
            for (LONG group = firstNew; group < groups; ++group) print(AreaPairKind::group, true, group);
            print(AreaPairKind::details, true);
            const LONG firstEnding = row + 1 == cursor_.size() ? 0 : firstDifference(row, row + 1);
            for (LONG group = groups; group-- > firstEnding;) print(AreaPairKind::group, false, group);
        }
        print(AreaPairKind::report, false);
    }

private:
    static std::vector<const Order*> inGroupOrder(const RDReportDefinition& report, std::size_t most) {
        std::vector<const Order*> rows;
        for (const Order& order : orders) rows.push_back(&order);
        const auto compare = report.getStringCompare();
        std::ranges::stable_sort(rows, [&](const Order* a, const Order* b) {
            const int byRegion = compare(a->region, b->region);
            return byRegion != 0 ? byRegion < 0 : compare(a->customer, b->customer) < 0;
        });
        rows.resize(std::min(rows.size(), most));
        return rows;
    }
    LONG firstDifference(std::size_t a, std::size_t b) const {
        if (TextView(cursor_.order(a).region) != cursor_.order(b).region) return 0;
        return TextView(cursor_.order(a).customer) != cursor_.order(b).customer ? 1 : 2;
    }

    void print(AreaPairKind kind, bool header, LONG group = 0) {
        std::u16string line;
        for (const auto& object : report_.getSection(kind, 0, static_cast<WORD>(group), header)->objects()) {
            const auto column = static_cast<std::size_t>(object->getRect().left / twipsPerCharacter);
            if (line.size() < column) line.resize(column, u' ');
            line += object->isTextObject() ? textOf(static_cast<RDTextObject&>(*object)) : valueOf(*object);
        }
        if (!line.empty()) std::printf("%s\n", toUtf8(line).c_str());
    }
    std::u16string textOf(const RDTextObject& object) {
        std::u16string text;
        object.content().forEachElement([&](const RDParagraphElement& element) {
            text += element.isField()
                        ? TextView(show(*static_cast<const RDFieldElement&>(element).getFieldDefinition(),
                                        static_cast<const RDFieldElement&>(element).fieldFormat()))
                        : TextView(element.getText());
        });
        return text;
    }
    std::u16string valueOf(const RDReportObject& object) {
        std::u16string text(TextView(show(*object.getFieldDefinition(), *object.getFieldFormat())));
        CountedPtr<const RDFontColourInstance> look;
        OrderValue value(object.getFieldDefinition()->valueType(), stored_);
        check(object.getFontColour()->evaluate(&cursor_, {.currentFieldValue = &value}, nullptr, look));
        return look->colour == red ? text + u" (!)" : text;
    }
    CString show(const RDFieldDefinition& field, const RDFieldFormat& format) {
        const ValueType type = field.valueType();
        check(cursor_.getValue(RecordPlace::current, field, stored_));
        OrderValue value(type, stored_);
        CountedPtr<const RDFieldFormatInstance> options;
        check(format.evaluate(&cursor_, {.currentFieldValue = &value}, type, options));
        check(formatter_.formatForFieldElement(nullptr, field, value, *options, true));
        return formatter_.getFormattedText();
    }

    RDReportDefinition& report_;
    OrdersCursor cursor_;
    ValueFormatter formatter_;
    const void* stored_ = nullptr;
};

CountedPtr<SalesReport> open(const CString& path) {
    const CountedPtr<SalesReport> document(new SalesReport);
    check(document->openReport(path, AccessMode::readOnly, false));
    return document;
}

void read(const CString& path, const char* locale, std::size_t mostOrders) {
    setUserLocale(locale);
    releaseDefaultFieldFormats();
    std::printf("\n--- Under %s\n", locale);
    Reader(open(path)->report(), mostOrders).read();
}

void explainMistake(RDReportDefinition& report) {
    const CString text = u"if {Orders.Amount} > 100 then \"large\" else 0";
    RDFormulaFieldDefinition* formula = nullptr;
    check(report.getFieldManager()->createFormulaField(u"Size", formula));
    const FieldReference used(formula);
    formula->setFormulaText(text, QVFormulaSyntax::varnock);
    formula->compile().ignore();
    const CZErrorInfoPtr error = getCurrentError();
    const auto* mistake = objectCast<FLFormulaErrorInfo>(error.get());
    if (!mistake) return;
    const int start = mistake->sourceStart();
    const int length = std::max(mistake->sourceEnd() - start, 1);
    std::printf("\n--- A mistake in a formula\n%s\n%*s%s\n%s\n", toUtf8(text).c_str(), start, "",
                std::string(static_cast<std::size_t>(length), '^').c_str(),
                toUtf8(mistake->formatMessage()).c_str());
}

}  // namespace

int main(int argumentCount, char** arguments) {
    const CString path = fromUtf8(argumentCount > 1 ? arguments[1] : "sales.rpt");
    setUserLocale("en-US");
    {
        const CountedPtr<SalesReport> document(new SalesReport);
        if (!document->newDocument()) return 1;
        Author(document->report()).writeReport();
        if (!document->saveDocument(path, 0)) return 1;
        std::printf("The report is in %s.\n", toUtf8(path).c_str());
    }
    read(path, "en-US", std::size(orders));
    read(path, "de-DE", 9);
    explainMistake(open(path)->report());
    return 0;
}
