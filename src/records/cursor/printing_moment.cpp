/*
 * Reduces the printing state that a cross-tab depends on to a few numbers, which become part of
 * the key of its stored grid. `describePrintingMoment` goes through the fields that the cross-tab
 * uses and feeds formula variables and special fields into one digest. The result has three forms:
 * unset if the grid must not be stored, empty if nothing was added, or two numbers from the hash.
 * The order of fields and variables affects the hash.
 */
#include "records/cursor/printing_moment.h"

#include "fields/definitions/field_collector.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/special_variable_field.h"
#include "model/grids/cross_tab_object.h"
#include "records/cursor/record_cursor.h"
#include "totals/summaries/kept_value.h"

namespace varnock {

namespace {

// An FNV-1a hash, because this is the same in every process: the numbers are saved with the grids.
class MomentDigest {
public:
    void addBytes(std::string_view bytes) {
        const auto mix = [this](std::uint64_t part) { hash_ = (hash_ ^ part) * 0x100000001B3; };
        // Adds the length first, so that `ab` followed by `c` differs from `a` followed by `bc`.
        mix(bytes.size());
        for (const char byte : bytes) mix(static_cast<BYTE>(byte));
        isEmpty_ = false;
    }

    // Adds the kind first, so that equal bytes of different kinds give different hashes. An empty
    // value adds its kind too, and thus still counts as a part of the digest.
    void addValue(const FLValue& value) {
        addPlain(value.kind());
        if (value.isNumeric()) {
            addPlain(value.engineNumber());
        } else if (value.kind() == FLValueKind::string) {
            addBytes(KeptValue::bytesOf(ValueType::string, value.text().c_str()));
        } else if (value.kind() == FLValueKind::range) {
            addPlain(value.asRange().flags);
            addValue(value.asRange().lower);
            addValue(value.asRange().upper);
        } else if (value.kind() == FLValueKind::array) {
            addPlain(value.asArray().elements.size());
            for (const FLValue& element : value.asArray().elements) addValue(element);
        } else if (!value.isNone()) {
            addPlain(std::array{value.day(), value.seconds()});
        }
    }

    std::vector<LONG> numbers() const {
        if (isEmpty_) return {};
        // Gives the top 31 and the lowest 31 bits, so that neither number is negative in a 32-bit
        // `LONG`. The two bits between them are dropped.
        return {static_cast<LONG>(hash_ >> 33), static_cast<LONG>(hash_ & 0x7FFFFFFF)};
    }

private:
    template <class Plain>
    void addPlain(const Plain& plain) {
        // Hashes the raw bytes, so `Plain` must contain no pointers or padding, whose content
        // could differ between equal values.
        addBytes({reinterpret_cast<const char*>(&plain), sizeof plain});
    }

    std::uint64_t hash_ = 0xCBF29CE484222325;
    bool isEmpty_ = true;
};

void addVariablesOf(const RDFormulaFieldDefinitionBase& formula, const FLFormulaVariableSet* values,
                    MomentDigest& digest) {
    for (const FLFormulaVariable* variable : formula.variables()) {
        // Local variables are left out. A variable that has no value yet is added as an empty one,
        // so that its first assignment changes the hash.
        if (variable->scope() == FLScope::local) continue;
        const FLFormulaVariableValue* holder = values ? values->findValue(*variable) : nullptr;
        digest.addValue(holder ? holder->value : FLValue());
    }
}

}  // namespace

ErrorNumber describePrintingMoment(const RDCrossTabObject& crossTab, RecordCursor& cursor,
                                   std::optional<std::vector<LONG>>& moment) {
    using enum QVSpecialVarType;
    moment.reset();
    FieldCollector used;
    crossTab.collectFields(used);
    MomentDigest digest;
    bool hasRunningTotals = false;
    for (const RDFieldDefinition* field : used.fields()) {
        hasRunningTotals = hasRunningTotals || field->getKind() == FieldKind::runningTotal;
        if (field->isFormulaBased() && field->isEvaluatedWhilePrinting()) {
            const auto& formula = static_cast<const RDFormulaFieldDefinitionBase&>(*field);
            // Leaves `moment` unset, because function libraries may have a state that can't be described.
            if (formula.facts().usesNonLocalVariables && !formula.userLibraryFunctions().empty())
                return errors::none;
            addVariablesOf(formula, cursor.getVariableSet(), digest);
        }
        if (field->getKind() != FieldKind::specialVariable) continue;
        const QVSpecialVarType type = field->getSpecialVarType();
        // Page numbers and counts leave the moment unset, so a grid that uses them is never
        // stored.
        if (type == pageNumber || type == totalPageCount || type == pageNofM) return errors::none;
        // These add nothing to the digest, so they don't separate the grids of one group.
        if (type == recordNumber || type == groupNumber || type == dataDate || type == dataTime) continue;
        const void* value = nullptr;
        if (ErrorNumber error = cursor.getValue(RecordPlace::current, *field, value)) return error;
        digest.addBytes(KeptValue::bytesOf(field->recordValueType(), value));
    }
    // Running totals alone give an empty moment, and the group is then enough as a key. Together
    // with numbers from the digest they leave the moment unset.
    if (!hasRunningTotals || digest.numbers().empty()) moment = digest.numbers();
    return errors::none;
}

}  // namespace varnock
