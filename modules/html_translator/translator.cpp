// Converts a rendered page or group tree to an HTML document for a web server. Links lead to the caller's
// base address with the query "cmd=page&group=1-3&page=2". Other commands are "last", "refresh", "search"
// (with "text"), "drill" into a group or into the subreport at a point, "goto" a group's page, and "tree" to
// open a group in the tree.
#include <algorithm>
#include <charconv>
#include <ranges>

#include "export/protocol/translator_entries.h"
#include "kit/data_records.h"
#include "kit/html_writer.h"
#include "kit/markup.h"
#include "platform/files/native_path.h"
#include "platform/text/code_page.h"

namespace varnock::kit {

namespace {

std::string joinedPath(std::span<const LONG> path) {
    std::string text;
    for (const LONG number : path) text += (text.empty() ? "" : "-") + std::to_string(number);
    return text;
}

std::vector<LONG> numbersIn(std::string_view joined) {
    std::vector<LONG> path;
    for (const auto part : std::views::split(joined, '-')) {
        LONG number = 0;
        std::from_chars(std::to_address(part.begin()), std::to_address(part.end()), number);
        path.push_back(number);
    }
    return path;
}

class Translation {
public:
    Translation(const TranslatorRequest& request, const TranslatorOptions& options,
                const TranslatorDestination& destination)
        : source_(request.sourceFile),
          target_(textFromNative(destination.targetFile)),
          baseUrl_(request.baseUrl),
          view_(request.groupPath),
          openPath_(numbersIn(options.openPath ? options.openPath : "")),
          pageTarget_(options.pageFrame ? " target=\"" + escaped(fromUtf8(options.pageFrame)) + "\"" : ""),
          isOfPage_(request.kind == translatePageData),
          options_(options) {}

    void run() const {
        KeptBytes data = readWholeFile(source_);
        Output out(target_);
        if (isOfPage_)
            writePage(out, readPageData(data));
        else
            writeTree(out, splitIntoRecords(data));
        out.commit();
    }

private:
    CString addressOf(const std::string& command, const std::string& group,
                      const std::string& more = {}) const {
        const char joint = baseUrl_.find('?') == std::string::npos ? '?' : '&';
        return fromUtf8(baseUrl_ + joint + "cmd=" + command + (group.empty() ? "" : "&group=" + group) +
                        more);
    }

    std::string searchForm(LONG page) const {
        const CString address = addressOf("search", view_, "&page=" + std::to_string(page));
        if (!isSafeLink(address)) return {};
        // Posts the form, because browsers would otherwise replace the query in its address.
        return "<form method=\"post\" action=\"" + escaped(address) +
               "\"><input name=\"text\" aria-label=\"Search\"/> <button>Search</button></form>";
    }

    void writePage(Output& out, const PageContent& page) const {
        HtmlWriter writer(out, fromUtf8("Page " + std::to_string(page.number)));
        writer.isInFrame = true;
        std::string more;
        if (options_.hasRefreshButton) more += linkTo(addressOf("refresh", view_), "Refresh");
        if (options_.hasSearchBox) more += searchForm(page.number);
        const auto writeToolbar = [&] {
            writer.writeNavigator(
                page,
                [this](LONG other) { return addressOf("page", view_, "&page=" + std::to_string(other)); },
                addressOf("last", view_), more);
        };
        if (options_.hasLinks) {
            writer.addressOfGroup = [this](std::span<const LONG> path) {
                return addressOf("drill", joinedPath(path));
            };
            // Puts the group before the other parameters, because some hosts read nothing after it.
            writer.addressOfSubreport = [&](std::span<const LONG> path, POINT middle) {
                return addressOf("drill", {},
                                 "&group=" + joinedPath(path) + "&view=" + view_ +
                                     "&page=" + std::to_string(page.number) +
                                     "&x=" + std::to_string(middle.x) + "&y=" + std::to_string(middle.y));
            };
        }
        if (options_.toolbarAtTop) writeToolbar();
        writer.writePage(page);
        if (options_.toolbarAtBottom) writeToolbar();
        writer.end();
    }

