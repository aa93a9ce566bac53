// The open links to databases, and the rules that decide whose logon a connection uses.
//
// Logging on takes time, and servers limit the number of sessions, so connections to the same database share
// a logon where they may. But no report may read as a user who isn't meant for it. This is who owns what if
// two reports read from a server with the same logon:
//
//     table of report 1 --> Connection --> Share --> Link --.
//                                                            +--> sessions with the server
//     table of report 2 --> Connection --> Share --> Link --'
//
// A connection has the settings by which a table is reached, such as the database and the user. A link gives
// access to that database with one logon. On a server, it runs each statement in a session of its own
// (drivers/spare_links.h). A share is the use of a link by one connection. The pool knows all shares, but
// owns none: a link ends when no share and no cursor uses it. `DBSessionCache` also owns connections whose
// logon later reports may need: those for all reports (`LogOnServer`), and those with which tables were added
// to a report.
//
// A connection reads with the first of these logons that exists. If the server refuses it, no other one is
// tried, except 4 after 3.
// 1. The logon that a host has given to the connection, or to its report for the same database
//    (`DBDatabaseDefinition::lendLogonTo`). If the host has given no password, this may be the user's open
//    logon for all reports.
// 2. The last logon for all reports, whatever user the report's file names: that is only the report's
//    designer. It can't be used if it lacks settings of the file, or if hosts want to keep logons apart
//    (`SetMatchLogOnInfo`). The connection then fails, unless it names the same user: it may then log on as
//    in 4.
// 3. Another report's logon for the user whom the report's file names.
// 4. A new logon without a password, which works if the data source contains one or the server accepts the
//    system's user.
//
// For example, a host logs on as Ann for all reports, and as Bob to report 1. The file of report 2 names Bob,
// and that of report 3 names Carl. Both read as Ann (rule 2). After the host has logged Ann off, report 2
// reads as Bob with the logon of report 1 (rule 3), and report 3 fails, unless Carl needs no password (4).
//
// What must always hold:
// - A connection passes on only a logon of its own, not one that it uses by these rules.
// - The pool isn't locked while a server is asked, because a lost server may take long to answer.
#pragma once

#include "query_engine/connections/settings.h"
#include "query_engine/drivers/driver.h"

namespace varnock::engine {

class LinkPool {
public:
    // The use of a link by one connection. Several connections can share a link.
    struct Share;
    using SharePtr = std::shared_ptr<Share>;
    // The logon that a connection reads with, and the settings and report for which it was chosen.
    struct Reader {
        Settings settings;
        DWORD report;
        Settings logon;

        // Whether the logon was chosen for the same settings. Without a password, a user name from the host
        // isn't the same as an equal one from the report's file.
        bool isFor(const Settings& wanted) const {
            return settings == wanted && settings.namesReader() == wanted.namesReader();
        }
        friend bool operator==(const Reader&, const Reader&) = default;
    };
    using Connect = LinkPtr (*)(const Settings& settings);

    explicit LinkPool(Connect connect) : connect_(connect) {}

    // Adds a new link and returns a share of it. Here and in `share`, `report` is the number of the
    // connection's report, or 0 for a logon for all reports.
    SharePtr add(const Settings& settings, DWORD report, const LinkPtr& link);
    // Returns a share of an open link that the settings may use. If the server has ended that link, logs on
    // again. Returns null if the connection must log on with its own settings. Fails if the logon for all
    // reports should be used but can't be.
    SharePtr share(const Settings& settings, DWORD report, QEMatchMode mode);
    // Whether the settings would now lead to another logon or database than `former`, because they have
    // changed or another logon has become available.
    bool hasOtherReader(const Reader& former, const Settings& settings, QEMatchMode mode) const;
    // Returns the share's link, or null if the link is lost or was closed, or if the settings aren't those of
    // the share.
    LinkPtr linkOf(const Share& share, const Settings& settings) const;
    static const Reader& readerOf(const Share& share);
    // Whether the share has a link that wasn't closed. The link may be lost.
    bool holdsLink(const Share& share) const;
    void close(Share& share) const;
    // Marks the share as unused. If no other share uses the link, ends its sessions, but later connections
    // may still use its logon.
    void rest(Share& share) const;
    // Closes the links that match, for all their shares. Returns false if there are none.
    bool closeMatching(const Settings& settings, QEMatchMode mode);

private:
    struct Offer {
        Settings logon;
        LinkPtr link;
    };

    SharePtr enter(const Settings& settings, DWORD report, const Offer& by);
    std::vector<SharePtr> liveShares() const;
    // Returns the newest logon for all reports to the same database and, if the host has named a user, for
    // this user; otherwise null. It may lack other settings. Settings with a password need no other logon.
    SharePtr lastForAll(const Settings& settings, DWORD report) const;
    // Returns the links that the settings may use, all with the same logon.
    std::vector<Offer> offersFor(const Settings& settings, DWORD report, QEMatchMode mode) const;
    // Logs on again and gives the new link to all connections that share the lost one.
    LinkPtr replaceLost(const Offer& lost);

    const Connect connect_;
    mutable std::mutex lock_;
    std::vector<std::weak_ptr<Share>> shares_;
};

}  // namespace varnock::engine
