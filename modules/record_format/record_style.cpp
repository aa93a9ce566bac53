// The details as lines of fields with fixed widths, counted in characters, in UTF-8. A module of the oldest
// kind: it gets lines of fields, not sections with objects.
#include <algorithm>

#include "kit/format_entries.h"
#include "kit/plain_values.h"
#include "kit/services.h"

namespace varnock::kit {

namespace {

// Returns a width with room for any value of the field, as far as a line can afford it.
std::size_t widthOf(const ExportDescriptorRecord& field) {
    constexpr std::size_t widestText = 255;
    if (field.kind == exportTextPiece) {
        const auto& text = *static_cast<const ExportTextPieceRecord*>(field.kindRecord);
        std::size_t width = field.length;
        for (const ExportDescriptorRecord* inside : std::span(text.fields, text.fieldCount))
            width += widthOf(*inside);
        return std::min(width, widestText);
    }
    if (isText(field.valueType))
        return std::clamp<std::size_t>(field.length / sizeof(char16_t), 2, widestText + 1) - 1;
    if (field.valueType == exportBoolean) return 5;
    return field.valueType == exportNumber || field.valueType == exportCurrency || isMoment(field.valueType)
               ? 30
               : 16;
}

class RecordStyleJob final : public FormatJob {
public:
    RecordStyleJob(const ExportReportRecord& report, const void* given)
        : FormatJob({u"Record style", u"text/plain", u"rec"}, Options(given, ExportNumberAndDateOptions{})),
          report_(report) {}

private:
    const ExportLineAreaRecord* findArea(std::uint16_t code, int level = 0) const {
        for (const ExportLineAreaRecord* area : std::span(report_.lineAreas, report_.lineAreaCount)) {
            if (area->code == code &&
                (level == 0 || static_cast<const ExportGroupRecord*>(area->kindRecord)->level == level))
                return area;
        }
        return nullptr;
    }

    // Writes only the details, but runs the other areas as well, because their formulas may set variables for
    // the details.
    void processRecord(const ExportRecordPosition& position) override {
        ExportRecordPosition own{};
        require(system().getRecordPosition(system().context, &own));
        if (own.recordNumber == 0) return;
        if (!groupsToBegin_) {
            runArea(findArea(exportReportHeader));
            runArea(findArea(exportPageHeader));
        }
        const int groups = report_.groupCount;
        for (int level = groups - groupsToBegin_.value_or(groups) + 1; level <= groups; ++level)
            runArea(findArea(exportGroupHeader, level));
        runArea(findArea(exportDetails));
        for (int level = groups; level > groups - position.footerCount; --level)
            runArea(findArea(exportGroupFooter, level));
        groupsToBegin_ = position.footerCount;
    }

    void runArea(const ExportLineAreaRecord* area) {
        if (!area) return;
        const Services services(system());
        require(system().pushSections(system().context, area, true));
        const ExportSectionOptionsRecord& options = services.optionsOf(area);
        if (area->code == exportDetails && options.shown && options.shownWithoutDrillDown) {
            line_.clear();
            bool isShown = false;
            // Also visits sections that are hidden at this record: their fields become blanks, so that the
            // columns stay aligned.
            for (const ExportLineRecord* line : std::span(area->lines, area->lineCount)) {
                const ExportSectionOptionsRecord ofSection = services.optionsOf(line);
                for (const ExportFieldDescriptor* field : std::span(line->fields, line->fieldCount)) {
                    if (field->suppressed) continue;
                    const bool hasText = addField(*field, ofSection.shown);
                    isShown |= ofSection.shown && (hasText || !ofSection.suppressIfBlank);
                }
            }
            if (isShown) out() << line_ << "\r\n";
        }
        require(system().popSections(system().context));
    }

    // Adds the field to the line. Returns whether the field shows anything.
    bool addField(const ExportFieldDescriptor& field, bool isInShownSection) {
        std::string text;
        bool isNumeric = isNumber(field.field->valueType);
        if (isInShownSection) {
            const ExportObjectFormatRecord& format =
                *askService(system(), system().getObjectFormatRecord, static_cast<const void*>(&field));
            const void* value = nullptr;
            std::int32_t isShown = 0;
            if (format.shown) require(system().getObjectValue(system().context, &field, &value, &isShown));
            if (value && isShown) appendValue(text, field, value, format.displayString);
            isNumeric = isNumeric && !format.displayString;
        }
        const bool hasText = text.find_first_not_of(' ') != std::string::npos;
        if (!line_.empty()) line_ += ' ';
        addPadded(std::move(text), widthOf(*field.field), isNumeric);
        return hasText;
    }

    void appendValue(std::string& text, const ExportFieldDescriptor& field, const void* value,
                     ExportText displayString) {
        const auto& wanted = options.as<ExportNumberAndDateOptions>();
        const std::uint16_t type = field.field->valueType;
        if (displayString) {
            appendUtf8(text, displayString);
        } else if (isText(type) ||
                   (isMoment(type) ? wanted.useReportDateFormat : wanted.useReportNumberFormat)) {
            std::u16string shown;
            appendShown(shown, *askService(system(), system().formatObjectValue, &field, 0, 0, value));
            appendUtf8(text, shown);
        } else {
            appendPlainValue(text, type, value);
        }
    }

    // Cuts off a text that is too long. Replaces a number by "#" marks, because without some digits it would
    // be another number.
    void addPadded(std::string text, std::size_t width, bool isNumeric) {
        std::size_t characters = 0;
        for (std::size_t i = 0; i < text.size(); ++i) {
            if ((text[i] & 0xC0) != 0x80 && ++characters > width) {
                text = isNumeric ? std::string(width, '#') : text.substr(0, i);
                characters = width;
                break;
            }
            if (static_cast<unsigned char>(text[i]) < ' ') text[i] = ' ';
        }
        line_ += text.insert(isNumeric ? 0 : text.size(), width - characters, ' ');
    }

    const ExportReportRecord& report_;
    std::optional<int> groupsToBegin_;  // none before the first record
    std::string line_;
};

constexpr ExportFormat recordStyle = formatEntry(u"Record style (columns of values)", 0, exportKindRecords);
constexpr const ExportFormat* formats[] = {&recordStyle};

}  // namespace

const FormatModule formatModule{
    0x0452, formats,
    [](const ExportReportRecord& report, std::uint32_t, const void* options) -> std::unique_ptr<FormatJob> {
        return std::make_unique<RecordStyleJob>(report, options);
    }};

}  // namespace varnock::kit
