#include "database/engine/session_cache.h"

#include "database/engine/engine_errors.h"
#include "database/engine/engine_version.h"
#include "foundation/threads/thread_context.h"
#include "platform/modules/loader.h"

namespace varnock {

namespace {

// Returns null if the module is missing. Never unloads the module, because any thread may still have objects
// from it.
QueryEngineEntry* queryEngineEntry(const CString& path) {
    static std::mutex lock;
    static LoadedModule& module = *new LoadedModule;
    const std::lock_guard hold(lock);
    if (!module) module = LoadedModule(path);
    return module ? module.entry<QueryEngineEntry>(queryEngineEntryName) : nullptr;
}

}  // namespace

ErrorNumber createQueryEngine(QEEnginePtr& engine) {
    const CString path = currentInstanceFolder() + u"query_engine.dll";
    QueryEngineEntry* const create = queryEngineEntry(path);
    engine = QEEnginePtr::adopt(create ? create(queryEngineVersion) : nullptr);
    if (engine) return errors::none;
    const CString reason = u"\"" + moduleFilePath(path) +
                           u"\" can't be loaded. It needs the libraries of SQLite and unixODBC. "
                           u"If Varnock was updated, restart the program.";
    return setError(errors::engineNotCreated, setError(errors::engineError, errors::none, reason));
}

ErrorNumber DBSessionCache::getQueryEngine(QEEnginePtr& engine) {
    const std::lock_guard hold(lock_);
    if (!engine_) {
        if (ErrorNumber error = createQueryEngine(engine_)) return error;
    }
    engine = engine_;
    return errors::none;
}

void DBSessionCache::registerConnection(const QEConnectionPtr& connection) {
    forgetClosedConnections();
    const std::lock_guard hold(lock_);
    if (std::ranges::find(entries_, connection, &Entry::connection) != entries_.end()) return;
    // Removes connections that the new one replaces, so that the cache doesn't grow with each report. The
    // connection of a report replaces those of closed reports. A logon for all reports replaces an earlier
    // one of the same user to the same database.
    std::erase_if(entries_, [&](const Entry& entry) {
        const QEConnection& known = *entry.connection;
        if (known.isShared() || (known.report() == 0) != (connection->report() == 0)) return false;
        return known.report() != 0 || known.isEquivalent(*connection);
    });
    entries_.push_back({connection});
}

bool DBSessionCache::hasConnections() const {
    const std::lock_guard hold(lock_);
    return !entries_.empty();
}

void DBSessionCache::markUse(const QEConnection& connection, bool acquire) {
    const std::lock_guard hold(lock_);
    for (Entry& entry : entries_) {
        if (entry.connection == &connection && (acquire || entry.uses > 0)) entry.uses += acquire ? 1 : -1;
    }
}

bool DBSessionCache::isIdle(const QEConnection& connection) const {
    const std::lock_guard hold(lock_);
    return std::ranges::any_of(
        entries_, [&](const Entry& entry) { return entry.connection == &connection && entry.uses == 0; });
}

void DBSessionCache::forgetClosedConnections() {
    const std::lock_guard hold(lock_);
    std::erase_if(entries_, [](const Entry& entry) {
        return !entry.connection->isShared() && !entry.connection->holdsLogon();
    });
}

void DBSessionCache::restUnusedConnections() {
    const std::lock_guard hold(lock_);
    for (const Entry& entry : entries_) {
        if (!entry.connection->isShared() && entry.connection->report() != 0) entry.connection->rest();
    }
}

void DBSessionCache::clear() {
    const std::lock_guard hold(lock_);
    entries_.clear();
    engine_.reset();
}

// Never destroyed, because at the end of the process the libraries of database drivers may already have
// ended.
DBSessionCache& getDBSessionCache() {
    static DBSessionCache& cache = *new DBSessionCache;
    return cache;
}

DBSessionCache* currentSessionCache() {
    if (!isPerThreadMode()) return &getDBSessionCache();
    CZThreadContext* const context = getAppThreadContext();
    return context ? &context->owned<DBSessionCache>() : nullptr;
}

ErrorNumber getSessionCache(DBSessionCache*& cache) {
    cache = currentSessionCache();
    return cache ? errors::none : setError(errors::engineNotInitialized);
}

ErrorNumber getQueryEngine(QEEnginePtr& engine) {
    DBSessionCache* cache = nullptr;
    if (ErrorNumber error = getSessionCache(cache)) return error;
    return cache->getQueryEngine(engine);
}

void releaseQueryEngineForThread() {
    if (DBSessionCache* const cache = isPerThreadMode() ? currentSessionCache() : nullptr) cache->clear();
}

void releaseSharedQueryEngine() {
    getDBSessionCache().clear();
}

}  // namespace varnock
