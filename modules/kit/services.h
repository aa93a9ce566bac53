// The services that the library offers to format modules, as functions that return their result or throw.
#pragma once

#include <string>
#include <tuple>

#include "kit/failure.h"

namespace varnock::kit {

// Appends the value's text with its symbols, such as the currency.
void appendShown(std::u16string& text, const ExportFormattedValue& value);
// Appends all runs. Paragraphs except the last already end with a line feed.
void appendRuns(std::u16string& text, const ExportTextRecord& record);

// Whether an object or section may be shown at some record. Returns true if a formula decides this.
template <class Options>
bool mayBeShown(const Options& designed) {
    return designed.shown || designed.shownFormula;
}

// Calls a service that returns its result through its last argument.
template <class... Parameters, class... Arguments>
auto askService(const ExportCallbacks& table, ExportStatus (*service)(void*, Parameters...),
                Arguments... arguments) {
    std::remove_pointer_t<std::tuple_element_t<sizeof...(Arguments), std::tuple<Parameters...>>> answer{};
    require(service(table.context, arguments..., &answer));
    return answer;
}

// The results of each function are valid until that function is called again.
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
    // Returns the text that a field shows in place of its value; none unless it has a formula for that.
    ExportText displayStringOf(const ExportObjectRecord& object) const {
        return object.format->displayStringFormula ? formatOf(object).displayString : nullptr;
    }
    // Returns the grid's cells; none if it has no values.
    const ExportGridCellTable* cellsOf(const ExportGridRecord& grid) const {
        return askService(table_, table_.getGridCellsWithLabels, &grid);
    }

    // Returns the value; none if it is null or suppressed by its format.
    const void* valueOf(const ExportFieldValueRecord& field) const {
        const void* value = nullptr;
        std::int32_t isShown = 0;
        require(table_.getElementValue(table_.context, &field, &value, &isShown));
        return isShown ? value : nullptr;
    }
    // Formats a value of the field as the report shows it.
    const ExportFormattedValue& shown(const ExportFieldValueRecord& field, const void* value) const {
        return *askService(table_, table_.formatElementValue, &field, 0, 0, value);
    }

private:
    const ExportCallbacks& table_;
};

}  // namespace varnock::kit
