#include "database/tables/parameter_sets.h"

#include <algorithm>

#include "database/engine/engine_tables.h"
#include "fields/definitions/parameter_field.h"
#include "fields/manager/field_manager.h"
#include "foundation/records/record_fields.h"
#include "rows/parameters/prompting_value.h"

namespace varnock {

ProcedureParameterSets::ProcedureParameterSets() = default;
ProcedureParameterSets::~ProcedureParameterSets() = default;

void ProcedureParameterSets::replace(const CString& tableAlias, ParameterValueList values) {
    remove(tableAlias);
    sets_.push_back({tableAlias, std::move(values)});
}

void ProcedureParameterSets::remove(const CString& tableAlias) {
    std::erase_if(sets_, [&](const Set& set) { return set.tableAlias == tableAlias; });
}

void ProcedureParameterSets::renameTable(const CString& oldAlias, const CString& newAlias) {
    const auto found = std::ranges::find(sets_, oldAlias, &Set::tableAlias);
    if (found != sets_.end()) found->tableAlias = newAlias;
}

void ProcedureParameterSets::clear() noexcept {
    sets_.clear();
}

const DSPromptingVarValue* ProcedureParameterSets::find(WORD parameterNumber) const {
    const DSPromptingVarValue* latest = nullptr;
    for (const Set& set : sets_) {
        const auto found = std::ranges::find_if(set.values, [&](const auto& value) {
            return value->isGiven() && value->matchesKey(parameterNumber);
        });
        if (found != set.values.end()) latest = found->get();
    }
    return latest;
}

// Appends the run's values first, because the first argument for a parameter is used.
ErrorNumber ProcedureParameterSets::argumentsFor(const QETable& table, const ProcedureParameterValues* run,
                                                 std::vector<QEArgument>& arguments) const {
    const auto pass = [&](const ParameterValueList& list) {
        for (const auto& value : list) {
            if (!value->isGiven()) continue;
            if (ErrorNumber error = passParameterValuesToQueryEngine(*value, table, arguments)) return error;
        }
        return errors::none;
    };
    if (ErrorNumber error = run ? pass(run->values()) : errors::none) return error;
    const auto stored = std::ranges::find(sets_, table.alias, &Set::tableAlias);
    return stored == sets_.end() ? errors::none : pass(stored->values);
}

void ProcedureParameterSets::fields(RecordFields& record) {
    record.list16(sets_, [&](Set& set) {
        // Leaves out values whose fields were deleted, because they can't be saved.
        std::vector<DSPromptingVarValue*> stored;
        for (const auto& value : set.values) {
            if (value->getParameterField()) stored.push_back(value.get());
        }
        record.string(set.tableAlias);
        record.list16(stored, [&](DSPromptingVarValue* value) {
            record.custom(
                [&](TslvStream& stream) {
                    return set.values.emplace_back(std::make_unique<DSPromptingVarValue>())
                        ->loadUnresolved(stream);
                },
                [&](TslvStream& stream) { return value->save(stream); });
        });
    });
}

ErrorNumber ProcedureParameterSets::findFields(const RDFieldManager& manager) {
    for (const Set& set : sets_) {
        for (const auto& value : set.values) {
            if (value->getParameterField()) continue;
            if (ErrorNumber error = value->resolveParameterField(manager)) return error;
        }
    }
    return errors::none;
}

}  // namespace varnock
