// A scope that turns off cancel polling, so that no host code runs while saved data is read.
#pragma once

#include "model/document/report_document.h"

namespace varnock {

class CancelPollingOff {
public:
    explicit CancelPollingOff(RDReportDocument& root) : root_(root), wasOn_(root.isCancelPollingEnabled()) {
        root.setCancelPollingEnabled(false);
    }
    ~CancelPollingOff() { root_.setCancelPollingEnabled(wasOn_); }

private:
    RDReportDocument& root_;
    bool wasOn_;
};

}  // namespace varnock
