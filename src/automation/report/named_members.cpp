#include "automation/report/named_members.h"

#include <deque>

#include "automation/report/report_interfaces.h"
#include "foundation/text/text_compare.h"
#include "model/objects/subreport_object.h"
#include "model/report/report_definition.h"
#include "platform/com/guid.h"

namespace varnock {

namespace {

// Lower numbers belong to the members of IReport.
constexpr DISPID firstIdentity = 16384;

CString prefixOfSubreport(RDSubreportObject& object) {
    const CString name = object.getName();
    return name.empty() ? name : name + u'_';
}

CZNamedObjectWithProxy* findSectionOrObject(const CZDoc* document, TextView name) {
    CZNamedObjectWithProxy* found = document ? document->findNamedObject(name) : nullptr;
    return objectCast<RDSection>(found) || objectCast<RDReportObject>(found) ? found : nullptr;
}

class ReportClassInfo : public Implements<CCmdTarget, IClassInfo> {
public:
    const CoclassDescription& DescribeClass() override { return describeReport; }
    const InterfaceDescription& Describe() override { return *DescribeClass().interface; }
    HRESULT GetIDsOfNames(const char16_t* const* names, ULONG count, DISPID* ids) override {
        return dispatchGetIDsOfNames(Describe(), names, count, ids);
    }
    HRESULT Invoke(IUnknown* object, DISPID id, WORD flags, DISPPARAMS* arguments, VARIANT* result,
                   EXCEPINFO* exception, ULONG* argumentError) override {
        const CountedPtr<IReport> report = queryInterface<IReport>(object);
        if (!report) return E_POINTER;
        return report->Invoke(id, IID(), userDefaultLocale, flags, arguments, result, exception,
                              argumentError);
    }

protected:
    IUnknown* findInterface(const IID& id) override {
        return Implements::findInterface(id == ITypeInfo::iid ? IClassInfo::iid : id);
    }
};

}  // namespace

template <class Visit>
CZNamedObjectWithProxy* NamedMembers::walk(Visit&& visit) const {
    const auto walkReport = [&](const RDReportDefinition* report,
                                const CString& prefix) -> CZNamedObjectWithProxy* {
        if (!report) return nullptr;
        for (RDSection* section : report->sections()) {
            if (visit(*section, prefix)) return section;
            for (const auto& object : section->objects()) {
                if (visit(*object, prefix)) return object.get();
            }
        }
        return nullptr;
    };
    const RDReportDefinition* report = document_.reportDefinition();
    if (CZNamedObjectWithProxy* found = walkReport(report, {}); found || !report) return found;
    for (RDSubreportObject* subreport : report->subreports().all()) {
        const RDReportDocument* document = subreport->getSubreportDocument();
        if (auto* found = walkReport(document ? document->reportDefinition() : nullptr,
                                     prefixOfSubreport(*subreport))) {
            return found;
        }
    }
    return nullptr;
}

// The class of one report, with its objects as properties. Descriptions that it has returned are valid until
// the report's names change.
class NamedMembers::Description final : public ReportClassInfo {
public:
    explicit Description(NamedMembers& owner) : owner_(owner), document_(&owner.document_) { build(); }

    const CoclassDescription& DescribeClass() override {
        if (cookie_ != document_->dynamicType.cookie) guarded([&] { build(); }).ignore();
        return class_;
    }

private:
    void build() {
        std::deque<CString> names;
        std::vector<MemberDescription> members(IReport::description.members.begin(),
                                               IReport::description.members.end());
        owner_.walk([&](CZNamedObjectWithProxy& object, const CString& prefix) {
            const CZProxy* proxy = object.getProxy();
            if (const InterfaceDescription* type = proxy ? proxy->getDualInterface() : nullptr) {
                members.push_back({owner_.identityOf(object),
                                   names.emplace_back(prefix + object.getName()),
                                   DISPATCH_PROPERTYGET,
                                   0,
                                   {},
                                   {VT_DISPATCH, nullptr, type},
                                   nullptr});
            }
            return false;
        });
        names_ = std::move(names);
        members_ = std::move(members);
        interface_.members = members_;
        cookie_ = document_->dynamicType.cookie;
    }

    NamedMembers& owner_;
    CountedPtr<RDReportDocument> document_;
    LONG cookie_ = 0;
    std::deque<CString> names_;
    std::vector<MemberDescription> members_;
    InterfaceDescription interface_{
        u"IReport", &document_->dynamicType.interfaceId, InterfaceKind::dispatch, {}};
    CoclassDescription class_{describeReport.name, describeReport.id, &interface_, describeReport.events};
};

DISPID NamedMembers::identityOf(CZNamedObjectWithProxy& object) const {
    if (object.index() < firstIdentity) {
        LONG& next = document_.rootReport().dynamicType.nextMemberId;
        next = std::clamp(next, firstIdentity, std::numeric_limits<LONG>::max() - 1);
        object.setIndex(next++);
    }
    return object.index();
}

CZNamedObjectWithProxy* NamedMembers::findByName(TextView name) const {
    const RDReportDefinition* report = document_.reportDefinition();
    if (!report) return nullptr;
    if (CZNamedObjectWithProxy* found = findSectionOrObject(&document_, name)) return found;
    for (RDSubreportObject* subreport : report->subreports().all()) {
        const CString prefix = prefixOfSubreport(*subreport);
        const auto length = static_cast<std::size_t>(prefix.length());
        if (name.size() <= length || compareStringsNoCase(name.substr(0, length), prefix) != 0) continue;
        if (auto* found = findSectionOrObject(subreport->getSubreportDocument(), name.substr(length)))
            return found;
    }
    return nullptr;
}

std::optional<DISPID> NamedMembers::findIdentity(TextView name) {
    CZNamedObjectWithProxy* found = findByName(name);
    if (!found && !IReport::description.find(name)) {
        // Creates the missing names, because objects get their names only when these are first read.
        walk([](CZNamedObjectWithProxy& object, const CString&) { return object.getName(), false; });
        found = findByName(name);
    }
    if (!found) return {};
    const DISPID identity = identityOf(*found);
    names_.insert_or_assign(identity, name);
    return identity;
}

CZNamedObjectWithProxy* NamedMembers::findObject(DISPID identity) {
    if (identity < firstIdentity) return nullptr;
    if (const auto known = names_.find(identity); known != names_.end()) {
        CZNamedObjectWithProxy* found = findByName(known->second);
        if (found && found->index() == identity) return found;
    }
    return walk(
        [&](const CZNamedObjectWithProxy& object, const CString&) { return object.index() == identity; });
}

CountedPtr<IClassInfo> NamedMembers::describe() {
    for (GUID* id : {&document_.dynamicType.libraryId, &document_.dynamicType.interfaceId}) {
        if (*id == GUID()) *id = createGuid();
    }
    isDescribed_ = true;
    return CountedPtr<IClassInfo>(new Description(*this));
}

void NamedMembers::noteChange(ReportChange change) noexcept {
    using enum ReportChange;
    constexpr ReportChange ofNames[] = {objectPlaced, objectDeleted, renamed};
    if (std::ranges::find(ofNames, change) != std::end(ofNames)) noteOtherNames();
}

void NamedMembers::noteOtherNames() noexcept {
    if (!isDescribed_) return;
    LONG& cookie = document_.dynamicType.cookie;
    cookie = static_cast<LONG>(static_cast<DWORD>(cookie) + 1);
}

CountedPtr<IClassInfo> describeReportClass() {
    return CountedPtr<IClassInfo>(new ReportClassInfo);
}

}  // namespace varnock
