#include "model/objects/link_formulas.h"

#include "foundation/records/record_fields.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

constexpr RecordKind linksRecord{.tag = 357, .width = LengthWidth::two};

// Whether the text begins like a string, or like the name of a field in a formula.
bool looksLikeFormula(const CString& text) {
    constexpr TextView beginnings = u"{'\"@!#?%";
    return !text.empty() && beginnings.find(text[0]) != TextView::npos;
}

}  // namespace

void RDObjectLinkFormulas::setText(std::size_t index, const CString& text) {
    Link& link = links_[index];
    link.text = text;
    if (!looksLikeFormula(text)) {
        link.formula.set(nullptr);
    } else if (!formula(index) || formula(index)->text() != text) {
        makeFormula(link);
    }
}

void RDObjectLinkFormulas::makeFormula(Link& link) const {
    constexpr LONG textAttribute = 23;
    const RDReportDefinition* report = object_ ? object_->getReportDefinition() : nullptr;
    RDFormulaFieldDefinition* made = nullptr;
    if (!report ||
        report->getFieldManager()->createFormulaField({}, made, FormulaKind::condition, textAttribute, 0,
                                                      object_->getFieldDefinition(), object_)) {
        return link.formula.set(nullptr);
    }
    // Holds a reference to the new formula while it is compiled, because a formula is deleted with its last
    // reference.
    const FieldReference used(made);
    link.formula.set(compile(*made, link.text) ? made : nullptr);
}

bool RDObjectLinkFormulas::compile(RDFormulaFieldDefinition& formula, const CString& text) const {
    for (const QVFormulaSyntax syntax : {QVFormulaSyntax::varnock, QVFormulaSyntax::basic}) {
        formula.setFormulaText(text, syntax);
        if (!formula.setFormattedObjectAndCompile(object_, object_->getFieldDefinition())) return true;
    }
    return false;
}

void RDObjectLinkFormulas::recompile() {
    for (std::size_t index = 0; index < count; ++index) {
        Link& link = links_[index];
        if (!formula(index)) continue;
        link.text = text(index);
        if (!compile(*formula(index), link.text)) link.formula.set(nullptr);
    }
}

void RDObjectLinkFormulas::collectFields(FieldCollector& collector) const {
    for (std::size_t index = 0; index < count; ++index) {
        if (formula(index)) formula(index)->collectFields(collector);
    }
}

void RDObjectLinkFormulas::moveRecord(RecordFields& record, std::unique_ptr<RDObjectLinkFormulas>& links,
                                      RDReportObject* object) {
    const auto load = [&](TslvStream& stream) -> ErrorNumber {
        links.reset();
        std::array<CString, count> texts;
        const ErrorNumber error = loadRecord(stream, linksRecord, [&](RecordFields& inner) {
            inner.whileBytesRemain();
            for (CString& text : texts) inner.string(text);
        });
        if (error || texts[1].empty()) return errors::none;
        links = std::make_unique<RDObjectLinkFormulas>(object);
        for (std::size_t index = 0; index < count; ++index) links->setText(index, texts[index]);
        return errors::none;
    };
    const auto save = [&](TslvStream& stream) {
        return saveRecord(stream, linksRecord, [&](RecordFields& inner) {
            if (!links || !links->isPresent()) return;
            for (std::size_t index = 0; index < count; ++index)
                inner.string(const_cast<CString&>(links->text(index)));
        });
    };
    record.custom(load, save);
}

}  // namespace varnock
