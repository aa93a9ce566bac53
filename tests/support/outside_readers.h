// Programs that nobody here wrote, which tell what is in our files.
#pragma once

#include "support/shell.h"

namespace varnock {

// Empty for a sound file.
inline std::string faultsOfPdf(const std::string& path) {
    const ShellAnswer answer = tryShell("qpdf --check " + path);
    return answer.succeeded ? "" : answer.text;
}

// Each page ends with a form feed.
inline std::string textOfPdf(const std::string& path, const std::string& options = "-layout") {
    return runShell("pdftotext " + options + " " + path + " -");
}

}  // namespace varnock
