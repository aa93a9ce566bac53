// A scope in which the process has a Turkish C locale, where the capital of "i" isn't "I".
#pragma once

#include <clocale>

#include "support/changed_variable.h"
#include "support/shell.h"
#include "support/temp_folder.h"

namespace varnock {

class TurkishLetters {
public:
    TurkishLetters() {
        runShell("localedef -i tr_TR -f UTF-8 " + locales_.path("tr_TR.utf8"));
        if (!std::setlocale(LC_CTYPE, "")) throw std::runtime_error("no Turkish locale");
    }
    ~TurkishLetters() { std::setlocale(LC_CTYPE, "C"); }
    TurkishLetters(const TurkishLetters&) = delete;
    TurkishLetters& operator=(const TurkishLetters&) = delete;

private:
    TempFolder locales_;
    ChangedVariable folder_{"LOCPATH", locales_.path()};
    // Also sets LC_ALL, because ODBC drivers choose their locale by this variable.
    ChangedVariable name_{"LC_ALL", "tr_TR.UTF-8"};
};

}  // namespace varnock
