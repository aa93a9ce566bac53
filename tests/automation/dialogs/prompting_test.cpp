// Values that a user enters for parameters, and the records that these select.
#include "support/host_report.h"
#include "support/scripted_view.h"
#include "ui/prompting/prompting_template.h"

namespace varnock {
namespace {

using namespace host;
using namespace prompt_item;
using testing::ElementsAre;
using Parameter = ParameterFieldDefinition;

constexpr const char* promptCaption = "Enter Parameter Values";

class Prompting : public HostTest {
protected:
    Report orderIds() const {
        const auto made = newReport({"Orders"});
        show(made, "D", {"{Orders.Id}"});
        return made;
    }
    static Parameter addParameter(Report to, const char* name, QVFieldValueType type) {
        return to.ParameterFields().Add(name, type);
    }
    void expectOrders(Report report, const std::string& where) {
        const std::vector<std::string> expected =
            sqlRows("SELECT printf('%,d.00', Id) FROM Orders WHERE " + where);
        ASSERT_FALSE(expected.empty());
        EXPECT_THAT(printedRows(report), testing::UnorderedElementsAreArray(expected));
    }

    ScriptedView user;
};

TEST_F(Prompting, EachKindOfAnswerSelectsItsRecords) {
    const auto plain = [](Parameter) {};
    const auto several = [](Parameter p) { p.EnableMultipleValues(true); };
    const auto range = [](Parameter p) { p.DiscreteOrRangeKind(qvRangeValue); };
    const auto add = [](ScriptedWindow& dialog, const char* text) {
        dialog.type(discreteSlot.edit, text);
        dialog.click(addDiscrete);
    };
    const struct {
        QVFieldValueType type;
        std::function<void(Parameter)> define;
        const char* formula;
        ScriptedView::Script answer;
        const char* where;
        const char* messages = "";
    } cases[] = {
        {qvNumberField, plain, "{Orders.Quantity} = {?p} * 80",
         [](auto& dialog) {
             dialog.type(discreteSlot.edit, "0.1x");
             dialog.click(dialogId::ok);
             EXPECT_EQ(dialog[discreteSlot.edit].selectionStart, 3);
             dialog.type(discreteSlot.edit, "0.125");
         },
         "Quantity = 10", "This character should be a digit."},
        {qvNumberField, several, "{Orders.Quantity} / 80 = {?p}",
         [&](auto& dialog) {
             EXPECT_FALSE(dialog.canUse(addDiscrete) || dialog.canUse(deleteEntry));
             for (const char* text : {"0.125", " .5", "0.50", "0.25"}) add(dialog, text);
             EXPECT_THAT(dialog.items(valueList), ElementsAre("0.125", "0.50", "0.25"));
             dialog.click(deleteEntry);
             dialog.type(discreteSlot.edit, "1");
         },
         "Quantity IN (10, 40, 80)"},
        {qvNumberField, range, "{Orders.Quantity} = {?p}",
         [](auto& dialog) {
             dialog.type(startSlot.edit, "20");
             dialog.type(endSlot.edit, "10");
             dialog.click(dialogId::ok);
             dialog.type(endSlot.edit, "40");
             dialog.click(includeEnd);
         },
         "Quantity >= 20 AND Quantity < 40", "The start of the range must not be after its end."},
        {qvNumberField, [&](Parameter p) { several(p.DiscreteOrRangeKind(qvDiscreteAndRangeValue)); },
         "{Orders.Quantity} = {?p}",
         [&](auto& dialog) {
             add(dialog, "40");
             dialog.click(noUpperBound);
             dialog.click(noLowerBound);
             dialog.type(endSlot.edit, "10");
             dialog.click(addRange);
             EXPECT_THAT(dialog.items(valueList), ElementsAre("40.00", "(|10.00]"));
             dialog.click(noUpperBound);
             dialog.type(startSlot.edit, "70");
         },
         "Quantity = 40 OR Quantity <= 10 OR Quantity >= 70"},
        {qvStringField,
         [](Parameter p) {
             p.AddDefaultValue("Sea salt, 25 kg").AddDefaultValue("Olive oil, 5 l");
             p.NthValueDescription(2, "Oil");
         },
         "{Orders.Product} = {?p}",
         [](auto& dialog) {
             EXPECT_EQ(dialog.text(discreteSlot.combo), "Sea salt, 25 kg");
             dialog.select(discreteSlot.combo, "Olive oil, 5 l - Oil");
         },
         "Product = 'Olive oil, 5 l'"},
        {qvStringField,
         [&](Parameter p) {
             several(p.AddDefaultValue("Sea salt, 25 kg").AddDefaultValue("Olive oil, 5 l"));
         },
         "{Orders.Product} = {?p}", [](auto& dialog) { dialog.select(discreteSlot.combo, "Olive oil, 5 l"); },
         "Product = 'Olive oil, 5 l'"},
        {qvStringField, [](Parameter p) { p.EditMask(">L<LL???"); }, "{Orders.Product} startswith {?p}",
         [](auto& dialog) {
             dialog.type(discreteSlot.edit, "sE");
             dialog.click(dialogId::ok);
             dialog.type(discreteSlot.edit, "A");
             EXPECT_EQ(dialog.text(discreteSlot.edit), "Sea___");
         },
         "Product LIKE 'Sea%'", "This character should be a letter."},
        {qvDateField, range, "{Orders.Ordered} = {?p}",
         [](auto& dialog) {
             constexpr LONG firstOfJune2025 = 20240;
             dialog.use(startSlot.datePicker, {.kind = wire::EventKind::picked, .first = firstOfJune2025});
             EXPECT_EQ(dialog.text(startSlot.edit), "6/1/2025");
             dialog.click(noUpperBound);
             EXPECT_FALSE(dialog.canUse(endSlot.datePicker) || dialog.canUse(endSlot.edit));
         },
         "Ordered >= '2025-06-01'"},
        {qvDateField, plain, "{Orders.Ordered} = {?p}",
         [](auto& dialog) {
             dialog.type(discreteSlot.edit, "June 2025?");
             dialog.click(dialogId::ok);
             dialog.type(discreteSlot.edit, "6/1/2025");
         },
         "Ordered = '2025-06-01'", "Please enter a date value.\nFor example: \"12/31/2001\"."},
        {qvBooleanField, plain, "({Orders.Quantity} > 30) = {?p}",
         [](auto& dialog) { dialog.select(discreteSlot.combo, "False"); }, "Quantity <= 30"},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.where);
        const auto report = orderIds();
        one.define(addParameter(report, "p", one.type));
        report.RecordSelectionFormula(one.formula);
        user.expect(promptCaption, [&](ScriptedWindow& dialog) {
            one.answer(dialog);
            dialog.click(dialogId::ok);
        });
        expectOrders(report, one.where);
        EXPECT_EQ(user.takeMessages(), one.messages);
    }
}

TEST_F(Prompting, ParameterGroupsAreOneEntryAndOkAsksForMissingValues) {
    const auto report = orderIds();
    for (const char* name : {"small", "large"}) {
        addParameter(report, name, qvBooleanField).PlaceInGroup(true).GroupNumber(4).Prompt("Size");
    }
    addParameter(report, "customer", qvNumberField);
    addParameter(report, "most", qvNumberField).AddDefaultValue(55);
    addParameter(report, "start", qvStringField);
    report.RecordSelectionFormula(
        "({?small} and {Orders.Quantity} < 20 or {?large} and {Orders.Quantity} > 30) and "
        "{Orders.Quantity} <= {?most} and "
        "{Orders.CustomerId} >= {?customer} and {Orders.Product} startswith ({?start} + 'A')");
    user.expect(promptCaption, [](ScriptedWindow& dialog) {
        EXPECT_THAT(dialog.items(parameterList), ElementsAre("Group #4", "customer", "most", "start"));
        dialog.select(discreteSlot.combo, "Size (large)");
        dialog.click(dialogId::ok);
        dialog.select(parameterList, "Group #4");
        EXPECT_EQ(dialog.selected(parameterList), "customer")
            << "the parameter \"customer\" needs a value first";
        dialog.type(discreteSlot.edit, "3");
        dialog.select(parameterList, "Group #4");
        EXPECT_EQ(dialog.selected(discreteSlot.combo), "Size (large)");
        dialog.click(dialogId::ok);
        EXPECT_EQ(dialog.selected(parameterList), "start")
            << "only the user can decide that \"start\" stays empty";
        dialog.click(dialogId::ok);
    });
    expectOrders(report, "Quantity BETWEEN 31 AND 55 AND CustomerId >= 3 AND Product LIKE 'A%'");
    EXPECT_EQ(user.takeMessages(), "You must enter a value for this field.");
}

TEST_F(Prompting, AsksForTheValuesOfEachSubreportOfTheSameName) {
    const auto inner = newReport({});
    addParameter(inner, "word", qvStringField);
    show(inner, "RH", {"{?word}"});
    inner.SaveAs(folder.path("part.rpt"), QVReportFileFormat{});
    const auto report = newReport({});
    for (const char* section : {"RH", "RF"})
        sectionOf(report, section).ImportSubreport(folder.path("part.rpt"), 0, 0);
    user.expect(promptCaption, [](ScriptedWindow& dialog) {
        ASSERT_THAT(dialog.items(parameterList), testing::SizeIs(2));
        dialog.type(discreteSlot.edit, "one");
        dialog.use(parameterList, {.kind = wire::EventKind::selected, .first = 1});
        dialog.type(discreteSlot.edit, "two");
        dialog.click(dialogId::ok);
    });
    EXPECT_THAT(printedRows(report), ElementsAre("one", "two"));
}

TEST_F(Prompting, ACancelIsNoFailure) {
    const auto report = orderIds();
    addParameter(report, "p", qvNumberField);
    report.RecordSelectionFormula("{Orders.Quantity} = {?p}");
    user.expect(promptCaption, [](ScriptedWindow& dialog) { dialog.type(discreteSlot.edit, "10"); });
    exportTo(report, pdf);
    EXPECT_EQ(report.PrintingStatus().Progress(), qvPrintingCancelled);
    EXPECT_FALSE(std::filesystem::exists(pdf));
}

}  // namespace
}  // namespace varnock
