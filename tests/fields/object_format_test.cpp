// The format that every report object has: its formulas, and how it is saved.
#include "fields/formats/object_format.h"
#include "fields/manager/stored_references.h"
#include "foundation/files/memory_files.h"
#include "support/formula_fixture.h"
#include "support/memory_stream.h"

namespace varnock {
namespace {

// The format under test is a member, so each test starts with a fresh one, and formulas given to
// it stay in force until the test replaces them. The formulas themselves are created through
// fields(), which is also what a loading format uses to find them again.
class ObjectFormat : public FormulaTest {
protected:
    // The attribute code comes from the description of the condition, except for the rotation,
    // which gets the fixed code 24. The id is passed on as well, and the tests see it again in the
    // formula's name, such as @Hor_Alignment.
    RDFormulaFieldDefinition& makeFormula(ConditionId id, const CString& formulaText) {
        constexpr LONG anyNumber = 24;  // the code that files have for a formula of the rotation
        const LONG attribute = id == ConditionId::rotation ? anyNumber : describeCondition(id).attributeCode;
        RDFormulaFieldDefinition* formula = nullptr;
        EXPECT_EQ(fields().createFormulaField({}, formula, FormulaKind::condition, attribute,
                                              static_cast<LONG>(id)),
                  errors::none);
        formula->setFormulaText(formulaText, QVFormulaSyntax::varnock);
        return *formula;
    }
    // A second call with the same id puts a new formula in place of the earlier one.
    // FormulasSayWhatChanges relies on this to evaluate one format in several stages.
    void decide(ConditionId id, const CString& formulaText) {
        format.setConditionFormula(&makeFormula(id, formulaText), id);
    }
    // Checks the error number and returns whatever the evaluation delivered. Without formulas that
    // is the format itself, and after a failure it is null, so callers that expect success should
    // test the pointer before they use it.
    CountedPtr<const RDReportObjectFormatInstance> evaluate(ErrorNumber expected = errors::none) {
        CountedPtr<const RDReportObjectFormatInstance> result;
        EXPECT_EQ(format.evaluateConditions(&records, {}, result), expected);
        return result;
    }

