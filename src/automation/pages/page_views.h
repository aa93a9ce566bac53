// The data of the page engine, its generators and their pages. The report's `ExportRequest` does all the
// work.
#pragma once

#include "automation/pages/call_log.h"
#include "automation/report/hosted_report.h"
#include "export/request/page_translator.h"
#include "format/records/page_request.h"
#include "foundation/automation/collection.h"

namespace varnock {

class CZTempFile;

// Keeps an object alive that a host sees, and gives access to its `Place`: what the object represents, such
// as one view of the report.
template <class Place>
struct HeldPlace {
    Place* operator->() const noexcept { return place; }

    CountedPtr<CCmdTarget> object;
    Place* place;
};
template <class Place, class Object>
HeldPlace<Place> holdPlace(Object& object) {
    return {CountedPtr<CCmdTarget>(&object), &object};
}

struct OfPageEngine : OfHostedReport {
    using OfHostedReport::OfHostedReport;

    // Converts the file `source` to HTML in the file `target`.
    using Translate = std::function<HRESULT(PageTranslator&, TextView source, TextView target)>;
    Variant toHtml(const CZTempFile& rendered, VARTYPE resultType, const Translate& translate) const;

    // The module that makes HTML stays loaded as long as the engine exists.
    std::unique_ptr<PageTranslator> translator = std::make_unique<PageTranslator>();
};

// One view of the report; it never changes.
struct OfPageGenerator : OfHostedReport {
    OfPageGenerator(HeldPlace<OfPageEngine> owner, PageRequestContext shown)
        : OfHostedReport(*owner->document()), engine(std::move(owner)), view(std::move(shown)) {}

    CallLogEntry log(TextView function) const { return {function, *document()}; }

    HeldPlace<OfPageEngine> engine;
    PageRequestContext view;
};

CountedPtr<CZCollection> createPages(HeldPlace<OfPageGenerator> generator);

}  // namespace varnock
