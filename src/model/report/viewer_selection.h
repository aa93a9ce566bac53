// A viewer may ask about some of the report's records alone: those that a condition of his selects among what
// the report itself selects.
#pragma once

#include <memory>

#include "foundation/errors/error_chain.h"
#include "model/report/selection_formula.h"

namespace varnock {

class RDReportDefinition;

class ViewerSelection {
public:
    // The condition holds as long as this lives.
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

    // The report's selection and the viewer's in one; none without a question.
    RDFormulaFieldDefinition* formula() const noexcept;
    // Whether it is the record selection now. A question may turn it off for a while: then only its fields
    // are read.
    bool isOn() const noexcept { return isOn_; }
    void turn(bool on);
    // Fails where the viewer's condition is none by itself, or reaches variables by which the report selects.
    ErrorNumber check() const;

private:
    ErrorNumber join(const CString& condition, JoinedSelection& own, CString& joined) const;

    RDReportDefinition& report_;
    // Kept from question to question: the records that it has selected are known by it.
    std::unique_ptr<RDFormulaFieldDefinition> formula_;
    CZErrorInfoPtr error_;
    bool isOn_ = false;
};

}  // namespace varnock
