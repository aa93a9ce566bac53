// The values that formula variables have at one place: in a data source, or while a report's formulas run.
#pragma once

#include <functional>
#include <unordered_map>

#include "formula/variables/variable.h"

namespace varnock {

// Bytes that a user function library wants back later.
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

// One variable's value. Sets share holders until one of them changes its value.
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

    // Which variables a set built from another takes.
    enum class Mode : DWORD { all = 0, beforePrinting = 1, whilePrinting = 2, sharedOnly = 3, report = 4 };
    // Answers the containing report's set; none for a main report.
    using ParentSource = std::function<FLFormulaVariableSet*()>;

    explicit FLFormulaVariableSet(Mode mode = Mode::all) : mode_(mode) {}
    ~FLFormulaVariableSet() override;
    // If `variables` are given, takes only their values, whatever the mode.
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
    // The holder, made when missing. Shared variables are found in the topmost set. The second one is for
    // writing: a holder that another set shares is replaced by a copy.
    FLFormulaVariableValue& getValue(FLFormulaVariable& variable);
    FLFormulaVariableValue& getOwnValue(FLFormulaVariable& variable);
    FLFormulaVariableValue* findValue(const FLFormulaVariable& variable) const;
    void removeValue(const FLFormulaVariable& variable);
    // The memory of its texts and arrays, in bytes, but for those that are copies of the ones in `other`.
    std::size_t sizeBeside(const FLFormulaVariableSet* other) const noexcept;

    const std::vector<CountedPtr<FLLibraryState>>& libraryStates() const noexcept { return libraryStates_; }
    void setLibraryStates(std::vector<CountedPtr<FLLibraryState>> states) {
        libraryStates_ = std::move(states);
    }

    // Rises whenever a holder is replaced, shared or goes, so that others may keep what they found until
    // then.
    DWORD version() const noexcept { return version_; }

    // The value of a deleted variable goes; those of others stay, for they may count through a whole run.
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    bool isEqual(const CZObject& other) const override;

    // Files name variables by their place among the report's own ones that aren't local.
    ErrorNumber save(TslvStream& stream) const override;
    // `mustRecompute`: an old file's values were left out, though one is needed both before and while
    // printing.
    ErrorNumber load(TslvStream& stream, FLFormulaVariableManager& manager, bool& mustRecompute);
    ErrorNumber loadArchiveValues(CArchive& archive, FLFormulaVariableManager& manager);
    // None where the archive has no set.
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
    // Every evaluation looks its variables up here.
    std::unordered_map<const FLFormulaVariable*, CountedPtr<FLFormulaVariableValue>> values_;
    std::vector<CountedPtr<FLLibraryState>> libraryStates_;
    DWORD count_ = 0;
    mutable DWORD version_ = 1;
};

}  // namespace varnock
