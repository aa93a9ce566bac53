#include "platform/pdf/pdf_target.h"

#include "platform/files/native_path.h"
#include "platform/files/replacement_file.h"
#include "platform/pdf/pdf_page.h"

namespace varnock {

using pdf::Reference;
using pdf::Syntax;

// A print job. Its pages are grouped on branches of one root, so that PDF viewers find a page without reading
// all.
class PdfTarget::Job {
public:
    Job(const DeviceInfo& device, TextView jobTitle, ReplacementFile output)
        : title(jobTitle), file(std::move(output)), device_(device) {}

    void startPage() { page.emplace(device_, fonts_, pictures_, lastStreamSize_ + lastStreamSize_ / 8); }
    bool endPage();
    bool finish();

    const CString title;
    ReplacementFile file;

private:
    static constexpr std::size_t pagesOnBranch = 128;

    void endBranch();

    const DeviceInfo& device_;
    pdf::File objects_{file};
    pdf::Fonts fonts_;
    pdf::Pictures pictures_{objects_};
    const Reference root_ = objects_.reserve();
    const Reference fontNames_ = objects_.reserve();
    std::vector<Reference> branches_;
    std::vector<Reference> leaves_;  // pages on the last branch
    std::size_t pageCount_ = 0;
    std::size_t lastStreamSize_ = 0;

public:
    std::optional<pdf::Page> page;
};

bool PdfTarget::Job::endPage() {
    if (leaves_.empty()) branches_.push_back(objects_.reserve());
    const Reference contents = objects_.reserve();
    Syntax stream = page->finish();
    lastStreamSize_ = stream.size();
    objects_.putStream(contents, {}, std::move(stream), pdf::File::Packing::fast);
    Syntax leaf;
    leaf << "<</Type/Page/Parent " << branches_.back() << "/Contents " << contents << "/Resources<</Font "
         << fontNames_;
    page->addResources(leaf);
    leaf << ">>";
    page->addLinks(leaf, objects_);
    leaf << ">>";
    page.reset();
    objects_.put(leaves_.emplace_back(objects_.reserve()), std::move(leaf));
    ++pageCount_;
    if (leaves_.size() == pagesOnBranch) endBranch();
    return !objects_.hasFailed();
}

void PdfTarget::Job::endBranch() {
    Syntax branch;
    branch << "<</Type/Pages/Parent " << root_ << "/Count " << leaves_.size() << "/Kids[";
    for (const Reference leaf : leaves_) branch << leaf;
    branch << "]>>";
    objects_.put(branches_.back(), std::move(branch));
    leaves_.clear();
}

bool PdfTarget::Job::finish() {
    // Adds an empty page if there is none, because PDF viewers refuse a file without pages.
    if (pageCount_ == 0 && !page) startPage();
    if (page) endPage();
    if (!leaves_.empty()) endBranch();
    if (!fonts_.write(objects_, fontNames_)) return false;

    Syntax root;
    root << "<</Type/Pages/MediaBox[0 0 " << 72.0 * device_.physicalSize.cx / device_.dotsPerInch.cx
         << 72.0 * device_.physicalSize.cy / device_.dotsPerInch.cy << "]/Count " << pageCount_ << "/Kids[";
    for (const Reference branch : branches_) root << branch;
    root << "]>>";
    objects_.put(root_, std::move(root));

    const Reference catalogue = objects_.reserve();
    objects_.put(catalogue, std::move(Syntax() << "<</Type/Catalog/Pages " << root_ << ">>"));
    const Reference information = objects_.reserve();
    Syntax about;
    about << "<</Producer(Varnock)";
    if (!title.empty()) (about << "/Title").addText(title);
    about << ">>";
    objects_.put(information, std::move(about));
    return objects_.finish(catalogue, information);
}

PdfTarget::PdfTarget(const DeviceInfo& device, Delivery delivery)
    : device_(device), delivery_(std::move(delivery)) {}

PdfTarget::~PdfTarget() = default;

DrawTarget* PdfTarget::page() noexcept {
    return job_ && job_->page ? &*job_->page : nullptr;
}

void PdfTarget::setClip(const Clip& clip) {
    if (DrawTarget* target = page()) target->setClip(clip);
}

void PdfTarget::fill(const Path& path, FillMode mode, const Brush& brush, POINT brushOrigin) {
    if (DrawTarget* target = page()) target->fill(path, mode, brush, brushOrigin);
}

void PdfTarget::stroke(const Path& path, const Pen& pen, double miterLimit) {
    if (DrawTarget* target = page()) target->stroke(path, pen, miterLimit);
}

void PdfTarget::drawGlyphs(const ScaledFont& font, PathPoint start, const GlyphRun& run, COLORREF colour) {
    if (DrawTarget* target = page()) target->drawGlyphs(font, start, run, colour);
}

bool PdfTarget::drawPlainText(const ScaledFont& font, PathPoint anchor, bool endsAtAnchor, TextView text,
                              COLORREF colour) {
    DrawTarget* const target = page();
    return target && target->drawPlainText(font, anchor, endsAtAnchor, text, colour);
}

void PdfTarget::drawBitmap(const Bitmap& bitmap, const RECT& source, const RECT& area, StretchMode mode,
                           Blend blend) {
    if (DrawTarget* target = page()) target->drawBitmap(bitmap, source, area, mode, blend);
}

void PdfTarget::addLink(const RECT& area, TextView address) {
    if (DrawTarget* target = page()) target->addLink(area, address);
}

bool PdfTarget::startJob(TextView title, TextView outputFile) {
    if (job_ || (outputFile.empty() && !delivery_)) return false;
    ReplacementFile file;
    if (outputFile.empty() ? file.createTemporary() : file.create(nativePath(outputFile))) return false;
    job_ = std::make_unique<Job>(device_, title, std::move(file));
    return true;
}

bool PdfTarget::startPage() {
    if (!job_ || page()) return false;
    job_->startPage();
    return true;
}

bool PdfTarget::endPage() {
    return page() && job_->endPage();
}

bool PdfTarget::endJob() {
    const std::unique_ptr<Job> job = std::move(job_);
    if (!job || !job->finish()) return false;
    return job->file.target().empty() ? delivery_(job->title, job->file.descriptor())
                                      : job->file.replaceTarget() == 0;
}

bool PdfTarget::abortJob() {
    return std::exchange(job_, nullptr) != nullptr;
}

}  // namespace varnock
