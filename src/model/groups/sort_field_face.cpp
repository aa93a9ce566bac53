#include "model/groups/sort_field_face.h"

#include <algorithm>

#include "foundation/automation/com_errors.h"
#include "model/groups/sort_field.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDSortFieldProxy, CZProxy)
VARNOCK_CLASS_RECORD(CMSortFields, CZCollection)

namespace {

constexpr ErrorNumber notASummary{30423};

// Records keep no other order than these two.
bool isSortDirection(LONG value) {
    return value == static_cast<LONG>(QVSortDirection::ascending) ||
           value == static_cast<LONG>(QVSortDirection::descending);
}

HRESULT giveReport(const RDReportDefinition* report, IDispatch** out) {
    *out = nullptr;
    if (!report) return E_POINTER;
    void* found = nullptr;
    const HRESULT result = report->document()->externalQueryInterface(IDispatch::iid, &found);
    *out = static_cast<IDispatch*>(found);
    return result;
}

// Groups are put in the order of their summaries only.
HRESULT takeField(IDispatch* value, bool isRecordSort, const IID& face, RDFieldDefinition*& field) {
    field = objectCast<RDFieldDefinition>(getModelObjectFromUnknown(value));
    if (!field) return E_INVALIDARG;
    const bool fits = isRecordSort || field->getKind() == FieldKind::summary;
    return fits ? S_OK : setComErrorFromMessage(face, notASummary);
}

}  // namespace

// --- One of them

RDSortFieldProxy::RDSortFieldProxy(RDSortField& sortField) : Automates(sortField) {}

RDSortField* RDSortFieldProxy::sortField() const noexcept {
    return static_cast<RDSortField*>(getModelObject());
}

RDReportDefinition* RDSortFieldProxy::report() const noexcept {
    const RDFieldDefinition* field = sortField() ? sortField()->getField() : nullptr;
    const RDFieldManagerBase* fields = field ? field->owner() : nullptr;
    return fields ? static_cast<RDReportDefinition*>(fields->getReport()) : nullptr;
}

HRESULT RDSortFieldProxy::get_Parent(IDispatch** out) {
    return giveReport(report(), out);
}

HRESULT RDSortFieldProxy::get_SortDirection(LONG* out) {
    if (!sortField()) return E_POINTER;
    *out = static_cast<LONG>(sortField()->getSortDirection());
    return S_OK;
}

HRESULT RDSortFieldProxy::put_SortDirection(LONG value) {
    if (!report()) return E_POINTER;
    if (!report()->allowsChanges()) return E_ACCESSDENIED;
    if (!isSortDirection(value)) return E_INVALIDARG;
    sortField()->setSortDirection(static_cast<QVSortDirection>(value));
    report()->reportChanged(ReportChange::sortFields);
    return S_OK;
}

HRESULT RDSortFieldProxy::get_Field(IDispatch** out) {
    *out = nullptr;
    if (!report()) return E_POINTER;
    if (!report()->allowsChanges()) return E_ACCESSDENIED;
    return sortField()->getField()->queryProxyInterface(out);
}

HRESULT RDSortFieldProxy::put_Field(IDispatch* value) {
    if (!report()) return E_POINTER;
    if (!report()->allowsChanges()) return E_ACCESSDENIED;
    const bool isRecordSort = std::ranges::any_of(
        report()->recordSortFields(), [this](const auto& one) { return one.get() == sortField(); });
    RDFieldDefinition* field = nullptr;
    if (const HRESULT result = takeField(value, isRecordSort, ISortField::iid, field); failed(result))
        return result;
    sortField()->setField(field);
    report()->reportChanged(ReportChange::sortFields);
    return S_OK;
}

// --- All of them

CMSortFields::CMSortFields(RDReportDocument& document, bool isRecordSort)
    : Automates(&document), document_(document), isRecordSort_(isRecordSort) {}

RDReportDefinition* CMSortFields::report() const noexcept {
    return document_.reportDefinition();
}

CountedPtr<CZCollection> CMSortFields::createCopy() const {
    return CountedPtr<CZCollection>(new CMSortFields(document_, isRecordSort_));
}

LONG CMSortFields::getCount() const {
    if (!report()) return -1;
    return static_cast<LONG>(
        (isRecordSort_ ? report()->recordSortFields() : report()->groupSortFields()).size());
}

CountedPtr<IDispatch> CMSortFields::getItem(LONG index) {
    CountedPtr<ISortField> item;
    get_Item(index, item.out());
    return item;
}

HRESULT CMSortFields::get_Item(LONG index, ISortField** out) {
    *out = nullptr;
    if (!report()) return E_POINTER;
    if (index < 1 || index > getCount()) return DISP_E_BADINDEX;
    const auto place = static_cast<WORD>(index - 1);
    RDSortField* field =
        isRecordSort_ ? report()->getRecordSortField(place) : report()->getGroupSortField(place);
    return field->queryProxyInterface(out);
}

HRESULT CMSortFields::get_Count(LONG* out) {
    if (!report()) return E_POINTER;
    *out = getCount();
    return S_OK;
}

HRESULT CMSortFields::get_Parent(IDispatch** out) {
    return giveReport(report(), out);
}

HRESULT CMSortFields::Add(IDispatch* value, LONG direction) {
    if (!report()) return E_POINTER;
    if (!report()->allowsChanges()) return E_ACCESSDENIED;
    if (!isSortDirection(direction)) return E_INVALIDARG;
    RDFieldDefinition* field = nullptr;
    if (const HRESULT result = takeField(value, isRecordSort_, ISortFields::iid, field); failed(result))
        return result;
    const ErrorNumber error = guarded([&] {
        auto sortField = std::make_unique<RDSortField>(field, static_cast<QVSortDirection>(direction));
        const auto end = static_cast<WORD>(getCount());
        isRecordSort_ ? report()->setRecordSortField(end, std::move(sortField))
                      : report()->setGroupSortField(end, std::move(sortField));
    });
    if (error) return setComErrorFromEngineError(ISortFields::iid, error);
    report()->reportChanged(ReportChange::sortFields);
    return S_OK;
}

HRESULT CMSortFields::Delete(LONG index) {
    if (!report()) return E_POINTER;
    if (!report()->allowsChanges()) return E_ACCESSDENIED;
    if (index < 1 || index > getCount()) return E_INVALIDARG;
    const auto place = static_cast<WORD>(index - 1);
    isRecordSort_ ? report()->removeRecordSortField(place) : report()->removeGroupSortField(place, true);
    report()->broadcastChange(ReportChange::sortFields);
    return S_OK;
}

}  // namespace varnock
