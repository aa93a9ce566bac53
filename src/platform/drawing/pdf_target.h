// Print jobs as PDF files.
#pragma once

#include "platform/drawing/cairo_target.h"

namespace varnock {

// A file stands under its name only once the job has ended well; until then an older one stays there.
class PdfTarget final : public CairoTarget {
public:
    // The paper in device units.
    PdfTarget(SIZE dotsPerInch, SIZE paper);
    ~PdfTarget() override;

    bool startJob(TextView title, TextView outputFile) override;
    bool startPage() override;
    bool endPage() override;
    bool endJob() override;
    bool abortJob() override;

private:
    class OutputFile;

    // Everything is written, or given up.
    bool finish();

    SIZE dotsPerInch_;
    SIZE paper_;
    std::unique_ptr<OutputFile> file_;
    _cairo_surface* surface_ = nullptr;
    bool onPage_ = false;
};

}  // namespace varnock
