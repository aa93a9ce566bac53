// A report without data, built from the model's classes, in the layout that report wizards make: headings in
// the page header, one row of fields, two groups with totals, and a grand total.
#pragma once

#include "foundation/document/summary_info.h"
#include "model/objects/field_object.h"
#include "model/settings/new_object_defaults.h"
#include "model/text/text_object.h"
#include "support/fonts.h"
#include "support/stored_report.h"

namespace varnock {

class GroupedReport {
public:
    GroupedReport() {
        pinFonts();
        EXPECT_TRUE(document->newDocument());
        document->addGroup(u"Orders.Region");
        document->addGroup(u"Orders.City");
        LONG x = 0;
        for (const char16_t* name : {u"Region", u"City", u"Date", u"Amount"}) {
            addText(section(AreaPairKind::page, true), name, {x, 300, x + 1000, 540});
            addField(section(AreaPairKind::details, true), document->field(u"Orders." + CString(name)),
                     {x, 0, x + 1000, 220});
            x += 1200;
        }
        for (const LONG level : {2, 1, 0}) {
            addField(level == 0 ? section(AreaPairKind::report, false)
                                : section(AreaPairKind::group, false, static_cast<WORD>(level - 1)),
                     total(level), {3600, 0, 4600, 220});
        }
    }

    RDReportDefinition& report() const { return document->report(); }
    RDSection& section(AreaPairKind kind, bool isHeader, WORD group = 0) const {
        return *report().getSection(kind, 0, group, isHeader);
    }
    LogicalFont* font(LONG kind) const { return getDefaultObjectFont(*report().getFontCache(), kind); }
    RDTextObject& addText(RDSection& section, const CString& text, const RECT& rect) const {
        return report().insertObject(
            std::make_unique<RDTextObject>(&section, text, font(object_font::text), 0), section, rect);
    }
    RDFieldObject& addField(RDSection& section, RDFieldDefinition& field, const RECT& rect) const {
        return report().insertObject(
            std::make_unique<RDFieldObject>(&section, &field, font(object_font::field), 0), section, rect);
    }
    // Returns the sum of the amounts for a group, or for the whole report if `level` is 0.
    RDFieldDefinition& total(LONG level) const {
        RDFieldDefinition* field = nullptr;
        const SummarySettings sum{.areaPair = report().getAreaPairForLevel(level),
                                  .field = &document->field(u"Orders.Amount")};
        EXPECT_EQ(document->fieldsOf().getOrCreateSummaryField(sum, field), errors::none);
        return *field;
    }

    CountedPtr<StoredReport> document{new StoredReport};
};

}  // namespace varnock
