// Rereads the cubes of reports from older versions once, because those versions named the levels differently.
#include "foundation/errors/error_chain.h"
#include "foundation/text/message_box.h"
#include "foundation/text/text_compare.h"
#include "model/grids/grid_object.h"
#include "model/olap/olap_errors.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

constexpr WORD presentNames = 8;
constexpr LONG askToReadCubes = 16730;

bool isPresentName(const CString& name) {
    return name.findNoCase(u", level ") >= 0 && (!endsWith(name, u")") || name.find(u" (long)") >= 0);
}

ErrorNumber rereadCubes(const std::vector<RDGridObject*>& grids) {
    using olapErrors::dimensionsMissing, olapErrors::sliceRemoved;
    bool anyMissing = false;
    bool anyRemoved = false;
    for (RDGridObject* grid : grids) {
        const ErrorNumber error = grid->readCubeDefinition();
        if (!error) continue;
        // Continues with the other grids if the cube only lacks a dimension, or if a condition was removed
        // with its dimension.
        bool known = false;
        for (CZErrorInfoPtr info = ensureCurrentError(error); info; info = info->cause()) {
            anyMissing = anyMissing || info->hasCode(dimensionsMissing);
            anyRemoved = anyRemoved || info->hasCode(sliceRemoved);
            known = known || info->hasCode(dimensionsMissing) || info->hasCode(sliceRemoved);
        }
        if (!known) return error;
    }
    if (!anyMissing) return anyRemoved ? setError(sliceRemoved) : errors::none;
    return anyRemoved ? setError(sliceRemoved, dimensionsMissing) : setError(dimensionsMissing);
}

}  // namespace

ErrorNumber RDReportDefinition::upgradeOldOlapReport() {
    if (legacyOlapChecked_) return errors::none;
    const bool isOld =
        isOlapReport() && document_ && document_->version.major < presentNames &&
        !std::ranges::all_of(fieldManager_->getFields(FieldKind::database),
                             [](const RDFieldDefinition* field) { return isPresentName(field->getName()); });
    ErrorNumber error;
    if (isOld) {
        CString question;
        loadMessageText(askToReadCubes, question);
        const MessageBoxButton answer = messageBox(nullptr, question, u"Varnock Reports",
                                                   messageBoxStyle::okCancel | messageBoxStyle::question);
        if (answer == MessageBoxButton::cancel) return errors::userCancelled;
        if (ErrorNumber failure = rereadCubes(grids_.olapGrids())) return failure;
        error = resyncParameterSets(false, false, nullptr, false);
    }
    legacyOlapChecked_ = true;
    return error;
}

}  // namespace varnock
