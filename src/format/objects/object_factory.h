// Creates formatted objects for report objects. Kinds that are implemented in higher folders register
// themselves:
//   static const FormattedObjectRegistration registration(ReportObjectRecord::chart, makeFormattedChart);
#pragma once

#include <memory>

#include "foundation/errors/error_number.h"

namespace varnock {

class PFFormattedReportObject;
struct FieldPlan;
class RDReportObject;
class RecordCursor;
enum class ReportObjectRecord : WORD;

// Creates an object for the cursor's current record, which isn't formatted yet. Returns null without an error
// if the object can't show anything, and notSupported for kinds that aren't registered. `plan` must be the
// one with which the object will be formatted.
ErrorNumber createFormattedObject(RDReportObject& object, RecordCursor& cursor,
                                  std::unique_ptr<PFFormattedReportObject>& formatted,
                                  const FieldPlan* plan = nullptr);

class FormattedObjectRegistration {
public:
    using Factory = ErrorNumber (*)(RDReportObject& object, RecordCursor& cursor,
                                    std::unique_ptr<PFFormattedReportObject>& formatted);

    // Must be created before the first page is made.
    FormattedObjectRegistration(ReportObjectRecord kind, Factory factory);
    ~FormattedObjectRegistration();
    FormattedObjectRegistration(const FormattedObjectRegistration&) = delete;
    FormattedObjectRegistration& operator=(const FormattedObjectRegistration&) = delete;

private:
    ReportObjectRecord kind_;
};

}  // namespace varnock
