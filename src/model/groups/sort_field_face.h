// The sort fields of a report, as hosts see them.
#pragma once

#include "foundation/automation/collection.h"
#include "foundation/automation/object_proxy.h"
#include "model/groups/sort_fields_interfaces.h"
#include "platform/com/automates.h"

namespace varnock {

class RDReportDefinition;
class RDReportDocument;
class RDSortField;

class RDSortFieldProxy : public Automates<CZProxy, ISortField> {
    VARNOCK_RUNTIME_CLASS(RDSortFieldProxy)

    explicit RDSortFieldProxy(RDSortField& sortField);

    HRESULT get_Parent(IDispatch** out) override;
    HRESULT get_SortDirection(LONG* out) override;
    HRESULT put_SortDirection(LONG value) override;
    HRESULT get_Field(IDispatch** out) override;
    HRESULT put_Field(IDispatch* value) override;

private:
    RDSortField* sortField() const noexcept;
    // None without a field.
    RDReportDefinition* report() const noexcept;
};

// Those of the records, or those that order groups by their summaries.
class CMSortFields : public Automates<CZCollection, ISortFields> {
    VARNOCK_RUNTIME_CLASS(CMSortFields)

    CMSortFields(RDReportDocument& document, bool isRecordSort);

    CountedPtr<CZCollection> createCopy() const override;
    LONG getCount() const override;
    CountedPtr<IDispatch> getItem(LONG index) override;

    HRESULT get__NewEnum(IUnknown** out) override { return newEnumerator(out); }
    HRESULT get_Item(LONG index, ISortField** out) override;
    HRESULT get_Count(LONG* out) override;
    HRESULT get_Parent(IDispatch** out) override;
    HRESULT Add(IDispatch* field, LONG direction) override;
    HRESULT Delete(LONG index) override;

private:
    RDReportDefinition* report() const noexcept;

    RDReportDocument& document_;
    bool isRecordSort_;
};

}  // namespace varnock
