// Failures: thrown inside a module, and converted to a status and a text at its entry points.
#pragma once

#include <new>

#include "export/protocol/export_entries.h"
#include "platform/text/string.h"

namespace varnock::kit {

struct Failure {
    ExportStatus status = exportMessage;
    CString text;
};

// Throws if a service has failed. Adds no text, because the system knows the reason.
inline void require(ExportStatus status) {
    if (status != exportDone) throw Failure{status, {}};
}

// Throws for an errno value other than 0. `path` is empty for a temporary file.
void requireFile(int systemError, TextView path);

template <class Work>
ExportStatus statusOf(CString& errorText, Work work) noexcept {
    try {
        work();
        return exportDone;
    } catch (const Failure& failure) {
        errorText = failure.text;
        return failure.status;
    } catch (const std::bad_alloc&) {
        return exportOutOfMemory;
    } catch (...) {
        return exportFailed;
    }
}

// Returns the reason why this thread's last job couldn't be created.
CString& startError();

}  // namespace varnock::kit
