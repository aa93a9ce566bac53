#include "platform/printing/pdf_target.h"

#include <cairo-pdf.h>
#include <unistd.h>

#include "platform/files/native_path.h"
#include "platform/files/replacement_file.h"
#include "platform/text/code_page.h"

namespace varnock {

struct PdfTarget::Job {
    CString title;
    ReplacementFile file;
    bool failed = false;

    static cairo_status_t write(void* job, const unsigned char* bytes, unsigned count) {
        auto& self = *static_cast<Job*>(job);
        while (count > 0) {
            const ssize_t written = ::write(self.file.descriptor(), bytes, count);
            if (written < 0 && errno == EINTR) continue;
            if (written <= 0) {
                self.failed = true;
                return CAIRO_STATUS_WRITE_ERROR;
            }
            bytes += written;
            count -= static_cast<unsigned>(written);
        }
        return CAIRO_STATUS_SUCCESS;
    }
};

namespace {

constexpr double pointsPerInch = 72;

}  // namespace

PdfTarget::PdfTarget(const DeviceInfo& device, Delivery delivery)
    : CairoTarget(device.dotsPerInch.cx), device_(device), delivery_(std::move(delivery)) {}

PdfTarget::~PdfTarget() {
    abortJob();
}

bool PdfTarget::startJob(TextView title, TextView outputFile) {
    if (surface_ || (outputFile.empty() && !delivery_)) return false;
    auto job = std::make_unique<Job>();
    job->title = title;
    const int error = outputFile.empty() ? job->file.createTemporary()
                                         : job->file.create(behindLinks(nativePath(outputFile)));
    if (error) return false;
    const SIZE dots = device_.dotsPerInch;
    surface_ = cairo_pdf_surface_create_for_stream(&Job::write, job.get(),
                                                   pointsPerInch * device_.physicalSize.cx / dots.cx,
                                                   pointsPerInch * device_.physicalSize.cy / dots.cy);
    job_ = std::move(job);
    cairo_pdf_surface_set_metadata(surface_, CAIRO_PDF_METADATA_TITLE, toUtf8(title).c_str());
    // Pictures with more than a screen's detail keep it.
    cairo_surface_set_fallback_resolution(surface_, dots.cx, dots.cy);
    if (cairo_surface_status(surface_) == CAIRO_STATUS_SUCCESS) return true;
    abortJob();
    return false;
}

bool PdfTarget::startPage() {
    if (!surface_ || onPage_) return false;
    setSurface(cairo_surface_reference(surface_), pointsPerInch / device_.dotsPerInch.cx,
               device_.printableOffset);
    onPage_ = true;
    return true;
}

bool PdfTarget::endPage() {
    if (!onPage_) return false;
    onPage_ = false;
    setSurface(nullptr);
    cairo_surface_show_page(surface_);
    return cairo_surface_status(surface_) == CAIRO_STATUS_SUCCESS;
}

bool PdfTarget::finish() {
    if (!surface_) return false;
    if (onPage_) endPage();
    cairo_surface_finish(surface_);
    const bool sound = cairo_surface_status(surface_) == CAIRO_STATUS_SUCCESS && !job_->failed;
    cairo_surface_destroy(std::exchange(surface_, nullptr));
    return sound;
}

bool PdfTarget::endJob() {
    if (!finish()) {
        job_.reset();
        return false;
    }
    const std::unique_ptr<Job> job = std::move(job_);
    return job->file.target().empty() ? delivery_(job->title, job->file.descriptor())
                                      : job->file.replaceTarget() == 0;
}

bool PdfTarget::abortJob() {
    const bool hadJob = surface_ != nullptr;
    finish();
    job_.reset();
    return hadJob;
}

}  // namespace varnock
