// From a described report to the calls of a host.
#pragma once

#include <varnock.h>

#include <algorithm>
#include <functional>

#include "reports/design.h"

namespace varnock::reports {

// Figures stand side by side, so that each is known by its place on any page. Cross-tabs come behind them,
// with room to grow.
inline constexpr int figureWidth = 1700, margin = 720, placesOfFigures = 60, placesOfCrossTab = 11;
inline constexpr short paperWidth = 32000;  // in tenths of a millimetre

// Adds a table of the design's rows to a report.
using AddTable = std::function<void(host::DatabaseTables, const char* table)>;

class Building {
public:
    // What a host does at once, in any order but for the groups that a step needs.
    struct Step {
        std::string name;
        std::function<void()> take, takeBack;
        std::vector<int> groups{};
        bool readsAnew = false;
    };

    Building(const Design& design, AddTable addTable) : design_(design), hasGroup_(design.groups.size()) {
        addTables(addTable);
        report.ParameterFields().Add("Most", host::qvNumberField);
        if (!design.alert.empty())
            steps.push_back({"alert",
                             [this] {
                                 report.ReportAlerts().Add("Alert", "", true,
                                                           named(selections, design_.alert).formula);
                             },
                             [this] { report.ReportAlerts().Delete(1); }});
        for (int number = 1; const Group& group : design_.groups) addGroup(group, number++);
        design_.forEachBand([&](const std::string& name, const Band& band, int group, int number) {
            // At first, objects are larger, and their section would stay so.
            const auto fitSection = [&] {
                steps.back().take = [this, name, group, height = heightOf(band), take = steps.back().take] {
                    take();
                    section(name, group).Height(height);
                };
            };
            for (const Figure& figure : band.figures) addFigure(figure, name, group, number++);
            for (const Subreport& subreport : band.subreports) {
                addSubreport(subreport, addTable, name, group, number);
                fitSection();
                number += static_cast<int>(subreport.size());
            }
            for (const auto* grids : {&band.charts, &band.crossTabs}) {
                for (const Grid& grid : *grids) {
                    addGrid(grid, grids == &band.charts, name, group, number++);
                    fitSection();
                }
            }
            setOptions(band, name, group);
        });
        if (!design.largest.empty() && !design.groups.empty())
            steps.push_back(
                {"group selection",
                 [this] { report.GroupSelectionFormula(totalIn(1, "sum", design_.largest) + " > 5"); },
                 [this] { report.GroupSelectionFormula(""); },
                 {1}});
        if (design.countsPages)
            steps.push_back({"page count",
                             [this] {
                                 section("PF", 0)
                                     .AddSpecialVarFieldObject(host::qvSVTPageNofM, 0, 0)
                                     .Width(figureWidth)
                                     .Name("Pages");
                             },
                             [this] { section("PF", 0).DeleteObject("Pages"); }});
        setPage();
    }

    host::Report whole() const {
        for (const Step& step : steps) step.take();
        return report;
    }

    bool canTake(const Step& step) const {
        return std::ranges::all_of(step.groups, [&](int group) {
            return group == 0 || hasGroup_[static_cast<std::size_t>(group - 1)];
        });
    }

    host::Report report = host::Application().NewReport().DisplayProgressDialog(false);
    std::vector<Step> steps;

private:
    // The number that the group has now.
    int placeOf(int group) const {
        return static_cast<int>(std::count(hasGroup_.begin(), hasGroup_.begin() + group, true));
    }
    host::Section section(const std::string& name, int group) const {
        return report.Sections().Item(group ? name.substr(0, 2) + std::to_string(placeOf(group)) : name);
    }

