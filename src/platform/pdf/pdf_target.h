// Print jobs as PDF files. Each page is written when it ends, so a job of any length needs little memory.
#pragma once

#include <functional>

#include "platform/drawing/device_context.h"
#include "platform/drawing/draw_target.h"

namespace varnock {

// A target that writes print jobs as PDF files. A file gets its name only after the job has succeeded; until
// then, an older file of that name stays. Drawing outside a page is ignored.
class PdfTarget final : public DrawTarget {
public:
    // Sends the finished document, an open file, to a printer. Returns false if the printer doesn't accept
    // it.
    using Delivery = std::function<bool(TextView title, int document)>;

    // Jobs without an output file are passed to `delivery`, or can't start if it is empty.
    explicit PdfTarget(const DeviceInfo& device, Delivery delivery = {});
    ~PdfTarget() override;

    void setClip(const Clip& clip) override;
    void fill(const Path& path, FillMode mode, const Brush& brush, POINT brushOrigin) override;
    void stroke(const Path& path, const Pen& pen, double miterLimit) override;
    void drawGlyphs(const ScaledFont& font, PathPoint start, const GlyphRun& run, COLORREF colour) override;
    bool drawPlainText(const ScaledFont& font, PathPoint anchor, bool endsAtAnchor, TextView text,
                       COLORREF colour) override;
    void drawBitmap(const Bitmap& bitmap, const RECT& source, const RECT& target, StretchMode mode,
                    Blend blend) override;
    void addLink(const RECT& area, TextView address) override;

    bool startJob(TextView title, TextView outputFile) override;
    bool startPage() override;
    bool endPage() override;
    bool endJob() override;
    bool abortJob() override;

private:
    class Job;

    DrawTarget* page() noexcept;

    DeviceInfo device_;
    Delivery delivery_;
    std::unique_ptr<Job> job_;
};

}  // namespace varnock
