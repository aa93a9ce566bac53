// The report of sales_report.h with pages, which tests can get as objects, as text, as page data or as a PDF
// file.
//
//     PagedSales sales(500);
//     sales.addText(u"Orders", sales.pageHeader(), {0, 0, 3000, 240});
//     std::vector<std::string> pages = sales.texts();
#pragma once

#include "fields/definitions/special_variable_field.h"
#include "format/grids/formatted_grid.h"
#include "format/jobs/job_context.h"
#include "format/jobs/paged_document.h"
#include "format/objects/formatted_field.h"
#include "format/objects/formatted_text.h"
#include "format/pages/formatted_page.h"
#include "format/subreports/formatted_subreport.h"
#include "foundation/drawing/draw_context.h"
#include "model/objects/ole_object.h"
#include "model/text/text_object.h"
#include "platform/pdf/pdf_target.h"
#include "support/conditions.h"
#include "support/sales_report.h"

namespace varnock {

using PagePtr = std::shared_ptr<const PFFormattedPage>;

inline std::string textOfPage(const PFFormattedPage& page);

// Returns the text that a field, text object or subreport shows on the page; empty for other objects.
inline std::string textOfObject(const PFFormattedReportObject& object) {
    if (!object.isVisible()) return {};
    const auto* field = dynamic_cast<const PFFormattedFieldObject*>(&object);
    const auto* text = dynamic_cast<const PFFormattedTextObject*>(&object);
    if (const FlowingText* flowing = text ? &text->flowingText() : field ? field->flowingText() : nullptr) {
        std::u16string shown;
        for (std::size_t line = flowing->lines().first; line < flowing->lines().end(); ++line)
            shown += flowing->layout()->lines()[line].text;
        return toUtf8(shown);
    }
    if (field) return toUtf8(field->getText());
    const auto* subreport = dynamic_cast<const PFFormattedInPlaceSubReportObject*>(&object);
    return subreport && subreport->subreportPage() ? "\n" + textOfPage(*subreport->subreportPage()) : "";
}

// Returns a line for each section that shows text, with "|" between its objects.
inline std::string textOfPage(const PFFormattedPage& page) {
    std::string lines;
    for (const auto& section : page.sections()) {
        std::string line;
        for (const PFFormattedReportObject* object : section->objectsInReadingOrder()) {
            const std::string text = textOfObject(*object);
            if (!text.empty()) line += (line.empty() || text.starts_with('\n') ? "" : "|") + text;
        }
        if (line.starts_with('\n')) line.erase(0, 1);
        if (!line.empty()) lines += line.ends_with('\n') ? line : line + '\n';
    }
    return lines;
}

// Adds objects to a report or subreport. A section grows if an object needs more height.
class PageDesigner : public ReportEditor {
public:
    using ReportEditor::ReportEditor;

    RDSection& pageHeader() const { return section(AreaPairKind::page, true); }
    RDSection& pageFooter() const { return section(AreaPairKind::page, false); }
    // Returns the header of a group, or the report header if `level` is 0.
    RDSection& header(LONG level) const {
        return level == 0 ? section(AreaPairKind::report, true)
                          : section(AreaPairKind::group, true, static_cast<WORD>(level - 1));
    }
    LogicalFont* font(LONG size = 200, WORD weight = normalWeight) const {
        return report().getFontCache()->getFont(u"Arial", 0, 0, {.size = size, .weight = weight});
    }
    RDFieldDefinition& special(QVSpecialVarType type) const {
        RDFieldDefinition* made = nullptr;
        EXPECT_EQ(fields().getOrCreateSpecialVarField(type, made), errors::none);
        return *made;
    }

    template <class Object>
    Object& add(std::unique_ptr<Object> object, RDSection& in, const RECT& rect) const {
        in.setHeight(std::max(in.getHeight(), rect.bottom));
        return report().insertObject(std::move(object), in, rect);
    }
    RDFieldObject& addField(RDFieldDefinition& shown, RDSection& in, const RECT& rect) const {
        return add(std::make_unique<RDFieldObject>(&in, &shown, font(), 0), in, rect);
    }
    RDTextObject& addText(const CString& text, RDSection& in, const RECT& rect) const {
        return add(std::make_unique<RDTextObject>(&in, text, font(), 0), in, rect);
    }
    RDOleObject& addPicture(const Bitmap& picture, RDSection& in, const RECT& rect) const {
        auto item = std::make_unique<RDOleItem>(edited_);
        EXPECT_TRUE(item->createFromDib(picture.toPacked()));
        return add(std::make_unique<RDOleObject>(&in, std::move(item)), in, rect);
    }
    // Deletes the section's objects and sets its height to 0.
    void clear(RDSection& cleared) const {
        while (!cleared.objects().empty()) report().deleteObject(*cleared.objects().back(), false);
        cleared.setHeight(0);
    }
    void clearAll() const {
        for (RDSection* one : report().sections()) clear(*one);
    }
    // Sets the size of the page's content by changing the margins.
    void setContentSize(SIZE size) const {
        const SIZE paper = report().page().getPrintableSize();
        report().page().setMargins({360, 360, paper.cx - 360 - size.cx, paper.cy - 360 - size.cy});
    }
};

// The pages of one group that a viewer has opened by a drill-down. Errors are thrown.
class DrillDown {
public:
    DrillDown(DSReportParametersRef& run, LONG group) {
        DSDataSourceBase* source = nullptr;
        if (run.createDrillDown(GroupPath(std::array{group}), view_) || view_->prepareDataSource(source))
            throw std::runtime_error(lastErrorChain());
        job_ = std::make_unique<ExportPageJobContext>(*source, &view_->parameters());
    }

