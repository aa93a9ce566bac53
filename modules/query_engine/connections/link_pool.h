// The live links of one engine, and who has a share of them. A link ends with its last share and cursor.
//
// By whose logon a connection reads:
// - Where a host has given it a password or a user, by that logon and no other. A user without a password may
//   use what the same user has open.
// - Without a logon of its own, by that of whoever logged on last for all reports, or not at all where its
//   file has settings that this logon lacks: an earlier one may be another customer's. Where nobody has
//   logged on for all, by a logon that another report has as the user whom its file names.
// What a host gives to one table also goes to all others of the same database in that report (see
// DBDatabaseDefinition), so that subreports have a logon of their own, too.
#pragma once

#include "query_engine/connections/settings.h"
#include "query_engine/drivers/driver.h"

namespace varnock::engine {

class LinkPool {
public:
    // A connection's part in a link, for as long as the connection holds it.
    struct Share;
    using SharePtr = std::shared_ptr<Share>;
    using Connect = LinkPtr (*)(const Settings& settings);

    explicit LinkPool(Connect connect) : connect_(connect) {}

    // In this and the next function, `report` is the number of the report that is served; 0 for a logon for
    // all reports.
    SharePtr add(const Settings& settings, DWORD report, const LinkPtr& link);
    // None when no open link serves. A lost link is opened anew if the settings lack its logon.
    SharePtr share(const Settings& settings, DWORD report, QEMatchMode mode);
    // Whether somebody else would read now, or from elsewhere: the settings have changed since the share was
    // given out, or another logon would serve it.
    bool hasOtherReader(const Share& share, const Settings& settings, QEMatchMode mode) const;
    // None once the link is lost or was closed for all, and for settings other than those of the share.
    LinkPtr linkOf(const Share& share, const Settings& settings) const;
    // By which the share reads; other settings are their own.
    static const Settings& logonOf(const Share& share, const Settings& settings);
    // Until the link is closed for all; it may be lost.
    bool holdsLink(const Share& share) const;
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
    SharePtr lastForAll(const Settings& settings, DWORD report, QEMatchMode mode) const;
    // All by one logon.
    std::vector<Offer> offersFor(const Settings& settings, DWORD report, QEMatchMode mode) const;
    // Logs on again; none when that fails.
    LinkPtr replaceLost(const Offer& lost);

    const Connect connect_;
    mutable std::mutex lock_;
    std::vector<std::weak_ptr<Share>> shares_;
};

}  // namespace varnock::engine
