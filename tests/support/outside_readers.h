// Programs that nobody here wrote, which tell what is in our files.
#pragma once

#include "support/shell.h"

namespace varnock {

// Empty for a sound file.
inline std::string faultsOfPdf(const std::string& path) {
    const ShellAnswer answer = tryShell("qpdf --check " + path);
    return answer.succeeded ? "" : answer.text;
}

// Empty for a file that printers and archives take without a word.
inline std::string complaintsAboutPdf(const std::string& path) {
    return tryShell("gs -q -dBATCH -dNOPAUSE -sDEVICE=nullpage " + path).text;
}

// The box around what each page shows, a line for each; "0 0 0 0" for an empty page.
inline std::string boxesOfPdf(const std::string& path) {
    return runShell("gs -q -dBATCH -dNOPAUSE -dWhiteIsOpaque=false -sDEVICE=bbox " + path +
                    " 2>&1 | sed -n 's/^%%BoundingBox: //p'");
}

// Each page ends with a form feed. Some releases of the program put a line end before it.
inline std::string textOfPdf(const std::string& path, const std::string& options = "-layout") {
    std::string text = runShell("pdftotext " + options + " " + path + " -");
    for (std::size_t at = 0; (at = text.find("\n\f", at)) != std::string::npos;) text.erase(at, 1);
    return text;
}

}  // namespace varnock
