// A listing whose host colours every other record and makes it bold, beside the same listing left alone.
#include "platform/com/interface_object.h"
#include "road_report.h"

using namespace varnock;
using namespace varnock::road;

namespace {

class Striper : public InterfaceObject<IDispatch> {
public:
    explicit Striper(Ref<ISection> section)
        : field_(section.call(&ISection::get_ReportObjects)
                     .call(&IReportObjects::get_Item, 1)
                     .as<IFieldObject>()),
          font_(field_.call(&IFieldObject::get_Font)) {}

    HRESULT GetTypeInfoCount(ULONG*) override { return E_NOTIMPL; }
    HRESULT GetTypeInfo(ULONG, LCID, ITypeInfo**) override { return E_NOTIMPL; }
    HRESULT GetIDsOfNames(const IID&, const char16_t* const*, ULONG, LCID, DISPID*) override {
        return E_NOTIMPL;
    }
    HRESULT Invoke(DISPID, const IID&, LCID, WORD, DISPPARAMS*, VARIANT*, EXCEPINFO*, ULONG*) override {
        if (++records % 2 == 0)
            field_.call(&IFieldObject::put_TextColor, 0xC0), font_.call(&IFontDisp::put_Bold, true);
        return S_OK;
    }

    int records = 0;

private:
    Ref<IFieldObject> field_;
    Ref<IFontDisp> font_;
};

void exportListing(int rows, bool isStriped) {
    const auto report = ordersReport(createApplication(), ordersDatabase(rows), true);
    const auto details = report.call(&IReport::get_Sections).call(&ISections::get_Item, "D");
    const CountedPtr<Striper> striper(new Striper(details));
    CountedPtr<IConnectionPoint> events;
    DWORD cookie = 0;
    throwIfFailed(
        details.as<IConnectionPointContainer>()->FindConnectionPoint(ISectionEvent::iid, events.out()));
    if (isStriped) throwIfFailed(events->Advise(striper.get(), &cookie));
    exportTo(report, workFile("striped.pdf"));
    if (!isStriped) return;
    events->Unadvise(cookie);
    if (striper->records < rows) throw std::runtime_error("records went without their event");
}

}  // namespace

int main() try {
    std::printf("%9s %9s %7s %11s %7s\n", "rows", "seconds", "MiB", "with event", "MiB");
    for (const int rows : {100000, 1000000}) {
        ordersDatabase(rows);
        const Cost plain = measure([&] { exportListing(rows, false); }, 1);
        const Cost striped = measure([&] { exportListing(rows, true); }, 1);
        std::printf("%9d %9.2f %7.0f %11.2f %7.0f\n", rows, plain.seconds, plain.mebibytes, striped.seconds,
                    striped.mebibytes);
    }
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
