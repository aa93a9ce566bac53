#include "kit/format_job.h"

namespace varnock::kit {

void FormatJob::describeFile(const File& file) {
    file_ = {sizeof file_,     false,         nullptr, file.formatName, file.formatName,
             file.contentType, file.extension};
    info_.fileCount = 1;
}

void FormatJob::useOwnFile(const CString& path) {
    ownPath_ = path;
    file_.isWrittenByModule = !path.empty();
    file_.fileName = ownPath_.c_str();
}

void FormatJob::startJob(const ExportCallbacks& callbacks) {
    system_ = &callbacks;
    if (file_.isWrittenByModule) {
        output_.emplace(ownPath_);
    } else if (info_.fileCount > 0) {
        output_.emplace(callbacks);
    }
    start();
}

void FormatJob::endJob() {
    end();
    if (output_) output_->commit();
}

}  // namespace varnock::kit
