// An additional condition from a viewer, who asks only about some of the records that the report selects.
#pragma once

#include <memory>

#include "foundation/errors/error_chain.h"
#include "model/report/selection_formula.h"

namespace varnock {

class RDReportDefinition;

class ViewerSelection {
public:
    // A viewer's request for some of the records. The condition applies for as long as this object exists.
    class Question {
    public:
        Question(RDReportDefinition& report, const CString& condition);
        ~Question();
        Question(const Question&) = delete;
        Question& operator=(const Question&) = delete;

    private:
        RDReportDefinition& report_;
        std::unique_ptr<JoinedSelection> own_;
        FieldReference use_;
    };

    explicit ViewerSelection(RDReportDefinition& report) noexcept : report_(report) {}
    void clear() noexcept { formula_.reset(); }

    // Returns a formula that joins the report's selection and the viewer's condition. Null while no
    // `Question` exists, because only that sets a condition.
    RDFormulaFieldDefinition* formula() const noexcept;
    // Whether `formula` replaces the record selection now. Off while the report reads its own records.
    bool isOn() const noexcept { return isOn_; }
    void turn(bool on);
    // Fails if the viewer's condition doesn't compile by itself, or uses variables on which the report's
    // selection may depend.
    ErrorNumber check() const;

private:
    ErrorNumber join(const CString& condition, JoinedSelection& own, CString& joined) const;

    RDReportDefinition& report_;
    // Kept for the next `Question`, because a new formula object would count as a changed selection.
    std::unique_ptr<RDFormulaFieldDefinition> formula_;
    CZErrorInfoPtr error_;
    bool isOn_ = false;
};

}  // namespace varnock
