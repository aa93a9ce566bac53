// Reads formulas, references to fields, sorting and groups in reports of version 4 and earlier.
#include "document/legacy_reader/legacy_report_reader.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/parameter_field.h"
#include "fields/definitions/special_variable_field.h"
#include "fields/definitions/summary_field.h"
#include "fields/values/value_reader.h"
#include "formula/environment/condition_names.h"
#include "foundation/text/text_compare.h"
#include "model/grids/cross_tab_object.h"
#include "model/groups/sort_field.h"

namespace varnock::legacy {

namespace {

constexpr std::size_t maxReferenceChainLength = 8;
constexpr WORD noAreaNumber = 0xFFFF;

// Converts the value type of a formula or parameter, which is never a memo or picture.
ValueType plainValueType(WORD stored) {
    return ValueType{stored} == ValueType::dateTime ? ValueType::dateTime : upTo(ValueType::string, stored);
}

// Converts the value type of a formula. It is `none` if the formula was empty or never compiled.
ValueType formulaValueType(WORD stored) {
    return ValueType{stored} == ValueType::none ? ValueType::none : plainValueType(stored);
}

// Converts the type of a special field. These files are older than `dataDate` and `dataTime`, so their
// numbers above 3 are lower by two.
QVSpecialVarType specialVarTypeOf(DWORD number) {
    return upTo(QVSpecialVarType::pageNofM, number > 3 ? number + 2 : number);
}

// Finds a formula by name, even one that users don't see, such as that of a group order, because files refer
// to these as well.
RDFormulaFieldDefinition* findFormula(const RDFieldManager& fields, const CString& name) {
    for (RDFieldDefinition* field : fields.getFields(FieldKind::formula)) {
        auto& formula = static_cast<RDFormulaFieldDefinition&>(*field);
        if (formula.formulaKind() != FormulaKind::condition &&
            compareStringsNoCase(formula.storedName(), name) == 0)
            return &formula;
    }
    return nullptr;
}

}  // namespace

// --- References

LegacyReportReader::ReferenceChain LegacyReportReader::readReferenceChain(
    std::optional<StoredReference> first) {
    ReferenceChain chain;
    if (first) chain.push_back(std::move(*first));
    while (chain.empty() || chain.back().body.tag == RecordTag::summaryField) {
        require(chain.size() < maxReferenceChainLength);
        const Record head = records_.read(RecordTag::fieldReference);
        require(head.size() == 2 || head.size() >= 6);
        chain.push_back({records_.readAny(), head.wordOr(2, 0), head.wordOr(4, 0)});
    }
    return chain;
}

void LegacyReportReader::readReferenceList(DWORD count, std::vector<ReferenceChain>& chains) {
    for (; count > 0 && !records_.isAtEnd(); --count) {
        if (!records_.isNext(RecordTag::fieldReference)) {
            records_.readAny();
        } else {
            leaveOutDamaged(guarded([&] { chains.push_back(readReferenceChain()); }));
        }
    }
}

void LegacyReportReader::resolveAndDrop(const std::vector<ReferenceChain>& chains) {
    for (const ReferenceChain& chain : chains) leaveOutDamaged(guarded([&] { resolve(chain); }));
}

LegacyReportReader::Referent LegacyReportReader::resolve(std::span<const StoredReference> chain) {
    const Record& body = chain.front().body;
    Referent referent;
    RDFieldDefinition* field = nullptr;
    switch (body.tag) {
        case RecordTag::databaseFieldName:
        case RecordTag::databaseFieldNameEx:
            field = resolveDatabaseField(chain.front());
            break;
        case RecordTag::formulaName: {
            RDFormulaFieldDefinition* formula = findFormula(fields(), body.text());
            if (!formula) orThrow(fields().createFormulaField(body.text(), formula));
            field = formula;
            break;
        }
        case RecordTag::summaryField:
            field = resolveSummary(chain);
            break;
        case RecordTag::specialField:
            orThrow(fields().getOrCreateSpecialVarField(specialVarTypeOf(body.word(0)), field));
            break;
        case RecordTag::groupNameField:
            field = resolveGroupName(body);
            break;
        case RecordTag::parameterField:
            field = resolveParameter(body);
            break;
        case RecordTag::literalText:
            referent.text = body.text();
            break;
        default:
            break;
    }
    referent.field.set(field);
    return referent;
}

RDFieldDefinition* LegacyReportReader::resolveDatabaseField(const StoredReference& reference) {
    if (reference.body.size() == 0) fail(errors::notSupported);
    const CString text = reference.body.text(reference.body.tag == RecordTag::databaseFieldNameEx ? 8 : 0);
    const TextView name = text.view();
    const std::size_t split = findColumnSeparator(name);
    if (split == name.npos) orThrow(setError(FieldDatabase::columnNotFound, errors::none, text));

    ReportDatabase& database = *report().database();
    const CString columnName(name.substr(split + 1));
    DatabaseColumnPtr column;
    ErrorNumber error = database.findColumn(CString(name.substr(0, split)), columnName, column);
    // Looks in the report's only table, whatever its name is.
    if (std::vector<DatabaseColumnPtr> all;
        error && database.getTableCount() == 1 && !database.getColumns(all) && !all.empty()) {
        error = database.findColumn(all.front()->tableName(), columnName, column);
    }
    orThrow(error);
    RDFieldDefinition* field = nullptr;
    orThrow(fields().createDatabaseField(column, true, field));
    if (savedData_) savedData_->addDatabaseFieldItem(*field, reference.savedIndex, reference.savedOffset);
    return field;
}

RDFieldDefinition* LegacyReportReader::resolveSummary(std::span<const StoredReference> chain) {
    const Record& body = chain.front().body;
    require(body.size() >= 8);
    Referent summarized;
    if (ErrorNumber error = guarded([&] { summarized = resolve(chain.subspan(1)); }))
        orThrow(setError(errors::invalidRecord, error));
    SummarySettings settings{.field = summarized.field.get(),
                             .operation = upTo(QVSummaryType::nthMostFrequent, body.word(0))};
    require(settings.field && !takesSecondField(settings.operation));

    if (const WORD area = body.wordOr(8, noAreaNumber); area != noAreaNumber) {
        const RDSection* section = mapSectionIndex(area);
        if (!section) fail(errors::notSupported);
        settings.areaPair = section->getAreaPair();
    } else if (crossTab_) {
        settings.grid = &crossTab_->reportGrid();
    } else {
        return nullptr;
    }
    RDFieldDefinition* summary = nullptr;
    orThrow(fields().getOrCreateSummaryField(settings, summary));
    return summary;
}

RDFieldDefinition* LegacyReportReader::resolveGroupName(const Record& body) {
    const WORD number = body.word(0);
    const GroupKind kind = upTo(GroupKind::unnamed, body.word(2));
    require(kind != GroupKind::report || number < header_.groups);
    RDFieldDefinition* field = nullptr;
    orThrow(fields().getOrCreateGroupNameField(kind, number, field));
    return field;
}

RDFieldDefinition* LegacyReportReader::resolveParameter(const Record& body) {
    constexpr std::size_t textRoom = 256;
    ParameterSettings settings;
    settings.valueType = plainValueType(body.word(2));
    settings.name = body.text(6, textRoom);
    settings.promptText = body.text(262, textRoom);
    if (body.size() > 518) {
        bool isValue = false;
        ValueCopy value = parseValueForType(settings.valueType, body.text(518), &isValue);
        if (isValue && value) settings.defaultValues.push_back({std::move(value), {}});
    }
    RDPromptingVarFieldDefinition* parameter = nullptr;
    orThrow(fields().createParameterField(settings, parameter));
    return parameter;
}

// --- Formulas

void LegacyReportReader::readFormulas() {
    const Record counts = records_.read(RecordTag::formulaCounts, 2);
    // Resolves the fields that formulas use only after all formulas are read, because a formula may use a
    // later one.
    std::vector<ReferenceChain> usedFields;
    for (WORD left = counts.word(0); left > 0; --left) readFormula(usedFields);
    resolveAndDrop(usedFields);

    for (WORD left = counts.wordOr(2, 0); left > 0; --left) {
        Referent parameter;
        if (ErrorNumber error = guarded([&] { parameter = readFieldReference(); }))
            orThrow(setError(errors::invalidRecord, error));
        require(parameter.field && parameter.field->getKind() == FieldKind::parameter);
    }
}

void LegacyReportReader::readFormula(std::vector<ReferenceChain>& usedFields) {
    const Record head = records_.read(RecordTag::formulaHeader);
    require(head.size() == 10 || head.size() == 12 || head.size() >= 14);
    const CString name = records_.read(RecordTag::formulaName).text();
    const CString text = records_.read(RecordTag::formulaText).text();

    RDFormulaFieldDefinition* formula = findFormula(fields(), name);
    if (!formula)
        orThrow(
            fields().createFormulaField(name, formula, upTo(FormulaKind::groupOrder, head.wordOr(12, 0))));
    formula->setFormulaText(text, QVFormulaSyntax::varnock);
    // Sets what the file says about the formula's type and the data that it uses. This applies until the
    // formula is compiled, which happens after the whole report is read.
    formula->setFacts(
        {.usesRecordData = head.flag(4), .usesSummaries = head.flag(8), .needsPrintTime = head.flag(6)},
        formulaValueType(head.word(0)), head.word(2));
    if (formula->isEvaluatedBeforeReading()) formulaWidths_[formula] = head.word(2);
    readReferenceList(head.wordOr(10, 0), usedFields);
}

// --- Sorting and groups

std::unique_ptr<RDSortField> LegacyReportReader::readSortField() {
    const QVSortDirection direction =
        upTo(QVSortDirection::specifiedOrder, records_.read(RecordTag::sortDirection).word(0));
    const Referent sorted = readFieldReference();
    require(bool(sorted.field));
    return std::make_unique<RDSortField>(sorted.field.get(), direction);
}

void LegacyReportReader::readSortFields() {
    for (WORD index = 0; index < header_.recordSortFields; ++index)
        report().recordSort().add(readSortField());
    for (WORD index = 0; index < header_.groupSortFields; ++index) report().groupSort().add(readSortField());
}

void LegacyReportReader::orderGroupSortFields() {
    KeyFields<RDSortField>::List ordered;
    for (const RDGroupAreaPair* group : report().groups()) {
        for (const auto& sortField : report().groupSort().all()) {
            if (group->isSummedUpBy(sortField->getField()))
                ordered.push_back(std::make_unique<RDSortField>(*sortField));
        }
    }
    report().groupSort().replaceAll(std::move(ordered));
}

// Converts the number of a group condition, such as "each month". Files number the conditions of all types in
// one list, but the model numbers those of each type separately. Also accepts the model's numbers, which no
// file uses for another condition of the same type.
LONG LegacyReportReader::groupConditionFor(const RDFieldDefinition& field, WORD stored) {
    constexpr LONG firstOfBooleans = 8;
    constexpr LONG firstOfTimes = 15;
    const ValueType type = field.valueType();
    LONG condition = stored;
    if (type == ValueType::boolean && stored >= firstOfBooleans) condition -= firstOfBooleans - 1;
    if (type == ValueType::time && stored >= firstOfTimes) condition -= firstOfTimes;
    if (type == ValueType::dateTime && stored >= firstOfTimes) condition -= firstOfTimes - firstOfBooleans;
    return getGroupConditionWord(type, condition).empty() ? 0 : condition;
}

void LegacyReportReader::readGroupOptions(RDGroupAreaPair& group) {
    const Record record = records_.read(RecordTag::group);
    RDGroupOptions options;
    if (record.size() != 8 && record.size() != 16) return group.setGroupOptions(options);

    options.setSortDirection(upTo(QVSortDirection::specifiedOrder, record.word(6)));
    // The direction of the group's sort field determines whether these are the first or the last groups.
    options.setTopOrBottomN(record.wordOr(12, 0), record.wordOr(14, 0) != 0, 0);

    if (records_.isNext(RecordTag::fieldReference))
        options.setConditionField(readFieldReference().field.get());
    if (const RDFieldDefinition* field = options.conditionField()) {
        options.setCondition(groupConditionFor(*field, record.word(4)));
        if (field->valueType() == ValueType::boolean && header_.format.major < 4)
            options.setSortDirection(QVSortDirection::recordOrder);
    }

    RDValueRangeList specified;
    for (WORD left = record.wordOr(8, 0); left > 0; --left) {
        const Record range = records_.read(RecordTag::specifiedGroup);
        std::size_t offset = 0;
        CString name = range.nextText(offset);
        specified.ranges.emplace_back(std::move(name), range.text(offset));
    }
    options.setSpecifiedGroups(&specified);
    if (records_.isNext(RecordTag::specifiedOthersName))
        options.setSpecifiedOthersName(records_.readOptionalText(RecordTag::specifiedOthersName));
    if (records_.isNext(RecordTag::topNOthersName))
        options.setTopNOthersName(records_.readOptionalText(RecordTag::topNOthersName));

    // Skips the references to the group's name and to the formula of its order, because `RDGroupOptions`
    // creates both fields itself.
    if (records_.isNext(RecordTag::fieldReference)) {
        const Referent name = readFieldReference();
        require(name.field && name.field->getKind() == FieldKind::groupName);
    }
    if (records_.isNext(RecordTag::fieldReference)) readFieldReference();
    group.setGroupOptions(options);
}

}  // namespace varnock::legacy
