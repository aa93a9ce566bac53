// The printer of a report of version 4 or earlier.
#pragma once

#include <memory>

namespace varnock {
class Printer;
}

namespace varnock::legacy {

class RecordSource;

// The default one when the file names none.
std::unique_ptr<Printer> readPrinter(RecordSource& records);

}  // namespace varnock::legacy
