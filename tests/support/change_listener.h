// Calls a function for each change of a report until it is destroyed. Registers like a host's event sink.
#pragma once

#include <gtest/gtest.h>
#include <varnock.h>

#include <functional>

#include "platform/com/interface_object.h"

namespace varnock {

class ChangeListener {
public:
    using Hear = std::function<void(LONG hint)>;

    ChangeListener(const host::Report& report, Hear hear) {
        const CountedPtr<Sink> sink(new Sink);
        sink->hear = std::move(hear);
        throwIfFailed(report.as<IConnectionPointContainer>()->FindConnectionPoint(IReportChangeSink::iid,
                                                                                  point_.out()));
        throwIfFailed(point_->Advise(sink.get(), &connection_));
    }
    ~ChangeListener() { EXPECT_EQ(point_->Unadvise(connection_), S_OK); }
    ChangeListener(const ChangeListener&) = delete;
    ChangeListener& operator=(const ChangeListener&) = delete;

private:
    struct Sink : InterfaceObject<IReportChangeSink> {
        HRESULT OnChange(LONG hint, IUnknown*) override {
            hear(hint);
            return S_OK;
        }
        Hear hear;
    };

    CountedPtr<IConnectionPoint> point_;
    DWORD connection_ = 0;
};

}  // namespace varnock