    void addTables(const AddTable& addTable) {
        using namespace host;
        const auto tables = report.Database().Tables();
        addTable(tables, "Orders");
        if (!design_.join.empty()) {
            addTable(tables, "Customers");
            report.Database().Links().Add(tables[1], tables[2], "{Orders.Customer}", "{Customers.CustomerId}",
                                          design_.join == "left" ? qvJTLeftOuter : qvJTEqual,
                                          qvLTLookupParallel, false, 0);
        }
        if (design_.isDistinct) {
            // Kept records would stay.
            const auto select = [this](bool distinct) {
                report.EnableSelectDistinctRecords(distinct).DiscardSavedData();
            };
            steps.push_back({"distinct", [select] { select(true); }, [select] { select(false); }, {}, true});
        }
        if (!design_.selection.empty()) {
            steps.push_back(
                {"selection",
                 [this] { report.RecordSelectionFormula(named(selections, design_.selection).formula); },
                 // Kept records would be selected among.
                 [this] { report.RecordSelectionFormula("").DiscardSavedData(); },
                 {},
                 true});
        }
        steps.push_back({"sorting",
                         [this] {
                             for (const Sorting& sorting : design_.sorting) sortBy(sorting);
                             sortBy({});
                         },
                         [this] {
                             while (report.RecordSortFields().Count() > 0)
                                 report.RecordSortFields().Delete(1);
                         }});
    }
    static host::QVSortDirection direction(bool descends) {
        return descends ? host::qvDescendingOrder : host::qvAscendingOrder;
    }
    void sortBy(const Sorting& sorting) const {
        report.RecordSortFields().Add(field(sorting.by), direction(sorting.descends));
    }
    // The column, or a formula that is made when first wanted.
    static std::string field(host::Report in, const std::string& column) {
        const std::string text = named(columns, column).formula;
        if (text.front() == '%') {
            for (const host::SQLExpressionFieldDefinition expression : in.SQLExpressionFields()) {
                if (expression.SQLExpressionFieldName() == column) return expression.Name();
            }
            return in.SQLExpressionFields().Add(column, text.substr(1)).Name();
        }
        return text.front() == '{' && text.find('}') == text.size() - 1 ? text : formula(in, column, text);
    }
    std::string field(const std::string& column) const { return field(report, column); }
    static std::string formula(host::Report in, const std::string& name, const std::string& text) {
        for (const host::FormulaFieldDefinition formula : in.FormulaFields()) {
            if (formula.FormulaFieldName() == name) return formula.Name();
        }
        return in.FormulaFields().Add(name, text).Name();
    }
    // As in "Sum({Orders.Units}, {Orders.Day}, 'monthly')"; 0 is the whole report.
    std::string totalIn(int number, const std::string& total, const std::string& of,
                        std::optional<int> shareOf = {}) const {
        std::string text =
            (shareOf ? "PercentOf" : "") + std::string(named(totals, total).formula) + "(" + field(of);
        for (const int outer : {number, shareOf.value_or(0)}) {
            if (outer == 0) continue;
            const Group& group = design_.groups[static_cast<std::size_t>(outer - 1)];
            text += ", " + field(group.by);
            if (!group.period.empty())
                text += std::string(", '") + named(periods, group.period).formula + "'";
        }
        return text + ")";
    }

    void addGroup(const Group& group, int number) {
        const auto change = [this, number](bool isThere) {
            hasGroup_[static_cast<std::size_t>(number - 1)] = isThere;
        };
        steps.push_back({"group " + std::to_string(number),
                         [this, &group, number, change] {
                             const auto condition =
                                 group.period.empty()
                                     ? host::qvGCAnyValue
                                     : host::QVGroupCondition(named(periods, group.period).condition);
                             report.AddGroup(static_cast<short>(placeOf(number)), field(group.by), condition,
                                             direction(group.descends));
                             change(true);
                             if (!group.isDivided) return;
                             const SAFEARRAYBOUND bounds[] = {{2, 0}, {1, 0}};
                             Variant names;
                             names.vt = VT_ARRAY | VT_BSTR;
                             names.array = safeArrayCreate(VT_BSTR, bounds);
                             auto* const texts = static_cast<BSTR*>(names.array->data);
                             texts[0] = Bstr(u"Many").detach();
                             texts[1] = Bstr(fromUtf8(field(group.by) + " > 3")).detach();
                             report.Areas()
                                 .Item("GH" + std::to_string(placeOf(number)))
                                 .SortDirection(host::qvSpecifiedOrder)
                                 .SpecifiedGroups(names);
                         },
                         {}});
        const auto set = [this, number](const Group& to) {
            const host::Area area = report.Areas().Item("GH" + std::to_string(placeOf(number)));
            area.RepeatGroupHeader(to.repeatsHeader).KeepGroupTogether(to.keepsTogether);
        };
        steps.push_back({"options of group " + std::to_string(number),
                         [set, &group] { set(group); },
                         [set] { set({}); },
                         {number}});
        if (group.ordered.empty()) return;
        const auto limit = [this, &group, number](int top) {
            using namespace host;
            const int level = placeOf(number);
            const Area area = report.Areas().Item("GH" + std::to_string(level));
            area.TopOrBottomNGroupSortOrder(top == 0         ? qvAllGroupsSorted
                                            : group.descends ? qvTopNGroups
                                                             : qvBottomNGroups)
                .NumberOfTopOrBottomNGroups(static_cast<short>(top))
                .DiscardOtherGroups(group.discardsOthers);
            // It has taken the first total of the group.
            area.TopOrBottomNSortField(report.SummaryFields().Add(level, field(group.ordered), qvSTSum));
        };
        steps.push_back({"order of group " + std::to_string(number),
                         [this, &group, number, limit] {
                             ordered_.push_back(number);
                             report.GroupSortFields().Add(totalIn(number, "sum", group.ordered),
                                                          direction(group.descends));
                             if (group.top > 0) limit(group.top);
                         },
                         [this, number, limit] {
                             if (design_.groups[static_cast<std::size_t>(number - 1)].top > 0) {
                                 limit(0);
                                 // Which has listed it anew.
                                 std::erase(ordered_, number);
                                 ordered_.push_back(number);
                             }
                             const auto place = std::ranges::find(ordered_, number);
                             report.GroupSortFields().Delete(static_cast<int>(place - ordered_.begin()) + 1);
                             ordered_.erase(place);
                         },
                         {number}});
    }

