// Checks PDF files with other programs (qpdf, Ghostscript and pdftotext).
#pragma once

#include "support/shell.h"

namespace varnock {

// Returns the faults that qpdf finds in the file; empty if there are none.
inline std::string faultsOfPdf(const std::string& path) {
    const ShellAnswer answer = tryShell("qpdf --check " + path);
    return answer.succeeded ? "" : answer.text;
}

// Returns the warnings and errors of Ghostscript for the file; empty if there are none.
inline std::string complaintsAboutPdf(const std::string& path) {
    return tryShell("gs -q -dBATCH -dNOPAUSE -sDEVICE=nullpage " + path).text;
}

// Returns a line for each page, with the box around everything that it shows; "0 0 0 0" for an empty page.
inline std::string boxesOfPdf(const std::string& path) {
    return runShell("gs -q -dBATCH -dNOPAUSE -dWhiteIsOpaque=false -sDEVICE=bbox " + path +
                    " 2>&1 | sed -n 's/^%%BoundingBox: //p'");
}

// Returns the file's text, with a form feed after each page. Removes the line end that some releases of
// pdftotext add before it.
inline std::string textOfPdf(const std::string& path, const std::string& options = "-layout") {
    std::string text = runShell("pdftotext " + options + " " + path + " -");
    for (std::size_t at = 0; (at = text.find("\n\f", at)) != std::string::npos;) text.erase(at, 1);
    return text;
}

}  // namespace varnock
