// Reads and writes all fields of a report.
#include <span>

#include "fields/definitions/custom_function_field.h"
#include "fields/definitions/database_field.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/group_name_field.h"
#include "fields/definitions/olap_fields.h"
#include "fields/definitions/parameter_field.h"
#include "fields/definitions/running_total_field.h"
#include "fields/definitions/special_variable_field.h"
#include "fields/definitions/sql_expression_field.h"
#include "fields/definitions/summary_field.h"
#include "fields/manager/field_manager.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/records/record_fields.h"

namespace varnock {

namespace {

constexpr RecordKind managerRecord{.tag = 111, .width = LengthWidth::one};
constexpr RecordKind countsRecord{.tag = 110, .width = LengthWidth::one};
constexpr WORD fieldsEnd = 112;
constexpr ErrorNumber oldArchiveFailed{28933};

using FieldPtr = std::unique_ptr<RDFieldDefinition>;

template <class Field>
FieldPtr makeEmpty(RDFieldManager* owner) {
    return std::make_unique<Field>(owner);
}

// The kinds of fields, in the order in which files have them.
struct SavedKind {
    FieldKind kind;
    FieldPtr (*make)(RDFieldManager* owner);
};
constexpr SavedKind savedKinds[] = {
    {FieldKind::database, makeEmpty<RDDatabaseFieldDefinition>},
    {FieldKind::formula, makeEmpty<RDFormulaFieldDefinition>},
    {FieldKind::specialVariable, makeEmpty<RDSpecialVarFieldDefinition>},
    {FieldKind::summary, makeEmpty<RDSummaryFieldDefinition>},
    {FieldKind::groupName, makeEmpty<RDGroupNameFieldDefinition>},
    {FieldKind::parameter, makeEmpty<RDPromptingVarFieldDefinition>},
    {FieldKind::runningTotal, makeEmpty<RDRunningTotalFieldDefinition>},
    {FieldKind::sqlExpression, makeEmpty<RDSQLExpressionFieldDefinition>},
    {FieldKind::customFunction, makeEmpty<RDCustomFunctionFieldDefinition>},
    {FieldKind::olapDimension, makeEmpty<RDOlapDimensionFieldDefinition>},
    {FieldKind::olapGeneration, makeEmpty<RDOlapGenerationFieldDefinition>},
    {FieldKind::olapGridSummary, makeEmpty<RDOlapGridSummaryFieldDefinition>},
};
// The number of OLAP kinds, which are the last in `savedKinds`. Their field counts are stored apart from the
// others.
constexpr std::size_t olapKinds = 3;

}  // namespace

void RDFieldManager::fields(RecordFields& record) {
    std::array<WORD, std::size(savedKinds)> counts{};
    for (std::size_t i = 0; i < counts.size() && !record.loading(); ++i) {
        const auto count = std::ranges::count_if(
            getFields(savedKinds[i].kind), [](const RDFieldDefinition* field) { return isSaved(*field); });
        counts[i] = static_cast<WORD>(count);
        if (counts[i] != count) return record.fail(errors::notSupported);
    }
    const std::span olapCounts = std::span(counts).last<olapKinds>();
    record.record(managerRecord, [&](RecordFields& inner) {
        inner.record(countsRecord, [&](RecordFields& values) {
            values.int16(savedWord_);
            const std::span plainCounts = std::span(counts).first<std::size(savedKinds) - olapKinds>();
            for (WORD& count : plainCounts) {
                // Stops here for older files, which have no custom functions.
                if (&count == &plainCounts.back()) values.whileBytesRemain();
                values.int16(count);
            }
        });
        for (WORD& count : olapCounts) inner.int16(count);
        inner.check(olapCounts.back() <= 1);
    });
    for (std::size_t i = 0; i < counts.size(); ++i) {
        const auto [kind, make] = savedKinds[i];
        if (record.loading()) {
            for (WORD left = counts[i]; left > 0 && !record.error(); --left) {
                FieldPtr field = make(this);
                record.object(field);
                if (!record.error()) add(std::move(field));
            }
        } else {
            for (RDFieldDefinition* field : getFields(kind)) {
                if (isSaved(*field)) record.object(*field);
            }
        }
    }
    record.mark(fieldsEnd);
}

ErrorNumber RDFieldManager::save(TslvStream& stream) const {
    return saveFields(stream, *this);
}

ErrorNumber RDFieldManager::load(TslvStream& stream) {
    loading_ = true;
    ErrorNumber error = guarded([&] { return loadFields(stream, *this); });
    loading_ = false;
    for (std::size_t kind = 0; kind < kindCount; ++kind) {
        for (RDFieldDefinition* field : getFields(static_cast<FieldKind>(kind)))
            placesInFile_[kind].emplace_back(field, FieldClaim::observe);
    }
    // Refuses files with thousands of running totals of other running totals. Such totals never have a value,
    // and checking them takes time, because each may depend on many others.
    constexpr std::ptrdiff_t maxTotalsOfTotals = 2000;
    const auto totalsTotal = [](const auto& pending) {
        return pending.first->getKind() == FieldKind::runningTotal &&
               std::ranges::find(pending.second, FieldKind::runningTotal, &StoredFieldReference::kind) !=
                   pending.second.end();
    };
    if (!error && std::ranges::count_if(pending_, totalsTotal) > maxTotalsOfTotals)
        error = errors::wrongVersion;
    for (const auto& [owner, references] : std::exchange(pending_, {})) {
        if (!error) error = owner->resolveFieldReferences(references);
    }
    return error;
}

ErrorNumber RDFieldManager::resolveReferences(RDFieldDefinition& owner, PendingFieldReferences references) {
    if (!loading_) return owner.resolveFieldReferences(references);
    pending_.emplace_back(&owner, std::move(references));
    return errors::none;
}

RDFieldDefinition* RDFieldManager::getFieldByKindAndIndex(FieldKind kind, WORD index) const {
    const auto number = static_cast<std::size_t>(kind);
    const bool isInFile = number < kindCount && index < placesInFile_[number].size();
    return isInFile ? placesInFile_[number][index].get()
                    : RDFieldManagerInterface::getFieldByKindAndIndex(kind, index);
}

ErrorNumber RDFieldManager::finishLoadingFields() {
    for (RDFieldDefinition* field : getFields(FieldKind::summary)) {
        if (ErrorNumber error = static_cast<RDSummaryFieldDefinition*>(field)->resolveLocation())
            return error;
    }
    for (RDFieldDefinition* field : getFields(FieldKind::runningTotal)) {
        static_cast<RDRunningTotalFieldDefinition*>(field)->finishLoading();
    }
    // Loading marks the columns of all SQL expressions as used. Ends this for expressions that aren't in use
    // themselves.
    for (RDFieldDefinition* field : getFields(FieldKind::sqlExpression)) {
        if (!field->isClaimed()) field->releaseUse();
    }
    return errors::none;
}

ErrorNumber RDFieldManager::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDFieldManagerInterface::loadArchive(archive));
    const WORD version = fields.version(0x0502);
    CObject* report = nullptr;
    fields.reference(report);
    if (fields.error()) return fields.error();
    setReport(dynamic_cast<ReportInterface*>(report));
    if (!getReport()) return errors::wrongVersion;

    const auto readList = [&]<class Field>(std::vector<std::unique_ptr<Field>> read) {
        fields.objects(read);
        for (auto& field : read) {
            if (!field) continue;
            // Each archived field refers to its manager, which must be this one.
            if (field->owner() != this) fields.fail(errors::invalidRecord);
            add(std::move(field));
        }
    };
    readList(std::vector<std::unique_ptr<RDDatabaseFieldDefinition>>());
    readList(std::vector<std::unique_ptr<RDFormulaFieldDefinition>>());
    readList(std::vector<std::unique_ptr<RDSpecialVarFieldDefinition>>());
    readList(std::vector<std::unique_ptr<RDSummaryFieldDefinition>>());
    readList(std::vector<std::unique_ptr<RDGroupNameFieldDefinition>>());
    readList(std::vector<std::unique_ptr<RDPromptingVarFieldDefinition>>());
    if (version >= 0x0501) {
        readList(std::vector<std::unique_ptr<RDOlapDimensionFieldDefinition>>());
        readList(std::vector<std::unique_ptr<RDOlapGenerationFieldDefinition>>());
        std::unique_ptr<RDOlapGridSummaryFieldDefinition> summary;
        fields.object(summary);
        if (summary) add(std::move(summary));
    }
    if (version >= 0x0502) {
        const ErrorNumber before = fields.error();
        fields.int16(savedWord_);
        if (!before && fields.error()) return setError(oldArchiveFailed, fields.error());
    }
    return fields.error();
}

}  // namespace varnock
