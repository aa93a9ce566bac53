// Numbers that tell from which tables and links a report's rows were read (their origin). A new number begins
// when these change, and whenever the database may return other rows, as after a refresh.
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
    // Whether the present tables or links differ from those of `origin`.
    bool isElsewhere(DWORD origin) const;

    // Call `begin` before tables or links may change, and `follow` afterwards, which returns whether they
    // have. If the change restores earlier tables and links, their number becomes the present one again.
    void begin(const RDReportDefinition& report);
    bool hasChanged(const RDReportDefinition& report) const {
        return !(Places(report) == *places_[present_]);
    }
    bool follow(const RDReportDefinition& report);
    // Called when the database may return other rows. Starts a new origin.
    void renew(const RDReportDefinition& report);
    // Like `renew`, but `undoRefresh` can restore the previous origin, unless the tables have changed since.
    void refresh(const RDReportDefinition& report);
    void undoRefresh();
    std::optional<DWORD> beforeRefresh() const noexcept { return beforeRefresh_; }

private:
    struct Places {
        // Describes the tables by their locations, with their links. Table names are left out, because they
        // may change.
        CString text;
        // The rows that hosts have supplied, for each table.
        std::vector<std::weak_ptr<const QEHostRows>> rows;

        Places() = default;
        explicit Places(const RDReportDefinition& report);

        bool operator==(const Places& other) const;
    };

    // Indexed by origin. Origins that differ only by a refresh share one object.
    std::vector<std::shared_ptr<const Places>> places_{std::make_shared<const Places>()};
    DWORD present_ = 0;
    std::optional<DWORD> beforeRefresh_;
};

}  // namespace varnock
