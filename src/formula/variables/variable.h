// The variables that formulas declare, and the manager that holds those of a report.
#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "formula/tree/parse_node.h"
#include "foundation/objects/dependants.h"

namespace varnock {

class FLFormulaInterface;
class FLFormulaVariableManager;
class RDFormulaFieldDefinitionBase;

class FLFormulaVariable : public CZObjectWithDependencies {
    VARNOCK_RUNTIME_CLASS(FLFormulaVariable)

    // When the formulas run that use the variable; decides which variables a set of values takes over from
    // another.
    enum class UseClass { beforeReading, whileReading, whilePrinting };

    FLFormulaVariable() = default;
    FLFormulaVariable(FLFormulaVariableManager* manager, CString name, FLType::Code type, FLScope scope,
                      const RDFormulaFieldDefinitionBase* owner);
    ~FLFormulaVariable() override;

    FLFormulaVariableManager* manager() const noexcept { return manager_; }
    const CString& name() const noexcept { return name_; }
    FLType::Code type() const noexcept { return type_; }
    void setType(FLType::Code type) noexcept { type_ = type; }
    FLScope scope() const noexcept { return scope_; }
    // The declaring formula of a local variable; none for the others.
    const RDFormulaFieldDefinitionBase* owner() const noexcept { return owner_; }

    void addUse(UseClass kind, bool increment);
    DWORD useCount(UseClass kind) const noexcept { return uses_[static_cast<std::size_t>(kind)]; }

    // By any formula that holds code.
    bool isUsed() const noexcept { return uses_[0] + uses_[1] + uses_[2] > 0; }
    // Whether printing may change it. Global ones that no formula uses are a host's, which sets them in
    // events.
    bool isPrinted() const noexcept {
        return useCount(UseClass::whilePrinting) > 0 || (scope_ == FLScope::global && !isUsed());
    }
    // The variable can't be found any more.
    void forgetName();

    // The variable deletes itself when nothing references or holds it any more.
    void addReference() noexcept { ++references_; }
    void releaseReference();
    void hold() noexcept { ++holds_; }
    void unhold();
    // Deletes itself when it never had a user.
    void freeIfUnused();

    // Its place in the manager; 0xFFFF for none.
    WORD getIndex(bool nonLocalOnly) const;

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    friend class FLFormulaVariableManager;
    FLFormulaVariableManager* manager_ = nullptr;
    CString name_;
    std::u16string listedAs_;
    FLType::Code type_ = FLType::none;
    FLScope scope_ = FLScope::global;
    const RDFormulaFieldDefinitionBase* owner_ = nullptr;
    DWORD uses_[3] = {};
    DWORD references_ = 0;
    DWORD holds_ = 0;
};

class FLFormulaVariableManager : public CZObject {
    VARNOCK_RUNTIME_CLASS(FLFormulaVariableManager)

    explicit FLFormulaVariableManager(FLFormulaInterface* owner = nullptr) : owner_(owner) {}
    // Variables that somebody still refers to go with their last reference.
    ~FLFormulaVariableManager() override;

    FLFormulaInterface* owner() const noexcept { return owner_; }
    void setOwner(FLFormulaInterface* owner) noexcept { owner_ = owner; }

    // Names are the same in any case. Shared variables live in the main report's manager; a local one is
    // found only with its own formula.
    FLFormulaVariable* find(const CString& name, FLScope scope,
                            const RDFormulaFieldDefinitionBase* owner) const;
    FLFormulaVariable* create(const CString& name, FLType::Code type, FLScope scope,
                              const RDFormulaFieldDefinitionBase* owner);
    void remove(FLFormulaVariable& variable);
    bool isNameTaken(const CString& name) const;

    WORD indexOf(const FLFormulaVariable& variable, bool nonLocalOnly) const;
    FLFormulaVariable* getAt(WORD index, bool nonLocalOnly) const;
    WORD count(bool nonLocalOnly) const;
    // Stored values know a variable by its index in this list.
    std::vector<FLFormulaVariable*> nonLocalVariables() const;

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    friend class FLFormulaVariable;
    void list(FLFormulaVariable& variable);
    void unlist(const FLFormulaVariable& variable);
    FLFormulaVariableManager& root();
    const FLFormulaVariableManager& root() const;

    FLFormulaInterface* owner_;
    // Compiling looks for the variable at each place that names it.
    std::unordered_multimap<std::u16string, FLFormulaVariable*> byName_;
    std::vector<std::unique_ptr<FLFormulaVariable>> variables_;
};

}  // namespace varnock
