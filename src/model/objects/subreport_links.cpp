/*
 * Links fields of a main report to parameters of a subreport and adapts those parameters to the
 * main fields. A link watches three fields, and the deletion of one of them clears all three
 * references. Loading takes two steps: the load methods set the main field and keep numbers for
 * the other two, which `resolveLinks` later looks up among the subreport's fields. Adding or
 * removing a link clears `linksConfirmed_`, which `removeIncompleteLinks` sets again and
 * `allLinksComplete` requires.
 */
#include "model/objects/subreport_links.h"

#include <algorithm>

#include "fields/definitions/parameter_field.h"
#include "fields/manager/field_manager.h"
#include "fields/manager/stored_references.h"
#include "foundation/errors/error_chain.h"
#include "model/document/report_document.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDPromptingVarLinkItem, CZAssociationItem)
VARNOCK_STORED_CLASS_RECORD(RDPromptingVarLinkObject, CZObject)
VARNOCK_STORED_CLASS_RECORD(RDSubreportPromptingVarLinkObject, RDPromptingVarLinkObject)

namespace {

// These tags are stored in report files. A list with two links is 260 with 259 inside, then 262
// twice, then the mark 261.
constexpr RecordKind countRecord{.tag = 259, .width = LengthWidth::one};
constexpr RecordKind listRecord{.tag = 260, .width = LengthWidth::one};
constexpr WORD listEnd = 261;
constexpr RecordKind linkRecord{.tag = 262, .width = LengthWidth::one};

constexpr WORD withSubreportField = 1281;

bool isDateType(ValueType type) {
    return type == ValueType::date || type == ValueType::dateTime;
}

// Returns the type of a parameter for the field. Amounts of money are passed as numbers.
ValueType linkedTypeOf(const RDFieldDefinition& field) {
    return isNumericType(field.valueType()) ? ValueType::number : plainType(field.valueType());
}

void takeOptionsOf(const RDPromptingVarFieldDefinition& main, RDPromptingVarFieldDefinition& linked) {
    const ParameterOptions& options = main.options();
    linked.setValueType(main.valueType());
    linked.setAllowMultipleValues(options.allowMultipleValues);
    linked.setDiscreteOrRangeKind(options.discreteValues, options.rangeValues,
                                  options.discreteAndRangeValues);
    linked.setAllowNull(options.allowNull);
    // Keeps a password hidden in the subreport, too.
    if (main.isSecret() && linked.options().editMask != options.editMask)
        linked.setEditMask(options.editMask);
}

// Marks a parameter that has lost its link, so that no run continues without a value for it. Otherwise, a
// null value might select everybody's records.
void needLink(RDPromptingVarFieldDefinition& parameter) {
    // `redefine` gets a full set of settings, so the current values are passed along with the
    // mark. `adaptParameter` lets a marked parameter follow the main field's type.
    ParameterSettings settings{parameter.options(), parameter.storedName(), parameter.valueType(),
                               parameter.defaultValues()};
    settings.madeForLink = 1;
    parameter.redefine(settings);
}

}  // namespace

// --- One link

RDPromptingVarLinkItem::RDPromptingVarLinkItem(RDPromptingVarFieldDefinition* parameter,
                                               RDFieldDefinition* mainField,
                                               RDFieldDefinition* subreportField) {
    mainField_.set(mainField);
    parameterField_.set(parameter);
    setField(subreportField);
    adaptParameter();
}

// The cast relies on `parameterField_` being set only to parameter fields, as the constructor and
// `resolve` do.
RDPromptingVarFieldDefinition* RDPromptingVarLinkItem::parameterField() const noexcept {
    return static_cast<RDPromptingVarFieldDefinition*>(parameterField_.get());
}

// Reference and kind change together: `resolve` takes the kind `none` to mean that no field was
// stored, and `fields` then writes neither kind nor index.
void RDPromptingVarLinkItem::setField(RDFieldDefinition* subreportField) {
    subreportField_.set(subreportField);
    subreportFieldKind_ = subreportField ? subreportField->getKind() : FieldKind::none;
}

