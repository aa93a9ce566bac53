// The text form of a view, as stored in report files:
//
//     <FactCubeView suppressEmptyRows="yes">
//       <Dimension name="Time" axis="rows"><Clear/><AddLevel level="2"/></Dimension>
//       <Dimension name="Measures" current="Measures@Amount"/>
//     </FactCubeView>
#include <unordered_set>

#include "foundation/text/number_text.h"
#include "model/olap/cube_view.h"
#include "model/olap/olap_errors.h"
#include "platform/markup/xml_document.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

// `fromXml` also searches the raw text for this tag, to tell a damaged view from another program's
// markup.
constexpr TextView viewTag = u"FactCubeView";
constexpr TextView dimensionTag = u"Dimension";
constexpr PerAxis<TextView> axisWords{u"rows", u"columns"};
constexpr PerAxis<TextView> suppressWords{u"suppressEmptyRows", u"suppressEmptyColumns"};
// In the order of OlapMemberSelection::Change.
constexpr TextView changeTags[] = {u"Clear",           u"All",      u"Add",         u"ShowChildren",
                                   u"HideDescendants", u"AddLevel", u"RemoveLevel", u"KeepLevel"};

XmlElement& addViewElement(XmlElement& parent, TextView name) {
    XmlElement& element = parent.children.emplace_back();
    element.name = name;
    return element;
}

// Leaves out empty values. `viewAttribute` returns an empty string for a missing attribute, so
// nothing is lost when the view is read again.
void addViewAttribute(XmlElement& element, TextView name, const CString& value) {
    if (!value.empty()) element.attributes.emplace_back(name, value);
}

CString viewAttribute(const XmlElement& element, TextView name) {
    const CString* value = element.attribute(name);
    return value ? *value : CString();
}

}  // namespace

CString OlapView::toXml() const {
    XmlElement root;
    root.name = viewTag;
    for (const GridAxis axis : gridAxes)
        addViewAttribute(root, suppressWords[axis], suppressEmpty[axis] ? u"yes" : u"");
    // The elements keep the order of the dimensions, which is also their nesting order on an axis.
    // `slice` isn't written.
    for (const DimensionState& state : dimensions_) {
        XmlElement& element = addViewElement(root, dimensionTag);
        addViewAttribute(element, u"name", state.name);
        if (state.axis) addViewAttribute(element, u"axis", axisWords[*state.axis]);
        addViewAttribute(element, u"current", state.currentMember);
        for (const auto& [change, member, level] : state.selection.steps) {
            // Uses the value of `change` as an index, so a new kind of change needs its tag at the
            // same place in `changeTags`. Inserting one in the middle is harmless to files, which
            // store the tag and not the number.
            XmlElement& step = addViewElement(element, changeTags[static_cast<std::size_t>(change)]);
            CString number;
            if (level != 0) formatLong(number, level);
            addViewAttribute(step, u"member", member);
            addViewAttribute(step, u"level", number);
        }
    }
    return writeXml(root);
}

ErrorNumber OlapView::fromXml(TextView text, std::optional<OlapView>& view) {
    CString reason;
    const std::optional<XmlElement> root = parseXml(text, reason);
    // Treats any other markup as another program's view, even if the parser refuses it: other programs may
    // use features that the parser lacks, such as document types.
    const bool isOtherMarkup = trimmed(text).starts_with(u'<') && text.find(viewTag) == TextView::npos;
    // Fails for text that doesn't begin with `<`, and for markup that mentions the view's tag but
    // can't be parsed. Only after this may `view` be touched, because a failure must leave it
    // unchanged.
    if (!root && !isOtherMarkup) return setError(olapErrors::viewUnreadable, errors::none, reason);
    view.reset();
    // Markup that can be parsed but has another root also leaves the view at none, even if the
    // view's tag occurs somewhere inside it.
    if (!root || root->name != viewTag) return errors::none;

    view.emplace();
    for (const GridAxis axis : gridAxes)
        view->suppressEmpty[axis] = viewAttribute(*root, suppressWords[axis]) == u"yes";
    std::unordered_set<CString> names;
    for (const XmlElement& element : root->children) {
        const CString name = viewAttribute(element, u"name");
        // The first element for a name wins. The tag is tested first, so that an unknown element
        // can't reserve a name and thereby suppress a real dimension.
        if (element.name != dimensionTag || !names.insert(name).second) continue;
        DimensionState& state = view->dimensions_.emplace_back(DimensionState{name});
        state.currentMember = viewAttribute(element, u"current");
        // If the word is missing or unknown, the axis stays unset and the dimension is fixed at
        // its current member.
        for (const GridAxis axis : gridAxes) {
            if (viewAttribute(element, u"axis") == axisWords[axis]) state.axis = axis;
        }
        for (const XmlElement& step : element.children) {
            const TextView* tag = std::ranges::find(changeTags, step.name.view());
            // Skips unknown steps but keeps the others in their order, on which the result of the
            // selection depends.
            if (tag == std::end(changeTags)) continue;
            // The position of the tag is the value of the change: `AddLevel` is at index 5, like
            // `Change::addLevel`.
            state.selection.steps.push_back({static_cast<OlapMemberSelection::Change>(tag - changeTags),
                                             viewAttribute(step, u"member"),
                                             parseInteger(viewAttribute(step, u"level"))});
        }
    }
    return errors::none;
}

}  // namespace varnock
