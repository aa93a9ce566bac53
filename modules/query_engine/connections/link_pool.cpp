#include "query_engine/connections/link_pool.h"

#include <algorithm>

#include "query_engine/failure.h"

namespace varnock::engine {

struct LinkPool::Share : Reader {
    LinkPtr link;
    bool isResting = false;

    // Whether the connection logged on itself. A connection that uses another one's logon doesn't pass it on.
    bool ownsLogon() const { return settings.isEquivalent(logon); }
    // Whether the `wanted` settings alone lead to the logon's user. False if the logon has further settings,
    // because they may also decide whose data is read.
    bool isOfReader(const Settings& wanted) const {
        return wanted.user == logon.user && logon.others.empty();
    }
    bool mayServe(const Settings& wanted, DWORD wantedBy, QEMatchMode mode) const {
        // A report that uses a logon for all reports takes over the logon's settings, so its own settings
        // needn't be complete.
        const bool takesSettings = report == 0 && mode == QEMatchMode::anyUser && !wanted.hasPassword();
        const bool leadsThere = takesSettings ? wanted.isWithin(logon) : wanted.hasSamePlace(logon);
        if (!ownsLogon() || !leadsThere) return false;
        if (wanted.hasSameLogon(logon)) return true;
        if (mode == QEMatchMode::sameLogon || wanted.hasPassword()) return false;
        if (!wanted.namesReader()) return wanted.user == logon.user || report == 0;
        // If the host has set a user but no password, the report may use the logon for all reports, but not
        // that of another report.
        return wanted.user == logon.user && report == 0 && wantedBy != 0;
    }
};

LinkPool::SharePtr LinkPool::enter(const Settings& settings, DWORD report, const Offer& by) {
    std::erase_if(shares_, [](const std::weak_ptr<Share>& share) { return share.expired(); });
    SharePtr share(new Share{{settings, report, by.logon}, by.link->forReport(report)});
    shares_.push_back(share);
    return share;
}

std::vector<LinkPool::SharePtr> LinkPool::liveShares() const {
    std::vector<SharePtr> live;
    for (const std::weak_ptr<Share>& known : shares_) {
        if (SharePtr share = known.lock(); share && share->link) live.push_back(std::move(share));
    }
    return live;
}

LinkPool::SharePtr LinkPool::add(const Settings& settings, DWORD report, const LinkPtr& link) {
    const std::lock_guard hold(lock_);
    return enter(settings, report, {settings, link});
}

LinkPool::SharePtr LinkPool::lastForAll(const Settings& settings, DWORD report) const {
    if (report == 0 || settings.hasPassword()) return nullptr;
    SharePtr last;
    for (const SharePtr& open : liveShares()) {
        const bool isForThem = !settings.namesReader() || settings.user == open->logon.user;
        if (open->report == 0 && open->ownsLogon() && isForThem && settings.hasSameDatabase(open->logon))
            last = open;
    }
    return last;
}

std::vector<LinkPool::Offer> LinkPool::offersFor(const Settings& settings, DWORD report,
                                                 QEMatchMode mode) const {
    const SharePtr last = lastForAll(settings, report);
    if (last && !last->mayServe(settings, report, mode)) return {};
    std::vector<SharePtr> lenders = liveShares();
    std::erase_if(lenders, [&](const SharePtr& open) { return !open->mayServe(settings, report, mode); });
    std::ranges::reverse(lenders);
    if (!settings.namesReader()) {
        std::ranges::stable_partition(lenders, [](const SharePtr& open) { return open->report == 0; });
    }
    std::vector<Offer> offers;
    for (const SharePtr& open : lenders) {
        if (open->logon.isEquivalent(lenders.front()->logon)) offers.push_back({open->logon, open->link});
    }
    return offers;
}

// Doesn't hold the lock while asking servers, because a lost server may take long to answer.
LinkPool::SharePtr LinkPool::share(const Settings& settings, DWORD report, QEMatchMode mode) {
    std::unique_lock hold(lock_);
    const std::vector<Offer> offers = offersFor(settings, report, mode);
    const SharePtr last = lastForAll(settings, report);
    hold.unlock();
    if (offers.empty()) {
        if (!last || last->isOfReader(settings)) return nullptr;
        fail(
            u"The last logon for all reports doesn't match this report's connection. Log on to the report "
            u"itself.",
            engine_result::logonFailed);
    }
    const auto live = std::ranges::find_if(
        offers, [](const Offer& one) { return one.link->isAlive() && one.link->isCurrent(); });
    Offer chosen = live == offers.end() ? offers.front() : *live;
    if (live == offers.end()) {
        if (settings.isEquivalent(chosen.logon)) return nullptr;
        try {
            chosen.link = replaceLost(chosen);
        } catch (const Failure&) {
            if (last) throw;
            return nullptr;
        }
    }
    hold.lock();
    return enter(settings, report, chosen);
}

bool LinkPool::hasOtherReader(const Reader& former, const Settings& settings, QEMatchMode mode) const {
    if (!former.isFor(settings)) return !settings.isEquivalent(former.logon);
    if (!settings.mayBeLent()) return false;
    const std::lock_guard hold(lock_);
    const std::vector<Offer> offers = offersFor(settings, former.report, mode);
    if (offers.empty()) {
        const SharePtr last = lastForAll(settings, former.report);
        return last && !(last->isOfReader(settings) && settings.isEquivalent(former.logon));
    }
    return !offers.front().logon.isEquivalent(former.logon);
}

LinkPtr LinkPool::replaceLost(const Offer& lost) {
    const LinkPtr link = connect_(lost.logon);
    const std::lock_guard hold(lock_);
    for (const SharePtr& open : liveShares()) {
        if (open->link == lost.link) open->link = link->forReport(open->report);
    }
    return link;
}

LinkPtr LinkPool::linkOf(const Share& share, const Settings& settings) const {
    LinkPtr link;
    {
        const std::lock_guard hold(lock_);
        if (share.isFor(settings)) link = share.link;
    }
    return link && link->isAlive() ? link : nullptr;
}

const LinkPool::Reader& LinkPool::readerOf(const Share& share) {
    return share;
}

bool LinkPool::holdsLink(const Share& share) const {
    const std::lock_guard hold(lock_);
    return share.link != nullptr;
}

void LinkPool::close(Share& share) const {
    LinkPtr closed;
    const std::lock_guard hold(lock_);
    closed.swap(share.link);
}

void LinkPool::rest(Share& share) const {
    LinkPtr link;
    {
        const std::lock_guard hold(lock_);
        if (share.link && share.link->keepsOthersOut()) return link.swap(share.link);
        share.isResting = true;
        // Doesn't call `liveShares`, which allocates memory: closing a report must always succeed.
        const bool isUsed = std::ranges::any_of(shares_, [&](const std::weak_ptr<Share>& known) {
            const SharePtr open = known.lock();
            return open && open->link == share.link && !open->isResting;
        });
        if (!isUsed) link = share.link;
    }
    if (link) link->rest();
}

bool LinkPool::closeMatching(const Settings& settings, QEMatchMode mode) {
    // Destroyed after the lock is released, because logging off from a lost server may take long.
    std::vector<LinkPtr> closed;
    const std::lock_guard hold(lock_);
    for (const SharePtr& open : liveShares()) {
        Settings asked = settings;
        if (!asked.hasPassword()) {
            asked.password = open->logon.password;
            asked.secrets = open->logon.secrets;
            if (mode == QEMatchMode::anyUser && asked.user.empty()) asked.user = open->logon.user;
        }
        const bool isForAll = open->report == 0 || !open->ownsLogon();
        const bool leadsThere = isForAll ? asked.isWithin(open->logon) : asked.hasSamePlace(open->logon);
        if (!leadsThere || !asked.hasSameLogon(open->logon)) continue;
        closed.push_back(std::exchange(open->link, nullptr));
    }
    return !closed.empty();
}

}  // namespace varnock::engine
