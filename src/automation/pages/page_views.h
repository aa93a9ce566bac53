// What the page engine, its generators and their pages stand for. The report's `ExportRequest` does all the
// work.
#pragma once

#include "automation/pages/call_log.h"
#include "automation/report/hosted_report.h"
#include "export/request/page_translator.h"
#include "format/records/page_request.h"
#include "foundation/automation/collection.h"

namespace varnock {

class CZTempFile;

// Keeps a wrapper alive, and leads to its `Place`, which says what it stands for.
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

    // The HTML that `translate` makes of a rendered file.
    using Translate = std::function<HRESULT(PageTranslator&, TextView source, TextView target)>;
    Variant toHtml(const CZTempFile& rendered, VARTYPE resultType, const Translate& translate) const;

    // Its module stays loaded as long as the engine lives.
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
