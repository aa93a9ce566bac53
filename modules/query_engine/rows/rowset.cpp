#include "query_engine/rows/rowset.h"

#include <future>

#include "platform/threads/thread_memory.h"
#include "query_engine/failure.h"
#include "query_engine/rows/query_plan.h"
#include "query_engine/values.h"

namespace varnock::engine {

namespace {

class Rowset final : public QERowset {
public:
    Rowset(const QEQuery& query, bool inBackground)
        : plan_(query, ValueForm::bound), limit_(query.recordLimit), row_(plan_.columns().size()) {
        if (inBackground) {
            starting_ = std::async(std::launch::async, [this, job = jobStopToken()] {
                reserveThreadMemory();
                const JobScope scope(job);
                start();
            });
        } else {
            start();
        }
    }
    ~Rowset() override {
        if (process_.isInherited()) {
            // Never destroys these objects in a forked child, because the statement runs in the parent's
            // session.
            static_cast<void>(cursor_.release());
            if (starting_.valid()) static_cast<void>(new std::future<void>(std::move(starting_)));
        }
    }

    HRESULT waitUntilReady(std::chrono::milliseconds longest) override {
        if (!starting_.valid()) return S_OK;
        if (starting_.wait_for(longest) != std::future_status::ready) return S_FALSE;
        return answering([&] { starting_.get(); });
    }

    bool selectsAsReport() const override { return plan_.selectsAsReport(); }
    bool isAtEnd() const override { return !cursor_; }
    std::span<const QEValue> row() const override { return row_; }
    HRESULT moveNext() override {
        return answering([&] {
            if (cursor_) fetch();
        });
    }
    HRESULT moveToStart() override {
        return answering([&] { start(); });
    }

private:
    void start() {
        cursor_.reset();
        cursor_ = plan_.open();
        rowsRead_ = 0;
        fetch();
    }

    // Reads the next row. Ends the statement after its last row or a failure, so that it holds no lock for
    // longer than necessary.
    void fetch() {
        std::unique_ptr<Cursor> cursor = std::move(cursor_);
        if ((limit_ != 0 && rowsRead_ == limit_) || !cursor->fetch(row_)) {
            for (QEValue& value : row_) value.kind = QEValue::Kind::null;
            return;
        }
        const QEField* column = plan_.columns().data();
        for (QEValue& value : row_) {
            convertValue(value, column->type, lengthInRows(column->type, column->length));
            ++column;
        }
        ++rowsRead_;
        cursor_ = std::move(cursor);
    }

    const ProcessMark process_;
    const QueryPlan plan_;
    const DWORD limit_;
    std::unique_ptr<Cursor> cursor_;
    std::vector<QEValue> row_;
    DWORD rowsRead_ = 0;
    std::future<void> starting_;
};

}  // namespace

std::unique_ptr<QERowset> openRows(const QEQuery& query, bool inBackground) {
    return std::make_unique<Rowset>(query, inBackground);
}

}  // namespace varnock::engine
