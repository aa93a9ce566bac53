#include "query_engine/drivers/spare_links.h"

#include <atomic>
#include <cassert>
#include <exception>
#include <unordered_map>

#include "query_engine/failure.h"

namespace varnock::engine {

namespace {

// The idle sessions of a logon, and the function that creates more.
class Sessions {
public:
    explicit Sessions(LinkMaker make) : make_(std::move(make)) {
        // Reserves the memory now, because destructors return links and must not fail.
        idle_.reserve(maxIdle);
    }

    LinkPtr take() {
        ++lent_;
        try {
            LinkPtr link = takeIdle();
            return link ? link : make_();
        } catch (...) {
            --lent_;
            throw;
        }
    }
    void giveBack(LinkPtr link) noexcept {
        assert(lent_ > 0);
        keep(std::move(link));
        --lent_;
    }
    // Removes a link for good: it isn't given back.
    LinkPtr takeAway() {
        LinkPtr link = take();
        --lent_;
        return link;
    }
    // Whether there is a live session. Doesn't test one if any is in use, because its statement will notice a
    // lost server.
    bool hasLive() {
        if (lent_ > 0) return true;
        LinkPtr link = takeIdle();
        const bool isThere = link != nullptr;
        keep(std::move(link));
        return isThere;
    }
    bool canLogOn() {
        try {
            keep(make_());
            return true;
        } catch (const Failure&) {
            return false;
        }
    }
    void keep(LinkPtr link) noexcept {
        const std::lock_guard hold(lock_);
        if (link && idle_.size() < maxIdle) idle_.push_back(std::move(link));
    }
    void logOffIdle() noexcept {
        while (takeLast()) {
        }
    }

private:
    // Takes the link that was given back last, because it is the most likely to be alive and to know its
    // dialect already. Returns null if no idle link is alive.
    LinkPtr takeIdle() {
        LinkPtr link = takeLast();
        while (link && !link->isAlive()) link = takeLast();
        return link;
    }
    LinkPtr takeLast() noexcept {
        const std::lock_guard hold(lock_);
        if (idle_.empty()) return nullptr;
        LinkPtr link = std::move(idle_.back());
        idle_.pop_back();
        return link;
    }

    // Sessions beyond this number are logged off after use, because servers accept a limited number of
    // connections.
    static constexpr std::size_t maxIdle = 8;

    const LinkMaker make_;
    std::mutex lock_;
    std::vector<LinkPtr> idle_;
    std::atomic<int> lent_ = 0;
};

// The sessions and links that all reports with the same logon share.
struct Logon {
    explicit Logon(LinkMaker make) : sessions(std::move(make)) {}

    Sessions sessions;
    std::mutex lock;
    std::unordered_map<DWORD, std::weak_ptr<Link>> links;  // by the numbers of their reports
    std::atomic<int> awake = 0;                            // how many of the links are in use
};

class LinkWithSpares final : public Link {
public:
    explicit LinkWithSpares(std::shared_ptr<Logon> logon) : logon_(std::move(logon)) { wake(); }
    ~LinkWithSpares() override { LinkWithSpares::rest(); }

    // Ends this report's own idle sessions and, once no report uses the logon, also the shared ones.
    void rest() override {
        if (isAwake_.exchange(false)) --logon_->awake;
        ofAuthor_.logOffIdle();
        if (logon_->awake == 0) logon_->sessions.logOffIdle();
    }
    LinkPtr forReport(DWORD number) override {
        const std::lock_guard hold(logon_->lock);
        std::erase_if(logon_->links, [](const auto& one) { return one.second.expired(); });
        std::weak_ptr<Link>& known = logon_->links[number];
        LinkPtr link = known.lock();
        if (!link) known = link = makeForThisProcess<LinkWithSpares>(logon_);
        static_cast<LinkWithSpares&>(*link).wake();
        return link;
    }

    std::shared_ptr<const Dialect> dialect() override { return Loan(*this)->dialect(); }
    std::vector<CatalogueEntry> listTables() override { return Loan(*this)->listTables(); }
    std::optional<CatalogueEntry> findTable(TextView schema, TextView name, QETableKind wanted) override {
        return Loan(*this)->findTable(schema, name, wanted);
    }
    std::vector<QEParameter> describeParameters(const CatalogueEntry& procedure) override {
        return Loan(*this)->describeParameters(procedure);
    }
    std::vector<QEField> describe(const Sql& statement, const QETable* known) override {
        return Loan(*this, statement.isOfAuthor)->describe(statement, known);
    }
    bool ignoresCase(const Sql& statement, TextView column) override {
        return Loan(*this, statement.isOfAuthor)->ignoresCase(statement, column);
    }
    CString collationFor(const QELink& link) override { return Loan(*this)->collationFor(link); }
    std::unique_ptr<Cursor> open(const Request& request) override {
        return std::make_unique<Rows>(std::static_pointer_cast<LinkWithSpares>(shared_from_this()), request);
    }

private:
    void wake() noexcept {
        if (!isAwake_.exchange(true)) ++logon_->awake;
    }

    // A borrowed session, which no other statement uses until it is given back.
    class Loan {
    public:
        explicit Loan(LinkWithSpares& owner, bool isForAuthor = false)
            : sessions_(isForAuthor ? owner.ofAuthor_ : owner.logon_->sessions), link_(sessions_.take()) {}
        // Drops the link of a failed statement: the connection may be lost, and some drivers leave an answer
        // there that the next statement would read.
        ~Loan() {
            const bool hasFailed = std::uncaught_exceptions() > exceptionsBefore_;
            sessions_.giveBack(hasFailed ? nullptr : std::move(link_));
        }
        Loan(const Loan&) = delete;
        Loan& operator=(const Loan&) = delete;
        Link* operator->() const noexcept { return link_.get(); }

    private:
        Sessions& sessions_;
        LinkPtr link_;
        const int exceptionsBefore_ = std::uncaught_exceptions();
    };

    class Rows final : public Cursor {
    public:
        Rows(std::shared_ptr<LinkWithSpares> owner, const Request& request)
            : owner_(std::move(owner)),
              loan_(*owner_, request.statement.isOfAuthor),
              rows_(loan_->open(request)) {}
        bool fetch(std::span<QEValue> row) override { return rows_->fetch(row); }

    private:
        std::shared_ptr<LinkWithSpares> owner_;
        Loan loan_;
        std::unique_ptr<Cursor> rows_;
    };

    bool isThere() const override {
        return ofAuthor_.hasLive() || logon_->sessions.hasLive() || logon_->sessions.canLogOn();
    }

    const std::shared_ptr<Logon> logon_;
    std::atomic<bool> isAwake_ = false;
    mutable Sessions ofAuthor_{[this] { return logon_->sessions.takeAway(); }};
};

}  // namespace

LinkPtr linkWithSpares(LinkPtr first, LinkMaker make) {
    const auto logon = std::make_shared<Logon>(std::move(make));
    logon->sessions.keep(std::move(first));
    return makeForThisProcess<LinkWithSpares>(std::move(logon));
}

}  // namespace varnock::engine
