/*
 * Checks the manager that owns a report's fields: counting their uses, finding them by the names
 * formulas use, renaming them inside formula texts, and saving and loading them. Uses run through
 * all of this, because unused columns are left out when saving; the tests therefore keep
 * references or use lists alive for as long as the fields matter. Loading takes several steps in a
 * fixed order: load the records, resolve stored references, then finish the fields. The last tests
 * cover the separate list of fields that saved records need.
 */
#include "fields/manager/field_manager.h"

#include "fields/definitions/database_field.h"
#include "fields/definitions/field_collector.h"
#include "fields/definitions/olap_fields.h"
#include "fields/definitions/parameter_field.h"
#include "fields/definitions/running_total_field.h"
#include "fields/definitions/sql_expression_field.h"
#include "fields/manager/saved_data_fields.h"
#include "foundation/files/memory_files.h"
#include "support/formula_fixture.h"
#include "support/memory_stream.h"

namespace varnock {
namespace {

// A report that records which changes are announced to its document.
class ListeningReport : public MemoryReport {
public:
    // Kept in the order of the calls and compared as a whole, so an extra announcement makes the
    // test fail too.
    std::vector<DWORD> hints;
    void announceChange(DWORD hint, CZChangeData*) override { hints.push_back(hint); }
};

TEST(FieldUses, AreAnnouncedOnce) {
    ListeningReport report;
    report.database.addColumn(u"Orders", u"Amount", ValueType::number);
    RDFieldDefinition* amount = nullptr;
    ASSERT_EQ(report.getFieldManager()->findFieldByFormulaName(u"Orders.Amount", amount), errors::none);
    {
        // A hold is counted apart from ordinary uses: of the three references here, two count as
        // uses and one as a hold.
        const FieldReference held(amount, FieldClaim::hold);
        const FieldReference first(amount);
        const FieldReference second(first);
        EXPECT_EQ(amount->useCount(), 2u);
        EXPECT_EQ(amount->holdCount(), 1u);
    }
    // The document hears when the first use begins and when the last one ends; the copy in between
    // announces nothing.
    EXPECT_EQ(report.hints, (std::vector<DWORD>{hint::fieldUseStarted, hint::fieldUseEnded}));
    // One release too many leaves the count at 0 instead of wrapping around to a huge unsigned
    // number.
    amount->releaseUse();
    EXPECT_EQ(amount->useCount(), 0u);

    // A reference becomes null when its field is deleted.
    FieldReference last(amount);
    report.getFieldManager()->deleteField(*amount);
    EXPECT_FALSE(last);
}

class FieldManager : public FormulaTest {
protected:
    FieldManager() {
        addColumn(u"Orders", u"Amount", ValueType::number);
        addColumn(u"Orders", u"Unused", ValueType::number);
        addColumn(u"Orders", u"Region", ValueType::string);
        // Its name begins with "Orders", so a search or a renaming that compares just the start of
        // a name would hit it by mistake.
        addColumn(u"OrdersOld", u"Amount", ValueType::number);
    }
    // Can return null without a failed check, because an unknown formula name gives a null field
    // and no error. An unknown column, in contrast, gives an error.
    RDFieldDefinition* find(const CString& name) {
        RDFieldDefinition* field = nullptr;
        EXPECT_EQ(fields().findFieldByFormulaName(name, field), errors::none);
        return field;
    }
    RDFieldDefinition* addParameter(const CString& name) {
        ParameterSettings settings;
        settings.name = name;
        settings.valueType = ValueType::number;
        RDPromptingVarFieldDefinition* parameter = nullptr;
        EXPECT_EQ(fields().createParameterField(settings, parameter), errors::none);
        return parameter;
    }
    // Totals the column Orders.Amount, so that column's field is looked up first.
    RDFieldDefinition* addRunningTotal(const CString& name) {
        RunningTotalSettings settings;
        settings.name = name;
        settings.field = find(u"Orders.Amount");
        RDFieldDefinition* total = nullptr;
        EXPECT_EQ(fields().getOrCreateRunningTotalField(settings, total), errors::none);
        return total;
    }
};

TEST_F(FieldManager, FindsFieldsByTheirNamesInFormulas) {
    RDFormulaFieldDefinition& formula = addFormula(u"Total", u"1");
    RDCustomFunctionFieldDefinition& function = addFunction(u"Twice", u"function (numberVar x) x * 2");
    RDFieldDefinition* parameter = addParameter(u"Rate");
    RDFieldDefinition* total = addRunningTotal(u"Sum");
    RDSQLExpressionFieldDefinition* expression = nullptr;
    ASSERT_EQ(fields().getOrCreateSQLExpressionField(u"Upper", expression), errors::none);
    // The formula of a format option has a name, too, but other formulas can't refer to it.
    RDFormulaFieldDefinition* condition = nullptr;
    ASSERT_EQ(fields().createFormulaField(u"", condition, FormulaKind::condition, 1, 69), errors::none);

    // Runs the same searches without and then with the index, as both ways must agree: letter case
    // is ignored, part of a name isn't enough, and the formula of a format option stays hidden.
    for (const bool indexed : {false, true}) {
        if (indexed) fields().buildFormulaNameIndex();
        EXPECT_EQ(find(u"@total"), &formula);
        EXPECT_EQ(find(u"@Font_Color"), nullptr);
        EXPECT_EQ(find(u"@Tota"), nullptr);
    }
    // The first character tells the kind of field: @ for formulas, ! for functions, ? for
    // parameters, % for SQL expressions and # for running totals. Columns have none and are named
    // by table and column.
    EXPECT_EQ(find(u"!TWICE"), &function);
    EXPECT_EQ(find(u"?rate"), parameter);
    EXPECT_EQ(find(u"%upper"), expression);
    EXPECT_EQ(find(u"#Sum"), total);
    EXPECT_EQ(find(u"#sum"), total);
    // Asking twice gives the same object, so fields can be compared by their addresses.
    EXPECT_EQ(find(u"Orders.Amount"), find(u"Orders.Amount"));
    EXPECT_EQ(find(u"Orders.Amount"), find(u"ORDERS.amount"));
    // Starts with a valid field, so that the null afterwards proves that a failed search clears
    // its result.
    RDFieldDefinition* unknown = total;
    EXPECT_EQ(fields().findFieldByFormulaName(u"Orders.Nothing", unknown), ErrorNumber(28961));
    EXPECT_EQ(unknown, nullptr);
}

TEST_F(FieldManager, RenamesFieldsInFormulaTexts) {
    // The texts use Basic syntax, where an apostrophe starts a comment. References are renamed in
    // comments but not in quoted strings. Running totals are matched with their exact case, {#t}
    // stays, while the other kinds ignore it. A brace that isn't closed before the next one opens
    // is no reference, so '{Sales.x' stays as it is.
    const struct {
        FieldKind kind;
        const char16_t* oldName;
        const char16_t* newName;
        const char16_t* before;
        const char16_t* after;
    } cases[] = {
        {FieldKind::formula, u"Total", u"Sum", u"{@Total} + {@total} + {@Totals}",
         u"{@Sum} + {@Sum} + {@Totals}"},
        {FieldKind::formula, u"Sum", u"Total", u"\"{@Sum}\" + {@Sum} ' \"{@Sum}\"",
         u"\"{@Sum}\" + {@Total} ' \"{@Total}\""},
        {FieldKind::parameter, u"Rate", u"Rates", u"{?RATE} * {?Rate} // {?Rate}",
         u"{?Rates} * {?Rates} // {?Rates}"},
        {FieldKind::runningTotal, u"T", u"U", u"{#T} + {#t}", u"{#U} + {#t}"},
        {FieldKind::sqlExpression, u"X", u"XX", u"{%x}{%X}", u"{%XX}{%XX}"},
        {FieldKind::customFunction, u"F", u"G", u"F (1) + {@F}", u"F (1) + {@F}"},
        {FieldKind::database, u"Orders", u"Sales", u"{Orders.Amount} - {OrdersOld.Amount} + {@Orders.Amount}",
         u"{Sales.Amount} - {OrdersOld.Amount} + {@Orders.Amount}"},
        {FieldKind::database, u"Sales", u"Orders", u"'{' + {SALES.amount} + '{Sales.x' + {Sales:Amount}",
         u"'{' + {Orders.amount} + '{Sales.x' + {Orders:Amount}"},
        // Renames a column of the table "Orders", and no table.
        {FieldKind::none, u"Amount", u"Value",
         u"{Orders.amount} + {Old.Amount} + {@Orders.Amount} + {Orders.Amounts}",
         u"{Orders.Value} + {Old.Amount} + {@Orders.Amount} + {Orders.Amounts}"},
    };
    for (const auto& expected : cases) {
        // Each round makes a new formula and checks that one alone; the renaming itself goes
        // through all the manager's formulas.
        RDFormulaFieldDefinition* formula = nullptr;
        ASSERT_EQ(fields().createFormulaField(u"Renamed", formula), errors::none);
        formula->setFormulaText(expected.before, QVFormulaSyntax::basic);
        // The kind none marks the case that renames a column. It has a method of its own, which
        // also needs the table, so that {Old.Amount} stays.
        if (expected.kind == FieldKind::none) {
            fields().renameColumnInFormulas(u"Orders", expected.oldName, expected.newName, true);
        } else {
            fields().renameInFormulas(expected.oldName, expected.newName, expected.kind);
        }
        EXPECT_EQ(formula->text(), expected.after);
        EXPECT_EQ(formula->syntax(), QVFormulaSyntax::basic);
    }
    const auto* amount = static_cast<RDDatabaseFieldDefinition*>(find(u"Orders.Amount"));
    fields().renameInFormulas(u"Orders", u"Sales", FieldKind::database);
    // Renaming a table also changes the column fields themselves, and pointers to them stay valid.
    EXPECT_EQ(amount->tableName(), u"Sales");
}

TEST_F(FieldManager, ShowsAnotherColumnInTheSameField) {
    RDFieldDefinition* amount = find(u"Orders.Amount");
    RDFormulaFieldDefinition& formula = addFormula(u"Next", u"{Orders.Amount} + {Orders.Amount}");
    DatabaseColumnPtr region;
    ASSERT_EQ(report.database.findColumn(u"Orders.Region", region), errors::none);
    const DatabaseColumnPtr old = static_cast<RDDatabaseFieldDefinition*>(amount)->getColumn();
    // The field object stays and gets another column, so the formula's text has to follow. Adding
    // two strings joins them, so its type changes from number to string, and it must be compiled
    // again to have code.
    EXPECT_EQ(fields().remapDatabaseField(*old, region, true), errors::none);
    EXPECT_EQ(formula.text(), u"{Orders.Region} + {Orders.Region}");
    EXPECT_EQ(formula.valueType(), ValueType::string);
    EXPECT_TRUE(formula.hasCode());
}

TEST_F(FieldManager, LoadsWhatItSaved) {
    addFunction(u"Twice", u"function (numberVar x) x * 2");
    addParameter(u"Rate");
    // Refers to a function, a column and a parameter, so the saved records have to keep the links
    // between several kinds of fields.
    addFormula(u"Total", u"Twice ({Orders.Amount}) * {?Rate} + PageNumber");
    SummarySettings percentage;
    percentage.areaPair = report.getReportAreaPair();
    percentage.field = find(u"Orders.Amount");
    percentage.isPercentage = true;
    RDFieldDefinition* summary = nullptr;
    ASSERT_EQ(fields().getOrCreateSummaryField(percentage, summary), errors::none);
    OlapCubeSource source;
    // A cube that no field uses comes first, so the right one isn't at position 0, where a lost
    // position could go unnoticed.
    source.cube = u"Costs";
    report.cubes.add(new RDOlapCubeInfo(source));
    source.cube = u"Sales";
    const OlapCubePtr cube(new RDOlapCubeInfo(source));
    report.cubes.add(cube);
    RDOlapDimensionFieldDefinition* dimension = nullptr;
    ASSERT_EQ(fields().getOrCreateOlapDimensionField(*cube, u"Time", dimension), errors::none);
    RDOlapGridSummaryFieldDefinition* cells = nullptr;
    ASSERT_EQ(fields().getOlapGridSummaryField(cells), errors::none);
    // An unused column between two used ones isn't saved, so the file must number the others without it.
    find(u"Orders.Unused");
    // Mixes the kinds, so that references can't be right merely by following the order of the
    // list. Orders.Amount isn't in it but is saved as well, since the summary and the formula need
    // it.
    const std::vector<RDFieldDefinition*> shown{
        summary,
        find(u"@Total"),
        find(u"Orders.Region"),
        addRunningTotal(u"Sum"),
        find(u"?Rate"),
        find(u"!Twice"),
        cells,
        &fields().add(std::make_unique<RDOlapGenerationFieldDefinition>(&fields(), *dimension, 2))};

    const auto save = [](const RDFieldManager& manager) {
        TslvStream stream = memoryStream();
        EXPECT_EQ(manager.save(stream), errors::none);
        return bytesOfStream(stream);
    };
    // Keeps the fields in use until the end of the test. Without these uses they would be left out
    // of the file like Orders.Unused.
    RDFieldUseList uses;
    for (RDFieldDefinition* field : shown) uses.add(*field);
    const std::vector<BYTE> saved = save(fields());
    // References are kept in two ways, as objects and as records in a raw stream. Both must lead
    // to the same fields in another manager.
    std::vector<StoredFieldReference> references;
    for (const RDFieldDefinition* field : shown) references.emplace_back(field);
    CZMemoryFile places;
    for (const RDFieldDefinition* field : shown) {
        ASSERT_EQ(writeFieldReferenceToRawStream(places, field), errors::none);
    }
    // A null reference can be written too and is read back as null without an error.
    ASSERT_EQ(writeFieldReferenceToRawStream(places, nullptr), errors::none);

    // The fields are loaded into a second report, which needs the same columns and cubes for the
    // records to refer to.
    MemoryReport other;
    for (const char16_t* name : {u"Amount", u"Unused", u"Region"}) {
        other.database.addColumn(u"Orders", name,
                                 name == TextView(u"Region") ? ValueType::string : ValueType::number);
    }
    other.cubes = report.cubes;
    RDFieldManager& loaded = *other.getFieldManager();
    const auto load = [](const std::vector<BYTE>& bytes, RDFieldManager& manager) {
        TslvStream stream = streamOverBytes(bytes);
        return manager.load(stream);
    };
    // Stays set while the records are loaded and the references resolved, and is cleared before
    // finishLoadingFields.
    other.loading = true;
    ASSERT_EQ(load(saved, loaded), errors::none);
    // Amount and Region: the column Unused exists in this report too, but no field was saved for
    // it.
    EXPECT_EQ(loaded.getFields(FieldKind::database).size(), 2u);
    std::vector<RDFieldDefinition*> found;
    for (const StoredFieldReference& reference : references) {
        RDFieldDefinition* field = nullptr;
        ASSERT_EQ(reference.resolve(loaded, field), errors::none);
        ASSERT_NE(field, nullptr);
        found.push_back(field);
    }
    // Writing left the position at the end of the file, so reading has to go back first.
    ASSERT_EQ(places.seekToBegin(), errors::none);
    RDFieldDefinition* placed = nullptr;
    for (const RDFieldDefinition* field : found) {
        ASSERT_EQ(readFieldReferenceFromRawStream(places, loaded, placed), errors::none);
        EXPECT_EQ(placed, field);
    }
    ASSERT_EQ(readFieldReferenceFromRawStream(places, loaded, placed), errors::none);
    EXPECT_EQ(placed, nullptr);
    // Reading beyond the last record is an error, unlike reading a null reference.
    EXPECT_EQ(readFieldReferenceFromRawStream(places, loaded, placed), ErrorNumber{28971});
    other.loading = false;
    ASSERT_EQ(loaded.finishLoadingFields(), errors::none);
    // The loaded fields need uses of their own, or saving them again would leave them out and the
    // bytes would differ.
    RDFieldUseList loadedUses;
    for (std::size_t i = 0; i < found.size(); ++i) {
        EXPECT_EQ(found[i]->getName(), references[i].name);
        EXPECT_EQ(found[i]->valueType(), shown[i]->valueType());
        loadedUses.add(*found[i]);
    }
    const auto* level = objectCast<RDOlapGenerationFieldDefinition>(found.back());
    ASSERT_TRUE(level);
    // The field was made with generation 2 and is shown as level 1, so the number shown is one
    // lower.
    EXPECT_EQ(level->getDisplayName(), u"Time, Level 1");
    // Both reports share the cubes, so the addresses can be compared.
    EXPECT_EQ(level->dimension()->cube(), cube.get());
    EXPECT_EQ(save(loaded), saved);

    // A record that is cut off gives an error. One with a changed byte may be accepted, but all its fields
    // must be usable.
    for (std::size_t i = 0; i < 2 * saved.size(); ++i) {
        MemoryReport damaged;
        damaged.loading = true;
        // This report has one of the columns and no cubes, so loading also meets records whose
        // column or cube isn't there.
        damaged.database.addColumn(u"Orders", u"Amount", ValueType::number);
        RDFieldManager& manager = *damaged.getFieldManager();
        std::vector<BYTE> bytes = saved;
        if (i < saved.size()) {
            bytes.resize(i);
        } else {
            bytes[i - saved.size()] ^= static_cast<BYTE>(i % 7 + 1);
        }
        const ErrorNumber error = load(std::move(bytes), manager);
        EXPECT_TRUE(error || i >= saved.size()) << i;
        // Finishing is tried only after a load without error, and it may refuse the record as
        // well. Either way the manager is dropped.
        if (error || manager.finishLoadingFields()) continue;
        damaged.loading = false;
        RDFieldUseList all;
        // Goes through the kinds by number, so a kind numbered 12 or higher would need a larger
        // limit here.
        for (LONG kind = 0; kind < 12; ++kind) {
            for (RDFieldDefinition* field : manager.getFields(FieldKind{kind})) all.add(*field);
        }
        // What is collected isn't compared. The point is to follow the links between the loaded
        // fields, which a changed byte may have altered, and then to save them without an error.
        FieldCollector collector;
        for (std::size_t k = 0; k < all.size(); ++k) {
            if (all.getAt(k)) all.getAt(k)->collectFields(collector);
        }
        save(manager);
    }
}

TEST_F(FieldManager, ListsTheFieldsThatSavedRecordsNeed) {
    RDFieldDefinition* amount = find(u"Orders.Amount");
    RDFieldDefinition* region = find(u"Orders.Region");
    // Made before the formula First, so the order in the report differs from the order in which
    // the two are added below.
    RDFormulaFieldDefinition& second = addFormula(u"Second", u"{Orders.Region} + '!'");
    RDFormulaFieldDefinition& first = addFormula(u"First", u"{Orders.Amount} * 2");
    RDFormulaFieldDefinition* selection = nullptr;
    ASSERT_EQ(fields().createFormulaField(u"", selection, FormulaKind::recordSelection), errors::none);
    selection->setFormulaText(u"{Orders.Amount} > 5", QVFormulaSyntax::varnock);
    // Keeps the selection formula in use for the rest of the test.
    const FieldReference used(selection);

    DSFieldManagerInterface saved(&report);
    using List = DSFieldManagerInterface::FieldList;
    // With true, the fields that a formula refers to are added too. The selection formula itself
    // isn't listed, but the column it reads is.
    saved.addField(selection, true);
    EXPECT_EQ(saved.getFields(FieldKind::formula), List());
    EXPECT_EQ(saved.getFields(FieldKind::database), List{amount});
    saved.addField(&first, true);
    saved.addField(&second, true);
    // Adding a field again doesn't list it twice.
    saved.addField(&first, true);
    EXPECT_EQ(saved.getFields(FieldKind::formula), (List{&first, &second}));
    // Changes from the order of adding, First and Second, to the order in which the report holds
    // the formulas.
    saved.resortLikeReport();
    EXPECT_EQ(saved.getFields(FieldKind::formula), (List{&second, &first}));
    EXPECT_EQ(saved.getFields(FieldKind::database), (List{amount, region}));
    // With true, what the formula needed goes too, unless something else needs it: Region
    // disappears, but Amount stays for First and for the selection.
    saved.removeField(&second, true);
    EXPECT_EQ(saved.getFields(FieldKind::database), List{amount});
    // Deleting a field from the report also takes it out of this list, so no pointer to it is left
    // there.
    fields().deleteField(*amount);
    EXPECT_EQ(saved.getFields(FieldKind::database), List());
}

TEST_F(FieldManager, ListsWhatASummarySummarizesOnlyWhenAsked) {
    SummarySettings settings;
    settings.areaPair = report.getReportAreaPair();
    settings.field = find(u"Orders.Amount");
    RDFieldDefinition* sum = nullptr;
    ASSERT_EQ(fields().getOrCreateSummaryField(settings, sum), errors::none);
    const FieldReference used(sum);
    // A new list is made in each round, so the column found in the second can't come from the
    // first. Without the third argument set, the summary is added but the column it summarizes
    // isn't, even though the second argument is true.
    for (bool includeOperands : {false, true}) {
        DSFieldManagerInterface saved(&report);
        saved.addField(sum, true, includeOperands);
        EXPECT_EQ(saved.containsDatabaseField(*settings.field), includeOperands);
    }
}

}  // namespace
}  // namespace varnock
