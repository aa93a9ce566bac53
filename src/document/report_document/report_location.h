// The place of a report in the file system.
#pragma once

#include "platform/text/string.h"

namespace varnock {

class CZDoc;

class ReportFileLocation {
public:
    explicit ReportFileLocation(CString path) : path_(std::move(path)) {}

    const CString& getPath() const noexcept { return path_; }
    // After a failure, whatever stood under the path before stands there again, and else nothing. The
    // document's own file needs no care: it is replaced in one step.
    bool saveDocument(CZDoc& document, DWORD flags) const;

private:
    bool saveOverFile(CZDoc& document, DWORD flags) const;

    CString path_;
};

}  // namespace varnock
