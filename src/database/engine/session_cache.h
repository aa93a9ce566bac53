// A cache of the query engine and of connections that remain after their reports are closed, so that later
// reports need no logon. There is one cache for the process or, in thread-safe mode, one for each thread.
#pragma once

#include <mutex>

#include "database/engine/query_engine.h"
#include "foundation/errors/error_number.h"

namespace varnock {

class DBSessionCache {
public:
    // Creates the engine on first use.
    ErrorNumber getQueryEngine(QEEnginePtr& engine);

    void registerConnection(const QEConnectionPtr& connection);
    bool hasConnections() const;
    // Counts the users of a connection. Ignores connections that aren't registered, for which `isIdle` is
    // always false.
    void markUse(const QEConnection& connection, bool acquire);
    bool isIdle(const QEConnection& connection) const;
    // Removes closed connections that no report uses.
    void forgetClosedConnections();
    // Called when a report has closed. Ends the sessions of its connections, but keeps their last logon.
    void restUnusedConnections();
    void clear();

private:
    struct Entry {
        QEConnectionPtr connection;
        DWORD uses = 0;
    };

    mutable std::mutex lock_;
    QEEnginePtr engine_;
    std::vector<Entry> entries_;
};

// Returns the cache of the process. `currentSessionCache` returns the same cache, except in thread-safe mode:
// then it returns the calling thread's own, or null if the thread has no `CZThreadContext`.
DBSessionCache& getDBSessionCache();
DBSessionCache* currentSessionCache();
ErrorNumber getSessionCache(DBSessionCache*& cache);
ErrorNumber getQueryEngine(QEEnginePtr& engine);

// Creates an engine. Loads its module from the library's folder if necessary.
ErrorNumber createQueryEngine(QEEnginePtr& engine);
// Called when the last application object of a thread is deleted. `releaseSharedQueryEngine` is called when
// the last one of the process is deleted.
void releaseQueryEngineForThread();
void releaseSharedQueryEngine();

}  // namespace varnock
