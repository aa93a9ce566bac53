#include "query_engine/drivers/spare_links.h"

#include <atomic>
#include <exception>

#include "query_engine/failure.h"

namespace varnock::engine {

namespace {

class LinkWithSpares final : public Link {
public:
    LinkWithSpares(LinkPtr first, LinkMaker make) : make_(std::move(make)) {
        idle_.push_back(std::move(first));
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
        return Loan(*this)->describe(statement, known);
    }
    std::unique_ptr<Cursor> open(const Request& request) override {
        return std::make_unique<Rows>(std::static_pointer_cast<LinkWithSpares>(shared_from_this()), request);
    }

private:
    // A link that nobody else uses meanwhile.
    class Loan {
    public:
        explicit Loan(LinkWithSpares& owner) : owner_(owner), link_(owner.take()) {}
        // Nobody gets the link of a statement that has failed: the connection may be lost, and some drivers
        // leave an answer for the next statement to read.
        ~Loan() {
            const bool hasFailed = std::uncaught_exceptions() > exceptionsBefore_;
            owner_.giveBack(hasFailed ? nullptr : std::move(link_));
        }
        Loan(const Loan&) = delete;
        Loan& operator=(const Loan&) = delete;
        Link* operator->() const noexcept { return link_.get(); }

    private:
        LinkWithSpares& owner_;
        LinkPtr link_;
        const int exceptionsBefore_ = std::uncaught_exceptions();
    };

    class Rows final : public Cursor {
    public:
        Rows(std::shared_ptr<LinkWithSpares> owner, const Request& request)
            : owner_(std::move(owner)), loan_(*owner_), rows_(loan_->open(request)) {}
        bool fetch(std::span<QEValue> row) override { return rows_->fetch(row); }

    private:
        std::shared_ptr<LinkWithSpares> owner_;
        Loan loan_;
        std::unique_ptr<Cursor> rows_;
    };

    // The link that was given back last is the most likely to be alive, and knows its dialect. Logs on where
    // no link that is alive is left.
    LinkPtr take() const {
        ++lent_;
        try {
            while (LinkPtr link = takeIdle()) {
                if (link->isAlive()) return link;
            }
            return make_();
        } catch (...) {
            --lent_;
            throw;
        }
    }
    LinkPtr takeIdle() const {
        const std::lock_guard hold(lock_);
        if (idle_.empty()) {
            // Destructors give links back, and must not fail for want of room.
            idle_.reserve(mostIdle);
            return nullptr;
        }
        LinkPtr link = std::move(idle_.back());
        idle_.pop_back();
        return link;
    }
    void giveBack(LinkPtr link) const noexcept {
        const std::lock_guard hold(lock_);
        if (link && idle_.size() < mostIdle) idle_.push_back(std::move(link));
        --lent_;
    }

    // While a link is in use, its statement finds out whether the server is there.
    bool isThere() const override {
        if (lent_ > 0) return true;
        try {
            giveBack(take());
            return true;
        } catch (const Failure&) {
            return false;
        }
    }

    // Servers take a limited number of connections: what a busy moment needed beyond these is logged off.
    static constexpr std::size_t mostIdle = 8;

    const LinkMaker make_;
    mutable std::mutex lock_;
    mutable std::vector<LinkPtr> idle_;
    mutable std::atomic<int> lent_ = 0;
};

}  // namespace

LinkPtr linkWithSpares(LinkPtr first, LinkMaker make) {
    return makeForThisProcess<LinkWithSpares>(std::move(first), std::move(make));
}

}  // namespace varnock::engine