// Until `resolve` has found the parameter, the number read from the file stands in for it, so
// saving also works before that.
WORD RDPromptingVarLinkItem::getParameterNumber() const {
    return parameterField() ? parameterField()->parameterNumber() : parameterNumber_;
}

// If the main field is a parameter itself, its options are taken over. Otherwise just the type may
// change, and only for a parameter made for a link, one of a stored procedure, or when both types
// are dates: a `date` parameter linked to a `dateTime` field becomes `dateTime`, but an unmarked
// text parameter linked to a number keeps its type.
void RDPromptingVarLinkItem::adaptParameter() {
    RDPromptingVarFieldDefinition* const parameter = parameterField();
    if (!parameter || !mainField_) return;
    const auto shape = [&] {
        return std::tuple(parameter->valueType(), parameter->allowsMultipleValues(),
                          parameter->allowsRangeValues(), parameter->allowsDiscreteValues());
    };
    // Holds copies of the values, to be compared after the change. A new edit mask or `allowNull`
    // alone doesn't count as a change.
    const auto former = shape();
    // Compared below with `linkedTypeOf` of the parameter, so that a number and an amount of money
    // count as the same type and leave the parameter alone.
    const ValueType type = linkedTypeOf(*mainField_.get());
    const ParameterOptions& options = parameter->options();
    if (const auto* main = objectCast<RDPromptingVarFieldDefinition>(mainField_.get())) {
        takeOptionsOf(*main, *parameter);
    } else if (type != linkedTypeOf(*parameter) &&
               (options.madeForLink != 0 || options.parameterType == QVParameterFieldType::storedProcedure ||
                (isDateType(type) && isDateType(parameter->valueType())))) {
        parameter->setValueType(type);
    }
    // Marks the subreport's data as out of date, because formulas that use the parameter must be compiled
    // again.
    if (shape() == former || !parameter->owner()) return;
    if (const auto* subreport = static_cast<RDReportDefinition*>(parameter->owner()->getReport()))
        subreport->document()->markDataSourcesChanged();
}

// Changes of type or options matter only if they come from the main field. A deletion empties the
// link, but doesn't take it out of the list.
void RDPromptingVarLinkItem::update(CZObject* sender, DWORD hint1, WordParam) {
    const bool changesType = hint1 == hint::valueTypeChanged || hint1 == hint::parameterOptionsChanged;
    if (changesType && sender == mainField_.get()) return adaptParameter();
    if (hint1 != hint::deleted || !sender) return;
    if (sender != mainField_.get() && sender != parameterField_.get() && sender != subreportField_.get())
        return;
    // Must come before the references are cleared, as `parameterField` returns null afterwards.
    if (sender == mainField_.get() && parameterField()) needLink(*parameterField());
    mainField_.set(nullptr);
    parameterField_.set(nullptr);
    setField(nullptr);
}

void RDPromptingVarLinkItem::resolve(const RDFieldManager& subreportFields) {
    parameterField_.set(subreportFields.getParameterFieldByNumber(getParameterNumber()));
    isPending_ = false;
    if (!parameterField_) return;
    // With the kind `none`, the parameter's name is the only clue to the field, and `setField`
    // records the kind found. Otherwise, kind and index identify it, unless the reference is
    // already set.
    if (subreportFieldKind_ == FieldKind::none) {
        setField(findFieldByParameterName(subreportFields));
    } else if (!subreportField_) {
        subreportField_.set(
            subreportFields.getFieldByKindAndIndex(subreportFieldKind_, subreportFieldIndex_));
    }
}

