// Reports that are made from their descriptions, by the calls of a host.
#pragma once

#include <algorithm>
#include <functional>

#include "reports/design.h"

namespace varnock::reports {

// Figures stand side by side in fixed places, so that a figure can be recognised on any page by its distance
// from the left. Cross-tabs are to the right of all figures, where they have room to grow.
inline constexpr int figureWidth = 1700, margin = 720, placesOfFigures = 60, placesOfCrossTab = 11;
inline constexpr short paperWidth = 32000;  // in tenths of a millimetre

// Adds a table of the design's rows to a report.
using AddTable = std::function<void(host::DatabaseTables, const char* table)>;

class Building {
public:
    // A change to a report, which a host can undo unless it `isLasting`. Steps may come in any order, as soon
    // as their `groups` exist. If a step `hasOther`, undoing it gives the report other settings than a new
    // report has.
    struct Step {
        std::string name;
        std::function<void(bool isThere)> set;
        std::vector<int> groups{};
        bool isLasting = false, readsAnew = false, hasOther = false;
    };

    Building(const Design& design, const AddTable& addTable)
        : design_(design), hasGroup_(design.groups.size()) {
        using namespace host;
        addTables(addTable);
        report.ParameterFields().Add("Most", qvNumberField);
        // Discards the saved data, because the report would otherwise select distinct records among those
        // that it has kept.
        if (design.isDistinct)
            add("distinct", [this](bool isThere) {
                report.EnableSelectDistinctRecords(isThere).DiscardSavedData();
            }).readsAnew = true;
        if (!design.selection.empty() || !design.instead.empty())
            addChoice("selection", [this](bool isThere) {
                const std::string& chosen = isThere ? design_.selection : design_.instead;
                report.RecordSelectionFormula(chosen.empty() ? "" : textOf(chosen));
            }).hasOther = !design.instead.empty();
        if (!design.join.empty())
            addChoice("join", [this](bool isThere) { join((design_.join == "left") == isThere); });
        // Formulas that count see the records in the order of the database, which therefore sorts them. To
        // undo the sorting, the records must be discarded: they would otherwise stay sorted within their
        // groups.
        add("sorting", [this](bool isThere) {
            if (!isThere && isCounted() && !design_.groups.empty()) report.DiscardSavedData();
            while (report.RecordSortFields().Count() > 0) report.RecordSortFields().Delete(1);
            for (const Sorting& sorting : isThere ? design_.sorting : std::vector<Sorting>())
                report.RecordSortFields().Add(field(sorting.by), direction(sorting.descends));
            if (isThere) report.RecordSortFields().Add("{Orders.Id}", qvAscendingOrder);
        }).readsAnew = isCounted();
        if (!design.alert.empty())
            add("alert", [this](bool isThere) {
                if (isThere) {
                    report.ReportAlerts().Add("Alert", "", true, textOf(design_.alert));
                } else {
                    report.ReportAlerts().Delete(1);
                }
            });
        for (int number = 1; const Group& group : design_.groups) addGroup(group, number++);
        design_.forEachBand([&](const std::string& name, const Band& band, int group, int number) {
            Place place{name, group, number, band.charts.empty() && band.crossTabs.empty() ? 400 : 3400};
            for (const Figure& figure : band.figures) {
                addFigure(figure, place);
                ++place.number;
            }
            for (const Subreport& subreport : band.subreports) {
                addSubreport(subreport, addTable, place);
                place.number += subreport.size();
            }
            for (const auto* grids : {&band.charts, &band.crossTabs}) {
                for (const Grid& grid : *grids) {
                    addGrid(grid, grids == &band.charts, place);
                    ++place.number;
                }
            }
            add("options of " + name,
                [this, &band, place](bool isThere) { setOptions(isThere ? band : Band(), place); }, {group})
                .hasOther = true;
        });
        if (design.selectsGroups())
            add("group selection",
                [this](bool isThere) {
                    const std::string sum = totalIn(design_.largestIn, "sum", design_.largest);
                    report.GroupSelectionFormula(isThere ? sum + " > " + std::to_string(design_.above) : "");
                },
                {design.largestIn});
        if (design.countsPages)
            addObject({"PF", 0, 0, 300}, "Pages", [](Section section) {
                section.AddSpecialVarFieldObject(qvSVTPageNofM, 0, 0).Width(figureWidth).Name("Pages");
            });
        add("page", [this](bool) {
            inAnyOrder({[&] { report.SetUserPaperSize(static_cast<short>(design_.paperHeight), paperWidth); },
                        [&] {
                            report.LeftMargin(margin).RightMargin(margin).TopMargin(margin).BottomMargin(
                                margin);
                        },
                        [&] { report.Sections().Item("PF").Height(300); }});
        }).isLasting = true;
    }

