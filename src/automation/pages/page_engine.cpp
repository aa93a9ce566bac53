// The page engine and its generators. Each generator is one view that a host has requested.
#include "automation/frame/automation_objects.h"
#include "automation/frame/explained_refusal.h"
#include "automation/pages/page_objects.h"
#include "automation/pages/page_views.h"
#include "automation/pages/pages_faces.h"
#include "foundation/files/temp_file.h"
#include "model/groups/group_path.h"

namespace varnock {

// Works in two steps: `translate` reads the rendered file and fills a second temporary file, from
// which the result is made in the form that the host requested. The translator must be loaded
// before `translate` receives it. Whatever code a failed translation returns, the host gets E_FAIL
// with the explanation below.
Variant OfPageEngine::toHtml(const CZTempFile& rendered, VARTYPE resultType,
                             const Translate& translate) const {
    CZTempFile html;
    check(html.createTemporary());
    check(translator->load());
    require(!failed(translate(*translator, rendered.name(), html.name())), E_FAIL,
            u"The page can't be converted to HTML. Check that there is enough memory, and enough room in the "
            u"temporary folder.");
    Variant result;
    check(makeRenderResult(html.name(), result, resultType));
    return result;
}

namespace {

// Reads the path of a group. Hosts pass an empty path as an array without elements, or as a reference to an
// empty variant.
std::vector<LONG> groupPathOf(Argument path) {
    require(path.array() || (path.isReference() && path.value().vt == VT_EMPTY), DISP_E_TYPEMISMATCH);
    return path.integers();
}

// Sets only the path and the level, and leaves the other parts of the view at their defaults.
// Callers that open a view inside a subreport must add its context themselves. A level that the
// host omits becomes 0.
PageRequestContext viewOfGroup(Argument path, Argument drillDownLevel) {
    PageRequestContext view;
    view.groupPath = groupPathOf(path);
    view.drillDownLevel = static_cast<WORD>(drillDownLevel.valueOr<LONG>(0));
    return view;
}

// The part of a view's group tree that a host requests.
struct GroupTreeRequest {
    // Serves both the engine, which passes null for `view`, and a generator, which passes its own
    // view. The request is fetched before the path is read, so anything that `idleRequest` refuses
    // is reported ahead of a malformed path.
    Variant asEtf(const OfHostedReport& report, const PageRequestContext* view, const IID& caller) const {
        ExportRequest& request = report.idleRequest();
        Variant bytes;
        check(request.renderTotallerEtf(view, GroupPath(groupPathOf(root)), startingChild, levels,
                                        nodeCounts.value(), bytes, caller));
        return bytes;
    }
    // Writes the tree to a temporary file first, then lets the engine convert it. The engine is
    // needed even for a generator's view, because it owns the translator.
    Variant asHtml(const OfPageEngine& engine, const PageRequestContext* view, const IID& caller,
                   Argument open, bool drillDownLinks, TextView baseUrl,
                   host::QVRenderResultType resultType) const {
        ExportRequest& request = engine.idleRequest();
        // Both paths are read before the file is written, so a path of the wrong type fails
        // without rendering anything. The lambda below refers to these local variables, which is
        // possible because `toHtml` calls it before returning.
        const std::vector<LONG> openPath = groupPathOf(open);
        const std::vector<LONG> rootPath = groupPathOf(root);
        CZTempFile file;
        check(request.writeTotallerFile(view, GroupPath(rootPath), startingChild, levels, nodeCounts.value(),
                                        file, caller));
        // The lambda receives the names of the source and target files as `files`, in that order,
        // and adds what only a group tree needs.
        return engine.toHtml(
            file, static_cast<VARTYPE>(resultType), [&](PageTranslator& translator, auto... files) {
                return translator.translateGroupTree(files..., rootPath, openPath, drillDownLinks, baseUrl);
            });
    }

