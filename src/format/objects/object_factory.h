// Makes the formatted object for a report object. Kinds that are built above this folder announce themselves:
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

// For the cursor's current record, and not yet formatted. None, and no error, for objects that can show
// nothing; notSupported for kinds that nobody has announced. The plan is the one that it is formatted with.
ErrorNumber createFormattedObject(RDReportObject& object, RecordCursor& cursor,
                                  std::unique_ptr<PFFormattedReportObject>& formatted,
                                  const FieldPlan* plan = nullptr);

class FormattedObjectRegistration {
public:
    using Factory = ErrorNumber (*)(RDReportObject& object, RecordCursor& cursor,
                                    std::unique_ptr<PFFormattedReportObject>& formatted);

    // Before the first page is made.
    FormattedObjectRegistration(ReportObjectRecord kind, Factory factory);
    ~FormattedObjectRegistration();
    FormattedObjectRegistration(const FormattedObjectRegistration&) = delete;
    FormattedObjectRegistration& operator=(const FormattedObjectRegistration&) = delete;

private:
    ReportObjectRecord kind_;
};

}  // namespace varnock