    host::Report whole() const {
        for (const Step& step : steps) step.set(true);
        return report;
    }

    bool canTake(const Step& step) const {
        return std::ranges::all_of(step.groups, [&](int group) {
            return group == 0 || hasGroup_[static_cast<std::size_t>(group - 1)];
        });
    }

    host::Report report = host::Application().NewReport().DisplayProgressDialog(false);
    std::vector<Step> steps;
    // Chooses which of the `count` remaining settings of an object is made next.
    std::function<int(std::size_t count)> choose = [](std::size_t) { return 0; };

private:
    // The place of an object: its band, the height that the section needs for all its objects, and the number
    // of the figure, which gives the distance from the left.
    struct Place {
        std::string band;
        int group, number, height;

        std::string name() const { return "F" + std::to_string(number); }
        int left() const { return number * figureWidth; }
    };

    void inAnyOrder(std::vector<std::function<void()>> settings) const {
        while (!settings.empty()) {
            const auto next = settings.begin() + choose(settings.size());
            (*next)();
            settings.erase(next);
        }
    }
    Step& add(std::string name, std::function<void(bool isThere)> set, std::vector<int> groups = {}) {
        return steps.emplace_back(Step{std::move(name), std::move(set), std::move(groups)});
    }
    // Adds a step that changes which records are selected, so that the report reads the database again.
    Step& addChoice(std::string name, std::function<void(bool isThere)> set, int group = 0) {
        Step& step = add(std::move(name), std::move(set), {group});
        step.readsAnew = step.hasOther = true;
        return step;
    }
    Step& addObject(const Place& place, const std::string& name, std::function<void(host::Section)> make,
                    std::function<void()> afterwards = {}, std::vector<int> groups = {}) {
        groups.push_back(place.group);
        const auto set = [=, this](bool isThere) {
            const host::Section section = sectionOf(place);
            if (isThere) {
                make(section);
            } else {
                section.DeleteObject(name);
                if (afterwards) afterwards();
            }
            section.Height(place.height);  // stays higher if the objects need it
        };
        return add(name + " in " + place.band, set, groups);
    }

    // Returns the group's present number, which is lower while groups before it are missing.
    int placeOf(int group) const {
        return static_cast<int>(std::count(hasGroup_.begin(), hasGroup_.begin() + group, true));
    }
    host::Section sectionOf(const Place& place) const {
        return report.Sections().Item(
            place.group ? place.band.substr(0, 2) + std::to_string(placeOf(place.group)) : place.band);
    }
    bool isCounted() const { return written(design_).find("Counted") != std::string::npos; }
    host::Area areaOf(int group) const { return report.Areas().Item("GH" + std::to_string(placeOf(group))); }

    void addTables(const AddTable& addTable) {
        using namespace host;
        const auto tables = report.Database().Tables();
        addTable(tables, "Orders");
        if (design_.join.empty()) return;
        addTable(tables, "Customers");
        join(design_.join == "left");
    }
    void join(bool isOuter) const {
        using namespace host;
        const auto tables = report.Database().Tables();
        const auto links = report.Database().Links();
        if (links.Count() > 0) links.Delete(1);
        links.Add(tables[1], tables[2], "{Orders.Customer}", "{Customers.CustomerId}",
                  isOuter ? qvJTLeftOuter : qvJTEqual, qvLTLookupParallel, false, 0);
    }
    static host::QVSortDirection direction(bool descends) {
        return descends ? host::qvDescendingOrder : host::qvAscendingOrder;
    }
    static host::QVSummaryType typeOf(const std::string& total) { return named(totals, total).type; }
    static std::string textOf(const std::string& selection) { return named(selections, selection).formula; }

