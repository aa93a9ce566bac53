// A formula that isn't in the field manager's lists. It counts as used for as long as it exists.
#pragma once

#include <memory>

#include "fields/definitions/formula_field.h"

namespace varnock {

class OwnFormula {
public:
    void set(std::unique_ptr<RDFormulaFieldDefinition> formula) {
        use_.set(nullptr);
        formula_ = std::move(formula);
        use_.set(formula_.get());
    }
    RDFormulaFieldDefinition* get() const noexcept { return formula_.get(); }
    RDFormulaFieldDefinition* operator->() const noexcept { return formula_.get(); }
    explicit operator bool() const noexcept { return formula_ != nullptr; }

private:
    std::unique_ptr<RDFormulaFieldDefinition> formula_;
    FieldReference use_;
};

}  // namespace varnock
