// Reads the one cross-tab that a report of version 4 or earlier may have. Later files list the fields of the
// cross-tab. Earlier files have a grid of ordinary fields and texts, whose formats are copied to the elements
// of the new cross-tab.
#include "document/legacy_reader/legacy_line_metrics.h"
#include "document/legacy_reader/legacy_report_reader.h"
#include "document/legacy_reader/legacy_section_record.h"
#include "fields/definitions/summary_field.h"
#include "model/grids/cross_tab_object.h"
#include "model/objects/field_object.h"
#include "model/text/text_object.h"

namespace varnock::legacy {

namespace {

// Limits the number of groups, because each pair of a row group and a column group has its own objects.
constexpr WORD maxCrossTabGroups = 32;
constexpr GridAxis columnsThenRows[] = {GridAxis::columns, GridAxis::rows};

void takeObjectLook(RDReportObject& element, const RDReportObject& item, RDGridObject& grid) {
    orThrow(element.setObjectFormat(item.getObjectFormat()));
    orThrow(element.setBorderFormat(item.getBorderFormat()));
    grid.resizeContainedObject(element, item.getSize());
}

void takeFieldLook(RDFieldObject* element, const RDFieldObject& item, RDGridObject& grid) {
    if (!element) return;
    orThrow(element->setFieldFormat(*item.getFieldFormat()));
    orThrow(element->setFontColour(*item.getFontColour()));
    takeObjectLook(*element, item, grid);
}

void takeTextLook(RDTextObject* element, const RDTextObject& item, RDGridObject& grid) {
    if (!element) return;
    element->content().removeAll();
    for (const auto& paragraph : item.content().paragraphs())
        element->content().appendParagraph(paragraph->clone());
    element->contentChanged();
    takeObjectLook(*element, item, grid);
}

// Shows or hides `target`, the section with the cross-tab, or its whole area if no other section has objects.
void passVisibility(bool isVisible, RDSection& target) {
    RDArea& area = *target.area();
    std::size_t objects = 0;
    for (const auto& section : area.sections()) objects += section->objects().size();
    bool& showArea = area.options().showArea;
    if (area.sections().size() == 1 || objects == 1) {
        showArea = isVisible;
    } else if (isVisible && !showArea) {
        for (const auto& section : area.sections()) section->ownOptions().visible = section.get() == &target;
        showArea = true;
    } else if (!isVisible && showArea) {
        target.ownOptions().visible = false;
    }
}

}  // namespace

void LegacyReportReader::readCrossTab() {
    const Record record = records_.read(RecordTag::crossTab);
    const bool isGridOfItems = record.size() == 6;
    PerAxis<WORD> counts;
    counts.columns = record.word(0);
    counts.rows = record.word(2);
    require((isGridOfItems || record.size() == 18) && !crossTabSection_ &&
            std::max(counts.rows, counts.columns) <= maxCrossTabGroups);

    crossTabSection_ = report().getReportAreaPair()->createSection(false, 1);
    if (isGridOfItems)
        readSection();
    else
        SectionRecord(record).giveOptionsToSection(*crossTabSection_);

    std::unique_ptr<RDCrossTabObject> made = RDCrossTabObject::create(*crossTabSection_);
    if (!made) fail(errors::memoryFull);
    crossTab_ = made.get();
    orThrow(crossTab_->setBorderFormat({}));
    crossTab_->setShowCellMargins(false);
    crossTab_->setPosition({isGridOfItems ? boundedLength(record.signedWord(4)) : 0, 0});
    crossTabSection_->addObject(std::move(made));
    if (isGridOfItems)
        readOlderCrossTabGrid(counts);
    else
        readCrossTabFields(counts);
}

void LegacyReportReader::readCrossTabFields(PerAxis<WORD> counts) {
    const Referent summarized = readFieldReference();
    for (const GridAxis axis : columnsThenRows) {
        for (WORD left = counts[axis]; left > 0; --left) {
            const Referent grouped = readFieldReference();
            require(bool(grouped.field));
            orThrow(crossTab_->addGroup(axis, *grouped.field.get()));
        }
    }
    require(bool(summarized.field));
    const auto* summary = objectCast<RDSummaryFieldDefinition>(summarized.field.get());
    orThrow(crossTab_->addSummary(summary ? summary->settings()
                                          : SummarySettings{.field = summarized.field.get()}));
}

void LegacyReportReader::readOlderCrossTabGrid(PerAxis<WORD> counts) {
    const Record grid = records_.read(RecordTag::crossTabGrid);
    for (DWORD left = DWORD{grid.word(0)} * grid.word(2); left > 0; --left) {
        records_.read(RecordTag::crossTabCell, 2);
        const RecordTag content = records_.readAny().tag;
        if (content == RecordTag::crossTabEmptyCell) continue;
        require(content >= RecordTag::crossTabFirstItem && content <= RecordTag::crossTabDroppedItem);
        LineMetrics unused;
        RDReportObject* item = readItem(*crossTabSection_, 0, unused, true);
        if (item && content == RecordTag::crossTabDroppedItem) crossTabSection_->deleteObject(*item);
    }
    takeCrossTabItems(readCrossTabGroups(counts));

    // Moves the options of the details to the cross-tab, because earlier files store the cross-tab's options
    // there.
    RDSectionOptions& details = report().getSection(AreaPairKind::details, 0, 0, true)->ownOptions();
    crossTabSection_->ownOptions() = details;
    details.visible = false;
}

LegacyReportReader::CrossTabEntries LegacyReportReader::readCrossTabGroups(PerAxis<WORD> counts) {
    CrossTabEntries entries;
    for (const GridAxis axis : columnsThenRows) {
        entries[axis].push_back(crossTab_->getEntry(axis, 0));
        for (WORD left = counts[axis]; left > 0; --left) {
            const Record record = records_.read(RecordTag::crossTabGroup, 14);
            const Referent grouped =
                records_.isNext(RecordTag::fieldReference) ? readFieldReference() : Referent();
            RDCrossTabGroup* group = nullptr;
            if (RDFieldDefinition* field = grouped.field.get()) {
                orThrow(crossTab_->addGroup(axis, *field));
                group = crossTab_->getCrossTabGroup(axis, crossTab_->getGroupCount(axis) - 1);
                group->setGroupOptions(RDGroupOptions(field, groupConditionFor(*field, record.word(4)),
                                                      upTo(QVSortDirection::specifiedOrder, record.word(6))));
            }
            entries[axis].push_back(group);
        }
    }
    return entries;
}

// Copies the formats of the items, which are fields and texts, to the cross-tab's elements. The items were
// read row by row: group headings and the labels of column totals begin with the outermost group, cells and
// the labels of row totals with the innermost one.
void LegacyReportReader::takeCrossTabItems(const CrossTabEntries& entries) {
    const std::size_t rows = entries.rows.size() - 1;
    const std::size_t columns = entries.columns.size() - 1;
    std::size_t cellsLeft = entries.rows.size() * entries.columns.size();
    std::size_t texts = 0;
    std::size_t headings = 0;
    for (const auto& item : std::span(crossTabSection_->objects()).subspan(1)) {
        if (const auto* text = objectCast<RDTextObject>(item.get())) {
            const std::size_t index = texts++;
            if (index >= columns + rows) continue;
            const RDGridGroup* group =
                index < columns ? entries.columns[index] : entries.rows[columns + rows - 1 - index];
            if (group) takeTextLook(group->totalHeaderObject(), *text, *crossTab_);
            continue;
        }
        const auto& field = static_cast<const RDFieldObject&>(*item);
        if (const auto* summary = objectCast<RDSummaryFieldDefinition>(field.getFieldDefinition())) {
            if (crossTab_->getSummaryFieldCount() == 0)
                orThrow(crossTab_->addSummary(
                    {.field = summary->getSummarizedField(), .operation = summary->operation()}));
            require(cellsLeft-- > 0);
            const RDGridGroup* row = entries.rows[cellsLeft / entries.columns.size()];
            const RDGridGroup* column = entries.columns[cellsLeft % entries.columns.size()];
            if (const RDGridCell* cell = row && column ? row->findCellOf(*column) : nullptr)
                takeFieldLook(cell->getObjectAt(0), field, *crossTab_);
        } else if (const std::size_t index = headings++; index < columns + rows) {
            const RDGridGroup* group =
                index < columns ? entries.columns[index + 1] : entries.rows[index - columns + 1];
            if (group) takeFieldLook(group->headerObject(), field, *crossTab_);
        }
    }
}

// Moves the cross-tab to the footer of the innermost groups or, without groups, of the report.
void LegacyReportReader::convertCrossTabSection() {
    if (!crossTab_) return;
    RDAreaPair& pair = *report().getAreaPairForLevel(report().getGroupCount());
    RDSection& target = addSibling(*pair.footerArea().sections().front(), 0);
    target.addObject(crossTabSection_->removeObject(*crossTab_));

    const RDSectionOptions& given = crossTabSection_->getOptions();
    RDSectionOptions& options = target.ownOptions();
    options.newPageBefore = given.newPageBefore;
    options.keepTogether = given.keepTogether;
    options.suppressIfBlank = given.suppressIfBlank;
    options.resetPageNumberAfter = given.resetPageNumberAfter;
    options.guidelineSetting = false;
    if (pair.isGroupPair()) {
        options.printAtBottomOfPage = given.printAtBottomOfPage;
        options.newPageAfter = given.newPageAfter;
    }
    passVisibility(given.visible, target);
    bindChartsTo(*crossTab_);

    crossTab_->style().showGrid = crossTab_->style().gridLinesTakeSpace = false;
    crossTab_->setCellMargins({60, 7});
    target.setHeight(target.getRequiredHeight(false));
    crossTabSection_.reset();
}

}  // namespace varnock::legacy
