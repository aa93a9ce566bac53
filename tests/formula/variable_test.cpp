// Variables of formulas: scopes, values in sets, and their records.
#include "foundation/files/memory_files.h"
#include "foundation/records/record_fields.h"
#include "support/formula_fixture.h"

namespace varnock {
namespace {

class Variables : public FormulaTest {
protected:
    // The variable stays in the report's manager and callers only borrow it. No reference, hold or
    // use is added here, so a test that needs one adds it itself.
    FLFormulaVariable& add(const CString& name, FLType::Code type, FLScope scope = FLScope::global) {
        return *environment().variableManager().create(name, type, scope, nullptr);
    }
};

FLValue range(FLValue lower, FLValue upper, BYTE flags) {
    return FLValue::range(std::move(lower), std::move(upper), flags);
}

TEST_F(Variables, LiveAsLongAsTheirScopeSays) {
    // Variables exist only as long as a formula in use declares them, so this one keeps them.
    const RDFormulaFieldDefinition& keeper =
        addFormula(u"Keeper", u"global numberVar total; shared numberVar total; 0");
    // The global total and the shared total are two variables, although they have the same name
    // and type.
    EXPECT_EQ(keeper.variables().size(), 2u);
    const CString add = u" numberVar total; total := total + 1; total";
    // Running the same formulas twice tells the scopes apart. The local total begins at 0 each
    // time and gives 1 in both passes, while the global and the shared one go on from their last
    // value and give 1, then 2.
    for (const double count : {1, 2}) {
        EXPECT_EQ(valueOf(u"local" + add), number(1));
        EXPECT_EQ(valueOf(u"global" + add), number(count));
        EXPECT_EQ(valueOf(u"shared" + add), number(count));
    }
    // Names are matched without regard to case, and a declaration alone doesn't reset a value, so
    // this still reads the 2 of the second pass.
    EXPECT_EQ(valueOf(u"global numberVar TOTAL; total"), number(2));
}

// A report inside another one passes the creation of shared variables on to the main report's
// manager, but keeps its global ones to itself.
TEST_F(Variables, SharedOnesBelongToTheMainReport) {
    MemoryReport inner(&report);
    FLFormulaVariableManager& main = environment().variableManager();
    FLFormulaVariableManager& sub = inner.getFormulaInterface()->variableManager();
    FLFormulaVariable* shared = sub.create(u"Rate", FLType::number, FLScope::shared, nullptr);
    FLFormulaVariable* global = sub.create(u"Count", FLType::number, FLScope::global, nullptr);
    EXPECT_EQ(shared->manager(), &main);
    EXPECT_EQ(main.find(u"RATE", FLScope::shared, nullptr), shared);
    // The lookup uses the right name and scope and still gives null, because the main report
    // doesn't see the globals of the inner one.
    EXPECT_EQ(main.find(u"Count", FLScope::global, nullptr), nullptr);
    EXPECT_EQ(global->manager(), &sub);

    FLFormulaVariableSet* values = inner.getFormulaInterface()->getVariableSet();
    // The value takes the same way as the variable: written through the set of the inner report,
    // it must be readable from the set of the main report.
    values->getOwnValue(*shared).value = number(7);
    EXPECT_EQ(environment().getVariableSet()->getValue(*shared).value, number(7));
}

TEST_F(Variables, AreDeletedWithTheirLastUser) {
    FLFormulaVariableManager& manager = environment().variableManager();
    FLFormulaVariable& variable = add(u"x", FLType::number);
    FLFormulaVariableSet& values = *environment().getVariableSet();
    values.getOwnValue(variable).value = number(1);
    variable.addReference();
    variable.hold();
    // References and holds are counted apart. With the only reference gone, the hold alone keeps
    // the variable, so the count stays at 1 until unhold deletes it. The variable must not be
    // touched after that.
    variable.releaseReference();
    EXPECT_EQ(manager.count(false), 1);
    variable.unhold();
    EXPECT_EQ(manager.count(false), 0);
    // The set had the value 1 for x. Deleting the variable has to take that value out too, or the
    // set would keep an entry for something that no longer exists.
    EXPECT_TRUE(values.isEqual(FLFormulaVariableSet()));

    // A formula may release a variable after the report's variables have been deleted.
    auto other = std::make_unique<FLFormulaVariableManager>();
    FLFormulaVariable* kept = other->create(u"y", FLType::number, FLScope::global, nullptr);
    kept->addReference();
    // The reference keeps the variable alive beyond its manager, so the last release has to work
    // without one.
    other.reset();
    kept->releaseReference();
}

TEST_F(Variables, SetsShareValuesUntilOneWrites) {
    FLFormulaVariable& variable = add(u"x", FLType::number);
    FLFormulaVariableSet& values = *environment().getVariableSet();
    values.getOwnValue(variable).value = number(1);
    const auto copy = FLFormulaVariableSet::create(values, FLFormulaVariableSet::Mode::all);
    // This compares the addresses of the value holders, not their contents: after the copy both
    // sets refer to the same holder.
    EXPECT_EQ(copy->findValue(variable), values.findValue(variable));
    const DWORD version = copy->version();
    // Asking for an own value separates the copy from the shared holder before the write. The 2
    // therefore stays in the copy, whose version changes, while the first set still has its 1.
    copy->getOwnValue(variable).value = number(2);
    EXPECT_NE(copy->version(), version);
    EXPECT_EQ(values.getValue(variable).value, number(1));

    EXPECT_EQ(values.copyFrom(copy.get()), errors::none);
    EXPECT_TRUE(values.isEqual(*copy));
    // Copying from null empties the set and is no error. The check needs findValue, which reports
    // a missing value as null.
    EXPECT_EQ(values.copyFrom(nullptr), errors::none);
    EXPECT_EQ(values.findValue(variable), nullptr);
}

TEST_F(Variables, SetsContainThoseThatTheirModeNames) {
    using Mode = FLFormulaVariableSet::Mode;
    using UseClass = FLFormulaVariable::UseClass;
    FLFormulaVariable& early = add(u"early", FLType::number);
    FLFormulaVariable& late = add(u"late", FLType::number);
    FLFormulaVariable& shared = add(u"shared", FLType::number, FLScope::shared);
    FLFormulaVariable& local = add(u"local", FLType::number, FLScope::local);
    early.addUse(UseClass::whileReading, true);
    late.addUse(UseClass::whilePrinting, true);
    FLFormulaVariableSet& values = *environment().getVariableSet();
    // The results are dropped. The calls are there so that the set has a value for all four
    // variables before other sets are made from it.
    for (FLFormulaVariable* one : {&early, &late, &shared, &local}) values.getValue(*one);

    struct Case {
        Mode mode;
        // The variables that a set made with this mode must contain. The others of the four must
        // be missing from it.
        std::vector<const FLFormulaVariable*> taken;
    };
    // The local variable is in no list, since even Mode::all leaves it out. The shared one has no
    // use added, and is taken by Mode::all and Mode::sharedOnly but by neither of the modes about
    // printing.
    for (const Case& one : {Case{Mode::all, {&early, &late, &shared}}, Case{Mode::beforePrinting, {&early}},
                            Case{Mode::whilePrinting, {&late}}, Case{Mode::sharedOnly, {&shared}}}) {
        const auto set = FLFormulaVariableSet::create(values, one.mode);
        for (const FLFormulaVariable* variable : {&early, &late, &shared, &local}) {
            const bool isTaken = std::ranges::find(one.taken, variable) != one.taken.end();
            EXPECT_EQ(set->findValue(*variable) != nullptr, isTaken)
                << int(one.mode) << narrow(variable->name());
        }
    }
}

TEST_F(Variables, AreSavedWithTheirValues) {
    const FLValue days = FLValue::array(FLValueKind::date, {FLValue::date(2451545), FLValue::date(-1)});
    const FLValue ranges = FLValue::array(
        FLValueKind::range,
        {range(text(u"a"), text(u"b"), rangeFlag::lowerIncluded), range(text(u""), text(u"z"), 3)},
        FLValueKind::string);
    // The position of a pair is also the position of its variable in the manager, which the check
    // at the end relies on. The second string has no value at all, which must be kept apart from
    // an empty text.
    const std::pair<FLType::Code, FLValue> values[] = {
        {FLType::number, number(1.25)},
        {FLType::currency, currency(-3)},
        {FLType::boolean, truth(true)},
        {FLType::time, FLValue::time(86399)},
        {FLType::dateTime, FLValue::dateTime(2451545, 60)},
        {FLType::string, text(u"Zoë")},
        {FLType::string, FLValue()},
        {FLType::numberRange, range(number(1), number(2), rangeFlag::upperIncluded)},
        {FLType::dateArray, days},
        {FLType::stringRangeArray, ranges}};
    RDReportFormulaInterface& saved = static_cast<RDReportFormulaInterface&>(environment());
    FLFormulaVariableSet& set = *saved.getVariableSet();
    // This one must not come back: after loading the count is 11, which is the 10 pairs and the
    // variable called gone.
    add(u"of one formula", FLType::number, FLScope::local);
    // All ten are called v, and two of them even have the same type. Each call of create makes
    // another variable, so they are told apart by position, not by name.
    for (const auto& [type, value] : values) set.getOwnValue(add(u"v", type)).value = value;
    FLFormulaVariable& gone = add(u"gone", FLType::number);
    set.getOwnValue(gone).value = number(1);

    TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
    // The variables go into the stream before their values, and loading has to read them in the
    // same order.
    ASSERT_EQ(saved.save(stream), errors::none);
    ASSERT_EQ(set.save(stream), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);

    MemoryReport second;
    std::unique_ptr<RDReportFormulaInterface> loaded;
    ASSERT_EQ(RDReportFormulaInterface::createFromStream(stream, second, loaded), errors::none);
    FLFormulaVariableManager& manager = loaded->variableManager();
    EXPECT_EQ(manager.count(false), std::size(values) + 1);
    // Loading skips the value of a variable that no longer exists.
    manager.remove(*manager.getAt(static_cast<WORD>(std::size(values)), true));
    // It starts as true so that the check below shows that load itself clears it.
    bool mustRecompute = true;
    FLFormulaVariableSet& again = *loaded->getVariableSet();
    ASSERT_EQ(again.load(stream, manager, mustRecompute), errors::none);
    EXPECT_FALSE(mustRecompute);
    for (WORD i = 0; i < std::size(values); ++i) {
        const FLFormulaVariableValue* holder = again.findValue(*manager.getAt(i, true));
        ASSERT_TRUE(holder) << i;
        EXPECT_EQ(holder->value, values[i].second) << i;
    }
}

TEST_F(Variables, RangesOfOldFilesAreClosed) {
    FLFormulaVariable& variable = add(u"x", FLType::numberRange);
    TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
    const auto write = [](RecordFields& record) {
        // The returned function copies the initializer_list but not the numbers behind it, which
        // live only until the end of the full expression. It must therefore be called at once, as
        // below.
        const auto numbers = [&](std::initializer_list<WORD> words) {
            return [words](RecordFields& inner) {
                for (WORD word : words) inner.int16(word);
            };
        };
        record.record({.tag = 55, .version = 0x0701}, [](RecordFields& inner) {
            WORD mode = 0;
            WORD one = 1;
            WORD none = 0;
            inner.packed15(mode);
            inner.int16(one);
            inner.int16(none);
        });
        // The record has the two bounds but nothing that says whether they belong to the range, so
        // the range is read as closed. Numbers are stored as hundredths: 100 and 200 become 1 and
        // 2.
        record.record({.tag = 57}, [&](RecordFields& inner) {
            numbers({0, 17, 0})(inner);
            double lower = 100;
            double upper = 200;
            inner.float64(lower);
            inner.float64(upper);
        });
        record.mark(56);
    };
    ASSERT_EQ(saveFields(stream, write), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);
    bool mustRecompute = false;
    FLFormulaVariableSet& values = *environment().getVariableSet();
    ASSERT_EQ(values.load(stream, environment().variableManager(), mustRecompute), errors::none);
    EXPECT_EQ(values.getValue(variable).value, range(number(1), number(2), rangeFlag::closed));
}

TEST_F(Variables, AreReadFromTheOldestFiles) {
    FLFormulaVariable& variable = add(u"x", FLType::stringRange);
    CMemFile file;
    {
        // The writing archive has a block of its own, so that it is closed and gone before the
        // same file is read.
        CArchive archive(file, CArchive::Mode::store);
        const auto words = [&](std::initializer_list<WORD> values) {
            for (const WORD value : values) archive.writeValue(value);
        };
        // The numbers are a set with its version and mode, a missing value, a value, and the state of a
        // function library.
        words({0, 1, 0x0501, 0, 2, 1, 0, 1, 0x0500, 0, 9, 0});
        // The bounds of the range follow as plain texts without flags, so this range is read as
        // closed too.
        archive.writeString(u"a");
        archive.writeString(u"b");
        words({1, 0, 1, 0x0500});
        archive.writeString(u"Alpha");
        // The length of the state in bytes, followed by the state itself. The word 0x0201 is
        // stored with its low byte first, which gives the bytes 1 and 2 expected below.
        archive.writeValue(DWORD{2});
        words({0x0201});
        archive.close();
    }
    // Writing has left the position at the end of the file, where there is nothing to read.
    file.seek(0, CFile::Origin::begin);
    CArchive archive(file, CArchive::Mode::load);
    CountedPtr<FLFormulaVariableSet> set;
    ASSERT_EQ(FLFormulaVariableSet::createFromArchive(archive, environment().variableManager(), set),
              errors::none);
    EXPECT_EQ(set->getValue(variable).value, range(text(u"a"), text(u"b"), rangeFlag::closed));
    ASSERT_EQ(set->libraryStates().size(), 1u);
    EXPECT_EQ(set->libraryStates()[0]->state, (std::vector<BYTE>{1, 2}));
}

}  // namespace
}  // namespace varnock
