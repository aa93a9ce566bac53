// Compares a formula that runs for every record of a report with the same function in Lua. A counter shows
// the memory allocations per record.
#include <benchmark/benchmark.h>

#include <lua.hpp>

#include "allocation_count.h"
#include "fields/definitions/formula_field_base.h"
#include "formula/environment/record_source.h"
#include "formula/variables/variable_set.h"
#include "platform/text/code_page.h"
#include "support/memory_report.h"

namespace varnock {
namespace {

// Pairs a formula with a Lua function that does the same work. `runFormula` and `runLua` take an
// index into the table of pairs, so equal arguments give comparable figures. The formula is
// compiled once and then evaluated against `OneRecord`, which stands in for a report's cursor,
// while Lua calls its compiled function with the same values as arguments. `compileFormula` is
// separate: it times compilation alone, on texts of growing length.
struct Calculation {
    const char* formula;
    const char* lua;
};
// Each Lua chunk returns a function, which stays on the stack for the calls. Functions with two
// parameters ignore the third argument. Both sides must compute the same: in the last pair the
// text is 'ab' 100 times, and a search for 'ba' from position 50 finds it right there, at 50.
constexpr Calculation calculations[] = {
    {"if {Orders.Amount} > 500 and {Orders.Amount} - {Orders.Rate} * 2 < 900 then "
     "({Orders.Amount} + 5) * (1 - {Orders.Rate}) else {Orders.Amount}",
     "return function(amount, name, rate) if amount > 500 and amount - rate * 2 < 900 then "
     "return (amount + 5) * (1 - rate) else return amount end end"},
    {"UpperCase({Orders.Name}) & \", \" & Left({Orders.Name}, 3)",
     "return function(amount, name) return string.upper(name) .. ', ' .. string.sub(name, 1, 3) end"},
    {"local numberVar s := 0; local numberVar i; for i := 1 to 1000 do s := s + i; s",
     "return function(amount, name) local s = 0 for i = 1, 1000 do s = s + i end return s end"},
    {"local stringVar s := ''; local numberVar i; for i := 1 to 100 do s := s & 'ab'; InStr(s, 'ba', 50)",
     "return function(amount, name) local s = '' for i = 1, 100 do s = s .. 'ab' end "
     "return string.find(s, 'ba', 50, true) end"},
};

// A record source with one record, whose amount changes. Replaces the records of a report.
class OneRecord final : public DSRecordCursor {
public:
    OneRecord() : variables_(new FLFormulaVariableSet) {}

    double amount = 0;

