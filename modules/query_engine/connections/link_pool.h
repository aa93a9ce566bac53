// The live links of one engine, and who has a share of them. A link ends with its last share and cursor.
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

    SharePtr add(const Settings& settings, LinkPtr link);
    // None when no open link matches. A lost link is opened anew if the settings lack its logon.
    SharePtr share(const Settings& settings, QEMatchMode mode);
    // None once the link is lost or was closed for all, and for settings other than those of the share.
    LinkPtr linkOf(const Share& share, const Settings& settings) const;
    // Until the link is closed for all; it may be lost.
    bool holdsLink(const Share& share) const;
    // Ends all shares of the links that match; false when there are none.
    bool closeMatching(const Settings& settings, QEMatchMode mode);

private:
    SharePtr enter(const Settings& settings, LinkPtr link, bool ownsLogon);
    std::vector<SharePtr> liveShares();
    // Logs on again; none when that fails.
    LinkPtr replaceLost(const Settings& settings, const LinkPtr& lost);

    const Connect connect_;
    mutable std::mutex lock_;
    std::vector<std::weak_ptr<Share>> shares_;
};

}  // namespace varnock::engine
