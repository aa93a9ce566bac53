// Print jobs as PDF files.
#pragma once

#include <functional>

#include "platform/drawing/cairo_target.h"
#include "platform/drawing/device_context.h"

namespace varnock {

// A file stands under its name only once the job has ended well; until then an older one stays there.
class PdfTarget final : public CairoTarget {
public:
    // Gives the finished document, an open file, to a printer; false when that doesn't take it.
    using Delivery = std::function<bool(TextView title, int document)>;

    // Jobs without an output file are delivered; there are none without a delivery.
    explicit PdfTarget(const DeviceInfo& device, Delivery delivery = {});
    ~PdfTarget() override;

    bool startJob(TextView title, TextView outputFile) override;
    bool startPage() override;
    bool endPage() override;
    bool endJob() override;
    bool abortJob() override;

private:
    struct Job;

    // Everything is written, or given up.
    bool finish();

    DeviceInfo device_;
    Delivery delivery_;
    std::unique_ptr<Job> job_;
    _cairo_surface* surface_ = nullptr;
    bool onPage_ = false;
};

}  // namespace varnock
