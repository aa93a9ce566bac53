// What viewers get to know about a formatted object: its links, and the parts that page records of all kinds
// have in common.
#include <filesystem>

#include "fields/definitions/formula_field.h"
#include "format/jobs/paged_document.h"
#include "format/objects/formatted_object.h"
#include "format/records/format_registry.h"
#include "foundation/errors/error_chain.h"
#include "model/objects/link_formulas.h"
#include "model/objects/report_object.h"
#include "model/report/report_definition.h"
#include "records/cursor/record_cursor.h"

namespace varnock {

namespace {

constexpr LONG hyperlinkToFile = 2;

constexpr WORD positionRecordTag = 83;
constexpr WORD linkRecordTag = 107;
constexpr WORD linkRecordVersion = 0x0900;

bool hasLinkFormulas(const RDReportObject& object) {
    return object.linkFormulas() && object.linkFormulas()->isPresent();
}

}  // namespace

CString PFFormattedReportObject::getLinkText() const {
    if (!objectFormat().toolTipText.empty()) return objectFormat().toolTipText;
    return objectFormat().secondText.empty() ? object_->getToolTipText() : objectFormat().secondText;
}

CString PFFormattedReportObject::getResolvedLinkText() const {
    const CString& link = objectFormat().hyperlinkText;
    if (objectFormat().hyperlinkSetting != hyperlinkToFile || !link.view().starts_with(u'.')) return link;
    const RDReportDefinition* report = object_->getReportDefinition();
    const CString file = report && report->document() ? report->document()->rootReport().path() : CString();
    if (file.empty()) return link;
    CString relative = link;
    relative.replace(u"\\", u"/");
    const std::filesystem::path folder = std::filesystem::path(file.view()).parent_path();
    return CString((folder / relative.view()).lexically_normal().u16string());
}

bool PFFormattedReportObject::hasHyperlink() const {
    return hasLinkFormulas(*object_) || !objectFormat().hyperlinkText.empty();
}

ErrorNumber PFFormattedReportObject::getDrillDownTarget(POINT, PageRequestContext& target) const {
    const DWORD page = target.drillPageNumber;
    target = {};
    target.drillPageNumber = page;
    return errors::none;
}

ErrorNumber PFFormattedReportObject::makeSubreportParameters(const DSReportParameters&,
                                                             DSDataSourceParameters&) const {
    return setError(errors::notSupported);
}

// --- Page data

bool PFFormattedReportObject::isSelectedForOutput() const {
    return object_->tag().output;
}

bool PFFormattedReportObject::isInPageData(const FormatRegistry& registry) const {
    const bool isField = object_->isFieldObject();
    if (isVisible() || (!isField && !object_->isTextObject() && !object_->isBlobFieldObject()))
        return isVisible();
    if (isField && registry.hasOption(pageOption::values, pageOption::invisibleFields)) return true;
    return registry.hasOption(pageOption::values, pageOption::emptyCells) &&
           (object_->getObjectFormat().mayBeVisible() ||
            static_cast<const PagedDocument*>(object_->getReportDefinition()->document())
                ->hasFormatListener(*object_->getSection()));
}

void PFFormattedReportObject::recordFormatUse(FormatRegistry& registry) const {
    registry.registerObject(*object_, objectFormat(), borderFormat());
}

void PFFormattedReportObject::writeCommonRecordPart(PageRecord& record, const FormatRegistry& registry,
                                                    POINT offset) const {
    // Writes the position and size only if they can differ from the designed ones, which page data has in its
    // description of the report object. A host can change them for one record.
    const bool isMoved = bounds_ != object_->getRect() || offset != POINT{} || object_->hasTemporaryState();
    record.int8((isSplitAtTop_ ? 0x01 : 0) | (isSplitAtBottom_ ? 0x02 : 0) | (isMoved ? 0x04 : 0) |
                (isVisible() ? 0x08 : 0) | (hasLinkFormulas(*object_) ? 0x10 : 0));
    record.packed15(registry.findObjectFormatIndex(objectFormat()));
    record.packed15(registry.findBorderIndex(borderFormat()));
    record.packed15(registry.findReportObjectIndex(*object_));
    if (!isMoved) return;
    // The part above the section's top is cut off.
    const LONG top = bounds_.top + offset.y;
    record.point({bounds_.left + offset.x, top})
        .size({bounds_.width(), bounds_.height() + std::min<LONG>(top, 0)});
}

void PFFormattedReportObject::writeLinkTexts(PageRecord& record) const {
    const bool mayDiffer = !objectFormat().toolTipText.empty() || !objectFormat().secondText.empty();
    const CString toolTip = mayDiffer ? getLinkText() : CString();
    record.string(mayDiffer && toolTip == object_->getToolTipText() ? TextView() : toolTip.view())
        .string(getResolvedLinkText());
}

void PFFormattedReportObject::saveLinkRecord(PageRecord& record) const {
    if (!hasLinkFormulas(*object_)) return;
    const RDObjectLinkFormulas& links = *object_->linkFormulas();
    PageRecord inner(record.stream(), linkRecordTag, LengthWidth::two, linkRecordVersion);
    for (std::size_t index = 0; index < RDObjectLinkFormulas::count; ++index) {
        CString text = links.text(index);
        if (RDFormulaFieldDefinition* formula = links.formula(index); formula && hasContentOnPage()) {
            RecordCursor* const cursor = getRecordCursor();
            if (!cursor || formula->evaluateToString(cursor, {}, text)) text.clear();
        }
        inner.string(text);
    }
    record.fail(inner.end());
}

ErrorNumber PFFormattedReportObject::writePositionRecord(FormatRegistry& registry) const {
    PageRecord record(registry, positionRecordTag, LengthWidth::two);
    return record.point(getPosition())
        .size({bounds_.width(), bounds_.height()})
        .string(object_->getToolTipText())
        .end();
}

}  // namespace varnock
