#include "query_engine/connections/link_pool.h"

#include <algorithm>

#include "query_engine/failure.h"

namespace varnock::engine {

struct LinkPool::Share {
    Settings settings;
    LinkPtr link;
    // A connection that only uses another's logon doesn't pass it on.
    bool ownsLogon;
};

LinkPool::SharePtr LinkPool::enter(const Settings& settings, LinkPtr link, bool ownsLogon) {
    std::erase_if(shares_, [](const std::weak_ptr<Share>& share) { return share.expired(); });
    auto share = std::make_shared<Share>(settings, std::move(link), ownsLogon);
    shares_.push_back(share);
    return share;
}

std::vector<LinkPool::SharePtr> LinkPool::liveShares() {
    std::vector<SharePtr> live;
    for (const std::weak_ptr<Share>& known : shares_) {
        if (SharePtr share = known.lock(); share && share->link) live.push_back(std::move(share));
    }
    return live;
}

LinkPool::SharePtr LinkPool::add(const Settings& settings, LinkPtr link) {
    const std::lock_guard hold(lock_);
    return enter(settings, std::move(link), true);
}

// No lock is held while servers are asked: one that has gone may take its time.
LinkPool::SharePtr LinkPool::share(const Settings& settings, QEMatchMode mode) {
    struct Candidate {
        Settings settings;
        LinkPtr link;
        bool isAlive = false;
    };
    std::vector<Candidate> candidates;
    {
        const std::lock_guard hold(lock_);
        for (const SharePtr& open : liveShares()) {
            if (open->ownsLogon && settings.matches(open->settings, mode))
                candidates.push_back({open->settings, open->link});
        }
    }
    for (Candidate& one : candidates) one.isAlive = one.link->isAlive() && one.link->isCurrent();
    std::ranges::stable_sort(candidates, std::greater(), [&](const Candidate& one) {
        return std::pair(one.isAlive, one.settings.user == settings.user);
    });
    LinkPtr tried;
    for (const Candidate& one : candidates) {
        const bool hasSameLogon = settings.hasSameLogon(one.settings);
        if (!one.isAlive && (hasSameLogon || one.link == tried)) continue;
        const LinkPtr link = one.isAlive ? one.link : replaceLost(one.settings, tried = one.link);
        if (!link) continue;
        const std::lock_guard hold(lock_);
        return enter(settings, link, hasSameLogon);
    }
    return nullptr;
}

LinkPtr LinkPool::replaceLost(const Settings& settings, const LinkPtr& lost) {
    LinkPtr link;
    try {
        link = connect_(settings);
    } catch (const Failure&) {
        return nullptr;
    }
    const std::lock_guard hold(lock_);
    for (const SharePtr& open : liveShares()) {
        if (open->link == lost) open->link = link;
    }
    return link;
}

LinkPtr LinkPool::linkOf(const Share& share, const Settings& settings) const {
    LinkPtr link;
    {
        const std::lock_guard hold(lock_);
        if (share.settings == settings) link = share.link;
    }
    return link && link->isAlive() ? link : nullptr;
}

bool LinkPool::holdsLink(const Share& share) const {
    const std::lock_guard hold(lock_);
    return share.link != nullptr;
}

bool LinkPool::closeMatching(const Settings& settings, QEMatchMode mode) {
    const std::lock_guard hold(lock_);
    const std::vector<SharePtr> live = liveShares();
    std::vector<LinkPtr> closed;
    for (const SharePtr& open : live) {
        Settings asked = settings;
        if (!asked.hasPassword()) {
            asked.password = open->settings.password;
            asked.secrets = open->settings.secrets;
            if (mode == QEMatchMode::anyUser && asked.user.empty()) asked.user = open->settings.user;
        }
        if (open->ownsLogon && asked.matches(open->settings, QEMatchMode::sameLogon))
            closed.push_back(open->link);
    }
    for (const SharePtr& open : live) {
        if (std::ranges::find(closed, open->link) != closed.end()) open->link.reset();
    }
    return !closed.empty();
}

}  // namespace varnock::engine