    // The members are initialized by position in the four functions that render a tree, so their
    // order must match the braces there.
    Argument root;
    LONG startingChild;
    std::int16_t levels;
    Argument nodeCounts;
};

// These declarations come first because the wrapper is built from the members, while the members
// create further generators and take the wrapper as a parameter.
struct GeneratorMembers;
using CMPageGenerator = Wrapper<OfPageGenerator, IPageGeneratorFace, GeneratorMembers>;
CountedPtr<CCmdTarget> createGenerator(HeldPlace<OfPageEngine> engine, PageRequestContext view);

// A member that returns a part of the generator's view.
template <class Read>
struct ViewPart {
    // The view is fixed when the generator is created, so reading a part needs no request and no
    // layout. The entry is a local variable and therefore also covers the time that `read` takes.
    auto operator()(OfPageGenerator& generator) const {
        const CallLogEntry entry = generator.log(function);
        return read(generator.view);
    }

    const char16_t* function;
    Read read;
};

// A member that opens the view behind a point of a page. The kind of view depends on what is at that point,
// not on the member.
struct ViewDrill {
    // The request fills `drilled` from this view and the point on the page. The new generator
    // shares the engine of this one, not the generator itself, so it doesn't depend on the view it
    // was opened from.
    CountedPtr<CCmdTarget> operator()(OfPageGenerator& generator, LONG page, LONG x, LONG y) const {
        const CallLogEntry entry = generator.log(function);
        PageRequestContext drilled;
        check(generator.idleRequest().drill(&generator.view, page, {x, y}, drilled, IPageGenerator::iid));
        return createGenerator(generator.engine, std::move(drilled));
    }

    const char16_t* function;
};

struct GeneratorMembers {
    using View = const PageRequestContext&;
    static constexpr ViewPart DrillDownLevel{u"IPageGenerator::get_DrillDownLevel",
                                             [](View view) { return view.drillDownLevel; }};
    // Inside this struct, the name hides the class `GroupPath`, which is why
    // `GetPageNumberForGroup` writes `varnock::GroupPath`.
    static constexpr ViewPart GroupPath{u"IPageGenerator::get_GroupPath",
                                        [](View view) { return longArrayToVariant(view.groupPath); }};
    static constexpr ViewPart GroupName{u"IPageGenerator::get_GroupName",
                                        [](View view) { return view.groupName; }};
    static constexpr ViewPart ReportName{u"IPageGenerator::get_ReportName",
                                         [](View view) { return view.reportName; }};
    static constexpr ViewPart ContainingPageNumber{u"IPageGenerator::get_ContainingPageNumber",
                                                   [](View view) { return view.drillPageNumber; }};
    static constexpr ViewPart ContainingGroupPath{u"IPageGenerator::get_ContainingGroupPath", [](View view) {
                                                      return longArrayToVariant(view.containingGroupPath);
                                                  }};
    static constexpr ViewPart ContainingGroupName{u"IPageGenerator::get_ContainingGroupName",
                                                  [](View view) { return view.containingGroupName; }};
    static constexpr ViewPart xOffset{u"IPageGenerator::get_XOffset",
                                      [](View view) { return view.drillPoint.x; }};
    static constexpr ViewPart yOffset{u"IPageGenerator::get_YOffset",
                                      [](View view) { return view.drillPoint.y; }};

    // These three differ only in the name that appears in the log.
    static constexpr ViewDrill DrillOnGraph{u"IPageGenerator::DrillOnGraph"};
    static constexpr ViewDrill DrillOnMap{u"IPageGenerator::DrillOnMap"};
    static constexpr ViewDrill DrillOnSubreport{u"IPageGenerator::DrillOnSubreport"};

    static CCmdTarget& Parent(OfPageGenerator& generator) {
        const CallLogEntry entry = generator.log(u"IPageGenerator::get_Parent");
        return *generator.engine.object;
    }
    // Takes the wrapper instead of its data, because the collection must hold a counted reference
    // to the object that the host sees.
    static CountedPtr<CZCollection> Pages(CMPageGenerator& generator);

    // Opens another group within the same subreport: the path and level come from the host, while
    // the report name, the place where the subreport was opened and its linked values are copied
    // from this view.
    static CountedPtr<CCmdTarget> CreateSubreportPageGenerator(OfPageGenerator& generator, Argument path,
                                                               Argument level) {
        const CallLogEntry entry = generator.log(u"IPageGenerator::CreateSubreportPageGenerator");
        // The returned request isn't needed. The call stands here so that anything `idleRequest`
        // refuses ends this member before a view is made.
        generator.idleRequest();
        PageRequestContext view = viewOfGroup(path, level);
        view.reportName = generator.view.reportName;
        view.drillPageNumber = generator.view.drillPageNumber;
        view.containingGroupPath = generator.view.containingGroupPath;
        view.drillPoint = generator.view.drillPoint;
        view.linkedValues = generator.view.linkedValues;
        return createGenerator(generator.engine, std::move(view));
    }