// Finds the subreport's field for a link whose file doesn't store the field. In older files, the parameter's
// name contains it: "?Pm-Orders.Id", followed by "??" and a number if that name was taken.
RDFieldDefinition* RDPromptingVarLinkItem::findFieldByParameterName(
    const RDFieldManager& subreportFields) const {
    const CString parameterName = parameterField_->getName();
    if (!mainField_ || parameterName.find(mainField_->getName()) >= 0) return nullptr;
    constexpr LONG prefixLength = 4;
    CString name = parameterName.mid(prefixLength);
    if (const LONG end = name.find(u"??"); end >= 0) name.truncate(end);
    if (name.empty()) return nullptr;

    if (name.find(u'.') >= 0) {
        if (RDFieldDefinition* column = subreportFields.findDatabaseFieldByName(name)) return column;
    }
    // The order decides between equal names: a database field wins over a formula, and a formula
    // over an SQL expression.
    for (const FieldKind kind : {FieldKind::database, FieldKind::formula, FieldKind::sqlExpression}) {
        const auto& fields = subreportFields.getFields(kind);
        const auto found = std::ranges::find_if(
            fields, [&](const RDFieldDefinition* field) { return field->getName() == name; });
        if (found != fields.end()) return *found;
    }
    return nullptr;
}

// Loading and saving share this sequence of calls, so a change of order changes the file format.
// `mainFields` may be null when saving, because it is used only after the check of `loading()`
// below.
void RDPromptingVarLinkItem::fields(RecordFields& record, const RDFieldManager* mainFields) {
    WORD number = getParameterNumber();
    record.int16(number);

    StoredFieldReference main(mainField_.get());
    main.fields(record);

    FieldKind kind = subreportFieldKind_;
    WORD index = subreportFieldIndex_;
    // While saving, the index is taken afresh from the field's owner, as the stored one may be out
    // of date. An unresolved link writes back the kind and index that were read.
    if (!record.loading() && subreportField_) {
        index = subreportField_->owner() ? subreportField_->owner()->getFieldIndex(*subreportField_.get())
                                         : noIndex;
    }
    // A field that was deleted from its report has no index.
    WORD isMissing = kind == FieldKind::none || index == noIndex;
    record.int16(isMissing);
    if (!isMissing) {
        record.packed15(kind);
        record.int16(index);
    }
    // The members are assigned only after the record was read without an error, so a failed read
    // leaves them as they were.
    if (!record.loading() || record.error()) return;

    parameterNumber_ = number;
    isPending_ = true;
    subreportFieldKind_ = isMissing ? FieldKind::none : kind;
    subreportFieldIndex_ = isMissing ? noIndex : index;
    RDFieldDefinition* field = nullptr;
    if (ErrorNumber error = main.resolve(*mainFields, field)) return record.fail(error);
    mainField_.set(field);
}

// Unlike `fields`, gets the main field as a reference from the archive itself, without a field
// manager. The other two fields wait for `resolve`.
ErrorNumber RDPromptingVarLinkItem::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZAssociationItem::loadArchive(archive));
    const WORD version = fields.version(withSubreportField);
    fields.int16(parameterNumber_);
    RDFieldDefinition* mainField = nullptr;
    fields.reference(mainField);
    if (!fields.error()) mainField_.set(mainField);
    if (version >= withSubreportField) {
        bool isMissing = true;
        fields.int16(isMissing);
        if (!isMissing) {
            std::int16_t kind = -1;
            fields.int16(kind);
            subreportFieldKind_ = static_cast<FieldKind>(kind);
            fields.int16(subreportFieldIndex_);
        }
    }
    isPending_ = true;
    return fields.error();
}

// --- The list

RDPromptingVarLinkItem* RDPromptingVarLinkObject::findLink(WORD parameterNumber) const {
    const LONG index = findByKey(links_, parameterNumber);
    return index < 0 ? nullptr : links_[static_cast<std::size_t>(index)].get();
}

void RDPromptingVarLinkObject::addLink(RDPromptingVarFieldDefinition* parameter, RDFieldDefinition* mainField,
                                       RDFieldDefinition* subreportField, LONG index) {
    auto link = std::make_unique<RDPromptingVarLinkItem>(parameter, mainField, subreportField);
    // An index outside the list appends: with three links, 1 inserts before the second, while -1
    // and 3 add at the end.
    const bool isInside = index >= 0 && static_cast<std::size_t>(index) < links_.size();
    links_.insert(isInside ? links_.begin() + index : links_.end(), std::move(link));
    linksConfirmed_ = false;
}