    void addFigure(const Figure& figure, const std::string& band, int group, int number) {
        using namespace host;
        const std::string name = "F" + std::to_string(number);
        const auto shown = [this, &figure, band, group, name, left = number * figureWidth] {
            const std::string of = field(figure.of);
            const Section place = section(band, group);
            const auto show = [&](const Value& what) {
                return place.AddFieldObject(what, left, 0).CanGrow(figure.of == "Story").as<ReportObject>();
            };
            if (figure.isInText) {
                const TextObject text = place.AddTextObject("<>", left, 0);
                text.FieldElements().Add(2, of);
                return text.CanGrow(true).as<ReportObject>();
            }
            if (figure.total.empty()) return show(of);
            const auto type = QVSummaryType(named(totals, figure.total).type);
            if (figure.runs == "variable") {
                const std::string text = "WhilePrintingRecords; NumberVar " + name + "; If not IsNull(" + of +
                                         ") Then " + name + " := " + name + " + " + of + "; " + name;
                return show(formula(report, name, text));
            }
            if (!figure.runs.empty()) {
                const auto total = report.RunningTotalFields()
                                       .Add("So far " + name)
                                       .SetSummarizedField(of)
                                       .SummaryType(type);
                if (!figure.only.empty())
                    total.EvaluateConditionFormula(named(selections, figure.only).formula);
                if (figure.anewIn) total.ResetGroupNumber(static_cast<short>(placeOf(*figure.anewIn)));
                return show(total);
            }
            if (figure.ofGroup)
                return show(
                    formula(report, name, totalIn(*figure.ofGroup, figure.total, figure.of, figure.shareOf)));
            const auto fields = report.SummaryFields();
            const int level = placeOf(group);
            const auto total = fields.Add(level, of, type);
            return show(figure.shareOf ? fields.Add(level, total, qvSTDPercentage, placeOf(*figure.shareOf))
                                       : total);
        };
        steps.push_back(
            {name + " in " + band,
             [shown, name] { shown().Width(figureWidth - 100).Name(name); },
             [this, &figure, band, group, name] {
                 section(band, group).DeleteObject(name);
                 if (figure.runs == "field") report.RunningTotalFields().Delete("So far " + name);
             },
             {group, figure.shareOf.value_or(0), figure.ofGroup.value_or(0), figure.anewIn.value_or(0)}});
    }

    void addSubreport(const Subreport& subreport, const AddTable& addTable, const std::string& band,
                      int group, int number) {
        using namespace host;
        const std::string name = "Sub" + std::to_string(number);
        steps.push_back(
            {name + " in " + band,
             [this, &subreport, addTable, band, group, number, name] {
                 const auto object = section(band, group).AddSubreportObject(name, number * figureWidth, 0);
                 object.Width(static_cast<int>(subreport.size()) * figureWidth).Height(300).Name(name);
                 const Report inner = object.OpenSubreport();
                 addTable(inner.Database().Tables(), "Orders");
                 inner.RecordSortFields().Add("{Orders.Id}", qvAscendingOrder);
                 if (!subreport.by.empty())
                     inner.AddGroup(0, field(inner, subreport.by), qvGCAnyValue, qvAscendingOrder);
                 const std::string link = field(subreport.link);
                 object.Links().Add(link, field(inner, subreport.link));
                 int place = 0;
                 const auto show = [&](FieldObject figure) {
                     figure.Width(figureWidth - 100)
                         .CanGrow(true)
                         .Name("F" + std::to_string(number + place++));
                 };
                 for (const Figure& figure : subreport.details)
                     show(inner.Sections().Item("D").AddFieldObject(field(inner, figure.of),
                                                                    place * figureWidth, 0));
                 for (const Figure& figure : subreport.footer)
                     show(inner.Sections().Item("RF").AddFieldObject(
                         inner.SummaryFields().Add(0, field(inner, figure.of),
                                                   QVSummaryType(named(totals, figure.total).type)),
                         place * figureWidth, 0));
                 if (subreport.handsOver.empty()) return;
                 const std::string shared = "WhilePrintingRecords; Shared NumberVar " + name;
                 const std::string sum = " := " + std::string(subreport.addsUp ? name + " + " : "") + "Sum(" +
                                         field(inner, subreport.handsOver) + "); ''";
                 inner.Sections().Item("RF").AddFieldObject(formula(inner, "Hand", shared + sum), 0, 0);
                 if (!subreport.addsUp)
                     section(band, group)
                         .AddFieldObject(formula(report, "Reset" + name, shared + " := 0; ''"), 0, 0)
                         .Name("Reset" + name);
                 const int last = number + static_cast<int>(subreport.size()) - 1;
                 section(footerOf(band), group)
                     .AddFieldObject(formula(report, name, shared), last * figureWidth, 0)
                     .Width(figureWidth - 100)
                     .Name("F" + std::to_string(last));
             },
             [this, &subreport, band, group, number, name] {
                 section(band, group).DeleteObject(name);
                 if (subreport.handsOver.empty()) return;
                 if (!subreport.addsUp) section(band, group).DeleteObject("Reset" + name);
                 section(footerOf(band), group)
                     .DeleteObject("F" + std::to_string(number + static_cast<int>(subreport.size()) - 1));
             },
             {group},
             true});
    }
    static std::string footerOf(const std::string& header) { return header == "RH" ? "RF" : "GF"; }