    // Writes the group tree. Sorts the groups by path, so that they follow their parents: the data has them
    // level by level. If `openPath_` is set, only this group and the groups that contain it are open.
    void writeTree(Output& out, KeptVector<DataRecord> records) const {
        constexpr WORD groupTag = 401;
        struct Group {
            CString name;
            bool hasChildren;
            LONG depth;  // the level within a hierarchical group
        };
        std::map<std::vector<LONG>, Group> groups;
        for (DataRecord& record : records) {
            if (record.tag != groupTag) continue;
            std::vector<LONG> path(static_cast<std::size_t>(record.p15()));
            const CString name = record.str();
            std::ranges::generate(path, [&] { return record.p31(); });
            const bool hasChildren = record.p31() > 0;
            groups[path] = {name, hasChildren, record.p15()};
        }
        std::size_t outermost = groups.empty() ? 0 : SIZE_MAX;
        for (const auto& [path, group] : groups) outermost = std::min(outermost, path.size());
        const auto isInClosedGroup = [&](const auto& entry) {
            const std::vector<LONG>& path = entry.first;
            return path.size() > outermost && !std::ranges::equal(std::span(path).first(path.size() - 1),
                                                                  std::span(openPath_).first(std::min(
                                                                      path.size() - 1, openPath_.size())));
        };
        if (!openPath_.empty()) std::erase_if(groups, isInClosedGroup);
        HtmlWriter writer(out, u"Groups");
        std::size_t depth = 0;
        for (const auto& [path, group] : groups) {
            if (path.size() <= depth) out << "</li>\n";
            for (; depth > path.size(); --depth) out << "</ul></li>\n";
            for (; depth < path.size(); ++depth) out << (depth + 1 < path.size() ? "<ul><li>" : "<ul>\n");
            const auto link = [&](const char* command, const std::string& label,
                                  std::string_view attributes) {
                return linkTo(options_.hasLinks ? addressOf(command, joinedPath(path)) : CString(), label,
                              attributes);
            };
            // Shows a dash for a blank name, because a link without a letter can't be clicked.
            const bool hasName = std::ranges::any_of(group.name.view(), [](char16_t c) { return c > u' '; });
            out << "<li"
                << (group.depth > 0 ? " style=\"margin-left:" + std::to_string(2 * group.depth) + "em\"" : "")
                << ">" << link("goto", hasName ? escaped(group.name) : "–", pageTarget_);
            if (group.hasChildren && options_.hasLinks) out << " " << link("tree", "+", {});
        }
        for (; depth > 0; --depth) out << "</li></ul>\n";
        writer.end();
    }

    const std::string source_;
    const CString target_;
    const std::string baseUrl_;
    const std::string view_;
    const std::vector<LONG> openPath_;
    // The attribute of links that open pages in the caller's frame; empty without a frame.
    const std::string pageTarget_;
    const bool isOfPage_;
    const TranslatorOptions options_;  // don't use its texts, which the caller may have freed
};

}  // namespace

}  // namespace varnock::kit

// The entry points must be outside all namespaces, because the protocol declares them there.
using namespace varnock;
using namespace varnock::kit;

extern "C" {

int32_t EXInitialize(uint32_t version) {
    return version == translatorVersion ? exportDone : exportFailed;
}
int32_t EXTerminate() {
    return exportDone;
}

int32_t EXInitPageExport(uint32_t, const TranslatorRequest* request, uint32_t,
                         const TranslatorOptions* options, uint32_t, const TranslatorDestination* destination,
                         void** context) {
    return statusOf(startError(), [&] { *context = new Translation(*request, *options, *destination); });
}

int32_t EXFormatPage(void* context) {
    return statusOf(startError(), [&] { static_cast<Translation*>(context)->run(); });
}

int32_t EXTermPageExport(void* context, int32_t) {
    delete static_cast<Translation*>(context);
    return exportDone;
}

}  // extern "C"