    // Counting does nothing, because the record lives on the stack of `runFormula` and must not be
    // deleted by a release.
    void addRef() override {}
    void release() override {}
    // Looks at the type alone, so {Orders.Rate} gets the same number as {Orders.Amount}, and every
    // field that isn't a number gets the name. The pointer leads into this object and stays valid
    // as long as it does.
    ErrorNumber getValue(RecordPlace, const RDFieldDefinition& field, const void*& value) override {
        value = field.valueType() == ValueType::number ? static_cast<const void*>(&amount) : name_;
        return errors::none;
    }
    ErrorNumber getValues(RecordPlace, const RDFieldDefinition&, std::vector<const void*>&,
                          std::vector<BYTE>&) override {
        return errors::notSupported;
    }
    bool hasPreviousRecord() const override { return false; }
    bool hasNextRecord() const override { return false; }
    bool isInRepeatedGroupHeader() const override { return false; }
    WORD getDrillDownGroupLevel() const override { return 0; }
    DWORD getDataSourceHandle() const override { return 1; }
    // The same set serves all evaluations, so it isn't allocated again for each one.
    FLFormulaVariableSet* getVariableSet() const override { return variables_.get(); }

private:
    static constexpr char16_t name_[] = u"Johannsen and Daughters";
    CountedPtr<FLFormulaVariableSet> variables_;
};

void runFormula(benchmark::State& state) {
    MemoryReport report;
    if (report.setUpError) return state.SkipWithError("set-up");
    report.database.addColumn(u"Orders", u"Amount", ValueType::number);
    report.database.addColumn(u"Orders", u"Rate", ValueType::number);
    report.database.addColumn(u"Orders", u"Name", ValueType::string);
    RDFormulaFieldDefinition* formula = nullptr;
    if (report.getFieldManager()->createFormulaField(u"Measured", formula))
        return state.SkipWithError("create");
    const FieldReference used(formula);
    formula->setFormulaText(fromUtf8(calculations[state.range(0)].formula), QVFormulaSyntax::varnock);
    if (formula->compile()) return state.SkipWithError("compile");

    OneRecord record;
    // Evaluates once before counting, so that allocations made only the first time stay out of the
    // average.
    if (formula->evaluate(&record)) return state.SkipWithError("evaluate");
    const std::uint64_t before = allocations;
    for (auto _ : state) {
        // Numbers are held in hundredths, so this steps through 0 to 1000 by 1, just as `runLua`
        // does. Of these 1001 values 500 are above 500, so the first formula takes both of its
        // branches about equally often.
        record.amount = record.amount >= 100000 ? 0 : record.amount + 100;
        if (formula->evaluate(&record)) return state.SkipWithError("evaluate");
        benchmark::DoNotOptimize(formula->result());
    }
    state.counters["allocations"] =
        benchmark::Counter(static_cast<double>(allocations - before), benchmark::Counter::kAvgIterations);
}
BENCHMARK(runFormula)->DenseRange(0, std::size(calculations) - 1);

void runLua(benchmark::State& state) {
    lua_State* lua = luaL_newstate();
    luaL_openlibs(lua);
    if (luaL_dostring(lua, calculations[state.range(0)].lua) != LUA_OK) return state.SkipWithError("compile");
    double amount = 0;
    for (auto _ : state) {
        amount = amount >= 1000 ? 0 : amount + 1;
        // The call removes the function and its arguments from the stack, so it gets a copy and
        // the original stays for the next round.
        lua_pushvalue(lua, -1);
        lua_pushnumber(lua, amount);
        lua_pushstring(lua, "Johannsen and Daughters");
        // Passes the amount as the rate too, to match `OneRecord`.
        lua_pushnumber(lua, amount);
        lua_call(lua, 3, 1);
        benchmark::DoNotOptimize(lua_type(lua, -1));
        // Removes the result, which brings the function back to the top of the stack.
        lua_pop(lua, 1);
    }
    lua_close(lua);
}
BENCHMARK(runLua)->DenseRange(0, std::size(calculations) - 1);

// Each is repeated to make a long formula, whose compilation should take time in proportion to its length.
constexpr const char16_t* statements[] = {
    u"x := x + {Orders.Amount} * 2;\n",
    u"if {Orders.Name} = 'Ann' then s := 'a' else s := s & 'more';\n",
    u"for x := 1 to 3 do (s := Left(s, 3); redim preserve a[x]);\n",
};
void compileFormula(benchmark::State& state) {
    MemoryReport report;
    report.database.addColumn(u"Orders", u"Amount", ValueType::number);
    report.database.addColumn(u"Orders", u"Name", ValueType::string);
    RDFormulaFieldDefinition* formula = nullptr;
    if (report.getFieldManager()->createFormulaField(u"Measured", formula))
        return state.SkipWithError("create");
    const FieldReference used(formula);
    CString text = u"local numberVar x; local stringVar s; local numberVar array a;\n";
    for (std::int64_t i = 0; i < state.range(1); ++i) text += statements[state.range(0)];
    for (auto _ : state) {
        formula->setFormulaText(text, QVFormulaSyntax::varnock);
        // Drops the code of the last round, so that each round compiles the whole text.
        formula->discardCompiledCode();
        if (formula->compile()) return state.SkipWithError("compile");
    }
    state.SetComplexityN(state.range(1));
}
// Each length is four times the one before, so the time should also grow about fourfold per step.
// A much larger factor means that compilation isn't linear for that statement.
BENCHMARK(compileFormula)->Unit(benchmark::kMillisecond)->ArgsProduct({{0, 1, 2}, {250, 1000, 4000}});

}  // namespace
}  // namespace varnock
