/*
 * Reads a custom function from its XML form and passes it on to a field definition. A `Contents`
 * reader walks through the child elements in their fixed order and collects every mismatch in one
 * flag, so the calls on it must follow the order of the document. All values are first gathered in
 * local objects, and the flag is tested once at the end. Only then are the function and the list
 * of dependees changed, which keeps them untouched by an invalid document.
 */
#include "formula/custom_functions/function_document.h"

#include <array>

#include "formula/parser/name_rules.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/message_texts.h"
#include "foundation/text/text_compare.h"
#include "platform/markup/xml_document.h"

namespace varnock {

namespace {

constexpr ErrorNumber badDocument = errors::wrongVersion;

struct TypeName {
    TextView name;
    FLType::Code type;
};
constexpr TypeName typeNames[] = {
    {u"number", FLType::number},
    {u"currency", FLType::currency},
    {u"boolean", FLType::boolean},
    {u"date", FLType::date},
    {u"time", FLType::time},
    {u"dateTime", FLType::dateTime},
    {u"string", FLType::string},
    {u"number range", FLType::numberRange},
    // Misspelled, as in the documents.
    {u"curreny range", FLType::currencyRange},
    {u"date range", FLType::dateRange},
    {u"time range", FLType::timeRange},
    {u"dateTime range", FLType::dateTimeRange},
    {u"string range", FLType::stringRange},
    {u"number array", FLType::numberArray},
    {u"currency array", FLType::currencyArray},
    {u"boolean array", FLType::booleanArray},
    {u"date array", FLType::dateArray},
    {u"time array", FLType::timeArray},
    {u"dateTime array", FLType::dateTimeArray},
    {u"string array", FLType::stringArray},
    {u"number range array", FLType::numberRangeArray},
    {u"currency range array", FLType::currencyRangeArray},
    {u"date range array", FLType::dateRangeArray},
    {u"time range array", FLType::timeRangeArray},
    {u"dateTime range array", FLType::dateTimeRangeArray},
    {u"string range array", FLType::stringRangeArray},
};

// Decodes XML escapes in a text once more, because the writers of these documents escape texts twice.
CString plainText(CString text) {
    // The ampersand must come last. In this order `&amp;lt;` becomes `&lt;` and stays so, while
    // decoding the ampersand first would turn it into `<` and remove one level too many.
    constexpr std::pair<TextView, TextView> escapes[] = {
        {u"&lt;", u"<"}, {u"&gt;", u">"}, {u"&quot;", u"\""}, {u"&apos;", u"'"}, {u"&amp;", u"&"}};
    for (const auto& [escape, character] : escapes) text.replace(escape, character);
    return text;
}

// A reader for the child elements of an element, which must be in a fixed order. After an unexpected child,
// all further texts are empty and `ok` is false.
class Contents {
public:
    // Keeps only a reference, so the element must outlive the reader.
    explicit Contents(const XmlElement& parent) : parent_(parent) {}

    // Returns the next child if it has this name and moves on. Otherwise it returns an empty
    // element and clears `ok`, which stays false, so callers can go on reading and test the flag
    // later. The empty element is static because a reference to it is returned.
    const XmlElement& next(TextView name) {
        static const XmlElement nothing;
        const bool isIt = ok && next_ < parent_.children.size() && parent_.children[next_].name == name;
        ok = isIt;
        return isIt ? parent_.children[next_++] : nothing;
    }
    CString text(TextView name) { return plainText(next(name).text); }
    // Whether the element's text is `second`. A text other than `first` and `second` is an error.
    bool choose(TextView name, TextView first, TextView second) {
        // Letter case doesn't matter: for `varnock` and `basic`, the text "BASIC" gives true. An
        // unknown or missing text gives false as well, so the result counts only while `ok` is
        // true.
        const CString given = text(name);
        const bool isSecond = compareStringsNoCase(given, second) == 0;
        ok = ok && (isSecond || compareStringsNoCase(given, first) == 0);
        return isSecond;
    }
    // Returns the texts of all child elements of `name`, which must all be called `elementName`.
    std::vector<CString> texts(TextView name, TextView elementName) {
        std::vector<CString> found;
        for (const XmlElement& element : next(name).children) {
            // An empty list is valid. The text of a wrongly named element is still added, but the
            // cleared flag makes the caller drop the result.
            ok = ok && element.name == elementName;
            found.push_back(plainText(element.text));
        }
        return found;
    }