    // Returns the name of the column, or of its formula or SQL expression, which is added on first use.
    static std::string field(host::Report in, const std::string& column) {
        const std::string text = named(columns, column).formula;
        if (text.front() == '%') {
            for (const host::SQLExpressionFieldDefinition expression : in.SQLExpressionFields()) {
                if (expression.SQLExpressionFieldName() == column) return expression.Name();
            }
            return in.SQLExpressionFields().Add(column, text.substr(1)).Name();
        }
        return named(columns, column).isColumn() ? text : formula(in, column, text);
    }
    std::string field(const std::string& column) const { return field(report, column); }
    static std::string formula(host::Report in, const std::string& name, const std::string& text) {
        for (const host::FormulaFieldDefinition formula : in.FormulaFields()) {
            if (formula.FormulaFieldName() == name) return formula.Name();
        }
        return in.FormulaFields().Add(name, text).Name();
    }
    // Returns a total as formulas have it, such as "Sum({Orders.Units}, {Orders.Day}, 'monthly')". The group
    // `number` is 0 for the whole report.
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
        using namespace host;
        const auto make = [this, &group, number](bool) {
            const auto condition =
                group.period.empty() ? qvGCAnyValue : named(periods, group.period).condition;
            report.AddGroup(static_cast<short>(placeOf(number)), field(group.by), condition,
                            direction(group.descends));
            hasGroup_[static_cast<std::size_t>(number - 1)] = true;
            if (!group.isDivided) return;
            const SAFEARRAYBOUND bounds[] = {{2, 0}, {1, 0}};
            Variant names;
            names.vt = VT_ARRAY | VT_BSTR;
            names.array = safeArrayCreate(VT_BSTR, bounds);
            auto* const texts = static_cast<BSTR*>(names.array->data);
            texts[0] = Bstr(u"Many").detach();
            texts[1] = Bstr(fromUtf8(field(group.by) + " > 3")).detach();
            areaOf(number).SortDirection(qvSpecifiedOrder).SpecifiedGroups(names);
        };
        const std::string name = "group " + std::to_string(number);
        add(name, make).isLasting = true;
        const auto setOptions = [this, &group, number](bool isThere) {
            const host::Area area = areaOf(number);
            inAnyOrder({[&] { area.RepeatGroupHeader(isThere && group.repeatsHeader); },
                        [&] { area.KeepGroupTogether(isThere && group.keepsTogether); }});
        };
        add("options of " + name, setOptions, {number}).hasOther = true;
        // If a formula counts records, a change from or to the original order makes the report read the
        // database again.
        if (group.isOriginal)
            add("original order of " + name,
                [this, &group, number](bool isThere) {
                    areaOf(number).SortDirection(isThere ? qvOriginalOrder : direction(group.descends));
                },
                {number})
                .readsAnew = isCounted();
        if (group.ordered.empty()) return;
        const auto order = [this, &group, number](bool isThere) {
            const auto listed = report.GroupSortFields();
            if (isThere) {
                listed.Add(totalIn(number, "sum", group.ordered), direction(group.descends));
                ordered_.push_back(number);
            }
            if (group.top > 0) {
                const Area area = areaOf(number);
                area.TopOrBottomNGroupSortOrder(!isThere         ? qvAllGroupsSorted
                                                : group.descends ? qvTopNGroups
                                                                 : qvBottomNGroups);
                inAnyOrder(
                    {[&] { area.NumberOfTopOrBottomNGroups(static_cast<short>(isThere ? group.top : 0)); },
                     [&] { area.DiscardOtherGroups(group.discardsOthers); },
                     // Sets the total by which the groups are already sorted.
                     [&] {
                         area.TopOrBottomNSortField(
                             report.SummaryFields().Add(placeOf(number), field(group.ordered), qvSTSum));
                     }});
                // Setting the sort field has moved this group to the end of the report's list.
                std::erase(ordered_, number);
                ordered_.push_back(number);
            }
            if (isThere) return;
            const auto place = std::ranges::find(ordered_, number);
            listed.Delete(static_cast<int>(place - ordered_.begin()) + 1);
            ordered_.erase(place);
        };
        add("order of " + name, order, {number});
    }

