// The sort fields of a report, as hosts see them: those of the records, or those that order groups by their
// summaries.
#include "automation/areas/area_collections.h"
#include "automation/areas/sort_fields_faces.h"
#include "automation/frame/automation_objects.h"
#include "automation/frame/explained_refusal.h"
#include "automation/frame/messages.h"
#include "model/groups/sort_field.h"

namespace varnock {

namespace {

// Refuses all orders other than ascending and descending.
QVSortDirection upOrDown(host::QVSortDirection direction) {
    require(direction == host::qvAscendingOrder || direction == host::qvDescendingOrder, E_INVALIDARG,
            u"Records are sorted by qvAscendingOrder or qvDescendingOrder.");
    return static_cast<QVSortDirection>(direction);
}

// Returns the field to sort by. Groups can be sorted only by summaries.
FieldReference fieldToSortBy(RDReportDefinition& report, IDispatch* given, bool sortsRecords) {
    FieldReference field = requireField(report, given);
    require(sortsRecords || field->getKind() == FieldKind::summary, refusal::invalidSummaryField,
            u"Groups are sorted by their totals, such as Sum({Orders.Price}, {Orders.Customer}).");
    return field;
}

void changeSort(RDReportDefinition& report, bool sortsRecords, const std::function<void()>& change) {
    if (sortsRecords)
        change();
    else
        report.changeGroupSort(change);
    report.changed(ReportChange::sortFields);
}

struct SortFieldMembers {
    static RDReportDocument* Parent(RDSortField& sort) { return reportOf(sort).document(); }

    static QVSortDirection SortDirection(RDSortField& sort) { return sort.getSortDirection(); }
    static void SortDirection(RDSortField& sort, host::QVSortDirection direction) {
        RDReportDefinition& report = changeableReportOf(sort);
        sort.setSortDirection(upOrDown(direction));
        report.changed(ReportChange::sortFields);
    }

    static RDFieldDefinition* Field(RDSortField& sort) {
        changeableReportOf(sort);
        return sort.getField();
    }
    static void Field(RDSortField& sort, IDispatch* field) {
        RDReportDefinition& report = changeableReportOf(sort);
        const bool sortsRecords = std::ranges::any_of(report.recordSort().all(),
                                                      [&](const auto& one) { return one.get() == &sort; });
        const FieldReference other = fieldToSortBy(report, field, sortsRecords);
        changeSort(report, sortsRecords, [&] { sort.setField(other.get()); });
    }
};
using RDSortFieldProxy = Proxy<RDSortField, ISortFieldFace, SortFieldMembers>;
const ProxyRegistration<RDSortField, RDSortFieldProxy> sortFieldRegistration;

struct SortFieldList : OfReport {
    KeyFields<RDSortField>& keys() const {
        return sortsRecords ? subject()->recordSort() : subject()->groupSort();
    }

    bool sortsRecords;
};

struct SortFieldsMembers : ReportCollectionMembers {
    static std::size_t Count(SortFieldList& list) { return list.keys().all().size(); }
    static RDSortField& Item(SortFieldList& list, LONG index) {
        return *list.keys().all()[placeOf(index, Count(list))];
    }

    static void Add(SortFieldList& list, IDispatch* field, host::QVSortDirection direction) {
        RDReportDefinition& report = changeable(*list.subject());
        const QVSortDirection order = upOrDown(direction);
        auto sort =
            std::make_unique<RDSortField>(fieldToSortBy(report, field, list.sortsRecords).get(), order);
        const WORD position = narrowed<WORD>(Count(list));
        changeSort(report, list.sortsRecords, [&] { list.keys().set(position, std::move(sort)); });
    }

    static void Delete(SortFieldList& list, LONG index) {
        RDReportDefinition& report = changeable(*list.subject());
        const auto place = static_cast<WORD>(placeOf(index, Count(list), E_INVALIDARG));
        changeSort(report, list.sortsRecords, [&] { list.keys().remove(place); });
    }
};
using CMSortFields = Collection<SortFieldList, ISortFieldsFace, SortFieldsMembers>;

}  // namespace

CountedPtr<CZCollection> createRecordSortFields(RDReportDocument& document) {
    return makeObject<CMSortFields>(SortFieldList{document, true});
}

CountedPtr<CZCollection> createGroupSortFields(RDReportDocument& document) {
    return makeObject<CMSortFields>(SortFieldList{document, false});
}

}  // namespace varnock
