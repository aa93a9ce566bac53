// Where the rows of a report come from, as a number: another one for each place of its tables, for each way
// of linking them, and whenever the database may give other rows for the same.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

class QEHostRows;
class RDReportDefinition;

class RowOrigins {
public:
    DWORD present() const noexcept { return present_; }
    // The tables are somewhere else now than when rows of that origin were read.
    bool isElsewhere(DWORD origin) const;

    // Around a change of tables or links. `follow` answers whether there was one. Tables that are back in
    // their place have the number back that they had there.
    void begin(const RDReportDefinition& report);
    bool hasChanged(const RDReportDefinition& report) const {
        return !(Places(report) == *places_[present_]);
    }
    bool follow(const RDReportDefinition& report);
    // The database may give other rows now.
    void renew(const RDReportDefinition& report);
    // The same, until `undoRefresh`. That does nothing once the tables have changed.
    void refresh(const RDReportDefinition& report);
    void undoRefresh();
    std::optional<DWORD> beforeRefresh() const noexcept { return beforeRefresh_; }

private:
    struct Places {
        // The tables with their links, by their places: they may get other names meanwhile.
        CString text;
        // What hosts have handed over, for each table.
        std::vector<std::weak_ptr<const QEHostRows>> rows;

        Places() = default;
        explicit Places(const RDReportDefinition& report);

        bool operator==(const Places& other) const;
    };

    // By the numbers. Those that follow each refresh share one.
    std::vector<std::shared_ptr<const Places>> places_{std::make_shared<const Places>()};
    DWORD present_ = 0;
    std::optional<DWORD> beforeRefresh_;
};

}  // namespace varnock
