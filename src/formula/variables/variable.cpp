#include "formula/variables/variable.h"

#include <algorithm>
#include <ranges>

#include "formula/environment/formula_interface.h"
#include "formula/lexer/word_table.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/records/record_fields.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(FLFormulaVariable, CZObjectWithDependencies)
VARNOCK_STORED_CLASS_RECORD(FLFormulaVariableManager, CZObject)

namespace {

constexpr WORD noPlace = 0xFFFF;
constexpr RecordKind managerRecord{.tag = 278};
constexpr WORD managerEnd = 279;
constexpr RecordKind variableRecord{.tag = 280};

}  // namespace

FLFormulaVariable::FLFormulaVariable(FLFormulaVariableManager* manager, CString name, FLType::Code type,
                                     FLScope scope, const RDFormulaFieldDefinitionBase* owner)
    : manager_(manager), name_(std::move(name)), type_(type), scope_(scope), owner_(owner) {}

FLFormulaVariable::~FLFormulaVariable() {
    notifyDependants(hint::deleted);
}

void FLFormulaVariable::addUse(UseClass kind, bool increment) {
    DWORD& uses = uses_[static_cast<std::size_t>(kind)];
    if (increment) {
        ++uses;
    } else if (uses > 0) {
        --uses;
    }
}

void FLFormulaVariable::forgetName() {
    if (manager_) manager_->unlist(*this);
    name_.clear();
}

void FLFormulaVariable::releaseReference() {
    if (references_ > 0) --references_;
    freeIfUnused();
}

void FLFormulaVariable::unhold() {
    if (holds_ > 0) --holds_;
    freeIfUnused();
}

void FLFormulaVariable::freeIfUnused() {
    if (references_ > 0 || holds_ > 0) return;
    if (manager_) {
        manager_->remove(*this);
    } else {
        delete this;
    }
}

WORD FLFormulaVariable::getIndex(bool nonLocalOnly) const {
    return manager_ ? manager_->indexOf(*this, nonLocalOnly) : noPlace;
}

ErrorNumber FLFormulaVariable::save(TslvStream& stream) const {
    return saveRecord(stream, variableRecord, [this](RecordFields& record) {
        CString name = name_;
        FLType::Code type = type_;
        FLScope scope = scope_;
        record.string(name);
        record.packed15(type);
        record.packed15(scope);
    });
}

ErrorNumber FLFormulaVariable::load(TslvStream& stream) {
    return loadRecord(stream, variableRecord, [this](RecordFields& record) {
        record.string(name_);
        record.packed15(type_);
        record.whileBytesRemain();
        record.packed15(scope_);
        record.check(scope_ <= FLScope::local);
    });
}

ErrorNumber FLFormulaVariable::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive);
    fields.version();
    fields.reference(manager_);
    fields.string(name_);
    fields.int16(type_);
    return fields.error();
}

FLFormulaVariableManager::~FLFormulaVariableManager() {
    for (auto& one : variables_) {
        if (one->references_ == 0 && one->holds_ == 0) continue;
        one->manager_ = nullptr;
        one.release()->notifyDependants(hint::deleted);
    }
}

FLFormulaVariableManager& FLFormulaVariableManager::root() {
    FLFormulaVariableManager* parent = owner_ ? owner_->getMainVariableManager() : nullptr;
    return parent ? parent->root() : *this;
}

const FLFormulaVariableManager& FLFormulaVariableManager::root() const {
    return const_cast<FLFormulaVariableManager*>(this)->root();
}

FLFormulaVariable* FLFormulaVariableManager::find(const CString& name, FLScope scope,
                                                  const RDFormulaFieldDefinitionBase* owner) const {
    const auto& variables = (scope == FLScope::shared ? root() : *this).byName_;
    const auto [first, last] = variables.equal_range(foldedName(name));
    const auto found = std::find_if(first, last, [&](const auto& entry) {
        const FLFormulaVariable& one = *entry.second;
        return one.scope_ == scope && (scope != FLScope::local || one.owner_ == owner);
    });
    return found == last ? nullptr : found->second;
}

void FLFormulaVariableManager::list(FLFormulaVariable& variable) {
    if (variable.name_.empty()) return;
    variable.listedAs_ = foldedName(variable.name_);
    byName_.emplace(variable.listedAs_, &variable);
}

