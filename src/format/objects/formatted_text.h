// A text object on a page, with the values of its fields in it.
#pragma once

#include <cassert>
#include <optional>

#include "format/objects/flowing_text.h"
#include "format/objects/grid_cell_place.h"

namespace varnock {

class RDTextObject;

class PFFormattedTextObject final : public PFFormattedReportObject {
public:
    // Creates the object for the cursor's current record.
    PFFormattedTextObject(RDTextObject& object, const RecordCursor& cursor);
    // Replaces the content by this text, in the style of the content's beginning. Must be called before
    // `format`.
    void replaceText(const CString& text) {
        assert(!formats().object);
        replacement_ = text;
    }

    ErrorNumber format(const FormatArguments& arguments) override;
    bool splitAt(const FormatArguments& arguments) override { return text_.splitAt(*this, arguments); }
    bool isVisible() const override { return isShown_ && objectFormat().visible; }
    bool findText(const TextSearch& search, LONG& position) const override {
        return text_.findText(search, position);
    }
    void drawContent(CZDrawContext& context, POINT origin) const override {
        text_.draw(*this, context, origin);
    }

    const FlowingText& flowingText() const noexcept { return text_; }

    void recordFormatUse(FormatRegistry& registry) const override;
    ErrorNumber writePageRecord(FormatRegistry& registry) const override {
        return writeRecords(registry, nullptr);
    }
    ErrorNumber writeCellPageRecord(FormatRegistry& registry, const GridCellPlace& place) const {
        return writeRecords(registry, &place);
    }

private:
    const RDTextObject& textObject() const noexcept;
    bool isSameForAllRecords() const;
    ErrorNumber layoutText(const FormatArguments& arguments);
    ErrorNumber writeRecords(FormatRegistry& registry, const GridCellPlace* cell) const;

    FlowingText text_;
    std::optional<CString> replacement_;
    bool isShown_;
    // Whether the lines differ from those of the design.
    bool hasOwnLayout_ = false;
};

}  // namespace varnock
