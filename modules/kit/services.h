// The system's services as a module's own code likes them: each answers, or throws.
#pragma once

#include <string>
#include <tuple>

#include "kit/failure.h"

namespace varnock::kit {

// The symbols and the text, in the order in which they are read.
void appendShown(std::u16string& text, const ExportFormattedValue& value);
// Its runs in a row; paragraphs end with line feeds.
void appendRuns(std::u16string& text, const ExportTextRecord& record);

// At any record: where there is a formula, the design doesn't tell.
template <class Options>
bool mayBeShown(const Options& designed) {
    return designed.shown || designed.shownFormula;
}

// For the services whose last argument takes their answer.
template <class... Parameters, class... Arguments>
auto askService(const ExportCallbacks& table, ExportStatus (*service)(void*, Parameters...),
                Arguments... arguments) {
    std::remove_pointer_t<std::tuple_element_t<sizeof...(Arguments), std::tuple<Parameters...>>> answer{};
    require(service(table.context, arguments..., &answer));
    return answer;
}

// All answers last until the same question is asked again.
class Services {
public:
    explicit Services(const ExportCallbacks& table) : table_(table) {}
    const ExportCallbacks& table() const noexcept { return table_; }

    const ExportSectionOptionsRecord& optionsOf(const void* record) const {
        return *askService(table_, table_.getSectionRecord, record);
    }
    const ExportObjectFormatRecord& formatOf(const ExportObjectRecord& object) const {
        return *askService(table_, table_.getObjectFormatRecord, &object);
    }
    const ExportBorderRecord& borderOf(const ExportObjectRecord& object) const {
        return *askService(table_, table_.getBorderRecord, &object);
    }
    const ExportFontRecord& fontOf(const ExportObjectRecord& object) const {
        return *askService(table_, table_.getFontRecord, &object);
    }
    const ExportRecordBlock& valueFormatsOf(const ExportFieldValueRecord& field) const {
        return *askService(table_, table_.getFormatRecord, &field, 0);
    }
    const ExportTextRecord& textOf(const ExportTextRecord& object) const {
        return *askService(table_, table_.getTextObjectLayout, &object);
    }
    // What a field shows in place of its value; none unless it has a formula for that.
    ExportText displayStringOf(const ExportObjectRecord& object) const {
        return object.format->displayStringFormula ? formatOf(object).displayString : nullptr;
    }
    // None for a grid without values.
    const ExportGridCellTable* cellsOf(const ExportGridRecord& grid) const {
        return askService(table_, table_.getGridCellsWithLabels, &grid);
    }

    // None for a null, and for a value that its format suppresses.
    const void* valueOf(const ExportFieldValueRecord& field) const {
        const void* value = nullptr;
        std::int32_t isShown = 0;
        require(table_.getElementValue(table_.context, &field, &value, &isShown));
        return isShown ? value : nullptr;
    }
    // As the report shows that value of the field.
    const ExportFormattedValue& shown(const ExportFieldValueRecord& field, const void* value) const {
        return *askService(table_, table_.formatElementValue, &field, 0, 0, value);
    }

private:
    const ExportCallbacks& table_;
};

}  // namespace varnock::kit