    bool ok = true;

private:
    const XmlElement& parent_;
    std::size_t next_ = 0;
};

// Tests for an empty, an invalid and a reserved name in this order and reports the first fault.
// `fault` only selects the message text, and the returned error is the same for all three.
ErrorNumber checkName(const CString& name) {
    ErrorNumber fault;
    if (name.empty()) {
        fault = nameErrors::isEmpty;
    } else if (!isValidFormulaName(name)) {
        fault = nameErrors::isInvalid;
    } else if (isReservedFormulaWord(name)) {
        fault = nameErrors::isReserved;
    } else {
        return errors::none;
    }
    CString detail;
    loadFormattedMessage(detail, fault.value(), name);
    return setError(errors::notImplemented, errors::none, detail);
}

}  // namespace

FLType::Code typeCodeFromName(TextView name) {
    for (const TypeName& one : typeNames) {
        if (compareStringsNoCase(name, one.name) == 0) return one.type;
    }
    return FLType::none;
}

ErrorNumber loadCustomFunctionXml(RDCustomFunctionFieldDefinition& function, const CString& document,
                                  std::vector<CString>& dependees) {
    CString reason;
    const std::optional<XmlElement> root = parseXml(document, reason);
    if (!root) return setError(errors::notImplemented, errors::none, reason);
    if (root->name != u"customFunction") return setError(badDocument);
    // Points into `root`, which must therefore exist until the name is set at the end.
    const CString* name = root->attribute(u"name");
    if (!name || !root->attribute(u"version")) return setError(errors::notImplemented);
    if (ErrorNumber error = checkName(*name)) return error;

    Contents contents(*root);
    const bool isBasic = contents.choose(u"syntax", u"varnock", u"basic");
    auto signature = std::make_unique<FLFunctionSignature>();
    signature->resultType = typeCodeFromName(contents.text(u"returnType"));
    const CString text = contents.text(u"text");
    std::vector<RDArgumentDescription> descriptions;
    // Every argument gets a reader of its own, because each has its own position among its
    // children. Names and types go to the signature and the rest to the descriptions, one entry
    // each per argument, so equal indexes belong together.
    for (const XmlElement& element : contents.next(u"arguments").children) {
        Contents argument(element);
        const CString argumentName = argument.text(u"name");
        signature->arguments.push_back({argumentName, typeCodeFromName(argument.text(u"type"))});
        RDArgumentDescription description;
        description.description = argument.text(u"description");
        description.defaultValues = argument.texts(u"defaultValues", u"defaultValue");
        descriptions.push_back(std::move(description));
        // Carries faults of the inner reader over to the outer one, which is the only one tested
        // at the end.
        contents.ok = contents.ok && argument.ok && element.name == u"argument";
    }
    // Starts from the present information, so that whatever the document doesn't mention keeps its
    // value.
    RDCustomFunctionInfo info = function.info();
    // `choose` tells whether the second text was found, here "false", so the answer is negated:
    // "true" gives false and the function is exposed.
    info.exposedInExperts = !contents.choose(u"exposedInExperts", u"true", u"false");
    info.category = contents.text(u"category");
    info.author = contents.text(u"author");
    info.synopsis = contents.text(u"synopsis");
    info.helpText = contents.text(u"helpText");
    const std::vector<CString> called = contents.texts(u"dependees", u"dependee");
    // Nothing has been written to the function up to here. The flag can't become true again, so
    // this one test covers all the reading above.
    if (!contents.ok) return setError(badDocument);

    function.setName(*name);
    function.setFormulaText(text, isBasic ? QVFormulaSyntax::basic : QVFormulaSyntax::varnock);
    function.setSignature(std::move(signature));
    function.setInfo(info);
    function.setArgumentDescriptions(std::move(descriptions));
    // Appends to the names already in the list and doesn't remove duplicates.
    dependees.insert(dependees.end(), called.begin(), called.end());
    return errors::none;
}

}  // namespace varnock
