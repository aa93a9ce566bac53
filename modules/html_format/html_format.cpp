// Export as HTML: all pages in one file, or each further page in a file of its own beside the one that the
// options name.
#include <sys/stat.h>

#include <filesystem>

#include "kit/format_entries.h"
#include "kit/html_writer.h"
#include "kit/page_thread.h"
#include "platform/files/native_path.h"
#include "platform/text/code_page.h"

namespace varnock::kit {

namespace {

namespace fs = std::filesystem;

// Files in a hidden folder, which are moved to their place when all of them are complete.
class WaitingFiles {
public:
    explicit WaitingFiles(const fs::path& folder) : folder_(folder) {
        std::string pattern = (folder / ".export-XXXXXX").native();
        requireFile(::mkdtemp(pattern.data()) ? 0 : errno, textFromNative(folder.native()));
        waiting_ = pattern;
    }
    ~WaitingFiles() {
        std::error_code ignored;
        fs::remove_all(waiting_, ignored);
    }
    WaitingFiles(const WaitingFiles&) = delete;
    WaitingFiles& operator=(const WaitingFiles&) = delete;

    CString add(const std::string& name) {
        return textFromNative((waiting_ / names_.emplace_back(name)).native());
    }
    void publish() {
        for (const std::string& name : names_) {
            const std::string path = folder_ / name;
            ReplacementFile file;
            int failure = file.adopt(waiting_ / name, path);
            if (!failure) failure = file.replaceTarget();
            requireFile(failure, textFromNative(path));
        }
    }

private:
    fs::path folder_;
    fs::path waiting_;
    std::vector<std::string> names_;
};

CString addressOfFile(std::string_view name) {
    std::string address;
    for (const unsigned char byte : name) {
        constexpr std::string_view digits = "0123456789ABCDEF";
        const bool isPlain = byte < 0x80 && (std::isalnum(byte) || byte == '.' || byte == '-' || byte == '_');
        address += isPlain ? std::string(1, static_cast<char>(byte))
                           : std::string{'%', digits[byte >> 4], digits[byte & 15]};
    }
    return fromUtf8(address);
}

// Returns the document's title, which browsers show in their tabs and screen readers read first.
CString titleOf(const ExportReportRecord& report) {
    if (*report.title) return report.title;
    const std::string name = fs::path(nativePath(report.path)).stem();
    return name.empty() ? u"Report" : textFromNative(name);
}

class HtmlJob final : public FormatJob {
public:
    HtmlJob(const ExportReportRecord& report, const void* given)
        : FormatJob({u"HTML", u"text/html", u"html"},
                    Options(given, ExportHtmlOptions{0, nullptr, true, false, {}, {}},
                            &ExportHtmlOptions::fileName)),
          title_(titleOf(report)),
          wanted_(options.as<ExportHtmlOptions>()),
          path_(*wanted_.fileName ? nativePath(wanted_.fileName) : "") {
        useOwnFile(wanted_.fileName);
        wantPages(exportPagesWithLines | exportPagesWithUncountedStrings);
    }

private:
    // Whether further pages get files of their own. This needs a path, because a destination takes only one
    // file.
    bool separatesPages() const { return wanted_.separatedPages && !path_.empty(); }

    // Returns names such as "sales.html" and "sales2.html". The last page is also saved as "salesLast.html",
    // because links on earlier pages are written before its number is known.
    std::string fileNameWith(const std::string& mark) const {
        return path_.stem().native() + mark + path_.extension().native();
    }
    CString addressOfPage(LONG page) const {
        if (!separatesPages()) return fromUtf8("#page" + std::to_string(page));
        return addressOfFile(fileNameWith(page == 1 ? "" : std::to_string(page)));
    }

    void start() override {
        main_.emplace(thread_.bytes(), title_);
        if (separatesPages()) further_.emplace(path_.has_parent_path() ? path_.parent_path() : ".");
    }

    void processPage(ExportedPage page) override { thread_.process(std::move(page), out()); }

    void takePage(const ExportedPage& page, const PageContent& content) {
        if (!separatesPages() || page.number == 1) return writePage(*main_, content, page.isLast);
        writeOwnFile(std::to_string(page.number), content);
        if (page.isLast && wanted_.hasPageNavigator) writeOwnFile("Last", content);
    }

    void writeOwnFile(const std::string& mark, const PageContent& page) {
        Output file(further_->add(fileNameWith(mark)));
        HtmlWriter writer(file, title_);
        writePage(writer, page, false);
        writer.end();
        file.commit();
    }

    void writePage(HtmlWriter& writer, const PageContent& page, bool isLastInFile) {
        writer.writePage(page, isLastInFile);
        if (!wanted_.hasPageNavigator) return;
        writer.writeNavigator(
            page, [this](LONG other) { return addressOfPage(other); },
            separatesPages() ? addressOfFile(fileNameWith("Last")) : u"#last");
    }

    void end() override {
        thread_.finish(out());
        main_->end();
        out() << thread_.bytes().take();
        if (further_) further_->publish();
    }

    const CString title_;
    const ExportHtmlOptions& wanted_;
    const fs::path path_;
    std::optional<HtmlWriter> main_;
    std::optional<WaitingFiles> further_;
    // Declared last, because it uses the members above and must end before them.
    PageThread thread_{
        [this](const ExportedPage& page, const PageContent& content) { takePage(page, content); }};
};

// All formats write the same file, because today's browsers don't need different ones.
constexpr ExportFormat extended = formatEntry(u"HTML 3.2 (extended)", 1, exportKindPagesInBlocks);
constexpr ExportFormat standard = formatEntry(u"HTML 3.2", 2, exportKindPagesInBlocks);
constexpr ExportFormat placed = formatEntry(u"HTML 4.0", 3, exportKindPagesInBlocks);
constexpr const ExportFormat* formats[] = {&extended, &standard, &placed};

}  // namespace

const FormatModule formatModule{
    0x0806, formats,
    [](const ExportReportRecord& report, std::uint32_t, const void* options) -> std::unique_ptr<FormatJob> {
        return std::make_unique<HtmlJob>(report, options);
    }};

}  // namespace varnock::kit
