// Expressions in the database's own SQL, written by the report's author or a host. The database checks them
// and computes their values with each record. No parameter's value is ever put into their text.
#pragma once

#include <list>

#include "fields/definitions/field_definition.h"

namespace varnock {

class RDDatabaseFieldDefinition;

class RDSQLExpressionFieldDefinition : public RDFieldDefinition {
    VARNOCK_RUNTIME_CLASS(RDSQLExpressionFieldDefinition)

    explicit RDSQLExpressionFieldDefinition(RDFieldManagerBase* owner = nullptr, const CString& name = {});

    FieldKind getKind() const override { return FieldKind::sqlExpression; }
    bool isEvaluatedWhileReading() const override { return true; }

    const CString& sqlText() const noexcept { return sqlText_; }
    // Doesn't check the text; `prepare` does.
    void setSQLText(const CString& text);
    // Lets the database check the text, and sets the type and length of the values. `isPrepared` becomes true
    // only if the field is in use; otherwise, its next use prepares it again.
    ErrorNumber prepare();
    bool isPrepared() const noexcept { return prepared_; }
    void setValueType(ValueType type);
    void setValueLength(DWORD length);

    // Returns the columns that the text names. They are in use as long as the expression is.
    std::vector<RDFieldDefinition*> usedFields() const override;

    void addUse() override;
    void releaseUse() override;

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    RecordKind recordKind() const override;
    void fields(RecordFields& record) override;
    ErrorNumber resolveFieldReferences(const PendingFieldReferences& references) override;

private:
    void setUsedFields(const std::vector<RDFieldDefinition*>& fields, FieldClaim claim = FieldClaim::use);
    ErrorNumber failPreparation(ErrorNumber cause);

    CString sqlText_;
    // A list, because fields store the addresses of their references.
    std::list<FieldReference> usedFields_;
    bool prepared_ = false;
};

}  // namespace varnock
