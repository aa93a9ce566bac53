// The variables that formulas declare, and the manager that owns those of a report.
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

    // When the formulas that use the variable run. `FLFormulaVariableSet::create` selects variables by this.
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
    // Returns the formula that declares a local variable, or null for other variables.
    const RDFormulaFieldDefinitionBase* owner() const noexcept { return owner_; }

    void addUse(UseClass kind, bool increment);
    DWORD useCount(UseClass kind) const noexcept { return uses_[static_cast<std::size_t>(kind)]; }

    // Whether any compiled formula uses the variable.
    bool isUsed() const noexcept { return uses_[0] + uses_[1] + uses_[2] > 0; }
    // Whether printing may change the variable. This includes global variables that no formula uses, because
    // the host program may set them in events.
    bool isPrinted() const noexcept {
        return useCount(UseClass::whilePrinting) > 0 || (scope_ == FLScope::global && !isUsed());
    }
    // Removes the variable's name, so that it can't be found any more.
    void forgetName();

    // Formulas add references, and the compiler adds holds while it runs. The variable is deleted when it has
    // neither references nor holds.
    void addReference() noexcept { ++references_; }
    void releaseReference();
    void hold() noexcept { ++holds_; }
    void unhold();
    // Deletes the variable if it has no references and no holds.
    void freeIfUnused();

    // Returns the variable's index in its manager, or 0xFFFF if it has none. With `nonLocalOnly`, local
    // variables aren't counted and have no index.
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
    // Leaves variables that still have references or holds alive. They delete themselves when they have none.
    ~FLFormulaVariableManager() override;

    FLFormulaInterface* owner() const noexcept { return owner_; }
    void setOwner(FLFormulaInterface* owner) noexcept { owner_ = owner; }

    // Finds a variable by name, ignoring letter case. Shared variables are in the main report's manager, and
    // a local one is found only if `owner` is the formula that declares it.
    FLFormulaVariable* find(const CString& name, FLScope scope,
                            const RDFormulaFieldDefinitionBase* owner) const;
    FLFormulaVariable* create(const CString& name, FLType::Code type, FLScope scope,
                              const RDFormulaFieldDefinitionBase* owner);
    void remove(FLFormulaVariable& variable);
    bool isNameTaken(const CString& name) const;

    WORD indexOf(const FLFormulaVariable& variable, bool nonLocalOnly) const;
    FLFormulaVariable* getAt(WORD index, bool nonLocalOnly) const;
    WORD count(bool nonLocalOnly) const;
    // Returns all variables that aren't local. Stored values refer to a variable by its index in this list.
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
    // An index for the compiler, which searches for the variable at each place that names it.
    std::unordered_multimap<std::u16string, FLFormulaVariable*> byName_;
    std::vector<std::unique_ptr<FLFormulaVariable>> variables_;
};

}  // namespace varnock