    static LONG GetPageNumberForGroup(OfPageGenerator& generator, Argument path) {
        const CallLogEntry entry = generator.log(u"IPageGenerator::GetPageNumberForGroup");
        ExportRequest& request = generator.idleRequest();
        LONG page = 0;
        check(request.getPageNumberForGroup(&generator.view, varnock::GroupPath(groupPathOf(path)), page,
                                            IPageGenerator::iid));
        return page;
    }

    // Returns the result code instead of passing it to `check`, so the caller receives exactly
    // what the search reported. `page` is both the page where the search begins and the page where
    // the text was found.
    static HRESULT SearchForText(OfPageGenerator& generator, TextView text, host::QVSearchDirection direction,
                                 LONG& page) {
        const CallLogEntry entry = generator.log(u"IPageGenerator::SearchForText");
        ExportRequest& request = generator.idleRequest();
        const bool isBackward = direction == host::qvBackward;
        // Raises a start that is too low: a forward search from 0 or -3 begins at 1, and a
        // backward search from -3 begins at 0. For a backward search, 0 is kept as a value of its
        // own and reaches the request unchanged.
        page = std::max(page, isBackward ? 0 : 1);
        return request.searchForText(&generator.view, text, isBackward, page, IPageGenerator::iid);
    }
    // Returns false for all failures, as if the text wasn't found.
    static bool FindText(CMPageGenerator* generator, TextView text, host::QVSearchDirection direction,
                         VARIANT& page);

    // The bytes are returned in the same form whichever result type the host passes, so that
    // parameter has no name.
    static Variant RenderTotallerETF(OfPageGenerator& generator, Argument root, LONG startingChild,
                                     std::int16_t levels, Argument nodeCounts, host::QVRenderResultType) {
        const CallLogEntry entry = generator.log(u"IPageGenerator::RenderTotallerETF");
        return GroupTreeRequest{root, startingChild, levels, nodeCounts}.asEtf(generator, &generator.view,
                                                                               IPageGenerator::iid);
    }
    // `html` carries the remaining arguments of `asHtml` in their order there: the open path, the
    // links, the base URL and the result type. A change of that signature changes what this member
    // accepts.
    static Variant RenderTotallerHTML(OfPageGenerator& generator, Argument root, LONG startingChild,
                                      std::int16_t levels, Argument nodeCounts, auto... html) {
        const CallLogEntry entry = generator.log(u"IPageGenerator::RenderTotallerHTML");
        return GroupTreeRequest{root, startingChild, levels, nodeCounts}.asHtml(
            *generator.engine.place, &generator.view, IPageGenerator::iid, html...);
    }
    static Variant Export(OfPageGenerator& generator, host::QVRenderResultType) {
        const CallLogEntry entry = generator.log(u"IPageGenerator::Export");
        Variant bytes;
        check(generator.idleRequest().exportToArray(&generator.view, bytes, IPageGenerator::iid));
        return bytes;
    }
};

// The generator keeps a counted reference to its engine. The engine and its translator therefore
// outlive a host's own reference for as long as a generator still needs them.
CountedPtr<CCmdTarget> createGenerator(HeldPlace<OfPageEngine> engine, PageRequestContext view) {
    return makeObject<CMPageGenerator>(OfPageGenerator(std::move(engine), std::move(view)));
}

CountedPtr<CZCollection> GeneratorMembers::Pages(CMPageGenerator& generator) {
    const CallLogEntry entry = generator.log(u"IPageGenerator::get_Pages");
    return createPages(holdPlace<OfPageGenerator>(generator));
}

// Builds on `SearchForText`, called through the wrapper as a host would call it, so the outcome
// arrives as a result code. `page` is overwritten only when the text is found; after a false
// result it still holds the start page.
bool GeneratorMembers::FindText(CMPageGenerator* generator, TextView text, host::QVSearchDirection direction,
                                VARIANT& page) {
    const CallLogEntry entry = generator->log(u"IPageGenerator::FindText");
    // Only the two integer types are accepted, because the type is also needed below to choose the
    // type of the answer.
    require(page.vt == VT_I4 || page.vt == VT_I2, DISP_E_TYPEMISMATCH);
    LONG number = Argument(page).as<LONG>();
    if (failed(generator->SearchForText(Bstr(text).get(), direction, &number)) || number <= 0) return false;
    // Answers in the type that the host passed if the number fits. For a 16-bit `page`, a match on
    // page 300 stays 16-bit, but one on page 40000 exceeds 32767 and is returned as a 32-bit
    // number.
    const bool staysShort = page.vt == VT_I2 && std::in_range<std::int16_t>(number);
    page = staysShort ? Variant(static_cast<std::int16_t>(number)) : Variant(number);
    return true;
}

// The options belong to the report, so all of its page engines share them.
struct EngineMembers;
using CMPageEngine = Wrapper<OfPageEngine, IPageEngineFace, EngineMembers>;

struct EngineMembers {
    static HostedReport* Parent(OfPageEngine& engine) { return engine.document(); }
    static CountedPtr<CCmdTarget> CreatePageGenerator(CMPageEngine& engine, Argument path, Argument level);

