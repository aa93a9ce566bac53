// Values that the report itself supplies, such as the print date and the page number.
#pragma once

#include <optional>

#include "fields/definitions/field_definition.h"

namespace varnock {

enum class QVSpecialVarType : LONG {
    printDate = 0,
    printTime,
    modificationDate,
    modificationTime,
    dataDate,
    dataTime,
    recordNumber,
    pageNumber,
    groupNumber,
    totalPageCount,
    reportTitle,
    reportComments,
    recordSelection,
    groupSelection,
    filename,
    fileAuthor,
    fileCreationDate,
    pageNofM,
    count
};

// Finds a variable by the word that formulas use, such as "PageNumber".
std::optional<QVSpecialVarType> findSpecialVariable(TextView word);

class RDSpecialVarFieldDefinition : public RDFieldDefinition {
    VARNOCK_RUNTIME_CLASS(RDSpecialVarFieldDefinition)

    explicit RDSpecialVarFieldDefinition(RDFieldManagerBase* owner = nullptr) : RDFieldDefinition(owner) {}
    RDSpecialVarFieldDefinition(RDFieldManagerBase* owner, QVSpecialVarType type);

    FieldKind getKind() const override { return FieldKind::specialVariable; }
    QVSpecialVarType getSpecialVarType() const override { return type_; }
    bool isEvaluatedBeforeReading() const override;
    bool isEvaluatedWhilePrinting() const override;
    bool isEqual(const CZObject& other) const override;

    // For "Page N of M", these also use, release, hold or unhold the page number and the page count.
    void addUse() override;
    void releaseUse() override;
    void hold() override;
    void unhold() override;

    CString computeName() const override;
    CString getBraceName() const override { return getName(); }
    // Returns the word that formulas use, such as "PageNumber".
    CString getFormulaForm() const override;

    RecordKind recordKind() const override;
    void fields(RecordFields& record) override;
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber writeDescription(TslvStream& stream) const override;

private:
    bool needsPageFields() const noexcept { return type_ == QVSpecialVarType::pageNofM; }
    void claim(FieldReference& reference, QVSpecialVarType needed);

    QVSpecialVarType type_ = QVSpecialVarType::printDate;
    FieldReference usedPageNumber_;
    FieldReference usedPageCount_;
    FieldReference heldPageNumber_{FieldClaim::hold};
    FieldReference heldPageCount_{FieldClaim::hold};
};

}  // namespace varnock
