// A connection to a database or to a host's rows. This is the only implementation of `QEConnection`, so that
// `Connection::of` can cast to it without a check.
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
    // Returns the open link. Fails if the connection isn't open.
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
    // Remembers whose logon this connection has used to read records.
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
    // Whether `resolved_` is still up to date.
    bool isResolved() const;

    std::shared_ptr<LinkPool> pool_;
    CString driverName_;
    CString reportFolder_;
    DWORD report_ = 0;
    const QEPropertySetPtr properties_{new QEPropertySet};
    LinkPool::SharePtr share_;
    // Who has read the records that the report may still have. A logon that reads no records doesn't change
    // this.
    struct Kept {
        DWORD number = nextNumber();
        // Usually just one.
        std::vector<LinkPool::Reader> readers;
        // Whether some of the report's records may still come from its file. A failed run, for example,
        // doesn't replace them.
        bool areOfFile = false;
    } kept_;

    // The driver, folder and properties from which `resolved_` was made. Resolving may have to open a file,
    // so it is repeated only if `isResolved` returns false.
    mutable std::vector<Setting> resolvedFrom_;
    mutable Settings resolved_;
    // A missing file that would change the settings if it existed; empty if there is none.
    mutable CString missingFile_;
    // Why the settings couldn't be resolved, such as a file that couldn't be read.
    mutable std::optional<Failure> unresolved_;
};

LinkPtr connectTo(const Settings& settings);
// Returns the link that provides the table's rows.
LinkPtr linkOfTable(const QETable& table);

}  // namespace varnock::engine
