// Saves and loads report objects, and writes their positions to formatted pages.
#include <cstdlib>

#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"
#include "foundation/text/message_texts.h"
#include "model/areas/guideline.h"
#include "model/objects/link_formulas.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

constexpr RecordKind commonRecord{.tag = 158, .width = LengthWidth::four};

// Returns a valid size. Some programs stored it as a negative number.
LONG soundSize(LONG stored) {
    return boundedLength(stored < 0 ? -std::max(stored, -maxLength) : stored);
}

RECT soundInsets(const RECT& stored) {
    return {boundedLength(stored.left), boundedLength(stored.top), boundedLength(stored.right),
            boundedLength(stored.bottom)};
}

// Names the classes, because some are in folders that this one can't include, such as `charts/`.
struct StoredKind {
    ReportObjectRecord record;
    const char* className;
};
constexpr StoredKind storedKinds[] = {{ReportObjectRecord::field, "RDFieldObject"},
                                      {ReportObjectRecord::subreport, "RDSubreportObject"},
                                      {ReportObjectRecord::text, "RDTextObject"},
                                      {ReportObjectRecord::line, "RDLineObject"},
                                      {ReportObjectRecord::box, "RDBoxObject"},
                                      {ReportObjectRecord::ole, "RDOleObject"},
                                      {ReportObjectRecord::blobField, "RDBlobFieldObject"},
                                      {ReportObjectRecord::chart, "RDChartObject"},
                                      {ReportObjectRecord::map, "RDMapObject"},
                                      {ReportObjectRecord::crossTab, "RDCrossTabObject"},
                                      {ReportObjectRecord::olapGrid, "RDOlapGridObject"},
                                      {ReportObjectRecord::olapGrid2, "RDOlapGridObject"},
                                      {ReportObjectRecord::olapGrid3, "RDOlapGridObject"}};

// Whether a field heading follows: a text with one more record before its end.
ErrorNumber isFieldHeadingNext(TslvStream& stream, bool& isHeading) {
    constexpr WORD headingRecord = 358;
    constexpr WORD endOfText = 166;
    return stream.findRecord(headingRecord, isHeading, endOfText);
}

ErrorNumber findStoredClass(TslvStream& stream, const CRuntimeClass*& found) {
    WORD tag = 0;
    if (ErrorNumber error = stream.peekNextTag(tag)) return error;
    const auto record = static_cast<ReportObjectRecord>(tag);
    const auto* kind = std::ranges::find(storedKinds, record, &StoredKind::record);
    if (kind == std::end(storedKinds)) return setError(errors::notSupported);
    bool isHeading = false;
    if (record == ReportObjectRecord::text) {
        if (ErrorNumber error = isFieldHeadingNext(stream, isHeading)) return error;
    }
    found = CRuntimeClass::find(isHeading ? "RDFieldHeadingObject" : kind->className);
    // Fails if the class isn't linked into this program.
    return found ? errors::none : setError(errors::notSupported);
}

enum class HyperlinkType : LONG {
    web = 0,
    mail = 1,
    other = 2,
    fieldOrFormula = 4,
    mailOfField = 5,
    notSet = 6,
    linkFormula = 7,
    linkFormulas = 8
};

// Derives the type of the hyperlink from its text or formula, for files that don't store it.
HyperlinkType typeOfHyperlink(const RDReportObject& object) {
    if (const RDObjectLinkFormulas* links = object.linkFormulas()) {
        const bool hasOthers = !links->text(0).empty() || !links->text(2).empty();
        if (hasOthers) return HyperlinkType::linkFormulas;
        return links->text(1).empty() ? HyperlinkType::notSet : HyperlinkType::linkFormula;
    }
    if (!object.hasHyperlink()) return HyperlinkType::notSet;
    const RDReportObjectFormat& format = object.getObjectFormat();
    const CString webPrefix = messageText(24385);
    const CString mailPrefix = messageText(24386);
    const TextView text = format.hyperlinkText;
    if (!text.empty()) {
        return text.starts_with(webPrefix.view())    ? HyperlinkType::web
               : text.starts_with(mailPrefix.view()) ? HyperlinkType::mail
                                                     : HyperlinkType::other;
    }
    const RDFieldDefinition* field = object.isFieldObject() ? object.getFieldDefinition() : nullptr;
    if (!field || field->valueType() != ValueType::string) return HyperlinkType::web;
    const CString shown = field->getFormulaForm();
    const TextView formula = format.getConditionFormula(ConditionId::hyperlinkText)->text();
    if (shown.empty() || !formula.ends_with(shown.view())) return HyperlinkType::web;
    // The formula joins a quoted prefix, such as "mailto:", with the field.
    return formula.substr(1).starts_with(mailPrefix.view()) ? HyperlinkType::mailOfField
                                                            : HyperlinkType::fieldOrFormula;
}

}  // namespace

void RDReportObject::convertHyperlinkType(RDReportObject& object) {
    LONG& stored = object.format_->hyperlinkSetting;
    if (stored == static_cast<LONG>(HyperlinkType::notSet))
        stored = static_cast<LONG>(typeOfHyperlink(object));
}