    void addFigure(const Figure& figure, const Place& place) {
        using namespace host;
        const std::string name = place.name();
        const auto make = [=, this, &figure](Section section) {
            const auto shown = whatShows(figure, place);
            if (figure.isInText) {
                const TextObject text = section.AddTextObject("<>", place.left(), 0);
                inAnyOrder({[&] { text.FieldElements().Add(2, shown); }, [&] { text.CanGrow(true); },
                            [&] { text.Width(figureWidth - 100); }, [&] { text.Name(name); }});
            } else {
                show(section, shown, place.left(), name).CanGrow(figure.of == "Story");
            }
        };
        const auto afterwards = [=, this, &figure] {
            if (figure.runs == "field") report.RunningTotalFields().Delete("So far " + name);
        };
        addObject(place, name, make, afterwards,
                  {figure.shareOf.value_or(0), figure.ofGroup.value_or(0), figure.anewIn.value_or(0)});
    }
    static host::FieldObject show(host::Section in, const host::Value& what, int left,
                                  const std::string& name) {
        const host::FieldObject object = in.AddFieldObject(what, left, 0);
        object.Width(figureWidth - 100).Name(name);
        return object;
    }
    host::Value whatShows(const Figure& figure, const Place& place) const {
        using namespace host;
        const std::string of = field(figure.of), name = place.name();
        if (figure.total.empty()) return of;
        if (figure.runs == "variable")
            return formula(report, name,
                           "WhilePrintingRecords; NumberVar " + name + "; If not IsNull(" + of + ") Then " +
                               name + " := " + name + " + " + of + "; " + name);
        if (!figure.runs.empty()) {
            const auto total = report.RunningTotalFields().Add("So far " + name);
            inAnyOrder({[&] { total.SetSummarizedField(of); },
                        [&] { total.SummaryType(typeOf(figure.total)); },
                        [&] {
                            if (!figure.only.empty()) total.EvaluateConditionFormula(textOf(figure.only));
                        },
                        [&] {
                            if (figure.anewIn)
                                total.ResetGroupNumber(static_cast<short>(placeOf(*figure.anewIn)));
                        }});
            return total;
        }
        if (figure.ofGroup)
            return formula(report, name, totalIn(*figure.ofGroup, figure.total, figure.of, figure.shareOf));
        const auto fields = report.SummaryFields();
        const int level = placeOf(place.group);
        const auto total = fields.Add(level, of, typeOf(figure.total));
        return figure.shareOf ? fields.Add(level, total, qvSTDPercentage, placeOf(*figure.shareOf)) : total;
    }

    void addSubreport(const Subreport& subreport, const AddTable& addTable, const Place& place) {
        using namespace host;
        const std::string name = "Sub" + std::to_string(place.number);
        const int last = place.number + subreport.size() - 1;
        // The footer of the subreport's group, which shows the sum that the subreport passes on.
        const Place footer{place.band == "RH" ? "RF" : "GF", place.group, last, 0};
        const auto make = [=, this, &subreport](Section section) {
            const auto object = section.AddSubreportObject(name, place.left(), 0);
            object.Width(subreport.size() * figureWidth).Height(300).Name(name);
            if (!subreport.hiddenWhen.empty())
                object.Suppress(true).ConditionFormula(qvEnableSuppressConditionFormulaType,
                                                       textOf(subreport.hiddenWhen));
            const Report inner = object.OpenSubreport();
            addTable(inner.Database().Tables(), "Orders");
            inner.RecordSortFields().Add("{Orders.Id}", qvAscendingOrder);
            if (!subreport.by.empty())
                inner.AddGroup(0, field(inner, subreport.by), qvGCAnyValue, qvAscendingOrder);
            const std::string link = subreport.isKeyed ? keyOf(subreport, name) : field(subreport.link);
            object.Links().Add(link, field(inner, subreport.link));
            int count = 0;
            const auto showIn = [&](const char* band, const Value& what) {
                const std::string figure = "F" + std::to_string(place.number + count);
                show(inner.Sections().Item(band), what, count++ * figureWidth, figure).CanGrow(true);
            };
            for (const Figure& figure : subreport.details) showIn("D", field(inner, figure.of));
            for (const Figure& figure : subreport.footer)
                showIn("RF", inner.SummaryFields().Add(0, field(inner, figure.of), typeOf(figure.total)));
            if (!subreport.addsUp) return;
            const std::string total = "WhilePrintingRecords; Shared NumberVar " + name;
            const std::string sum = total + " := " + name + " + Sum({Orders.Units}); ''";
            inner.Sections().Item("RF").AddFieldObject(formula(inner, "Hand", sum), 0, 0);
            show(sectionOf(footer), formula(report, name, total), footer.left(), footer.name());
        };
        const auto afterwards = [=, this, &subreport] {
            if (subreport.addsUp) sectionOf(footer).DeleteObject(footer.name());
        };
        addObject(place, name, make, afterwards).readsAnew = true;
        if (!subreport.isKeyed) return;
        const auto setType = [=, this, &subreport](bool isThere) {
            const std::string column = field(subreport.link);
            const Word::Kind kind = named(columns, subreport.link).kind;
            const std::string other = kind == Word::number ? "ToText("
                                      : kind == Word::text ? "Length("
                                                           : "Year(";
            keyOf(subreport, name);
            report.FormulaFields()["Key of " + name].Text(isThere ? column : other + column + ")");
        };
        addChoice("type of the key of " + name, setType, place.group);
    }
    std::string keyOf(const Subreport& subreport, const std::string& name) const {
        return formula(report, "Key of " + name, field(subreport.link));
    }

