// Reads the printer of a report of version 4 or earlier.
#pragma once

#include <memory>

namespace varnock {
class Printer;
}

namespace varnock::legacy {

class RecordSource;

// Returns the default printer if the file names none.
std::unique_ptr<Printer> readPrinter(RecordSource& records);

}  // namespace varnock::legacy
