#include "formula/environment/report_formula_interface.h"

#include "fields/definitions/formula_field_base.h"
#include "fields/definitions/group_name_field.h"
#include "fields/manager/field_manager.h"
#include "formula/environment/business_calendar.h"
#include "formula/environment/condition_names.h"
#include "formula/parser/name_rules.h"
#include "formula/variables/variable_set.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDReportFormulaInterface, FLFormulaInterface)

namespace {

constexpr WORD interfaceBegin = 276;
constexpr WORD interfaceEnd = 277;

}  // namespace

RDReportFormulaInterface::RDReportFormulaInterface(ReportInterface* report)
    : report_(report), variables_(new FLFormulaVariableSet(FLFormulaVariableSet::Mode::report)) {
    variables_->setParentSource([this]() -> FLFormulaVariableSet* {
        const FLFormulaInterface* main = mainInterface();
        return main ? main->getVariableSet() : nullptr;
    });
}

RDReportFormulaInterface::~RDReportFormulaInterface() {
    // Clears the parent source, a function that uses this object, because other owners of the variable set
    // may outlive this object.
    variables_->setParentSource({});
}

ErrorNumber RDReportFormulaInterface::createFromStream(TslvStream& stream, ReportInterface& report,
                                                       std::unique_ptr<RDReportFormulaInterface>& result) {
    result.reset();
    return guarded([&]() -> ErrorNumber {
        auto made = std::make_unique<RDReportFormulaInterface>(&report);
        if (ErrorNumber error = made->load(stream)) return error;
        result = std::move(made);
        return errors::none;
    });
}

FLFormulaInterface* RDReportFormulaInterface::mainInterface() const {
    const ReportInterface* main = report_ ? report_->getMainReport() : nullptr;
    return main && main != report_ ? main->getFormulaInterface() : nullptr;
}

FLFormulaVariableManager* RDReportFormulaInterface::getMainVariableManager() const {
    const FLFormulaInterface* main = mainInterface();
    return main ? &main->variableManager() : nullptr;
}

FLUserFunctionUsage* RDReportFormulaInterface::getMainUserFunctionAccess() const {
    const FLFormulaInterface* main = mainInterface();
    return main ? main->userFunctions() : nullptr;
}

FLFormulaVariableSet* RDReportFormulaInterface::getVariableSet() const {
    return recordSource() ? recordSource()->getVariableSet() : variables_.get();
}

bool RDReportFormulaInterface::forEachFormulaField(const RDFieldManagerBase::FieldVisitor& visit) {
    return report_->getFieldManager()->forEachFormulaField(visit);
}

ErrorNumber RDReportFormulaInterface::findFieldByName(const CString& name, RDFieldDefinition*& field) {
    return report_->getFieldManager()->findFieldByFormulaName(name, field);
}

ReportAlert* RDReportFormulaInterface::findAlertByName(const CString& name) const {
    return report_->findAlertByName(name);
}

ErrorNumber RDReportFormulaInterface::getSummaryField(const SummarySettings& settings,
                                                      RDFieldDefinition*& field) {
    return report_->getFieldManager()->getOrCreateSummaryField(settings, field);
}

ErrorNumber RDReportFormulaInterface::getSpecialVarField(QVSpecialVarType type, RDFieldDefinition*& field) {
    return report_->getFieldManager()->getOrCreateSpecialVarField(type, field);
}

ErrorNumber RDReportFormulaInterface::getGroupNameField(ReportAreaPair& group, RDFieldDefinition*& field) {
    const auto groupNumber = static_cast<WORD>(group.groupLevel() - 1);
    return report_->getFieldManager()->getOrCreateGroupNameField(GroupKind::report, groupNumber, field);
}

ReportAreaPair* RDReportFormulaInterface::getReportAreaPair() const {
    return report_->getReportAreaPair();
}

ReportAreaPair* RDReportFormulaInterface::findGroupAreaPair(const RDFieldDefinition& groupField,
                                                            LONG condition) const {
    for (LONG i = 0; i < report_->getGroupCount(); ++i) {
        ReportAreaPair* group = report_->getGroupAreaPair(i);
        if (group && group->groupField() == &groupField && group->groupCondition() == condition) return group;
    }
    return nullptr;
}

bool RDReportFormulaInterface::checkFieldUse(const RDFieldDefinition& field,
                                             const RDFormulaFieldDefinitionBase& formula) const {
    return report_->checkFieldUse(field, formula);
}

