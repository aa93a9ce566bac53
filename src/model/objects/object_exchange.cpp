// Copies report objects to and from an outside component, whose classes a host or a module registers.
#include "fields/formats/format_component_interfaces.h"
#include "foundation/automation/com_errors.h"
#include "foundation/errors/error_chain.h"
#include "model/report/report_definition.h"
#include "platform/com/class_registry.h"
#include "platform/markup/xml_document.h"

namespace varnock {

HRESULT RDReportObject::exportToExchange(IOutsideReportObject* target) {
    if (!target) return E_INVALIDARG;
    // Sets the position to 0, because the component has its own layout. Ignores errors: a component that
    // refuses a number keeps its own.
    target->put_Left(0);
    target->put_Top(0);
    target->put_Width(size_.cx);
    target->put_Height(size_.cy);
    CountedPtr<IOutsideBorder> border;
    if (const HRESULT result = createInstance(describeOutsideBorder.id, border); failed(result))
        return result;
    if (const HRESULT result = getBorderFormat().writeToComponent(border.get()); failed(result))
        return result;
    target->put_Border(border.get());
    CountedPtr<IOutsideObjectFormat> format;
    if (const HRESULT result = createInstance(describeOutsideObjectFormat.id, format); failed(result))
        return result;
    if (const HRESULT result = getObjectFormat().writeToComponent(format.get()); failed(result))
        return result;
    return target->put_Format(format.get());
}

HRESULT RDReportObject::importFromExchange(IOutsideReportObject* source, bool direct) {
    if (!source) return E_INVALIDARG;
    LONG width = 0;
    LONG height = 0;
    if (const HRESULT result = source->get_Width(&width); failed(result)) return result;
    if (const HRESULT result = source->get_Height(&height); failed(result)) return result;
    size_ = {boundedLength(width), boundedLength(height)};
    return importFormats(*source, direct);
}

HRESULT RDReportObject::importFormats(IOutsideReportObject& source, bool direct) {
    RDReportDefinition* report = getReportDefinition();
    if (!report) return E_FAIL;
    const auto told = [](ErrorNumber error) {
        return error ? setComErrorFromEngineError(IOutsideReportObject::iid, error) : S_OK;
    };
    CountedPtr<IOutsideBorder> outsideBorder;
    if (const HRESULT result = source.get_Border(outsideBorder.out()); failed(result)) return result;
    RDAdornmentType border(*border_);
    if (const HRESULT result = border.readFromComponent(outsideBorder.get(), report->getFieldManager());
        failed(result)) {
        return result;
    }
    if (const HRESULT result = told(direct ? setBorderFormat(border) : applyBorder(border)); failed(result)) {
        return result;
    }
    CountedPtr<IOutsideObjectFormat> outsideFormat;
    if (const HRESULT result = source.get_Format(outsideFormat.out()); failed(result)) return result;
    RDReportObjectFormat format(*format_);
    if (const HRESULT result = format.readFromComponent(outsideFormat.get(), report->getFieldManager());
        failed(result)) {
        return result;
    }
    return told(report->applyObjectFormat(*this, format));
}

HRESULT RDReportObject::getExchangeClassId(CLSID&) const {
    return E_FAIL;
}

ErrorNumber RDReportObject::writeExchangeDescription(CString& text) {
    const auto describe = [&]() -> HRESULT {
        CountedPtr<IOutsideSerializer> serializer;
        if (const HRESULT result = createInstance(describeOutsideSerializer.id, serializer); failed(result)) {
            return result;
        }
        CLSID id;
        if (const HRESULT result = getExchangeClassId(id); failed(result)) return result;
        CountedPtr<IOutsideReportObject> object;
        if (const HRESULT result = createInstance(id, object); failed(result)) return result;
        if (const HRESULT result = exportToExchange(object.get()); failed(result)) return result;
        const auto textForm = queryInterface<IOutsideTextForm>(object.get());
        if (!textForm) return E_NOINTERFACE;
        Bstr described;
        const HRESULT result = serializer->TextFromObject(textForm.get(), described.out());
        if (succeeded(result)) text = described.string();
        return result;
    };
    return failed(describe()) ? setError(errors::notSupported) : errors::none;
}

HRESULT RDReportObject::applyExchangeText(const CString& text, bool direct) {
    // Checks the XML first, because `text` may come from anywhere and the component should only get sound
    // XML.
    CString reason;
    if (!parseXml(text, reason)) return E_INVALIDARG;
    CountedPtr<IOutsideSerializer> serializer;
    if (const HRESULT result = createInstance(describeOutsideSerializer.id, serializer); failed(result))
        return result;
    CountedPtr<IUnknown> object;
    if (const HRESULT result = serializer->ObjectFromText(Bstr(text).get(), object.out()); failed(result)) {
        return result;
    }
    const auto source = queryInterface<IOutsideReportObject>(object.get());
    return source ? importFromExchange(source.get(), direct) : E_NOINTERFACE;
}

ErrorNumber RDReportObject::applyExchangeDescription(bool direct) {
    const RDReportDefinition* report = getReportDefinition();
    const CString text = report ? report->exchange().findText(exchangeKey) : CString();
    return text.empty() ? errors::none : engineErrorFromComError(applyExchangeText(text, direct));
}

}  // namespace varnock