ErrorNumber RDReportObject::readObject(TslvStream& stream, RDSection& section,
                                       std::unique_ptr<RDReportObject>& object) {
    object.reset();
    const CRuntimeClass* kind = nullptr;
    if (ErrorNumber error = findStoredClass(stream, kind)) return error;
    return guarded([&]() -> ErrorNumber {
        std::unique_ptr<CObject> made(kind->create());
        if (!objectCast<RDReportObject>(made.get())) return setError(errors::notSupported);
        std::unique_ptr<RDReportObject> read(static_cast<RDReportObject*>(made.release()));
        // Sets the section first, because loading registers the name with the section's document.
        read->container_ = std::make_unique<RDSectionContainerRef>(&section);
        if (ErrorNumber error = read->loadBody(stream, section)) return error;
        convertHyperlinkType(*read);
        object = std::move(read);
        return errors::none;
    });
}

void RDReportObject::commonFields(RecordFields& record) {
    record.record(commonRecord, [this](RecordFields& inner) {
        inner.int32(size_.cx);
        inner.int32(size_.cy);
        if (inner.loading()) size_ = {soundSize(size_.cx), soundSize(size_.cy)};
        inner.packedRect(insets_);
        if (inner.loading()) insets_ = soundInsets(insets_);
        nameFields(inner);
        inner.whileBytesRemain();
        inner.object(tag_);
        RDObjectLinkFormulas::moveRecord(inner, linkFormulas_, this);
        inner.string(exchangeKey);
        inner.int32(exchangeValueA);
        inner.int32(exchangeValueB);
        inner.string(exchangeText);
    });
}

// Fails, because each kind of object has its own record.
ErrorNumber RDReportObject::save(TslvStream&) const {
    return setError(errors::notSupported);
}

ErrorNumber RDReportObject::saveFormats(TslvStream& stream) const {
    if (!container_) return setError(errors::notSupported);
    if (ErrorNumber error = container_->save(stream)) return error;
    if (ErrorNumber error = format_->save(stream)) return error;
    return border_->save(stream);
}

ErrorNumber RDReportObject::loadFormats(TslvStream& stream, RDSection& section) {
    std::unique_ptr<RDContainerRef> container;
    if (ErrorNumber error = RDContainerRef::read(stream, container)) return error;
    container_ = std::move(container);
    setContainerOwner(&section);
    const RDReportDefinition* report = section.getReportDefinition();
    if (!report) return setError(errors::notSupported);
    const RDFieldManager& manager = *report->getFieldManager();
    if (ErrorNumber error = format_->load(stream, manager)) return error;
    return border_->load(stream, manager);
}

ErrorNumber RDReportObject::writeGeometry(TslvStream& stream) const {
    const POINT position = getPosition();
    // Leaves out the part above the section's upper edge, which isn't shown.
    const LONG hidden = std::max<LONG>(-position.y, 0);
    return saveFields(stream, [&](RecordFields& record) {
        LONG x = position.x;
        LONG y = std::max<LONG>(position.y, 0);
        LONG width = size_.cx;
        LONG height = std::max<LONG>(size_.cy - hidden, 0);
        RECT rect = insets_;
        record.packed31(x);
        record.packed31(y);
        record.packedPair(width, height);
        record.packedRect(rect);
    });
}

ErrorNumber RDReportObject::writePageRecord(TslvStream& stream, std::initializer_list<TextView> texts) const {
    if (ErrorNumber error = stream.beginRecord(kind().pageRecordTag, formatPageVersion, LengthWidth::two)) {
        return error;
    }
    ErrorNumber error = RDReportObject::writeGeometry(stream);
    for (const TextView text : texts) {
        if (!error) error = stream.writeString(text);
    }
    // `getName` gives the object a name if it has none, because hosts find it by name.
    if (!error) error = stream.writeString(const_cast<RDReportObject*>(this)->getName());
    const ErrorNumber closed = stream.endRecord();
    return error ? error : closed;
}

// --- The oldest form

ErrorNumber RDReportObject::loadArchive(CArchive& archive) {
    // Limits chains of objects that place each other, which could otherwise form a ring.
    constexpr int maxAnchors = 4;
    ArchiveFields fields(archive, RDNamedObjectWithProxy::loadArchive(archive));
    fields.version();
    std::unique_ptr<RDContainerRef> container;
    fields.object(container);
    int anchors = 0;
    const RDReportObject* anchor = container ? container->getAnchor() : nullptr;
    while (anchor && anchor != this && anchors < maxAnchors) {
        ++anchors;
        anchor = anchor->container_ ? anchor->container_->getAnchor() : nullptr;
    }
    if (anchor) fields.fail(setError(errors::invalidRecord));
    if (!fields.error()) container_ = std::move(container);
    CZTypedPtrArray<RDConnection> connections;
    fields.references(connections);
    for (RDConnection* connection : connections) {
        if (connection) connection->setObject(this);
    }
    fields.skip32();
    fields.pair(size_.cx, size_.cy);
    size_ = {soundSize(size_.cx), soundSize(size_.cy)};
    fields.rect(insets_);
    insets_ = soundInsets(insets_);
    std::unique_ptr<RDReportObjectFormat> format;
    std::unique_ptr<RDAdornmentType> border;
    fields.object(format);
    fields.object(border);
    if (format) format_.setStored(std::move(format));
    if (border) border_.setStored(std::move(border));
    return fields.error();
}

}  // namespace varnock
