#include "platform/drawing/pdf_target.h"

#include <cairo-pdf.h>
#include <fcntl.h>
#include <unistd.h>

#include <cstdio>

#include "platform/files/native_path.h"
#include "platform/text/code_page.h"

namespace varnock {

// Written beside its place and moved there in the end.
class PdfTarget::OutputFile {
public:
    explicit OutputFile(std::string path) : path_(std::move(path)) {
        static std::atomic<unsigned> number{0};
        temporary_ = path_ + "." + std::to_string(::getpid()) + "-" + std::to_string(++number) + ".part";
        descriptor_ = ::open(temporary_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    }
    ~OutputFile() {
        if (descriptor_ < 0) return;
        ::close(descriptor_);
        if (!kept_) ::unlink(temporary_.c_str());
    }
    OutputFile(const OutputFile&) = delete;
    OutputFile& operator=(const OutputFile&) = delete;

    bool isOpen() const { return descriptor_ >= 0; }

    static cairo_status_t write(void* file, const unsigned char* bytes, unsigned count) {
        auto& self = *static_cast<OutputFile*>(file);
        while (count > 0) {
            const ssize_t written = ::write(self.descriptor_, bytes, count);
            if (written < 0 && errno == EINTR) continue;
            if (written <= 0) {
                self.failed_ = true;
                return CAIRO_STATUS_WRITE_ERROR;
            }
            bytes += written;
            count -= static_cast<unsigned>(written);
        }
        return CAIRO_STATUS_SUCCESS;
    }

    bool keep() {
        kept_ = !failed_ && ::fsync(descriptor_) == 0 && std::rename(temporary_.c_str(), path_.c_str()) == 0;
        return kept_;
    }

private:
    std::string path_;
    std::string temporary_;
    int descriptor_;
    bool failed_ = false;
    bool kept_ = false;
};

namespace {

constexpr double pointsPerInch = 72;

}  // namespace

PdfTarget::PdfTarget(SIZE dotsPerInch, SIZE paper)
    : CairoTarget(dotsPerInch.cx), dotsPerInch_(dotsPerInch), paper_(paper) {}

PdfTarget::~PdfTarget() {
    abortJob();
}

bool PdfTarget::startJob(TextView title, TextView outputFile) {
    if (surface_ || outputFile.empty()) return false;
    auto file = std::make_unique<OutputFile>(nativePath(outputFile));
    if (!file->isOpen()) return false;
    surface_ = cairo_pdf_surface_create_for_stream(&OutputFile::write, file.get(),
                                                   pointsPerInch * paper_.cx / dotsPerInch_.cx,
                                                   pointsPerInch * paper_.cy / dotsPerInch_.cy);
    file_ = std::move(file);
    cairo_pdf_surface_set_metadata(surface_, CAIRO_PDF_METADATA_TITLE, toUtf8(title).c_str());
    // Pictures with more than a screen's detail keep it.
    cairo_surface_set_fallback_resolution(surface_, dotsPerInch_.cx, dotsPerInch_.cy);
    return cairo_surface_status(surface_) == CAIRO_STATUS_SUCCESS;
}

bool PdfTarget::startPage() {
    if (!surface_ || onPage_) return false;
    setSurface(cairo_surface_reference(surface_), pointsPerInch / dotsPerInch_.cx);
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
    const bool sound = cairo_surface_status(surface_) == CAIRO_STATUS_SUCCESS;
    cairo_surface_destroy(std::exchange(surface_, nullptr));
    return sound;
}

bool PdfTarget::endJob() {
    const bool kept = finish() && file_->keep();
    file_.reset();
    return kept;
}

bool PdfTarget::abortJob() {
    const bool hadJob = surface_ != nullptr;
    finish();
    file_.reset();
    return hadJob;
}

}  // namespace varnock
