// Maps the fields of a report to a table that has changed or that replaces another one.
#include "database/tables/field_mapping.h"

#include "database/definition/database_definition.h"
#include "fields/definitions/summary_field.h"
#include "fields/manager/field_manager.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/text_compare.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

// Returns the same key for names that differ only in letter case.
std::vector<BYTE> foldedFieldName(TextView name) {
    std::vector<BYTE> key;
    appendSortKeyLocale(ignoreCase, name, key);
    return key;
}

// Converts a field's name from older drivers, which put names in quotes and had other names for computed
// columns. Returns nothing for other names.
std::optional<CString> presentNameOf(const CString& reportName) {
    const LONG length = reportName.length();
    for (const TextView marks : {u"[]", u"\"\"", u"``"}) {
        if (length > 2 && reportName[0] == marks[0] && reportName[length - 1] == marks[1])
            return reportName.mid(1, length - 2);
    }
    if (startsWith(reportName, u"(expression)", ignoreCase)) return u"expression" + reportName.mid(12);
    return {};
}

std::vector<FieldMappingEvent::Field> describeForHost(const std::vector<ColumnRefPtr>& fields) {
    std::vector<FieldMappingEvent::Field> described;
    for (const ColumnRefPtr& field : fields)
        described.push_back({field->getTableAlias(), field->getName(), field->valueType()});
    return described;
}

// Whether the field is only shown or counted, so that its type doesn't matter. `orSorted`: records may also
// be sorted by it.
bool isOnlyShown(const RDFieldDefinition& field, const RDReportDefinition& report, bool orSorted) {
    const auto isComputedFrom = [&](const RDFieldDefinition* each) {
        const auto& summary = static_cast<const RDSummaryFieldDefinitionBase&>(*each);
        const std::vector<RDFieldDefinition*> used = summary.usedFields();
        return summary.useCount() > 0 && !isCount(summary.operation()) &&
               std::ranges::find(used, &field) != used.end();
    };
    const auto isComputed = [&](FieldKind kind) {
        return std::ranges::any_of(report.getFieldManager()->getFields(kind), isComputedFrom);
    };
    return !report.reliesOnField(field, !orSorted) && !isComputed(FieldKind::summary) &&
           !isComputed(FieldKind::runningTotal);
}

// Maps a text field to a memo column with the same name if the report only shows the field, because it would
// otherwise disappear without notice. Other text fields aren't mapped to memos, which can't be grouped.
void takeMemoFor(const ColumnRefPtr& shown, FieldMapping& mapping) {
    const auto memo = std::ranges::find_if(mapping.databaseFields, [&](const ColumnRefPtr& field) {
        return isMemoType(field->valueType()) && isSameEngineName(field->getName(), shown->getName());
    });
    if (memo == mapping.databaseFields.end() || isBlobType(shown->valueType())) return;
    std::erase(mapping.unmapped, shown);
    mapping.mapped.push_back({shown, *memo});
}

// Asks the host to map the fields. `mapping` already has the automatic pairs, which remain if the host sets
// `useDefault`.
ErrorNumber fireFieldMappingEvent(RDReportDocument& document, const std::vector<ColumnRefPtr>& fields,
                                  FieldMapping& mapping) {
    FieldMappingEvent event{describeForHost(fields), describeForHost(mapping.databaseFields)};
    // Prevents the host from deleting a subreport while it is asked about the subreport's columns.
    std::optional<RDReportDocument::Operation> ofSubreport;
    if (document.isSubreport()) ofSubreport.emplace(document);
    if (const auto host = fieldMappingEventHook().get()) {
        if (ErrorNumber error = (*host)(document, event)) return error;
    }
    if (event.useDefault) return errors::none;
    if (event.reportFields.size() < fields.size()) return setError(errors::notSupported);

    mapping.mapped.clear();
    mapping.unmapped.clear();
    for (std::size_t i = 0; i < fields.size(); ++i) {
        const auto chosen = static_cast<std::size_t>(event.reportFields[i].mappingToFieldIndex);
        if (chosen >= mapping.databaseFields.size()) {
            mapping.matchFieldNames(fields[i], false);
        } else if (areFieldTypesCompatible(false, fields[i]->valueType(),
                                           mapping.databaseFields[chosen]->valueType())) {
            mapping.mapped.push_back({fields[i], mapping.databaseFields[chosen]});
        } else {
            mapping.unmapped.push_back(fields[i]);
        }
    }
    return errors::none;
}

}  // namespace

