// Programs that nobody here wrote, which tell what is in our files.
#pragma once

#include <cstdio>
#include <string>

namespace varnock {

struct ReaderAnswer {
    bool succeeded = false;
    std::string text;  // with its complaints
};

inline ReaderAnswer askReader(const std::string& command) {
    ReaderAnswer answer;
    FILE* pipe = ::popen((command + " 2>&1").c_str(), "r");
    if (!pipe) return answer;
    char buffer[4096];
    while (const std::size_t count = std::fread(buffer, 1, sizeof buffer, pipe))
        answer.text.append(buffer, count);
    answer.succeeded = ::pclose(pipe) == 0;
    return answer;
}

// Empty for a sound file.
inline std::string faultsOfPdf(const std::string& path) {
    const ReaderAnswer answer = askReader("qpdf --check " + path);
    return answer.succeeded ? "" : answer.text;
}

// Each page ends with a form feed.
inline std::string textOfPdf(const std::string& path, const std::string& options = "-layout") {
    return askReader("pdftotext " + options + " " + path + " -").text;
}

}  // namespace varnock
