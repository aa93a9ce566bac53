// A report with rows in memory for tests of the totaller, in the role of the data source that owns it.
//
//     TotalledReport run;
//     run.addGroup(u"Orders.Region");
//     run.addSummary(1, {.operation = QVSummaryType::sum});
//     run.addOrder(u"North", u"Oslo", 12);
//     EXPECT_EQ(run.describe(*run.total()), "(North 12)");
#pragma once

#include "fields/definitions/formula_field.h"
#include "fields/definitions/summary_field.h"
#include "foundation/dates/day_numbers.h"
#include "model/groups/sort_field.h"
#include "model/objects/field_object.h"
#include "rows/buffers/record_value_cache.h"
#include "rows/context/report_context.h"
#include "rows/layout/sort_keys.h"
#include "support/fonts.h"
#include "support/memory_records.h"
#include "support/stored_report.h"
#include "totals/tree/totaller.h"

namespace varnock {

// Returns a value as text: numbers with up to six digits, only the day of a date, and "-" for a null.
inline std::string describeValue(ValueType type, const void* value) {
    if (!value) return "-";
    if (type == ValueType::string) return narrow(textOfValue(value));
    char text[32];
    const double number = type == ValueType::date
                              ? splitDayNumber(static_cast<LONG>(loadLittle<DWORD>(value))).day
                              : fieldValueToDouble(type, value) / 100;
    std::snprintf(text, sizeof text, "%g", number);
    return text;
}

class TotalledReport : public TotalsHost {
public:
    enum class Input { unsorted, sorted };

    TotalledReport() { pinFonts(); }
    virtual ~TotalledReport() = default;

    RDReportDefinition& report() const { return document->report(); }
    RDFieldDefinition& field(const CString& name) const { return document->field(name); }
    RDSection& footerOf(WORD level) const {
        return *report().getAreaPairForLevel(level)->footerArea().sections().front();
    }

    // --- The report.
    RDFormulaFieldDefinition& addFormula(const CString& name, const CString& text) {
        RDFormulaFieldDefinition& formula = document->addFormula(name, text);
        EXPECT_EQ(formula.compile(), errors::none) << narrow(text);
        return formula;
    }
    RDGroupOptions& addGroup(const CString& name) { return document->addGroup(name).groupOptions(); }
    // Adds a total of this level to its footer. It totals the amounts, unless the settings name another
    // field.
    RDFieldDefinition& addSummary(WORD level, SummarySettings settings) {
        settings.areaPair = report().getAreaPairForLevel(level);
        if (!settings.field) settings.field = &field(u"Orders.Amount");
        RDFieldDefinition* summary = nullptr;
        EXPECT_EQ(document->fieldsOf().getOrCreateSummaryField(settings, summary), errors::none);
        LogicalFont* font = report().getFontCache()->getFont(u"Arial", 0, 0, {.size = 200});
        report().insertObject(std::make_unique<RDFieldObject>(&footerOf(level), summary, font, 0),
                              footerOf(level), {0, 0, 900, 200});
        return *summary;
    }
    void sortGroupsBy(RDFieldDefinition& summary, QVSortDirection direction) {
        report().groupSort().add(std::make_unique<RDSortField>(&summary, direction));
    }

    // --- Its rows.
    // A null pointer makes the text null.
    void addOrder(const char16_t* region, const char16_t* city, std::optional<double> amount,
                  LONG day = 2450000) {
        const auto text = [](const char16_t* value) { return value ? FLValue::string(value) : FLValue(); };
        rows.rows.push_back({text(region), text(city), FLValue::date(day),
                             amount ? FLValue::number(*amount * 100) : FLValue()});
    }

    // --- Totalling.
    // Describes the report for the totaller, then reads the rows into records and sorts these like a data
    // view.
    void prepare() {
        context = new DSReportContext(report());
        context->prepare(0, static_cast<WORD>(report().getGroupCount() + 1), true, true);
        ASSERT_EQ(DSTotallerInfo::create(info, *context, false, 0), errors::none);
        std::vector<RDFieldDefinition*> columns;
        for (const char16_t* name : {u"Orders.Region", u"Orders.City", u"Orders.Date", u"Orders.Amount"}) {
            columns.push_back(&field(name));
        }
        const auto& all = document->fieldsOf().getFields(FieldKind::formula);
        const std::vector<RDFieldDefinition*> formulas(all.begin(), all.end());
        layout = RecordLayout::forFields(columns, formulas);
        readRecords();
        sortRecords();
    }
    std::unique_ptr<DSTotaller> total(Input input = Input::unsorted) {
        prepare();
        auto totaller = std::make_unique<DSTotaller>(*info, *this, input == Input::sorted);
        for (std::size_t i = 0; i < records.size(); ++i) {
            EXPECT_EQ(totaller->addRecord(input == Input::sorted ? *view[i] : records[i]), errors::none);
        }
        EXPECT_EQ(totaller->finish(), errors::none);
        return totaller;
    }
    std::unique_ptr<DSTotaller> storedAndLoaded(DSTotaller& totaller) {
        CZMemoryFile stream(1 << 16);
        DSTotaller::StoredPlace place;
        std::unique_ptr<DSTotaller> loaded;
        EXPECT_EQ(stream.write("before", 6), errors::none);
        EXPECT_EQ(totaller.store(stream, place), errors::none);
        EXPECT_EQ(DSTotaller::load(stream, place, {}, *info, *this, loaded), errors::none);
        return loaded;
    }

