// Inside a module a failure is thrown; at its entry points it becomes a status and a text.
#pragma once

#include <new>

#include "export/protocol/export_entries.h"
#include "platform/text/string.h"

namespace varnock::kit {

struct Failure {
    ExportStatus status = exportMessage;
    CString text;
};

// For the status that a service answers. The system knows why the service failed.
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

// Why the last job of this thread couldn't be made.
CString& startError();

}  // namespace varnock::kit
