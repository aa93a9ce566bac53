// When hosts may change a report, and who is notified of a change.
//
// After a change, the finished pages are wrong, records may have to be read or sorted again, and a program
// that shows the report's design has to redraw it. A member needn't know about any of this. It checks that
// the report may change now, changes the model, and announces the change. A job, which prints, exports or
// formats pages, needs a report that stays the same. For example, a host writes `details.Suppress = True`:
//
//     requireEditable (section)                    refuses with E_ACCESSDENIED while a job runs
//     section.optionsToChange ().visible = false   changes the model
//     announce (document, sectionOptions, ...)     discards the pages, marks the report as modified, and
//                                                  calls `OnChange` (1028, ...) of all connected hosts
//
// Hosts connect an `IReportChangeSink` for this. 1028 is the number of the change (`ReportChange`).
//
// The data isn't discarded. Before the next run, the report is compared with the one for which the records
// were read, and only what has become wrong is done again (records/source/report_changes.cpp).
//
// What must always hold:
// - A notified host may delete anything. After an announcement, only the document is sure to exist, because
//   the called proxy keeps it, so a member announces at its end. If more steps must follow, it checks what
//   still exists, or holds an `RDReportDocument::Operation`, during which hosts can only read.
// - Pages point to the objects that they show, so the pages must be discarded before an object is deleted.
// - While a job runs, a host can change a section and its objects only in the section's own format event,
//   which fires each time before the section is laid out. The change lasts until the next such event, or
//   until the job ends, and isn't saved.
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

// Refuses with E_POINTER if the object belongs to no report.
RDReportDocument& documentOf(const CZObjectWithProxy& model);

bool isInFormatEvent(const RDSection& section) noexcept;
// Refuse with E_ACCESSDENIED while a job runs or an operation is in progress. During a job, only
// `requireEditable` accepts a section in its own format event.
void requireDesign(const RDSection& section);
void requireEditable(const RDSection& section);

// Notifies views and hosts of a change, and marks the report as modified. A running job keeps its data and
// pages.
void announce(RDReportDocument& document, ReportChange change, CZChangeData* record = nullptr);
// Brings the object into its final state (`RDReportObject::settle`), then announces its change. Does nothing
// in the format event of the object's section.
void announce(RDReportObject& object, ReportChange change, CZChangeData* record = nullptr);
// Marks the report as modified after a change of which hosts aren't notified.
void markChanged(RDReportDocument& document);
// Discards the pages. Call this before deleting anything in the report, because pages point to its objects.
void dropPages(RDReportDocument& document);
void announceNewName(CZNamedObjectWithProxy& renamed);

// Makes the section high enough for an object that ends at `bottom`, and removes height that was added for
// objects but isn't needed any more. Notifies hosts of a new height.
void fitSection(RDSection& section, LONG bottom);
// Fits the section to all of its objects.
void fitSection(RDSection& section);
void announceNewHeight(RDSection& section, LONG oldHeight);
// Returns the length. Refuses lengths, positive or negative, whose sums could overflow, with E_INVALIDARG.
LONG soundLength(std::int64_t twips);

}  // namespace varnock
