// What report objects write of themselves into formatted pages.
#include "fields/formats/format_options.h"
#include "model/objects/report_object.h"

namespace varnock {

ErrorNumber RDReportObject::writePageRecord(TslvStream& stream, std::initializer_list<TextView> texts) const {
    if (ErrorNumber error = stream.beginRecord(kind().pageRecordTag, formatPageVersion, LengthWidth::two)) {
        return error;
    }
    ErrorNumber error = RDReportObject::writeGeometry(stream);
    for (const TextView text : texts) {
        if (!error) error = stream.writeString(text);
    }
    // Hosts find the object by its name, so it gets one now.
    if (!error) error = stream.writeString(const_cast<RDReportObject*>(this)->getName());
    const ErrorNumber closed = stream.endRecord();
    return error ? error : closed;
}

}  // namespace varnock