void FLFormulaVariableManager::unlist(const FLFormulaVariable& variable) {
    const auto [first, last] = byName_.equal_range(variable.listedAs_);
    const auto found =
        std::find_if(first, last, [&](const auto& entry) { return entry.second == &variable; });
    if (found != last) byName_.erase(found);
}

FLFormulaVariable* FLFormulaVariableManager::create(const CString& name, FLType::Code type, FLScope scope,
                                                    const RDFormulaFieldDefinitionBase* owner) {
    FLFormulaVariableManager& home = scope == FLScope::shared ? root() : *this;
    const RDFormulaFieldDefinitionBase* const formula = scope == FLScope::local ? owner : nullptr;
    home.variables_.push_back(std::make_unique<FLFormulaVariable>(&home, name, type, scope, formula));
    home.list(*home.variables_.back());
    return home.variables_.back().get();
}

void FLFormulaVariableManager::remove(FLFormulaVariable& variable) {
    const auto last = std::ranges::find(variables_ | std::views::reverse, &variable,
                                        &std::unique_ptr<FLFormulaVariable>::get);
    if (last == variables_.rend()) return;
    const auto found = std::prev(last.base());
    unlist(variable);
    // Removes the variable from the list before it is deleted, because objects that are notified must not
    // find it any more.
    const std::unique_ptr<FLFormulaVariable> removed = std::move(*found);
    variables_.erase(found);
}

bool FLFormulaVariableManager::isNameTaken(const CString& name) const {
    return find(name, FLScope::shared, nullptr) || (&root() == this && find(name, FLScope::global, nullptr));
}

WORD FLFormulaVariableManager::indexOf(const FLFormulaVariable& variable, bool nonLocalOnly) const {
    WORD index = 0;
    for (const auto& one : variables_) {
        if (one.get() == &variable) return nonLocalOnly && one->scope_ == FLScope::local ? noPlace : index;
        if (!nonLocalOnly || one->scope_ != FLScope::local) ++index;
    }
    return noPlace;
}

FLFormulaVariable* FLFormulaVariableManager::getAt(WORD index, bool nonLocalOnly) const {
    for (const auto& one : variables_) {
        if (nonLocalOnly && one->scope_ == FLScope::local) continue;
        if (index-- == 0) return one.get();
    }
    return nullptr;
}

WORD FLFormulaVariableManager::count(bool nonLocalOnly) const {
    const auto counts = [&](const auto& one) { return !nonLocalOnly || one->scope_ != FLScope::local; };
    return static_cast<WORD>(std::ranges::count_if(variables_, counts));
}

std::vector<FLFormulaVariable*> FLFormulaVariableManager::nonLocalVariables() const {
    std::vector<FLFormulaVariable*> found;
    for (const auto& one : variables_) {
        if (one->scope_ != FLScope::local) found.push_back(one.get());
    }
    return found;
}

ErrorNumber FLFormulaVariableManager::save(TslvStream& stream) const {
    return saveFields(stream, [this](RecordFields& record) {
        WORD stored = count(true);
        record.record(managerRecord, [&](RecordFields& inner) { inner.int16(stored); });
        for (const auto& one : variables_) {
            if (one->scope_ != FLScope::local) record.object(*one);
        }
        record.mark(managerEnd);
    });
}

ErrorNumber FLFormulaVariableManager::load(TslvStream& stream) {
    return loadFields(stream, [this](RecordFields& record) {
        WORD stored = 0;
        record.record(managerRecord, [&](RecordFields& inner) { inner.int16(stored); });
        byName_.clear();
        variables_.clear();
        record.elements(variables_, stored, [&](std::unique_ptr<FLFormulaVariable>& one) {
            one = std::make_unique<FLFormulaVariable>();
            one->manager_ = this;
            record.object(*one);
        });
        for (const auto& one : variables_) list(*one);
        record.mark(managerEnd);
    });
}

ErrorNumber FLFormulaVariableManager::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive);
    fields.version();
    fields.objects(variables_);
    std::erase(variables_, nullptr);
    for (const auto& one : variables_) {
        one->manager_ = this;
        list(*one);
    }
    return fields.error();
}

}  // namespace varnock