    void addGrid(const Grid& grid, bool isChart, const std::string& band, int group, int number) {
        using namespace host;
        const std::string name = "F" + std::to_string(number);
        const auto fill = [this, &grid](auto rows, ObjectSummaryFieldDefinitions amounts) {
            for (const std::string& row : grid.rows) rows.Add(field(row));
            for (int count = 0; const Amount& amount : grid.amounts) {
                amounts.Add(field(amount.of));
                const auto added = amounts[++count].as<SummaryFieldDefinition>();
                added.SummaryType(QVSummaryType(named(totals, amount.total).type));
                if (!amount.shareOf) continue;
                added.SummaryType(qvSTDPercentage);
                if (*amount.shareOf > 0)
                    added.SetSecondarySummarizedField(
                        field(grid.rows[static_cast<std::size_t>(*amount.shareOf - 1)]));
            }
        };
        steps.push_back({name + " in " + band,
                         [this, &grid, fill, isChart, band, group, number, name] {
                             const Section place = section(band, group);
                             if (isChart) {
                                 const auto object =
                                     place.AddGraphObject(qvDetailGraph, number * figureWidth, 300);
                                 fill(object.ConditionFields(), object.SummaryFields());
                                 object.Width(2000).Height(1500).Name(name);
                                 return;
                             }
                             const int left = (placesOfFigures + number % 4 * placesOfCrossTab) * figureWidth;
                             const auto object =
                                 place.AddCrossTabObject(left, 300).Name(name).as<CrossTabObject>();
                             for (const std::string& column : grid.across)
                                 object.ColumnGroups().Add(field(column));
                             fill(object.RowGroups(), object.SummaryFields());
                         },
                         [this, band, group, name] { section(band, group).DeleteObject(name); },
                         {group}});
    }

    // High enough for all objects, so that it stays when they come and go.
    static int heightOf(const Band& band) {
        return band.charts.empty() && band.crossTabs.empty() ? 320 : 2500;
    }
    void setOptions(const Band& band, const std::string& name, int group) {
        const auto set = [this, name, group, height = heightOf(band)](const Band& to) {
            section(name, group)
                .Height(height)
                .NewPageBefore(to.newPageBefore)
                .NewPageAfter(to.newPageAfter)
                .KeepTogether(to.keepTogether)
                .PrintAtBottomOfPage(to.atBottom)
                .ResetPageNumberAfter(to.resetsPageNumber)
                .SuppressIfBlank(to.suppressIfBlank)
                .UnderlaySection(to.underlays)
                .ConditionFormula(host::qvSectionAreaEnableSuppressConditionFormulaType,
                                  to.hiddenWhen.empty() ? "" : named(selections, to.hiddenWhen).formula);
        };
        steps.push_back({"options of " + name, [set, &band] { set(band); }, [set] { set({}); }, {group}});
    }

    void setPage() {
        steps.push_back({"page",
                         [this] {
                             report.SetUserPaperSize(static_cast<short>(design_.paperHeight), paperWidth);
                             report.LeftMargin(margin).RightMargin(margin).TopMargin(margin).BottomMargin(
                                 margin);
                         },
                         {}});
    }

    const Design& design_;
    std::vector<bool> hasGroup_;
    std::vector<int> ordered_;  // groups by a total, as the report lists them
};

}  // namespace varnock::reports
