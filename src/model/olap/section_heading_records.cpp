// Saves and loads the labels of an OLAP grid in report files.
#include "model/olap/olap_grid_object.h"
#include "model/olap/section_heading.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

constexpr WORD endOfOldestGrid = 188;
constexpr WORD endOfHeading = 327;
constexpr WORD endOfHeadingLine = 329;
constexpr RecordKind headingRecord{.tag = 326, .width = LengthWidth::four, .stopTag = endOfOldestGrid};
constexpr RecordKind headingLineRecord{.tag = 328, .width = LengthWidth::one, .stopTag = endOfOldestGrid};
constexpr RecordKind labelFormatRecord{.tag = 333, .width = LengthWidth::one, .stopTag = endOfHeading};
constexpr RecordKind labelFieldsRecord{.tag = 334, .width = LengthWidth::four, .stopTag = endOfHeading};

}  // namespace

// What the head of the heading tells about its tail. `headFields` fills it on loading, and
// `tailFields` needs it to know how much to read. The defaults stand for a head that ends before
// these values.
struct RDOlapGridSectionHeadingObject::StoredCounts {
    WORD lines = 0;
    WORD formats = 0;
    bool hasLabelFields = false;
};

void RDOlapGridSectionHeadingObject::headFields(RecordFields& record, StoredCounts& counts) {
    const QualifyDimConditions& conditions = grid_.qualifyDimConditions();
    auto elementCount = static_cast<WORD>(elements_.size());
    commonFields(record);
    record.packed15(place);
    record.check(place <= OlapHeadingPlace::left);
    record.int32(margins.cx);
    record.int32(margins.cy);
    record.int16(elementCount);
    record.int16(counts.lines);
    record.elements(elements_, elementCount, [&](Element& element) {
        // A label is stored by the index of its condition, not by name, so one without a condition
        // can't be saved. On loading, the element has no name yet, and the index found here is
        // replaced by the one read.
        const auto* condition = findQualifyDimCondition(conditions, element.dimensionName);
        if (!condition && !record.loading()) return record.fail(errors::notSupported);
        auto index = static_cast<WORD>(condition ? condition - conditions.data() : 0);
        record.int16(index);
        // The index comes from the file and must be checked before it is used below. The grid's
        // conditions must therefore be loaded before its heading.
        record.check(index < conditions.size());
        if (!record.error()) element.dimensionName = conditions[index].dimensionName();
    });
    // The default for a record that ends before the wrap width: the heading then wraps at its own
    // width.
    if (record.loading()) wrapWidth_ = getWidth();
    record.whileBytesRemain();
    record.int16(counts.formats);
    record.int32(wrapWidth_);
    record.int16(counts.hasLabelFields);
    record.int16(showDimensionNames);
    for (LONG* length : {&margins.cx, &margins.cy, &wrapWidth_})
        *length = std::max<LONG>(boundedLength(*length), 0);
}

void RDOlapGridSectionHeadingObject::lineFields(RecordFields& record, Line& line) {
    auto count = static_cast<WORD>(line.count);
    record.record(headingLineRecord, [&](RecordFields& inner) {
        inner.int32(line.height);
        inner.packedPair(line.position.x, line.position.y);
        inner.int16(count);
    });
    // Takes over the count that was read. The loop below and the start of the next line in
    // `tailFields` depend on it.
    line.count = count;
    for (std::size_t index = line.first; index < line.first + count; ++index) {
        record.custom([&](TslvStream& stream) { return loadLabel(stream, index); },
                      [&](TslvStream& stream) { return elements_[index].text->save(stream); });
    }
    record.mark(endOfHeadingLine);
}

ErrorNumber RDOlapGridSectionHeadingObject::loadLabel(TslvStream& stream, std::size_t index) {
    WORD tag = 0;
    // Only looks at the tag, because `readObject` has to read the record from its start.
    if (ErrorNumber error = stream.peekNextTag(tag)) return error;
    const auto record = static_cast<ReportObjectRecord>(tag);
    if (record != ReportObjectRecord::text && record != ReportObjectRecord::field)
        return setError(errors::invalidRecord);
    std::unique_ptr<RDReportObject> read;
    if (ErrorNumber error = readObject(stream, *grid_.getSection(), read)) return error;
    // Passes ownership of a text object to its element. The cast relies on the `isTextObject`
    // check.
    if (index < elements_.size() && read->isTextObject()) {
        elements_[index].text.reset(static_cast<RDTextObject*>(read.release()));
        adopt(*elements_[index].text);
        return errors::none;
    }
    // Other objects are kept aside. One beyond the last element has been read just to move the
    // stream past it; otherwise a new label takes its place, shows the dimension's name, and
    // copies its size, colour, format and border.
    const RDReportObject& older = *replacedObjects_.emplace_back(std::move(read));
    if (index >= elements_.size()) return errors::none;
    std::unique_ptr<RDTextObject>& label = elements_[index].text;
    if (ErrorNumber error = createLabel(elements_[index].dimensionName, label)) return error;
    label->setSize(older.getSize());
    if (older.getFontColour()) label->setFontColourAll(*older.getFontColour());
    if (ErrorNumber error = label->setObjectFormat(older.getObjectFormat())) return error;
    return label->setBorderFormat(older.getBorderFormat());
}