bool RDReportFormulaInterface::checkFieldUseByAlert(const RDFieldDefinition& field,
                                                    const RDFormulaFieldDefinitionBase& formula) const {
    const ReportAlert* alert = report_->findAlertOfFormula(formula);
    if (!alert) return true;
    const RDFormulaFieldDefinitionBase* condition = alert->conditionFormula();
    const RDFormulaFieldDefinitionBase* other = condition == &formula ? alert->messageFormula() : condition;
    return !other || report_->checkFieldUse(field, *other);
}

bool RDReportFormulaInterface::parseGroupCondition(ValueType groupFieldType, const CString& word,
                                                   LONG& condition) const {
    switch (groupFieldType) {
        case ValueType::date:
            return parseDateGroupCondition(word, condition);
        case ValueType::time:
            return parseTimeGroupCondition(word, condition);
        case ValueType::dateTime:
            return parseDateTimeGroupCondition(word, condition);
        case ValueType::boolean:
            return parseBooleanGroupCondition(word, condition);
        default:
            condition = 0;
            return word.empty();
    }
}

bool RDReportFormulaInterface::isCaseSensitive() const {
    return report_->getStringComparisonMode() == StringComparison::exact;
}

bool RDReportFormulaInterface::getGridValueType(ReportObject* object, const CString& name,
                                                ValueType& type) const {
    type = ValueType::string;
    return object && report_->getGridValueType(*object, name, type);
}

DSFieldDataValue* RDReportFormulaInterface::getObjectValueSource(ReportObject* object,
                                                                 const CString& key) const {
    return object ? report_->getObjectValueSource(*object, key) : nullptr;
}

ErrorNumber RDReportFormulaInterface::checkNewFunctionName(const CString& name) const {
    if (name.empty()) return setError(nameErrors::isEmpty);
    RDFieldDefinition* existing = nullptr;
    if (ErrorNumber error = report_->getFieldManager()->findFieldByFormulaName(u"!" + name, existing))
        return error;
    if (existing) return setError(nameErrors::functionExists);
    if (!isValidFormulaName(name)) return setError(nameErrors::isInvalid);
    if (isReservedFormulaWord(name)) return setError(nameErrors::isReserved, errors::none, name);
    const FLFormulaVariableManager* main = getMainVariableManager();
    if ((main ? *main : variableManager()).isNameTaken(name))
        return setError(nameErrors::variableExists, errors::none, name);
    return errors::none;
}

bool RDReportFormulaInterface::hasBusinessCalendar() const {
    return report_->getBusinessCalendar() != nullptr;
}

ErrorNumber RDReportFormulaInterface::getNextBusinessDays(LONG day, LONG count,
                                                          std::vector<LONG>& days) const {
    days.clear();
    const BusinessCalendar* calendar = report_->getBusinessCalendar();
    if (!calendar) return setError(errors::wrongVersion);
    return guarded([&] { days = calendar->nextBusinessDays(day, count); });
}

ErrorNumber RDReportFormulaInterface::isBusinessDay(LONG day, bool& answer) const {
    answer = false;
    const BusinessCalendar* calendar = report_->getBusinessCalendar();
    if (!calendar || !calendar->covers(day)) return setError(errors::wrongVersion);
    answer = calendar->isBusinessDay(day);
    return errors::none;
}

ErrorNumber RDReportFormulaInterface::save(TslvStream& stream) const {
    if (ErrorNumber error = saveMark(stream, interfaceBegin)) return error;
    if (ErrorNumber error = saveVariables(stream)) return error;
    return saveMark(stream, interfaceEnd);
}

ErrorNumber RDReportFormulaInterface::load(TslvStream& stream) {
    if (ErrorNumber error = loadMark(stream, interfaceBegin)) return error;
    if (ErrorNumber error = loadVariables(stream)) return error;
    return loadMark(stream, interfaceEnd);
}

ErrorNumber RDReportFormulaInterface::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive);
    fields.version();
    CObject* report = nullptr;
    fields.reference(report);
    // Skips the field manager, because this object gets it from the report.
    fields.skipObject();
    if (fields.error()) return fields.error();
    if (!report_) report_ = dynamic_cast<ReportInterface*>(report);
    return report_ ? FLFormulaInterface::loadArchive(archive) : errors::wrongVersion;
}

}  // namespace varnock
