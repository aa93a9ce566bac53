#include "format/sections/work_lists.h"

#include <algorithm>

#include "fields/definitions/field_collector.h"
#include "fields/definitions/formula_field_base.h"
#include "fields/definitions/special_variable_field.h"
#include "model/areas/section.h"
#include "model/objects/drawing_object.h"
#include "model/objects/subreport_object.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

// Whether any of the formulas may change variables. Includes all formulas that can only run while records are
// printed, because they may call functions of user libraries, whose state is stored with the variables.
bool mayChangeVariables(const FieldCollector& collected) {
    return std::ranges::any_of(collected.fields(), [](const RDFieldDefinition* field) {
        const auto* formula = objectCast<const RDFormulaFieldDefinitionBase>(field);
        return formula && (formula->facts().usesNonLocalVariables || formula->facts().usesSharedVariables ||
                           formula->facts().needsPrintTime);
    });
}

bool haveConditionsThatCount(const FieldCollector& collected) {
    return std::ranges::any_of(collected.fields(), [](const RDFieldDefinition* field) {
        const auto* formula = objectCast<const RDFormulaFieldDefinitionBase>(field);
        return formula && formula->formulaKind() == FormulaKind::condition &&
               (formula->facts().usesNonLocalVariables || !formula->userLibraryFunctions().empty());
    });
}

bool haveFormulasOfPageCount(const FieldCollector& collected) {
    return std::ranges::any_of(collected.fields(), [](const RDFieldDefinition* field) {
        const auto* formula = objectCast<const RDFormulaFieldDefinitionBase>(field);
        return formula && formula->facts().usesTotalPageCount;
    });
}

bool havePageCount(const FieldCollector& collected) {
    return std::ranges::any_of(collected.fields(), [](const RDFieldDefinition* field) {
        const QVSpecialVarType type = field->getSpecialVarType();
        return type == QVSpecialVarType::totalPageCount || type == QVSpecialVarType::pageNofM;
    });
}

// Whether the section's height may depend on the object's contents.
bool mayChangeSection(const RDReportObject& object) {
    return object.isFormatDependent() || object.isCompoundObject() ||
           object.getBorderRect().bottom > object.getSection()->getHeight();
}

bool followsPageCount(RDSection& section);

// Whether the object is a subreport with sections that depend on the subreport's number of pages.
bool hasSectionsThatFollowPageCount(const RDReportObject& object) {
    const auto* const subreport = objectCast<const RDSubreportObject>(&object);
    const RDReportDefinition* const report =
        subreport && !subreport->isOnDemandSubreport() ? subreport->getSubreportDefinition() : nullptr;
    return report && std::ranges::any_of(report->sections(), [](RDSection* section) {
               return section->code().kind != AreaPairKind::page && followsPageCount(*section);
           });
}

// Whether the number of pages may decide if the section is shown, how high it is, or what continues on later
// pages. The latter includes divided objects that print this number: their rest is stored while pages are
// counted, before the number is final.
bool followsPageCount(RDSection& section) {
    const RDSectionOptions& options = section.ownOptions();
    const bool mayBeLeftOut =
        options.suppressIfBlank || options.isConditionActive(ConditionId::suppressBlankSection);
    const bool mayBeDivided =
        section.code().kind != AreaPairKind::page &&
        (!options.keepTogether || options.isConditionActive(ConditionId::keepAreaOrSectionTogether) ||
         std::ranges::any_of(section.objects(), [](const auto& object) {
             return !object->isDrawingObject() && mayChangeSection(*object);
         }));
    FieldCollector collected(FieldCollector::Choice::all, true);
    options.collectConditionFields(collected);
    for (const auto& object : section.objects()) {
        if (mayBeDivided || (!object->isDrawingObject() && (mayBeLeftOut || mayChangeSection(*object))))
            object->collectFields(collected);
    }
    return haveFormulasOfPageCount(collected) || (mayBeDivided && havePageCount(collected)) ||
           std::ranges::any_of(section.objects(),
                               [](const auto& object) { return hasSectionsThatFollowPageCount(*object); });
}

bool mayBreakPage(const RDSectionOptions& options) {
    return options.newPageBefore || options.newPageAfter || options.hasConditions();
}

bool isSoundDrawing(const RDDrawingObject& drawing, LONG startOrder, LONG endOrder) {
    const POINT start = drawing.getPosition();
    const POINT end = drawing.endPoint();
    if (endOrder < startOrder || start.y < 0 || start.y > drawing.getSection()->getHeight()) return false;
    return endOrder > startOrder || (end.x >= start.x && end.y >= start.y);
}

}  // namespace