Hook<MapFieldsAnswer(FieldMapping&)>& mapFieldsDialogHook() {
    static Hook<MapFieldsAnswer(FieldMapping&)> hook;
    return hook;
}

Hook<ErrorNumber(RDReportDocument&, FieldMappingEvent&)>& fieldMappingEventHook() {
    static Hook<ErrorNumber(RDReportDocument&, FieldMappingEvent&)> hook;
    return hook;
}

bool areFieldTypesCompatible(bool exact, ValueType reportType, ValueType databaseType) noexcept {
    if (exact) {
        // Treats dates and date-times as the same kind, because another database, or another version of the
        // same one, may use the other type for a column.
        const auto hasDay = [](ValueType type) {
            return type == ValueType::date || type == ValueType::dateTime;
        };
        return reportType == databaseType || (isNumericType(reportType) && isNumericType(databaseType)) ||
               (hasDay(reportType) && hasDay(databaseType)) ||
               (isMemoType(reportType) && plainType(databaseType) == ValueType::string);
    }
    if (isBlobType(reportType) || isBlobType(databaseType)) return reportType == databaseType;
    return isMemoType(reportType) || !isMemoType(databaseType);
}

FieldMapping::FieldMapping(QETableRef from, QETableRef to)
    : oldTable(std::move(from)), newTable(std::move(to)), databaseFields(newTable.listFields()) {
    for (std::size_t index = 0; index < databaseFields.size(); ++index)
        placesByName_[foldedFieldName(databaseFields[index]->getName())].push_back(index);
}

bool FieldMapping::matchFieldNames(const ColumnRefPtr& reportField, bool exactTypes) {
    const CString name = reportField->getName();
    std::vector<std::size_t> fitting;
    const auto lookFor = [&](TextView wanted) {
        const auto named = placesByName_.find(foldedFieldName(wanted));
        if (named == placesByName_.end()) return;
        std::ranges::copy_if(named->second, std::back_inserter(fitting), [&](std::size_t index) {
            return areFieldTypesCompatible(exactTypes, reportField->valueType(),
                                           databaseFields[index]->valueType());
        });
    };
    lookFor(name);
    if (const std::optional<CString> present = presentNameOf(name)) lookFor(*present);
    if (fitting.empty()) {
        unmapped.push_back(reportField);
        return false;
    }
    // Prefers the exact name, because a table may have names that differ only in letter case.
    const auto rank = [&](std::size_t index) {
        return std::pair(databaseFields[index]->getName() != name, index);
    };
    mapped.push_back({reportField, databaseFields[std::ranges::min(fitting, {}, rank)]});
    return true;
}

std::vector<ColumnRefPtr> DBDatabaseDefinition::fieldsToMap(const QETablePtr& table) const {
    std::vector<ColumnRefPtr> fields = reportFieldsOf(table, true);
    for (const QEColumn& column : links.columnsOf(table)) {
        const auto isListed = [&](const ColumnRefPtr& field) { return field->column().isSame(column); };
        if (std::ranges::none_of(fields, isListed))
            fields.emplace_back(new CZComObjectRef(column, const_cast<DBDatabaseDefinition*>(this)));
    }
    return fields;
}