    // Returns only the lowest byte of the stored options, which holds the image type. Stored
    // options of 0x0102 would be read as 2.
    static DWORD ImageOptions(OfPageEngine& engine) {
        constexpr DWORD type = 0xFF;
        return engine.request().getImageOptions() & type;
    }
    static void ImageOptions(OfPageEngine& engine, host::QVImageType type) {
        ExportRequest& request = engine.idleRequest();
        // Checks the range by the order of the enumerators, so a new image type is accepted only
        // if its value lies between these two.
        requireBetween(type, host::qvDIBImageType, host::qvJPEGImageType);
        request.setImageOptions(type);
    }
    static DWORD PlaceHolderOptions(OfPageEngine& engine) { return engine.request().getPlaceHolderOptions(); }
    static void PlaceHolderOptions(OfPageEngine& engine, LONG options) {
        // The upper limit is both flags combined: 0 clears them, and the largest value sets both.
        requireBetween(options, 0, host::qvDelayTotalPageCountCalc | host::qvAllowPlaceHolders);
        engine.request().setPlaceHolderOptions(static_cast<DWORD>(options));
    }
    static DWORD ValueFormatOptions(OfPageEngine& engine) { return engine.request().getValueFormatOptions(); }
    static void ValueFormatOptions(OfPageEngine& engine, LONG options) {
        requireBetween(options, 0, host::qvAllowComplexFieldFormatting);
        engine.request().setValueFormatOptions(static_cast<DWORD>(options));
    }

    // Passes null as the view, since an engine has no group or subreport of its own, and names its
    // own interface as the caller.
    static Variant RenderTotallerETF(OfPageEngine& engine, Argument root, LONG startingChild,
                                     std::int16_t levels, Argument nodeCounts, host::QVRenderResultType) {
        return GroupTreeRequest{root, startingChild, levels, nodeCounts}.asEtf(engine, nullptr,
                                                                               IPageEngine::iid);
    }
    static Variant RenderTotallerHTML(OfPageEngine& engine, Argument root, LONG startingChild,
                                      std::int16_t levels, Argument nodeCounts, auto... html) {
        return GroupTreeRequest{root, startingChild, levels, nodeCounts}.asHtml(engine, nullptr,
                                                                                IPageEngine::iid, html...);
    }
};

// Creates a view that starts from the report itself: no subreport context is added, unlike in
// `CreateSubreportPageGenerator`. The log has no entry for this call, because entries are made by
// generators and their pages.
CountedPtr<CCmdTarget> EngineMembers::CreatePageGenerator(CMPageEngine& engine, Argument path,
                                                          Argument level) {
    return createGenerator(holdPlace<OfPageEngine>(engine), viewOfGroup(path, level));
}

}  // namespace

// Each call creates an engine with its own translator, though the options that it reads and sets
// are shared through the report.
CountedPtr<CCmdTarget> createPageEngine(HostedReport& report) {
    return makeObject<CMPageEngine>(OfPageEngine(report));
}

}  // namespace varnock
