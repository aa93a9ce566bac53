// How a subreport gets values from its main report: each link passes a main report's field to one of the
// subreport's parameters, which may be matched against a field of the subreport.
#pragma once

#include <memory>
#include <vector>

#include "fields/definitions/field_reference.h"
#include "fields/value_types.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/containers/association_item.h"

namespace varnock {

class RDFieldManager;
class RDPromptingVarFieldDefinition;
class RDReportDocument;
class RecordFields;

// A link from a field of the main report to a parameter of the subreport. Notifies its dependants when it is
// deleted.
class RDPromptingVarLinkItem : public CZAssociationItem {
    VARNOCK_RUNTIME_CLASS(RDPromptingVarLinkItem)

    RDPromptingVarLinkItem() = default;
    RDPromptingVarLinkItem(RDPromptingVarFieldDefinition* parameter, RDFieldDefinition* mainField,
                           RDFieldDefinition* subreportField);
    ~RDPromptingVarLinkItem() override { notifyDependants(hint::deleted); }

    RDFieldDefinition* mainField() const noexcept { return mainField_.get(); }
    // Null until the subreport is loaded, and if a field of the link has been deleted.
    RDPromptingVarFieldDefinition* parameterField() const noexcept;
    RDFieldDefinition* subreportField() const noexcept { return subreportField_.get(); }
    void setField(RDFieldDefinition* subreportField);
    WORD getParameterNumber() const;
    bool isComplete() const noexcept { return mainField_ && parameterField_; }
    // If the main field is a parameter, copies its type and options to the subreport's parameter. Otherwise
    // copies only its type, but a parameter that the subreport's author has created can only change between
    // date and date-time.
    void adaptParameter();
    // Whether the link is complete or still waiting for its subreport.
    bool isWorthKeeping() const noexcept { return mainField_ && (parameterField_ || isPending_); }

    bool matchesParameterNumber(WORD number) const {
        return parameterField() && getParameterNumber() == number;
    }
    bool matchesKey(WordParam key) const override { return matchesParameterNumber(static_cast<WORD>(key)); }

    // Clears the link if one of its fields is deleted. Adapts the parameter if the main field changes.
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    void resolve(const RDFieldManager& subreportFields);

    void fields(RecordFields& record, const RDFieldManager* mainFields);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    static constexpr WORD noIndex = 0xFFFF;

    RDFieldDefinition* findFieldByParameterName(const RDFieldManager& subreportFields) const;

    FieldReference mainField_{FieldClaim::use, this};
    FieldReference parameterField_{FieldClaim::use, this};
    FieldReference subreportField_{FieldClaim::use, this};
    // The parameter's number, and the kind and index of the subreport's field, as stored in the file. They
    // identify both fields until the subreport is loaded.
    WORD parameterNumber_ = 0;
    FieldKind subreportFieldKind_ = FieldKind::none;
    WORD subreportFieldIndex_ = noIndex;
    bool isPending_ = false;
};

class RDPromptingVarLinkObject : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDPromptingVarLinkObject)

    const std::vector<std::unique_ptr<RDPromptingVarLinkItem>>& links() const noexcept { return links_; }
    RDPromptingVarLinkItem* findLink(WORD parameterNumber) const;
    // Inserts the link at `index`, or at the end if no link has that index.
    void addLink(RDPromptingVarFieldDefinition* parameter, RDFieldDefinition* mainField,
                 RDFieldDefinition* subreportField, LONG index = -1);
    void removeLink(const RDPromptingVarLinkItem& link);
    // Creates the parameter's link. If there is one already, only changes its subreport field, or removes the
    // link if `mainField` is null.
    void setLink(RDPromptingVarFieldDefinition& parameter, RDFieldDefinition* mainField,
                 RDFieldDefinition* subreportField, LONG index);
    void removeIncompleteLinks();
    // Whether all links have a main field and a parameter. After links are added or removed, returns false
    // until `removeIncompleteLinks` has been called.
    bool allLinksComplete() const;
    // Finds the subreport's fields, to which the main report's file refers only by number.
    void resolveLinks(const RDReportDocument& subreport);
    void resolveLinks(const RDFieldManager& subreportFields);

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber loadArchive(CArchive& archive) override;

protected:
    // Reads or writes the record with the number of links.
    static void countField(RecordFields& record, WORD& count);

    std::vector<std::unique_ptr<RDPromptingVarLinkItem>> links_;

private:
    bool linksConfirmed_ = true;
};

class RDSubreportPromptingVarLinkObject : public RDPromptingVarLinkObject {
    VARNOCK_RUNTIME_CLASS(RDSubreportPromptingVarLinkObject)

    ErrorNumber save(TslvStream& stream) const override;
    // Looks up the main fields in `mainFields`.
    ErrorNumber load(TslvStream& stream, const RDFieldManager& mainFields);
    ErrorNumber loadArchive(CArchive& archive) override;
};

}  // namespace varnock
