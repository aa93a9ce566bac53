// Measures the cost of an event handler: exports a listing without one, and with one that makes every other
// record bold and coloured.
#include <optional>

#include "road_report.h"

using namespace varnock;
using namespace varnock::road;

namespace {

// Exports one listing per call, and `main` prints the costs with and without a handler side by
// side for each size. The handler counts its calls and restyles one field on every second call.
// The count must reach the number of rows, or a run whose events were not raised would merely look
// fast. `striping` is declared after all that its handler captures by reference, so it is
// destroyed first.
void exportListing(int rows, bool isStriped) {
    const Report report = ordersReport(Application(), ordersDatabase(rows), true);
    const Section details = report.Sections().Item("D");
    const FieldObject field = details.ReportObjects().Item(1).as<FieldObject>();
    const FontDisp font = field.Font();
    int records = 0;
    std::optional<Listening> striping;
    if (isStriped) {
        striping = details.format([&] {
            if (++records % 2 == 0) field.TextColor(0xC0), font.Bold(true);
        });
    }
    exportTo(report, workFile("striped.pdf"));
    if (isStriped && records < rows) throw std::runtime_error("records went without their event");
}

}  // namespace

int main() try {
    std::printf("%9s %9s %7s %11s %7s\n", "rows", "seconds", "MiB", "with event", "MiB");
    for (const int rows : {100000, 1000000}) {
        // Makes the database before the measurements, because otherwise the plain export would
        // bear the cost of creating it.
        ordersDatabase(rows);
        const Cost plain = measure([&] { exportListing(rows, false); }, 1);
        const Cost striped = measure([&] { exportListing(rows, true); }, 1);
        std::printf("%9d %9.2f %7.0f %11.2f %7.0f\n", rows, plain.seconds, plain.mebibytes, striped.seconds,
                    striped.mebibytes);
    }
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
