#include "formula/custom_functions/function_repository.h"

#include <mutex>
#include <unordered_map>

#include "fields/manager/field_manager_interface.h"
#include "formula/custom_functions/function_document.h"
#include "foundation/errors/error_chain.h"

namespace varnock {

namespace {

struct OpenRepository {
    std::shared_ptr<RepositorySession> session;
    // The URIs of the items by lower-case function name. Empty until `isListed`.
    std::unordered_map<CString, CString> items;
    bool isListed = false;
};

struct Repositories {
    std::mutex lock;
    std::unordered_map<CString, OpenRepository> byUri;
};

Repositories& repositories() {
    static Repositories all;
    return all;
}

CString lowerCase(CString text) {
    text.makeLower();
    return text;
}

CString attributeOf(TextView element, TextView name) {
    const CString start = CString(name) + u"=\"";
    const std::size_t found = element.find(start);
    if (found == TextView::npos) return {};
    element.remove_prefix(found + start.view().size());
    return element.substr(0, element.find(u'"'));
}

ErrorNumber listCustomFunctions(OpenRepository& repository) {
    if (repository.isListed) return errors::none;
    CString folder;
    CString answer;
    if (repository.session->getProperty(u"Default folder for custom functions", folder)) {
        return errors::notImplemented;
    }
    if (repository.session->queryFolder(folder, u"type", u"customfunction", answer))
        return errors::notImplemented;
    constexpr TextView start = u"<item ";
    TextView rest = answer;
    for (std::size_t next = rest.find(start); next != TextView::npos; next = rest.find(start)) {
        rest.remove_prefix(next + start.size());
        const TextView element = rest.substr(0, rest.find(u'>'));
        // Keeps only the first of several items with the same name.
        repository.items.try_emplace(lowerCase(attributeOf(element, u"DisplayName")),
                                     attributeOf(element, u"URI"));
    }
    repository.isListed = true;
    return errors::none;
}

}  // namespace

void supplyRepositorySession(const CString& uri, std::shared_ptr<RepositorySession> session) {
    Repositories& all = repositories();
    const std::lock_guard hold(all.lock);
    all.byUri.erase(uri);
    if (session) all.byUri[uri].session = std::move(session);
}

ErrorNumber fetchCustomFunctionText(const CString& uri, const CString& function, CString& document) {
    Repositories& all = repositories();
    const std::lock_guard hold(all.lock);
    const auto repository = all.byUri.find(uri);
    if (repository == all.byUri.end()) return setError(errors::notImplemented);
    if (ErrorNumber error = listCustomFunctions(repository->second)) return setError(error);
    const auto item = repository->second.items.find(lowerCase(function));
    if (item == repository->second.items.end()) return setError(errors::wrongVersion);
    CString contents;
    // An item's contents end with two characters that don't belong to the XML document, such as a line end.
    constexpr LONG closing = 2;
    if (repository->second.session->readItem(item->second, u"Contents", contents) ||
        contents.length() < closing) {
        return setError(errors::wrongVersion);
    }
    document = contents.left(contents.length() - closing);
    return errors::none;
}

ErrorNumber refreshFromRepository(RDFieldManagerInterface& fields, bool& changed) {
    changed = false;
    for (RDFieldDefinition* field : fields.getFields(FieldKind::customFunction)) {
        const auto& function = static_cast<const RDCustomFunctionFieldDefinition&>(*field);
        const CString uri = function.info().getRepositoryUri();
        if (uri.empty() || !function.info().takenFromRepository) continue;
        CString document;
        const ErrorNumber missing = fetchCustomFunctionText(uri, function.storedName(), document);
        if (missing == errors::notImplemented) break;
        RDCustomFunctionFieldDefinition fetched;
        std::vector<CString> dependees;
        if (missing || loadCustomFunctionXml(fetched, document, dependees)) continue;
        RDCustomFunctionFieldDefinition* existing = fields.findCustomFunctionByName(fetched.storedName());
        if (!existing || (existing->text() == fetched.text() && existing->syntax() == fetched.syntax()))
            continue;
        existing->setFormulaText(fetched.text(), fetched.syntax());
        changed = true;
    }
    clearCurrentError();
    return errors::none;
}

}  // namespace varnock
