/*
 * Answers the control while a dataset is added: it hands out names and values row by row, notes
 * the rows that fit no region, and chooses the layer to bind to. The handlers use the instance and
 * values that a Serving scope has set. Outside such a scope there are no rows, and the choice of a
 * layer is refused. Failures inside the handlers' guarded work reach the control as an HRESULT.
 */
#include "charts/maps/map_events.h"

#include "charts/maps/map_instance.h"

namespace varnock {

namespace {

template <class Answer>
HRESULT answerMapEvent(Answer&& answer) {
    const ErrorNumber error = guardedMapCall(answer);
    return error == errors::memoryFull ? E_OUTOFMEMORY : error ? E_FAIL : S_OK;
}

}  // namespace

const MapValues::Row* DSMapControl::Events::rowAt(LONG number) const {
    return values_ && number >= 1 && number <= std::ssize(values_->rows) ? &values_->rows[number - 1]
                                                                         : nullptr;
}

HRESULT DSMapControl::Events::onRequestData(BSTR, LONG number, std::int16_t field, VARIANT* value,
                                            VARIANT_BOOL* done) {
    // A missing row ends the requests: with 3 rows, the request for row 4 sets `done`.
    const MapValues::Row* row = rowAt(number);
    *done = variantBool(!row);
    if (!row) return S_OK;
    return answerMapEvent([&] {
        // Field 3 reads values[1]. A row with too few values gives 0.
        const bool hasValue = field >= 2 && field - 2 < std::ssize(row->values);
        *value = (field == 1 ? Variant(instance_->regionNameOf(row->name))
                             : Variant(hasValue ? row->values[field - 2] : 0.0))
                     .detach();
    });
}

HRESULT DSMapControl::Events::onDataMismatch(BSTR, LONG number, BSTR*) {
    return answerMapEvent([&] {
        // Notes the report's own name, not the translated region name.
        if (const MapValues::Row* row = rowAt(number)) instance_->unmatchedNames.push_back(row->name);
    });
}

HRESULT DSMapControl::Events::onResolveDataBind(std::int16_t, std::int16_t count, VARIANT candidates,
                                                std::int16_t* choice, VARIANT_BOOL*) {
    if (!values_ || candidates.vt != VT_DISPATCH) return E_INVALIDARG;
    return answerMapEvent([&] {
        const MapPart offered(queryInterface<IMapCandidates>(candidates.dispatch).detach());
        // Determined before the loop, which fills the list. Later binds keep the first list.
        const bool listsNames = instance_->candidateLayers.empty();
        // Prefers the layer that the map names, then the one with the most matched names.
        std::tuple<bool, LONG, LONG> best{false, -1, -1};
        for (LONG number = 1; number <= count; ++number) {
            const auto candidate = offered.get(&IMapCandidates::Item, number);
            const CString name = candidate.get(&IMapCandidate::get_LayerName);
            if (listsNames) instance_->candidateLayers.push_back(name);
            // Compares from left to right, so the named layer with 3 matches beats another with
            // 40. On a tie, the earlier candidate stays.
            const std::tuple merit{name == instance_->name, candidate.get(&IMapCandidate::get_Matches),
                                   candidate.get(&IMapCandidate::get_Coverage)};
            if (merit <= best) continue;
            best = merit;
            *choice = static_cast<std::int16_t>(number);
        }
    });
}

}  // namespace varnock
