// The query engine and the connections that outlive their reports, so that later ones need no logon. There is
// one cache for the process, or one for each thread in the thread-safe mode.
#pragma once

#include <mutex>

#include "database/engine/query_engine.h"
#include "foundation/errors/error_number.h"

namespace varnock {

class DBSessionCache {
public:
    // Made at the first request.
    ErrorNumber getQueryEngine(QEEnginePtr& engine);

    void registerConnection(const QEConnectionPtr& connection);
    bool hasConnections() const;
    // Connections that were never registered are neither counted nor ever idle.
    void markUse(const QEConnection& connection, bool acquire);
    bool isIdle(const QEConnection& connection) const;
    // Those that are closed and belong to no report any more.
    void forgetClosedConnections();
    // A report has closed. Its last logon is kept, without a session.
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

// The cache of the process, and the one that the calling thread uses: in the thread-safe mode its own, or
// none without a `CZThreadContext`.
DBSessionCache& getDBSessionCache();
DBSessionCache* currentSessionCache();
ErrorNumber getSessionCache(DBSessionCache*& cache);
ErrorNumber getQueryEngine(QEEnginePtr& engine);

// Loads the module from the library's folder.
ErrorNumber createQueryEngine(QEEnginePtr& engine);
// The first is called when a thread's last application object ends, the second when that of the process does.
void releaseQueryEngineForThread();
void releaseSharedQueryEngine();

}  // namespace varnock