    RDReportObjectFormat format;
};

// Two records follow each other in one stream: a complete one written by save(), and a hand-made
// one that stops after the tool tip. The second load begins where the first ended, so it also
// fails if the first load leaves part of its record unread.
TEST_F(ObjectFormat, RecordsMayEndBehindTheToolTip) {
    format.horAlignment = QVAlignment::justified;
    format.openAtPageBreak = true;
    format.toolTipText = u"tip";
    format.hyperlinkText = u"link";
    format.rotation = 270;
    format.cssClass = u"class";
    format.valueC = 1;
    format.valueD = 2;
    format.secondText = u"second";
    format.hyperlinkSetting = 3;
    format.valueE = -4;
    TslvStream stream = memoryStream();
    ASSERT_EQ(format.save(stream), errors::none);
    const RecordKind oldRecord{.tag = 252, .width = LengthWidth::four};
    ASSERT_EQ(saveRecord(stream, oldRecord,
                         [](RecordFields& record) {
                             // The code 8 is written for both alignments. It comes back as the
                             // standard alignment horizontally and as the default one vertically.
                             LONG alignment = 8;
                             record.spare16(0);
                             record.packed15(alignment);
                             record.packed15(alignment);
                             // These three flags are the last values before the tool tip; one of
                             // them is what makes canGrow true below. The leading 0 above is what
                             // makes visible false.
                             for (int i = 0; i < 3; ++i) record.spare16(1);
                             CString tip = u"tip";
                             record.string(tip);
                         }),
              errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);

    RDReportObjectFormat loaded;
    ASSERT_EQ(loaded.load(stream, fields()), errors::none);
    // Runs through the twelve bits from 1 to 0x800, the same ones that make up the low half of the
    // option mask expected below, 0x0FFF.
    for (DWORD bit = 1; bit < 0x1000; bit <<= 1) EXPECT_FALSE(loaded.isOptionDifferent(bit, format)) << bit;
    EXPECT_EQ(loaded.toolTipText, u"");
    EXPECT_EQ(loaded.valueC, 1);
    EXPECT_EQ(loaded.valueD, 2);
    EXPECT_EQ(loaded.valueE, -4);
    EXPECT_EQ(loaded.optionMask(), 0x07FF0FFFu);

    RDReportObjectFormatInstance old;
    ASSERT_EQ(old.load(stream), errors::none);
    EXPECT_FALSE(old.visible);
    EXPECT_EQ(old.horAlignment, QVAlignment::standard);
    EXPECT_EQ(old.verAlignment, RDReportObjectFormatInstance::defaultVerAlignment);
    EXPECT_TRUE(old.canGrow);
    // The hand-made record does contain "tip", yet an empty text is expected: loading from these
    // records doesn't take over the tool tip, whereas loadArchive() in the last test does.
    EXPECT_EQ(old.toolTipText, u"");
    // This setting lies behind the end of the record, so it gets its default 6 and not the 3 that
    // was saved in the record before it.
    EXPECT_EQ(old.hyperlinkSetting, 6);
}

TEST_F(ObjectFormat, FormulasAreStoredInAFixedOrder) {
    // The vertical alignment is left out on purpose of this list, so that the stored sequence has
    // a gap that can be seen below.
    const std::pair<ConditionId, TextView> stored[]{{ConditionId::objectVisibility, u"True"},
                                                    {ConditionId::horAlignment, u"2"},
                                                    {ConditionId::keepObjectTogether, u"True"},
                                                    {ConditionId::splitAdornment, u"True"},
                                                    {ConditionId::expand, u"True"},
                                                    {ConditionId::toolTipText, u"\"tip\""},
                                                    {ConditionId::hyperlinkText, u"\"link\""},
                                                    {ConditionId::cssClassText, u"\"class\""},
                                                    {ConditionId::displayString, u"\"shown\""}};
    for (const auto& [id, text] : stored) decide(id, text);
    // The rotation has its own setter and getter and is therefore not in the list. It is set last
    // but stored between the hyperlink text and the CSS class, which shows that the order of the
    // calls doesn't matter.
    format.setRotationFormula(&makeFormula(ConditionId::rotation, u"90"));
    TslvStream stream = memoryStream();
    ASSERT_EQ(format.save(stream), errors::none);

    ASSERT_EQ(stream.rewind(), errors::none);
    RDReportObjectFormat loaded;
    ASSERT_EQ(loaded.load(stream, fields()), errors::none);
    for (const auto& [id, text] : stored) {
        // Compares pointers. That works because the format is loaded with the same fields() that
        // own the formulas, so a reference must lead back to the very same object.
        EXPECT_EQ(loaded.getConditionFormula(id), format.getConditionFormula(id)) << static_cast<LONG>(id);
    }
    EXPECT_EQ(loaded.rotationFormula(), format.rotationFormula());

    ASSERT_EQ(stream.rewind(), errors::none);
    std::string names;
    ASSERT_EQ(loadRecord(stream, {.tag = 253},
                         [&](RecordFields& record) {
                             // The record 252 with the plain options is nested at the start of
                             // record 253. The empty reader steps over it, so that the formula
                             // references come next.
                             record.record({.tag = 252}, [](RecordFields&) {});
                             // No count of the references is read; they are taken until the record
                             // has no bytes left.
                             while (record.more() && stream.remainingInRecord() > 0) {
                                 StoredFieldReference reference;
                                 reference.fields(record);
                                 names += narrow(reference.name) + ' ';
                             }
                         }),
              errors::none);
    // The two spaces after @Hor_Alignment are the empty reference of the missing vertical
    // alignment. A formula that isn't set still takes its place, because the references are told
    // apart by position alone.
    EXPECT_EQ(
        names,
        "@Object_Visibility @Hor_Alignment  @Keep_Object_Together @Split_Adornment @Expand @Tool_Tip_Text "
        "@Hyperlink_Text @Rotation @Css_Class_Text @Display_String ");
}

TEST_F(ObjectFormat, FormulasSayWhatChanges) {
    using Format = RDReportObjectFormatInstance;
    // With no formula set, nothing is copied: the result points to the format itself.
    EXPECT_EQ(evaluate(), &format);
    format.canGrow = true;
    // These two formulas compute the opposite of the stored option: whether the object is hidden, and whether
    // its border is closed at a page break.
    decide(ConditionId::objectVisibility, u"not DefaultAttribute");
    // The border is closed by default, so DefaultAttribute is True here and the formula leaves
    // openAtPageBreak at false. For the visibility, DefaultAttribute is False because the object
    // is shown; "not" turns it into True, and the object is hidden. Hence the only change is
    // visibleChanged.
    decide(ConditionId::splitAdornment, u"DefaultAttribute");
    auto result = evaluate();
    ASSERT_TRUE(result);
    EXPECT_FALSE(result->visible);
    EXPECT_FALSE(result->openAtPageBreak);
    EXPECT_EQ(result->changes, Format::visibleChanged);
    // The changes go into a separate result, and the stored format keeps its own options for the
    // next evaluation.
    EXPECT_TRUE(format.visible);

    // False now means not hidden, so visible equals the stored option again and its bit is missing
    // from the changes below. For the border, False means open, which does differ.
    decide(ConditionId::objectVisibility, u"False");
    decide(ConditionId::splitAdornment, u"False");
    decide(ConditionId::horAlignment, u"3");
    decide(ConditionId::cssClassText, u"\"wide\"");
    decide(ConditionId::displayString, u"DefaultAttribute + \"!\"");
    format.displayString = u"Total";
    // The fraction is cut off, not rounded: 90.9 gives 90.
    format.setRotationFormula(&makeFormula(ConditionId::rotation, u"90.9"));
    result = evaluate();
    ASSERT_TRUE(result);
    EXPECT_EQ(result->horAlignment, QVAlignment::right);
    EXPECT_EQ(result->displayString, u"Total!");
    EXPECT_EQ(result->rotation, 90);
    // No formula for expand is set, yet canGrow drops from true to false as a consequence of the
    // other formulas, and this is reported like any other change.
    EXPECT_FALSE(result->canGrow);
    // The display string has also changed, from "Total" to "Total!", but no bit for it is among
    // the expected ones.
    EXPECT_EQ(result->changes, Format::openAtPageBreakChanged | Format::canGrowChanged |
                                   Format::horAlignmentChanged | Format::rotationChanged |
                                   Format::cssClassChanged);

    // 9 isn't a valid alignment. The evaluation fails as a whole and delivers no result, not one
    // with the remaining changes.
    decide(ConditionId::horAlignment, u"9");
    EXPECT_FALSE(evaluate(ErrorNumber(28931)));
}

TEST_F(ObjectFormat, OldArchivesMayHaveAToolTip) {
    // Version 0x0501 differs in two places: it has the text of the tool tip, and one more formula,
    // seven instead of six.
    for (const WORD version : {0x0500, 0x0501}) {
        SCOPED_TRACE(version);
        const bool hasToolTip = version == 0x0501;
        CZMemoryFile file;
        CArchive out(file.getFile(), CArchive::Mode::store);
        // Of these words, 2 is the centred alignment, 8 gives the default vertical alignment, and
        // the 0 behind it is keepTogether.
        for (const int word : {0x0500, int{version}, 1, 2, 8, 0, 1, 1})
            out.writeValue(static_cast<WORD>(word));
        if (hasToolTip) out.writeString(u"tip");
        // The version stands in the archive a second time, in front of the formulas.
        out.writeValue(version);
        for (int formulas = hasToolTip ? 7 : 6; formulas > 0; --formulas) out.WriteObject(nullptr);
        // If loadArchive() read one value too many or too few for the version, this text would not
        // be what comes next.
        out.writeString(u"next");
        out.close();

        ASSERT_EQ(file.seekToBegin(), errors::none);
        CArchive in(file.getFile(), CArchive::Mode::load);
        RDReportObjectFormat loaded;
        ASSERT_EQ(loaded.loadArchive(in), errors::none);
        EXPECT_EQ(loaded.horAlignment, QVAlignment::centred);
        EXPECT_EQ(loaded.verAlignment, RDReportObjectFormatInstance::defaultVerAlignment);
        EXPECT_FALSE(loaded.keepTogether);
        EXPECT_EQ(loaded.toolTipText, hasToolTip ? u"tip" : u"");
        EXPECT_EQ(in.readString(), u"next");
    }
}

}  // namespace
}  // namespace varnock