ErrorNumber DBDatabaseDefinition::mapFieldsByName(const std::vector<ColumnRefPtr>& fields,
                                                  FieldMapping& mapping) const {
    for (const ColumnRefPtr& field : fields) mapping.matchFieldNames(field, true);
    if (mapping.unmapped.empty()) return errors::none;
    if (fieldMappingType == FieldMappingType::event) return fireFieldMappingEvent(document_, fields, mapping);
    const auto dialog = fieldMappingType == FieldMappingType::prompt ? mapFieldsDialogHook().get() : nullptr;
    const MapFieldsAnswer answer = dialog ? (*dialog)(mapping) : MapFieldsAnswer::nobodyThere;
    if (answer == MapFieldsAnswer::cancelled) return setError(errors::userCancelled);
    mapping.isOfUser = answer == MapFieldsAnswer::mapped;
    if (mapping.isOfUser) return errors::none;
    for (const ColumnRefPtr& column : std::exchange(mapping.unmapped, {})) {
        const RDFieldDefinition* field = fieldManager()->findDatabaseFieldByName(column->qualifiedName());
        const bool isLinked =
            std::ranges::any_of(links.columnsOf(column->column().table),
                                [&](const QEColumn& other) { return other.isSame(column->column()); });
        const auto isShown = [&](bool orSorted) {
            return !isLinked && field && isOnlyShown(*field, report(), orSorted);
        };
        if (!mapping.matchFieldNames(column, !isShown(false)) && isShown(true)) takeMemoFor(column, mapping);
    }
    return errors::none;
}

// Fails if the record selection counts records in the order of a lost column, as for "the first 10": without
// this order, it would select other records.
ErrorNumber DBDatabaseDefinition::checkCountedOrder(const FieldMapping& mapping) const {
    for (const ColumnRefPtr& column : mapping.unmapped) {
        const RDFieldDefinition* field = fieldManager()->findDatabaseFieldByName(column->qualifiedName());
        if (!field || !report().countsInOrderOf(*field)) continue;
        return setError(
            errors::engineError, errors::none,
            u"The record selection counts records in the order of " + column->qualifiedName() +
                u", which no longer exists or has another type. Choose other RecordSortFields first.");
    }
    return errors::none;
}

void DBDatabaseDefinition::applyMapping(const QETablePtr& oldTable, const FieldMapping& mapping,
                                        bool updateTexts) {
    // Maps unused fields by their names, without asking anybody.
    FieldMapping all = mapping;
    for (const ColumnRefPtr& field : reportFieldsOf(oldTable, false)) {
        const auto isSame = [&](const ColumnRefPtr& other) {
            return other->column().isSame(field->column());
        };
        if (std::ranges::none_of(mapping.unmapped, isSame) &&
            std::ranges::none_of(mapping.mapped, isSame, &FieldMapping::Pair::reportField)) {
            all.matchFieldNames(field, false);
        }
    }
    for (const ColumnRefPtr& field : all.unmapped) fieldManager()->deleteDatabaseField(*field);
    const auto remap = [&](const FieldMapping::Pair& pair) {
        fieldManager()->remapDatabaseField(*pair.reportField, pair.databaseField, updateTexts).ignore();
        links.replaceColumn(pair.reportField->column(), pair.databaseField->column());
    };
    // Gives a field a temporary name first if another field may still have its new name, because fields are
    // found by their names.
    std::vector<FieldMapping::Pair> waiting;
    for (const FieldMapping::Pair& pair : all.mapped) {
        const auto hasNewName = [&](const FieldMapping::Pair& other) {
            return &other != &pair &&
                   isSameEngineName(other.reportField->getName(), pair.databaseField->getName());
        };
        if (std::ranges::none_of(all.mapped, hasNewName)) {
            remap(pair);
            continue;
        }
        QEColumn aside = pair.reportField->column();
        aside.field.name += u" (being mapped)";
        waiting.push_back({new CZComObjectRef(std::move(aside), this), pair.databaseField});
        remap({pair.reportField, waiting.back().reportField});
    }
    std::ranges::for_each(waiting, remap);
    links.replaceTable(oldTable, mapping.newTable.table());
    checkedExpressions_.clear();
}

}  // namespace varnock