    // Returns the name and the totals of each group, followed by its inner groups in brackets.
    static std::string describe(DSTotaller& totaller) {
        std::optional<TotallerGroup> root;
        EXPECT_EQ(totaller.getGroupAt(0, 0, root), errors::none);
        return root ? describe(*root) : "";
    }
    static std::string describe(const TotallerGroup& group) {
        CString name;
        DSSummaryValues values;
        EXPECT_EQ(group.getGroupName(name), errors::none);
        EXPECT_EQ(group.getSummaryValues(values), errors::none);
        std::string text = narrow(name);
        for (WORD i = 0; i < values.size() && !(*values.infos())[i].percentageOff; ++i) {
            text += (text.empty() ? "" : " ") +
                    describeValue((*values.infos())[i].resultType(), values.getValueSlotAt(i));
        }
        const char* before = text.empty() ? "(" : " (";
        for (auto child = group.getChild(0); child; child = child->getNextSibling()) {
            text += std::exchange(before, ", ") + describe(*child);
        }
        return group.childCount() > 0 ? text + ")" : text;
    }
    // Returns the field's values in print order.
    std::string printed(const DSTotaller& totaller, const CString& name) {
        std::string text;
        for (DWORD i = 0; const auto marks = totaller.findRecord(i); ++i) {
            const void* value = nullptr;
            EXPECT_EQ(view.at(marks->recordNumber)->getValue(field(name), value), errors::none);
            text += (i == 0 ? "" : " ") + describeValue(field(name).valueType(), value);
        }
        return text;
    }

    DSReportContext& totalsContext() const override { return *context; }
    ErrorNumber readTotalledRecord(DWORD recordNumber, DSRecordValueCache*& record) override {
        if (recordNumber >= view.size()) return errors::endOfFile;
        record = view[recordNumber];
        return errors::none;
    }
    DWORD totalledRecordCount() const override { return static_cast<DWORD>(view.size()); }

    CountedPtr<StoredReport> document = StoredReport::create();
    MemoryRecords rows;
    CountedPtr<DSReportContext> context;
    CountedPtr<DSTotallerInfo> info;
    RecordLayoutPtr layout;
    std::deque<DSRecordValueCache> records;
    std::vector<DSRecordValueCache*> view;

private:
    void readRecords() {
        records.clear();
        for (std::size_t row = 0; row < rows.rows.size(); ++row) {
            rows.moveTo(row);
            DSRecordValueCache& record = records.emplace_back(nullptr, layout);
            record.beginRecord();
            for (const RecordArea area : {RecordArea::database, RecordArea::formula}) {
                for (const FieldSlot& slot : layout->slots(area)) {
                    const void* value = nullptr;
                    ASSERT_EQ(rows.getValue(RecordPlace::current, *slot.field.get(), value), errors::none);
                    record.storeValue(slot, value);
                }
            }
        }
    }
    // Sorts by the groups, up to the first one in record order.
    void sortRecords() {
        DSKeyList keys(context->getStringCompare());
        for (const RDGroupAreaPair* group : report().groups()) {
            const RDGroupOptions& options = group->groupOptions();
            if (options.sortDirection() == QVSortDirection::recordOrder) break;
            if (options.sortDirection() == QVSortDirection::specifiedOrder) {
                DSKeyEntry code(*layout->find(*options.orderFormula()), QVSortDirection::ascending, 0);
                code.followsValue = true;
                keys.add(code);
            }
            keys.add(DSKeyEntry(*layout->find(*options.conditionField()), options.sortDirection(),
                                options.condition()));
        }
        view.clear();
        for (DSRecordValueCache& record : records) view.push_back(&record);
        std::ranges::stable_sort(view, [&](auto* first, auto* second) {
            return keys.compareRecords(first->images(), second->images()) < 0;
        });
    }
};

}  // namespace varnock