    void addGrid(const Grid& grid, bool isChart, const Place& place) {
        using namespace host;
        const auto fill = [this, &grid](auto rows, ObjectSummaryFieldDefinitions amounts) {
            inAnyOrder({[&] {
                            for (const std::string& row : grid.rows) rows.Add(field(row));
                        },
                        [&] {
                            for (const Amount& amount : grid.amounts) amounts.Add(field(amount.of));
                        }});
            for (int count = 0; const Amount& amount : grid.amounts) {
                const auto added = amounts[++count].as<SummaryFieldDefinition>();
                added.SummaryType(typeOf(amount.total));
                if (!amount.shareOf) continue;
                added.SummaryType(qvSTDPercentage);
                if (*amount.shareOf > 0)
                    added.SetSecondarySummarizedField(
                        field(grid.rows[static_cast<std::size_t>(*amount.shareOf - 1)]));
            }
        };
        addObject(place, place.name(), [=, this, &grid](Section section) {
            if (isChart) {
                const auto chart = section.AddGraphObject(qvDetailGraph, place.left(), 300);
                inAnyOrder({[&] { fill(chart.ConditionFields(), chart.SummaryFields()); },
                            [&] { chart.Width(2000); }, [&] { chart.Height(1500); },
                            [&] { chart.Name(place.name()); }});
            } else {
                const int left = (placesOfFigures + place.number % 4 * placesOfCrossTab) * figureWidth;
                const auto crossTab = section.AddCrossTabObject(left, 300);
                crossTab.Name(place.name());
                for (const std::string& column : grid.across) crossTab.ColumnGroups().Add(field(column));
                fill(crossTab.RowGroups(), crossTab.SummaryFields());
            }
        });
    }

    void setOptions(const Band& band, const Place& place) const {
        const host::Section section = sectionOf(place);
        inAnyOrder({[&] { section.Height(place.height); }, [&] { section.NewPageBefore(band.newPageBefore); },
                    [&] { section.NewPageAfter(band.newPageAfter); },
                    [&] { section.KeepTogether(band.keepTogether); },
                    [&] { section.PrintAtBottomOfPage(band.atBottom); },
                    [&] { section.ResetPageNumberAfter(band.resetsPageNumber); },
                    [&] { section.SuppressIfBlank(band.suppressIfBlank); },
                    [&] { section.UnderlaySection(band.underlays); },
                    [&] {
                        section.ConditionFormula(host::qvSectionAreaEnableSuppressConditionFormulaType,
                                                 band.hiddenWhen.empty() ? "" : textOf(band.hiddenWhen));
                    },
                    [&] {
                        section.ConditionFormula(
                            host::qvSectionAreaBackgroundColorConditionFormulaType,
                            band.isStriped
                                ? "NumberVar stripes; If not InRepeatedGroupHeader Then stripes := "
                                  "stripes + 1; qvWhite"
                                : "");
                    }});
    }

    const Design& design_;
    std::vector<bool> hasGroup_;
    std::vector<int> ordered_;  // groups sorted by a total, in the order of GroupSortFields
};

}  // namespace varnock::reports