PFReportWorkLists::PFReportWorkLists(const RDReportDefinition& report) {
    const auto groups = static_cast<WORD>(report.getGroupCount());
    for (WORD level = 0; level <= groups; ++level) {
        RDAreaPair& pair = *report.getAreaPairForLevel(level);
        headers_.push_back(buildAreaEntry(pair.headerArea(), level, level + 1));
        footers_.push_back(buildAreaEntry(pair.footerArea(), level, level + 1));
    }
    details_ = buildAreaEntry(report.getDetailArea()->headerArea(), groups + 1, groups + 2);
    if (RDAreaPair* page = report.getPageAreaPair()) {
        pageHeader_ = buildAreaEntry(page->headerArea(), 0, 0);
        pageFooter_ = buildAreaEntry(page->footerArea(), 0, 0);
    }
    for (auto* areas : {&headers_, &footers_}) {
        for (PFAreaWorkEntry& area : *areas) noteDrawings(area);
    }
    noteDrawings(details_);

    FieldCollector totals(FieldCollector::Choice::all, true);
    for (const auto& total : report.getFieldManager()->getFields(FieldKind::runningTotal)) {
        total->collectFields(totals);
    }
    totalsUseVariables_ = mayChangeVariables(totals);
}

PFAreaWorkEntry PFReportWorkLists::buildAreaEntry(RDArea& area, WORD level, WORD flowLevel) {
    PFAreaWorkEntry entry;
    entry.area = &area;
    entry.group = objectCast<const RDGroupAreaPair>(area.areaPair());
    entry.level = level;
    entry.flowLevel = flowLevel;
    entry.isInColumns = area.isInColumnLayout();
    entry.mayEndPage = !area.isHiddenOrSuppressed() || mayBreakPage(area.options());

    FieldCollector collected(FieldCollector::Choice::all, true);
    area.collectFields(collected, false);
    const bool optionsUseVariables = mayChangeVariables(collected);
    const bool optionsCount = haveConditionsThatCount(collected);
    // Ignores the page footer, because its room is the same on all pages, whatever the page count.
    const bool isPageFooter = flowLevel == 0 && !area.code().isHeader;
    const bool areaFollowsPageCount = haveFormulasOfPageCount(collected);
    for (const auto& section : area.sections()) {
        PFSectionWorkEntry& added = entry.sections.emplace_back(buildSectionEntry(*section));
        added.usesVariables |= optionsUseVariables;
        added.hasCountingFormats |= optionsCount;
        entry.usesVariables |= added.usesVariables;
        entry.mayEndPage |= mayBreakPage(section->ownOptions());
        added.followsPageCount = !isPageFooter && (areaFollowsPageCount || followsPageCount(*section));
        pageCountMovesSections_ |= added.followsPageCount;
    }
    return entry;
}

void PFReportWorkLists::noteDrawings(PFAreaWorkEntry& area) const {
    for (PFSectionWorkEntry& entry : area.sections) {
        const LONG order = area.area->getReportDefinition()->findSection(*entry.section);
        const auto note = [&](LONG bottom) {
            entry.hasDrawings = true;
            entry.drawingsBottom = std::max(entry.drawingsBottom, bottom);
        };
        for (const RDDrawingObject* drawing : entry.drawings) {
            const bool endsHere = drawing->endSection() == entry.section && !drawing->extendToBottomOfSection;
            note(endsHere ? drawing->endPoint().y : drawing->getPosition().y);
        }
        for (const PFSpanningDrawing& span : spanningDrawings_) {
            if (order <= span.startOrder || order > span.endOrder ||
                span.object->getSection()->code().kind == AreaPairKind::page) {
                continue;
            }
            const bool endsHere = order == span.endOrder && !span.object->extendToBottomOfSection;
            note(endsHere ? span.object->endPoint().y : 0);
        }
    }
}

PFSectionWorkEntry PFReportWorkLists::buildSectionEntry(RDSection& section) {
    const RDReportDefinition& report = *section.getReportDefinition();
    PFSectionWorkEntry entry;
    entry.section = &section;
    for (const auto& object : section.objects()) {
        if (!object->isDrawingObject()) {
            entry.objects.push_back(object.get());
            entry.hasSubreports |= object->isSubreportObject();
            entry.mustFormatWhenCounting |= mayChangeSection(*object);
            continue;
        }
        auto& drawing = static_cast<RDDrawingObject&>(*object);
        const LONG start = report.findSection(section);
        const LONG end = drawing.endSection() ? report.findSection(*drawing.endSection()) : -1;
        if (!isSoundDrawing(drawing, start, end)) continue;
        entry.drawings.push_back(&drawing);
        if (end == start) continue;
        spanningDrawings_.push_back({&drawing, start, end});
        // Later pages show the drawing with the formats that its formulas determine here.
        entry.mustFormatWhenCounting |=
            drawing.getObjectFormat().hasConditions() || drawing.getBorderFormat().hasConditions();
    }
    entry.firstObject = std::exchange(objectCount_, objectCount_ + entry.objects.size());
    if (section.ownOptions().followsPreviousObject) {
        std::ranges::stable_sort(entry.objects, {},
                                 [](RDReportObject* object) { return object->getPosition().x; });
    }

    FieldCollector collected(FieldCollector::Choice::all, true);
    section.collectFields(collected);
    entry.usesVariables = entry.hasSubreports || mayChangeVariables(collected);
    entry.hasCountingFormats = haveConditionsThatCount(collected);
    entry.mustFormatWhenCounting |= entry.usesVariables;
    return entry;
}

}  // namespace varnock