void RDOlapGridSectionHeadingObject::tailFields(RecordFields& record, const StoredCounts& counts) {
    const RDFieldManager& manager = *grid_.getReportDefinition()->getFieldManager();
    // The file stores only how many labels a line has, so each start is the sum of the counts
    // before it: lines of 2, 3 and 1 labels start at 0, 2 and 5.
    std::size_t first = 0;
    record.elements(lines_, counts.lines, [&](Line& line) {
        // Must be set before `lineFields`, which finds the line's labels from it. The count can be
        // added only afterwards, when it has been read.
        line.first = first;
        lineFields(record, line);
        first += line.count;
    });
    record.elements(dimensionFormats_, counts.formats, [&](std::unique_ptr<DimensionFormat>& kept) {
        // Loading starts with null pointers, so the object must exist before its values are read.
        if (record.loading()) kept = std::make_unique<DimensionFormat>();
        record.record(labelFormatRecord, [&](RecordFields& inner) {
            inner.string(kept->dimensionName);
            inner.packedPair(kept->size.cx, kept->size.cy);
        });
        const auto move = [&](auto& format) {
            record.custom([&](TslvStream& stream) { return format.load(stream, manager); },
                          [&](TslvStream& stream) { return format.save(stream); });
        };
        move(kept->format);
        FontManager& fonts = *grid_.getReportDefinition()->getFontCache();
        record.custom([&](TslvStream& stream) { return kept->fontColour.load(stream, manager, fonts); },
                      [&](TslvStream& stream) { return kept->fontColour.save(stream); });
        move(kept->border);
    });
    for (Element& element : elements_) {
        if (record.error()) return;
        // If the lines held fewer labels than there are elements, the rest get empty ones, because
        // the layout uses the label of each element without a null check.
        if (!element.text) record.fail(createLabel({}, element.text));
        if (counts.hasLabelFields) {
            record.record(labelFieldsRecord,
                          [&](RecordFields& inner) { olapFieldList(inner, element.fields, manager); });
        } else {
            // Happens only on loading, because `save` sets `hasLabelFields`. The condition is
            // found, because `headFields` took the element's name from the same list.
            record.fail(rebuildFields(
                element, *findQualifyDimCondition(grid_.qualifyDimConditions(), element.dimensionName)));
        }
    }
    record.mark(endOfHeading);
}

ErrorNumber RDOlapGridSectionHeadingObject::save(TslvStream& stream) const {
    // `headFields` and `tailFields` serve both loading and saving, so they can't be const. On
    // saving, `headFields` also puts the margins and the wrap width within their bounds after
    // writing them.
    auto& self = const_cast<RDOlapGridSectionHeadingObject&>(*this);
    StoredCounts counts{static_cast<WORD>(lines_.size()), static_cast<WORD>(dimensionFormats_.size()), true};
    return saveFields(stream, [&](RecordFields& record) {
        record.record(headingRecord, [&](RecordFields& inner) { self.headFields(inner, counts); });
        if (record.more()) record.fail(saveFormats(stream));
        self.tailFields(record, counts);
    });
}

ErrorNumber RDOlapGridSectionHeadingObject::loadBody(TslvStream& stream, RDSection& section) {
    StoredCounts counts;
    bool isThere = false;
    const ErrorNumber error = loadFields(stream, [&](RecordFields& record) {
        record.optionalRecord(headingRecord, isThere,
                              [&](RecordFields& inner) { headFields(inner, counts); });
        // Without a heading record, nothing more is read, and `place` keeps its default.
        if (!isThere) return;
        if (record.more()) record.fail(loadFormats(stream, section));
        setContainerRef(std::make_unique<RDGridObjectContainerRef>(&grid_));
        tailFields(record, counts);
    });
    // Drops the stored lines, because the layout builds them again.
    lines_.clear();
    // After an error, some elements may still have no label, so none are kept.
    if (error) elements_.clear();
    return error;
}

ErrorNumber RDOlapGridSectionHeadingObject::finishReading() {
    replacedObjects_.clear();
    return errors::none;
}

}  // namespace varnock
