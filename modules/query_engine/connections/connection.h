// The engine's connections; the library has no others.
#pragma once

#include <atomic>

#include "query_engine/connections/link_pool.h"
#include "query_engine/failure.h"

namespace varnock::engine {

class Connection final : public QEConnection {
public:
    explicit Connection(std::shared_ptr<LinkPool> pool) : pool_(std::move(pool)) {}
    static Connection& of(QEConnection& connection) { return static_cast<Connection&>(connection); }
    static const Connection& of(const QEConnection& connection) {
        return static_cast<const Connection&>(connection);
    }

    const Settings& settings() const;
    // Fails unless it is open.
    LinkPtr link() const;
    bool shareMatchingLink(QEMatchMode mode);

    CString driverName() const override { return driverName_; }
    void setDriverName(TextView name) override;
    CString descriptiveName() const override;
    CString databaseText() const override { return settings().source; }
    bool isFileConnection() const override;

    QEPropertySet& properties() override { return *properties_; }
    CString connectionString() const override;
    HRESULT setConnectionString(TextView text) override;
    DWORD report() const override { return report_; }
    void setReport(DWORD number) override { report_ = number; }
    void setReportFolder(TextView folder) override { reportFolder_ = folder; }
    QEPropertySetPtr dialogProperties() const override;
    QEPropertySetPtr handleLogonRequest(DWORD handler, TextView message, QEPropertySet& dialogSet) override;
    HRESULT getInformation(TextView name, bool& value) override;
    HRESULT quoteName(TextView name, CString& quoted) override;

    HRESULT open() override;
    void close() override {
        if (share_) pool_->close(*share_);
    }
    void rest() override {
        if (share_) pool_->rest(*share_);
    }
    bool isOpen() const override {
        if (settings().kind == DriverKind::hostRows) return true;
        const LinkPtr link = openLink();
        return link && link->isCurrent();
    }
    bool holdsLogon() const override {
        return settings().kind == DriverKind::odbc ? share_ && pool_->holdsLink(*share_) : isOpen();
    }
    bool namesReader() const override { return settings().namesReader(); }
    // It has read records.
    void noteReader();
    std::optional<CString> readerName() const override;
    DWORD readersNumber() const override { return kept_.number; }
    void takeReadersOf(const QEConnection& other) override { kept_ = of(other).kept_; }
    bool hasReadersOf(const QEConnection& former, QEMatchMode mode) const override;
    bool closeForNextReader(QEMatchMode mode, bool holdsRecords) override;
    bool hasSamePlace(const QEConnection& other) const override;
    bool hasSameDatabase(const QEConnection& other) const override;
    bool hasSameLogon(const QEConnection& other) const override {
        return settings().hasSameLogon(of(other).settings());
    }

    HRESULT listTables(std::vector<QETablePtr>& tables) override;
    HRESULT findTable(TextView name, QETableKind wanted, QETablePtr& table) override;
    HRESULT createCommand(TextView name, TextView text, QETablePtr& table) override;
    HRESULT createTableFromRows(TextView name, IDispatch& rows, QETablePtr& table) override;
    HRESULT checkTable(QETable& table, const QEArguments& arguments, QETableChanges& changes) override;

private:
    static DWORD nextNumber() {
        static std::atomic<DWORD> last;
        return ++last;
    }
    LinkPtr openLink() const { return share_ ? pool_->linkOf(*share_, settings()) : nullptr; }
    QETablePtr makeTable(const CatalogueEntry& entry);
    // Whether `resolved_` still holds.
    bool isResolved() const;

    std::shared_ptr<LinkPool> pool_;
    CString driverName_;
    CString reportFolder_;
    DWORD report_ = 0;
    const QEPropertySetPtr properties_{new QEPropertySet};
    LinkPool::SharePtr share_;
    // Whose records may be kept, whoever has looked at the tables since.
    struct Kept {
        DWORD number = nextNumber();
        // Mostly one.
        std::vector<LinkPool::Reader> readers;
        // Perhaps still: a search or a failed run leaves them there.
        bool areOfFile = false;
    } kept_;

    // Resolving may have to look into a file, so it is done again only when what it starts from has changed.
    mutable std::vector<Setting> resolvedFrom_;
    mutable Settings resolved_;
    // Once it is there, the settings are others.
    mutable CString missingFile_;
    // Why a file couldn't be looked into.
    mutable std::optional<Failure> unresolved_;
};

LinkPtr connectTo(const Settings& settings);
// The link on which the table's rows are.
LinkPtr linkOfTable(const QETable& table);

}  // namespace varnock::engine
