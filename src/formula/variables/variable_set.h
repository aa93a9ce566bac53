// The values of formula variables, in a data source or for the running formulas of a report.
#pragma once

#include <functional>
#include <unordered_map>

#include "formula/variables/variable.h"

namespace varnock {

// The state of a user function library, which is saved and restored together with the variables.
class FLLibraryState : public CZObject {
    VARNOCK_RUNTIME_CLASS(FLLibraryState)

    explicit FLLibraryState(CString name = {}) : library(std::move(name)) {}
    void addRef() noexcept { ++count_; }
    void release() noexcept {
        if (--count_ == 0) delete this;
    }

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;

    CString library;
    std::vector<BYTE> state;

private:
    DWORD count_ = 0;
};

// The value of one variable. Sets share these objects until one of them changes the value.
class FLFormulaVariableValue : public CZObject {
    VARNOCK_RUNTIME_CLASS(FLFormulaVariableValue)

    explicit FLFormulaVariableValue(FLFormulaVariable* variable = nullptr) : variable(variable) {}
    void addRef() noexcept { ++count_; }
    void release() noexcept {
        if (--count_ == 0) delete this;
    }
    bool isShared() const noexcept { return count_ > 1; }
    bool isEqual(const CZObject& other) const override;

    FLFormulaVariable* variable;
    // None until the first assignment.
    FLValue value;

private:
    DWORD count_ = 0;
};

class FLFormulaVariableSet : public CZObjectWithDependencies {
    VARNOCK_RUNTIME_CLASS(FLFormulaVariableSet)

    // Which variables a new set copies from another set.
    enum class Mode : DWORD { all = 0, beforePrinting = 1, whilePrinting = 2, sharedOnly = 3, report = 4 };
    // Returns the set of the containing report, or null for a main report.
    using ParentSource = std::function<FLFormulaVariableSet*()>;

    explicit FLFormulaVariableSet(Mode mode = Mode::all) : mode_(mode) {}
    ~FLFormulaVariableSet() override;
    // Makes a set with the values of `source` that `mode` selects. If `variables` isn't null, copies the
    // values of these variables instead.
    static CountedPtr<FLFormulaVariableSet> create(
        const FLFormulaVariableSet& source, Mode mode,
        const std::vector<FLFormulaVariable*>* variables = nullptr);
    void addRef() noexcept { ++count_; }
    void release() noexcept {
        if (--count_ == 0) delete this;
    }

    void setParentSource(ParentSource parent) { parent_ = std::move(parent); }
    Mode mode() const noexcept { return mode_; }

    ErrorNumber copyFrom(const FLFormulaVariableSet* source);
    // Return the variable's value object, which is created if missing. The values of shared variables are in
    // the main report's set. `getOwnValue` is for writing: it first makes a copy if other sets use the
    // object.
    FLFormulaVariableValue& getValue(FLFormulaVariable& variable);
    FLFormulaVariableValue& getOwnValue(FLFormulaVariable& variable);
    FLFormulaVariableValue* findValue(const FLFormulaVariable& variable) const;
    void removeValue(const FLFormulaVariable& variable);
    // Returns how many bytes of memory the texts and arrays take, without those that share their memory with
    // `other`.
    std::size_t sizeBeside(const FLFormulaVariableSet* other) const noexcept;

    const std::vector<CountedPtr<FLLibraryState>>& libraryStates() const noexcept { return libraryStates_; }
    void setLibraryStates(std::vector<CountedPtr<FLLibraryState>> states) {
        libraryStates_ = std::move(states);
    }

    // Returns a number that increases whenever a value object is replaced, shared or deleted. Pointers to
    // value objects are valid until then.
    DWORD version() const noexcept { return version_; }

    // Drops the value of a deleted variable. Keeps all other values, because variables may accumulate over a
    // whole run.
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    bool isEqual(const CZObject& other) const override;

    // Saves the values, each with the index of its variable in the list that `nonLocalVariables` returns.
    ErrorNumber save(TslvStream& stream) const override;
    // Loads the values. If an old file doesn't tell to which variables they belong, skips them, and sets
    // `mustRecompute` if formulas use a variable both before and during printing.
    ErrorNumber load(TslvStream& stream, FLFormulaVariableManager& manager, bool& mustRecompute);
    ErrorNumber loadArchiveValues(CArchive& archive, FLFormulaVariableManager& manager);
    // Sets `set` to null if the archive has none.
    static ErrorNumber createFromArchive(CArchive& archive, FLFormulaVariableManager& manager,
                                         CountedPtr<FLFormulaVariableSet>& set);

private:
    const FLFormulaVariableSet& setFor(const FLFormulaVariable& variable) const;
    FLFormulaVariableSet& setFor(const FLFormulaVariable& variable);
    void adopt(const CountedPtr<FLFormulaVariableValue>& holder);
    void dropValue(const FLFormulaVariable& variable);
    template <class Condition>
    void dropValues(Condition&& condition);
    void clear();
    std::vector<const FLFormulaVariableValue*> storedValues() const;

    Mode mode_;
    ParentSource parent_;
    // A hash map, because every evaluation looks up its variables.
    std::unordered_map<const FLFormulaVariable*, CountedPtr<FLFormulaVariableValue>> values_;
    std::vector<CountedPtr<FLLibraryState>> libraryStates_;
    DWORD count_ = 0;
    mutable DWORD version_ = 1;
};

}  // namespace varnock
