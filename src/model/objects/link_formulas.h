// Up to three hyperlinks of an object or of the whole report, each a plain text or a formula.
#pragma once

#include <array>
#include <memory>

#include "fields/definitions/formula_field.h"

namespace varnock {

class RDReportObject;

class RDObjectLinkFormulas {
public:
    static constexpr std::size_t count = 3;

    // Without an object, as for links of the report, all texts are plain.
    explicit RDObjectLinkFormulas(RDReportObject* object = nullptr) : object_(object) {}

    // Returns the formula's text if there is a formula, because that text changes when fields are renamed.
    const CString& text(std::size_t index) const noexcept {
        return formula(index) ? formula(index)->text() : links_[index].text;
    }
    // Returns null for a plain text or if the formula doesn't compile.
    RDFormulaFieldDefinition* formula(std::size_t index) const noexcept {
        return static_cast<RDFormulaFieldDefinition*>(links_[index].formula.get());
    }
    void setText(std::size_t index, const CString& text);
    // Whether there are links to save and show. There are none without the second text, even if another one
    // is set.
    bool isPresent() const noexcept { return !links_[1].text.empty(); }

    void recompile();
    void collectFields(FieldCollector& collector) const;

    // Reads or writes the links as a record inside another one. Leaves out links that can't be read.
    static void moveRecord(RecordFields& record, std::unique_ptr<RDObjectLinkFormulas>& links,
                           RDReportObject* object = nullptr);

private:
    struct Link {
        CString text;
        FieldReference formula;
    };
    bool compile(RDFormulaFieldDefinition& formula, const CString& text) const;
    void makeFormula(Link& link) const;

    RDReportObject* object_;
    std::array<Link, count> links_;
};

}  // namespace varnock
