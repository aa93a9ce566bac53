// The live links of one engine, and who has a share of them. A link ends with its last share and cursor.
//
// By whose logon a connection reads. The first of these that there is decides, and where it is refused,
// nobody else's takes its place:
// - That which a host has given to it, or to its report for the same database (see DBDatabaseDefinition). A
//   user without a password may use what the same user has open for all reports.
// - The last one for all reports. It doesn't serve where the file has settings that it lacks, or where hosts
//   want logons kept apart. Then only the same user may read by an account of the data source or the machine.
// - One that another report has, as the user whom the file names; else such an account.
#pragma once

#include "query_engine/connections/settings.h"
#include "query_engine/drivers/driver.h"

namespace varnock::engine {

class LinkPool {
public:
    // A connection's part in a link, for as long as the connection holds it.
    struct Share;
    using SharePtr = std::shared_ptr<Share>;
    // By which logon somebody reads, and for whom it was found.
    struct Reader {
        Settings settings;
        DWORD report;
        Settings logon;

        // A user who was named by a file, and is now by the host, is another one.
        bool isFor(const Settings& wanted) const {
            return settings == wanted && settings.namesReader() == wanted.namesReader();
        }
        friend bool operator==(const Reader&, const Reader&) = default;
    };
    using Connect = LinkPtr (*)(const Settings& settings);

    explicit LinkPool(Connect connect) : connect_(connect) {}

    // In this and the next function, `report` is the number of the report that is served; 0 for a logon for
    // all reports.
    SharePtr add(const Settings& settings, DWORD report, const LinkPtr& link);
    // None when no open link serves. A lost link is opened anew if the settings lack its logon. Fails where
    // the logon for all reports should serve and can't.
    SharePtr share(const Settings& settings, DWORD report, QEMatchMode mode);
    // Whether somebody else would read by the settings now, or from elsewhere: they have changed since, or
    // another logon would serve them.
    bool hasOtherReader(const Reader& former, const Settings& settings, QEMatchMode mode) const;
    // None once the link is lost or was closed for all, and for settings other than those of the share.
    LinkPtr linkOf(const Share& share, const Settings& settings) const;
    static const Reader& readerOf(const Share& share);
    // Until the link is closed for all; it may be lost.
    bool holdsLink(const Share& share) const;
    void close(Share& share) const;
    // Nobody uses the share any more, but its logon may serve others later.
    void rest(Share& share) const;
    // Ends all shares of the links that match; false when there are none.
    bool closeMatching(const Settings& settings, QEMatchMode mode);

private:
    struct Offer {
        Settings logon;
        LinkPtr link;
    };

    SharePtr enter(const Settings& settings, DWORD report, const Offer& by);
    std::vector<SharePtr> liveShares() const;
    // The last logon for all reports that settings without a password could have been made for; none where
    // there was none.
    SharePtr lastForAll(const Settings& settings, DWORD report) const;
    // All by one logon.
    std::vector<Offer> offersFor(const Settings& settings, DWORD report, QEMatchMode mode) const;
    // Logs on again.
    LinkPtr replaceLost(const Offer& lost);

    const Connect connect_;
    mutable std::mutex lock_;
    std::vector<std::weak_ptr<Share>> shares_;
};

}  // namespace varnock::engine