void RDPromptingVarLinkObject::removeLink(const RDPromptingVarLinkItem& link) {
    linksConfirmed_ = false;
    std::erase_if(links_, [&](const auto& one) { return one.get() == &link; });
}

// A null `mainField` stands for no link: an existing link of the parameter is removed, and without
// one nothing happens. `index` counts only for a new link.
void RDPromptingVarLinkObject::setLink(RDPromptingVarFieldDefinition& parameter, RDFieldDefinition* mainField,
                                       RDFieldDefinition* subreportField, LONG index) {
    RDPromptingVarLinkItem* link = findLink(parameter.parameterNumber());
    if (link && mainField) {
        link->setField(subreportField);
    } else if (link) {
        removeLink(*link);
    } else if (mainField) {
        addLink(&parameter, mainField, subreportField, index);
    }
}

void RDPromptingVarLinkObject::removeIncompleteLinks() {
    std::erase_if(links_, [](const auto& link) { return !link->isWorthKeeping(); });
    linksConfirmed_ = true;
}

bool RDPromptingVarLinkObject::allLinksComplete() const {
    return linksConfirmed_ &&
           std::ranges::all_of(links_, [](const auto& link) { return link->isComplete(); });
}

void RDPromptingVarLinkObject::resolveLinks(const RDReportDocument& subreport) {
    const RDReportDefinition* report = subreport.reportDefinition();
    if (report && report->getFieldManager()) resolveLinks(*report->getFieldManager());
}

void RDPromptingVarLinkObject::resolveLinks(const RDFieldManager& subreportFields) {
    for (const auto& link : links_) link->resolve(subreportFields);
}

void RDPromptingVarLinkObject::countField(RecordFields& record, WORD& count) {
    record.record(countRecord, [&](RecordFields& inner) { inner.int16(count); });
}

ErrorNumber RDPromptingVarLinkObject::save(TslvStream& stream) const {
    WORD count = static_cast<WORD>(links_.size());
    return saveFields(stream, [&](RecordFields& record) { countField(record, count); });
}

ErrorNumber RDPromptingVarLinkObject::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObject::loadArchive(archive));
    fields.version();
    fields.objects(links_);
    // Null entries must go, because the other methods use the links without a check.
    std::erase(links_, nullptr);
    return fields.error();
}

// Leaves out links that have lost a field.
ErrorNumber RDSubreportPromptingVarLinkObject::save(TslvStream& stream) const {
    std::vector<RDPromptingVarLinkItem*> kept;
    for (const auto& link : links_) {
        if (link->isWorthKeeping()) kept.push_back(link.get());
    }
    WORD count = static_cast<WORD>(kept.size());
    // The count is stored in 16 bits: 65,536 links would become 0, and loading would then read
    // none of them. The error comes before anything is written.
    if (count != kept.size()) return setError(errors::notSupported);
    return saveFields(stream, [&](RecordFields& record) {
        record.record(listRecord, [&](RecordFields& inner) { countField(inner, count); });
        for (RDPromptingVarLinkItem* link : kept) {
            record.record(linkRecord, [&](RecordFields& inner) { link->fields(inner, nullptr); });
        }
        record.mark(listEnd);
    });
}

// Reads as many link records as the count says, then the end mark. `mainFields` must belong to the
// main report, as the main fields are found during loading.
ErrorNumber RDSubreportPromptingVarLinkObject::load(TslvStream& stream, const RDFieldManager& mainFields) {
    return loadFields(stream, [&](RecordFields& record) {
        WORD count = 0;
        record.record(listRecord, [&](RecordFields& inner) { countField(inner, count); });
        record.elements(links_, count, [&](std::unique_ptr<RDPromptingVarLinkItem>& link) {
            link = std::make_unique<RDPromptingVarLinkItem>();
            record.record(linkRecord, [&](RecordFields& inner) { link->fields(inner, &mainFields); });
        });
        record.mark(listEnd);
    });
}

ErrorNumber RDSubreportPromptingVarLinkObject::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDPromptingVarLinkObject::loadArchive(archive));
    fields.version();
    return fields.error();
}

}  // namespace varnock
