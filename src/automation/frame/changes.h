// When hosts may change a report, and how a change becomes known. Whoever hears of one may delete anything:
// after an announcement, only the document is sure to be there.
#pragma once

#include "automation/frame/outcome.h"
#include "model/report/report_change.h"
#include "platform/text/string.h"

namespace varnock {

class CZChangeData;
class CZNamedObjectWithProxy;
class CZObjectWithProxy;
class RDReportObject;
class RDSection;

// E_POINTER for an object that belongs to no report.
RDReportDocument& documentOf(const CZObjectWithProxy& model);

bool isInFormatEvent(const RDSection& section) noexcept;
// E_ACCESSDENIED while a job runs; `requireEditable` lets the section's own format event pass.
void requireDesign(const RDSection& section);
void requireEditable(const RDSection& section);

// Tells the views and hosts, and marks the report modified. A job that runs keeps its data and pages.
void announce(RDReportDocument& document, ReportChange change, CZChangeData* record = nullptr);
// Announces a change of one object, which also settles. Does nothing in its section's format event.
void announce(RDReportObject& object, ReportChange change, CZChangeData* record = nullptr);
// Announces a change that has no number of its own.
void markChanged(RDReportDocument& document);
// Pages point into the report, so they go before anything in it does.
void dropPages(RDReportDocument& document);
void announceNewName(CZNamedObjectWithProxy& renamed);

// After a change of an object, which may end at `bottom`: makes the section high enough, or gives back what
// its objects need no longer, and tells hosts.
void fitSection(RDSection& section, LONG bottom);
// High enough for all of its objects.
void fitSection(RDSection& section);
void announceNewHeight(RDSection& section, LONG oldHeight);
// E_INVALIDARG for more twips than can be added up, in either direction.
LONG soundLength(std::int64_t twips);

}  // namespace varnock