    PagePtr page(DWORD number) const {
        PagePtr made;
        if (job_->getPage(number, made)) throw std::runtime_error(lastErrorChain());
        return made;
    }

private:
    std::unique_ptr<DSReportParametersRef> view_;
    std::unique_ptr<ExportPageJobContext> job_;
};

// A report on the orders without any objects. Functions that return pages throw errors.
template <class Document = PagedDocument>
class PagedSales : public PageDesigner {
public:
    explicit PagedSales(int orders = 200, int groups = 0)
        : PagedSales(std::make_unique<SalesReport<Document>>(orders, groups)) {}

    SalesReport<Document>& data() const { return *data_; }
    std::string query(const std::string& statements) const { return data_->query(statements); }
    // Adds a subreport over the same orders.
    PageDesigner addSubreportOfOrders(RDSection& in, const RECT& rect,
                                      RDSubreportObject** object = nullptr) const {
        CZDoc* const made = edited_->createSubdocument();
        auto& added =
            add(std::make_unique<RDSubreportObject>(&in, font(), 0, made->subdocumentNumber()), in, rect);
        if (object) *object = &added;
        const PageDesigner subreport(static_cast<DataDocument&>(*made));
        subreport.addTable(data_->folder.text("sales.db"), u"Orders");
        subreport.clearAll();
        return subreport;
    }

    // Opens the file that `data()` has saved, and continues with that report.
    ErrorNumber reopen() {
        job_.reset();
        const ErrorNumber error = data_->reopen();
        edited_ = data_->document.get();
        return error;
    }
    // Drops all pages and the information about them, and prepares a new run.
    ExportPageJobContext& startAnew() {
        job_.reset();
        data_->document->discardViewFormatInfos();
        DSDataSourceBase& source = data_->run();
        return *(job_ = std::make_unique<ExportPageJobContext>(source, &data_->parameters().parameters()));
    }
    // Opens this file of the folder, and continues with that report.
    void reopen(const std::string& name) {
        job_.reset();
        EXPECT_EQ(data_->reopen(name), errors::none) << lastErrorChain();
        edited_ = data_->document.get();
    }
    ExportPageJobContext& job() { return job_ ? *job_ : startAnew(); }

    PagePtr page(DWORD number) {
        PagePtr made;
        if (job().getPage(number, made)) throw std::runtime_error(lastErrorChain());
        return made;
    }
    template <class Visit>
    void forEachPage(Visit visit) {
        for (DWORD number = 1;; ++number) {
            const PagePtr made = page(number);
            if (made) visit(*made);
            if (!made || made->isLastPage()) return;
        }
    }
    std::vector<std::string> texts() {
        std::vector<std::string> pages;
        forEachPage([&](const PFFormattedPage& made) { pages.push_back(textOfPage(made)); });
        return pages;
    }
    std::vector<BYTE> pageData(DWORD number) {
        GlobalBlockPtr block;
        PageDataResult result;
        if (job().writePageState({.pageNumber = number}, block, result))
            throw std::runtime_error(lastErrorChain());
        return {block->bytes().begin(), block->bytes().end()};
    }

    // Writes all pages to a PDF file, with a page for each sheet of a wide page. Returns the file's path.
    std::string writePdf() {
        const SIZE twips = report().page().getPrintableSize();
        const SIZE dots{twips.cx * 600 / 1440, twips.cy * 600 / 1440};
        const DeviceInfo paper{{600, 600}, dots, dots, {0, 0}, 32, 1};
        CZDrawContext context(DeviceContextPtr(new DeviceContext(paper, std::make_unique<PdfTarget>(paper))));
        RECT margins;
        report().page().getMargins(margins);
        EXPECT_TRUE(context.startDoc(u"Sales", data_->folder.text("sales.pdf")));
        forEachPage([&](const PFFormattedPage& made) {
            for (LONG left = 0; left < made.getTotalWidth(); left += made.contentSize().cx) {
                context.startPage();
                const SIZE size = made.contentSize();
                context.device()->selectClip({});
                context.intersectClipRect(
                    {margins.left, margins.top, margins.left + size.cx, margins.top + size.cy});
                made.drawObjectsInRect(context, {margins.left - left, margins.top},
                                       {left, 0, left + size.cx, size.cy});
                context.endPage();
            }
        });
        EXPECT_TRUE(context.endDoc(false));
        return data_->folder.path("sales.pdf");
    }

private:
    explicit PagedSales(std::unique_ptr<SalesReport<Document>> data)
        : PageDesigner(*data->document), data_(std::move(data)) {
        clearAll();
    }

    std::unique_ptr<SalesReport<Document>> data_;
    std::unique_ptr<ExportPageJobContext> job_;
};

}  // namespace varnock
