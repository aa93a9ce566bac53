#include "formula/variables/variable_set.h"

#include <algorithm>
#include <span>

#include "foundation/errors/error_chain.h"

namespace varnock {

VARNOCK_CLASS_RECORD(FLLibraryState, CZObject)
VARNOCK_CLASS_RECORD(FLFormulaVariableValue, CZObject)
VARNOCK_CLASS_RECORD(FLFormulaVariableSet, CZObjectWithDependencies)

namespace {

// Returns the memory that the copies of a text or an array share.
std::span<const std::byte> memoryOf(const FLValue& value) noexcept {
    if (value.kind() == FLValueKind::string)
        return std::as_bytes(std::span(value.text().c_str(), TextView(value.text()).size()));
    return value.kind() == FLValueKind::array ? std::as_bytes(std::span(value.asArray().elements))
                                              : std::span<const std::byte>();
}

}  // namespace

bool FLFormulaVariableValue::isEqual(const CZObject& other) const {
    const auto* holder = objectCast<const FLFormulaVariableValue>(&other);
    return holder && variable == holder->variable && value == holder->value;
}

FLFormulaVariableSet::~FLFormulaVariableSet() = default;

void FLFormulaVariableSet::adopt(const CountedPtr<FLFormulaVariableValue>& holder) {
    values_.emplace(holder->variable, holder);
    holder->variable->addDependant(this);
}

template <class Condition>
void FLFormulaVariableSet::dropValues(Condition&& condition) {
    const std::size_t dropped = std::erase_if(values_, [&](const auto& entry) {
        if (!condition(*entry.second)) return false;
        entry.second->variable->removeDependant(this);
        return true;
    });
    if (dropped > 0) ++version_;
}

void FLFormulaVariableSet::clear() {
    dropValues([](const auto&) { return true; });
    libraryStates_.clear();
}

CountedPtr<FLFormulaVariableSet> FLFormulaVariableSet::create(
    const FLFormulaVariableSet& source, Mode mode, const std::vector<FLFormulaVariable*>* variables) {
    using UseClass = FLFormulaVariable::UseClass;
    CountedPtr<FLFormulaVariableSet> set(new FLFormulaVariableSet(mode));
    set->parent_ = source.parent_;
    const auto isTaken = [&](const FLFormulaVariable& variable) {
        if (variables) return std::ranges::find(*variables, &variable) != variables->end();
        if (variable.scope() == FLScope::local) return false;
        switch (mode) {
            case Mode::beforePrinting:
                return variable.useCount(UseClass::beforeReading) > 0 ||
                       variable.useCount(UseClass::whileReading) > 0;
            case Mode::whilePrinting:
                return variable.isPrinted();
            case Mode::sharedOnly:
                return variable.scope() == FLScope::shared;
            default:
                return true;
        }
    };
    for (const auto& [variable, holder] : source.values_) {
        if (isTaken(*variable)) set->adopt(holder);
    }
    if (!variables && mode == Mode::whilePrinting) {
        const FLFormulaVariableSet* parent = source.parent_ ? source.parent_() : nullptr;
        if (parent) {
            for (const auto& [variable, holder] : parent->values_) {
                if (variable->scope() == FLScope::shared) set->adopt(holder);
            }
        }
    }
    if (mode != Mode::sharedOnly) set->libraryStates_ = source.libraryStates_;
    ++source.version_;
    return set;
}

ErrorNumber FLFormulaVariableSet::copyFrom(const FLFormulaVariableSet* source) {
    if (source == this) return errors::none;
    return guarded([&] {
        if (!source) {
            clear();
            return;
        }
        if (source->mode_ != Mode::sharedOnly) {
            const bool printedOnly = source->mode_ == Mode::whilePrinting;
            const auto isRestored = [&](const FLFormulaVariableValue& holder) {
                return !printedOnly || holder.variable->isPrinted();
            };
            dropValues(isRestored);
            // Drops the values of shared variables that `source` doesn't have. They are in the containing
            // report's set, so the call above doesn't drop them.
            FLFormulaVariableSet* const parent = printedOnly && source->parent_ ? source->parent_() : nullptr;
            if (parent) {
                parent->dropValues([&](const FLFormulaVariableValue& holder) {
                    return holder.variable->scope() == FLScope::shared && isRestored(holder) &&
                           !source->values_.contains(holder.variable);
                });
            }
        }
        for (const auto& [variable, holder] : source->values_)
            getOwnValue(*holder->variable).value = holder->value;
        if (source->mode_ != Mode::sharedOnly) libraryStates_ = source->libraryStates_;
    });
}

const FLFormulaVariableSet& FLFormulaVariableSet::setFor(const FLFormulaVariable& variable) const {
    const FLFormulaVariableSet* set = this;
    if (variable.scope() != FLScope::shared) return *set;
    while (const FLFormulaVariableSet* parent = set->parent_ ? set->parent_() : nullptr) set = parent;
    return *set;
}

FLFormulaVariableSet& FLFormulaVariableSet::setFor(const FLFormulaVariable& variable) {
    return const_cast<FLFormulaVariableSet&>(std::as_const(*this).setFor(variable));
}

FLFormulaVariableValue* FLFormulaVariableSet::findValue(const FLFormulaVariable& variable) const {
    const auto& values = setFor(variable).values_;
    const auto found = values.find(&variable);
    return found == values.end() ? nullptr : found->second.get();
}

FLFormulaVariableValue& FLFormulaVariableSet::getValue(FLFormulaVariable& variable) {
    if (FLFormulaVariableValue* holder = findValue(variable)) return *holder;
    CountedPtr<FLFormulaVariableValue> made(new FLFormulaVariableValue(&variable));
    setFor(variable).adopt(made);
    return *made;
}

FLFormulaVariableValue& FLFormulaVariableSet::getOwnValue(FLFormulaVariable& variable) {
    FLFormulaVariableValue& holder = getValue(variable);
    if (!holder.isShared()) return holder;
    CountedPtr<FLFormulaVariableValue> copy(new FLFormulaVariableValue(&variable));
    copy->value = holder.value;
    FLFormulaVariableSet& set = setFor(variable);
    set.values_[&variable] = copy;
    ++set.version_;
    return *copy;
}

void FLFormulaVariableSet::dropValue(const FLFormulaVariable& variable) {
    const auto found = values_.find(&variable);
    if (found == values_.end()) return;
    found->second->variable->removeDependant(this);
    values_.erase(found);
    ++version_;
}

void FLFormulaVariableSet::removeValue(const FLFormulaVariable& variable) {
    setFor(variable).dropValue(variable);
}

std::size_t FLFormulaVariableSet::sizeBeside(const FLFormulaVariableSet* other) const noexcept {
    std::size_t size = 0;
    for (const auto& [variable, holder] : values_) {
        const std::span<const std::byte> memory = memoryOf(holder->value);
        if (memory.empty()) continue;
        const auto found = other ? other->values_.find(variable) : values_.end();
        const bool isShared =
            other && found != other->values_.end() && memoryOf(found->second->value).data() == memory.data();
        if (!isShared) size += memory.size();
    }
    return size;
}

// The sender is always a variable, because sets depend on nothing else.
void FLFormulaVariableSet::update(CZObject* sender, DWORD hint1, WordParam) {
    if (hint1 == hint::deleted) dropValue(*static_cast<const FLFormulaVariable*>(sender));
}

bool FLFormulaVariableSet::isEqual(const CZObject& other) const {
    const auto* set = objectCast<const FLFormulaVariableSet>(&other);
    return set && values_.size() == set->values_.size() &&
           std::ranges::all_of(values_, [&](const auto& entry) {
               const auto found = set->values_.find(entry.first);
               return found != set->values_.end() && entry.second->isEqual(*found->second);
           });
}

}  // namespace varnock
