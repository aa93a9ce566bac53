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
    // Doesn't look at the text; the next preparation does.
    void setSQLText(const CString& text);
    // Has the database check the text and tell type and length of its values. A field in use is prepared
    // then.
    ErrorNumber prepare();
    bool isPrepared() const noexcept { return prepared_; }
    void setValueType(ValueType type);
    void setValueLength(DWORD length);

    // The columns that the text names; they are in use for as long as the expression is.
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
    // In a list, since fields know their references by address.
    std::list<FieldReference> usedFields_;
    bool prepared_ = false;
};

}  // namespace varnock
