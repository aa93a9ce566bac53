#include "formula/environment/formula_interface.h"

#include "formula/compiler/compiler_front.h"
#include "formula/evaluator/evaluator.h"
#include "formula/function_libraries/function_usage.h"
#include "formula/variables/variable.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/errors/error_chain.h"
#include "foundation/threads/thread_context.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(FLFormulaInterface, CZObject)

FLFormulaInterface::FLFormulaInterface() = default;

FLFormulaInterface::~FLFormulaInterface() {
    // Deletes each object before those that it refers to.
    compiler_.reset();
    evaluator_.reset();
    variableManager_.reset();
    userFunctions_.reset();
}

ErrorNumber FLFormulaInterface::initialize(bool threadSafe) {
    return guarded([&]() -> ErrorNumber {
        variableManager_ = std::make_unique<FLFormulaVariableManager>(this);
        userFunctions_ = std::make_unique<FLUserFunctionUsage>();
        if (ErrorNumber error = userFunctions_->open(threadSafe)) return error;
        compiler_ = std::make_unique<FLFormulaCompilerFront>(*this);
        return errors::none;
    });
}

FLEvaluator& FLFormulaInterface::evaluator() {
    if (!evaluator_) evaluator_ = std::make_unique<FLEvaluator>(*this);
    return *evaluator_;
}

// Reads date and time together, so that they can't be from different sides of midnight.
void FLFormulaInterface::readClock() {
    LONG day = 0;
    LONG now = 0;
    do {
        day = getTodayDayNumber();
        now = getNowSeconds();
    } while (day != getTodayDayNumber());
    if (today_ < 0) today_ = day;
    if (now_ < 0) now_ = now;
}

LONG FLFormulaInterface::getToday() {
    if (today_ < 0) readClock();
    return today_;
}

LONG FLFormulaInterface::getNow() {
    if (now_ < 0) readClock();
    return now_;
}

void FLFormulaInterface::setTodayAndNow(LONG day, LONG seconds) {
    today_ = day;
    now_ = seconds;
}

void FLFormulaInterface::setRecordSource(DSRecordCursor* records) {
    // Assigns the cursor only if it is a new one: each evaluation sets it, nearly always to the same cursor,
    // and this saves counting the reference again.
    if (records_ != records) records_ = records;
}

bool FLFormulaInterface::forEachFormulaField(const RDFieldManagerBase::FieldVisitor&) {
    return false;
}

ErrorNumber FLFormulaInterface::findFieldByName(const CString&, RDFieldDefinition*& field) {
    field = nullptr;
    return setError(errors::notImplemented);
}

ReportAlert* FLFormulaInterface::findAlertByName(const CString&) const {
    return nullptr;
}

ErrorNumber FLFormulaInterface::getSummaryField(const SummarySettings&, RDFieldDefinition*& field) {
    field = nullptr;
    return setError(errors::notImplemented);
}

ErrorNumber FLFormulaInterface::getSpecialVarField(QVSpecialVarType, RDFieldDefinition*& field) {
    field = nullptr;
    return setError(errors::notImplemented);
}

ErrorNumber FLFormulaInterface::getGroupNameField(ReportAreaPair&, RDFieldDefinition*& field) {
    field = nullptr;
    return setError(errors::notImplemented);
}

ReportAreaPair* FLFormulaInterface::findGroupAreaPair(const RDFieldDefinition&, LONG) const {
    return nullptr;
}

bool FLFormulaInterface::checkFieldUse(const RDFieldDefinition&, const RDFormulaFieldDefinitionBase&) const {
    return false;
}

bool FLFormulaInterface::checkFieldUseByAlert(const RDFieldDefinition&,
                                              const RDFormulaFieldDefinitionBase&) const {
    return false;
}

bool FLFormulaInterface::parseGroupCondition(ValueType, const CString&, LONG& condition) const {
    condition = 0;
    return false;
}

bool FLFormulaInterface::getGridValueType(ReportObject*, const CString&, ValueType& type) const {
    type = ValueType::string;
    return true;
}

DSFieldDataValue* FLFormulaInterface::getObjectValueSource(ReportObject*, const CString&) const {
    return nullptr;
}

ErrorNumber FLFormulaInterface::checkNewFunctionName(const CString&) const {
    return setError(errors::notImplemented);
}

ErrorNumber FLFormulaInterface::getNextBusinessDays(LONG, LONG, std::vector<LONG>& days) const {
    days.clear();
    return setError(errors::notImplemented);
}

ErrorNumber FLFormulaInterface::isBusinessDay(LONG, bool&) const {
    return setError(errors::notImplemented);
}

ErrorNumber FLFormulaInterface::saveVariables(TslvStream& stream) const {
    return variableManager_ ? variableManager_->save(stream) : errors::notSupported;
}

ErrorNumber FLFormulaInterface::loadVariables(TslvStream& stream) {
    if (ErrorNumber error = initialize(isPerThreadMode())) return error;
    return variableManager_->load(stream);
}

ErrorNumber FLFormulaInterface::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive);
    fields.version();
    if (!fields.error()) fields.fail(initialize(isPerThreadMode()));
    std::unique_ptr<FLFormulaVariableManager> stored;
    fields.object(stored);
    if (stored) {
        stored->setOwner(this);
        variableManager_ = std::move(stored);
    }
    return fields.error();
}

}  // namespace varnock
