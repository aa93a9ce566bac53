/*
 * Checks prompting parameters on their own, mostly without a report: how their options depend on
 * the value type, how offered values are sorted, and how a parameter passes through a record or a
 * parameter object and back. The tests fill a ParameterSettings, construct a parameter from it,
 * and then read the options that the parameter has kept or corrected. Numbers are given to
 * parameters as 100 times their plain value. Parameter numbers are handed out from a count that
 * all parameters of the process share, so tests compare them with each other and not with fixed
 * values.
 */
#include "fields/definitions/parameter_field.h"

#include "fields/definitions/parameter_exchange.h"
#include "foundation/dates/day_numbers.h"
#include "support/field_records.h"
#include "support/memory_report.h"

namespace varnock {
namespace {

// The description is what the user may see beside the value; without one it is empty.
ParameterValue textValue(const char16_t* value, const char16_t* description = u"") {
    return {ValueCopy(ValueType::string, value), description};
}

// Turns a plain number into the engine's scale, so 5 becomes 500 and 0.003 becomes 0.3. Checks on
// stored values must expect the scaled number.
ParameterValue numberValue(double plain, const char16_t* description = u"") {
    const double engineNumber = plain * 100;
    return {ValueCopy(ValueType::number, &engineNumber), description};
}

// Reads each value as UTF-16 text, so the parameter must have the type string; for other types the
// pointer leads to a number or date.
std::vector<CString> textsOf(const RDPromptingVarFieldDefinition& parameter) {
    std::vector<CString> texts;
    for (const ParameterValue& value : parameter.defaultValues()) {
        texts.emplace_back(static_cast<const char16_t*>(value.value.get()));
    }
    return texts;
}

// Keeps the first hint of each notification in the order of arrival, so that a test can check the
// sequence as well as the set.
class HintRecorder : public CZObject {
public:
    std::vector<DWORD> hints;
    void update(CZObject*, DWORD hint1, WordParam) override { hints.push_back(hint1); }
};

TEST(Parameter, LosesOptionsThatItsNewTypeCanNotHave) {
    ParameterSettings settings;
    settings.valueType = ValueType::number;
    settings.browseFieldName = u"Orders.Amount";
    // Range values are allowed and discrete ones are not, a combination that a boolean parameter
    // can't keep.
    settings.allowMultipleValues = settings.rangeValues = settings.discreteAndRangeValues = true;
    settings.discreteValues = false;
    settings.defaultValues = {numberValue(5)};
    RDPromptingVarFieldDefinition parameter(nullptr, settings);
    HintRecorder user;
    parameter.addDependant(&user);

    // A parameter must accept at least one kind of value. As ranges are lost with the new type,
    // discrete values are switched on although the settings had them off.
    parameter.setValueType(ValueType::boolean);
    EXPECT_TRUE(parameter.defaultValues().empty());
    EXPECT_TRUE(parameter.options().browseFieldName.empty());
    EXPECT_EQ(parameter.valueLength(), 2u);
    EXPECT_FALSE(parameter.allowsMultipleValues());
    EXPECT_TRUE(parameter.allowsDiscreteValues());
    EXPECT_FALSE(parameter.allowsRangeValues());
    // The hints about options come before the one about the type, and the general hint about name
    // or type comes last.
    EXPECT_EQ(user.hints, (std::vector<DWORD>{hint::parameterOptionsChanged, hint::parameterOptionsChanged,
                                              hint::valueTypeChanged, hint::fieldNameOrTypeChanged}));

    // Groups are for boolean parameters. All three options are set away from their defaults, so
    // that the change to string can be seen to reset each of them.
    parameter.setPlaceInGroup(true);
    parameter.setGroupNumber(3);
    parameter.setExclusiveGroup(false);
    parameter.setValueType(ValueType::string);
    EXPECT_FALSE(parameter.options().placeInGroup);
    EXPECT_EQ(parameter.options().groupNumber, 0);
    EXPECT_TRUE(parameter.options().exclusiveGroup);
    EXPECT_EQ(parameter.valueLength(), maxStringLength);
}

TEST(Parameter, PasswordMasksAllowOneSecretValue) {
    // "PASSWORD" and "*" make a text parameter secret, while other masks such as "00-00" are
    // accepted without that effect. A number parameter refuses the password mask but takes an
    // empty one, which removes a mask.
    const struct {
        ValueType type;
        const char16_t* mask;
        bool isTaken;
        bool isSecret;
    } cases[]{
        {ValueType::string, u"PASSWORD", true, true},   {ValueType::string, u"*", true, true},
        {ValueType::string, u"00-00", true, false},     {ValueType::string, u"", true, false},
        {ValueType::number, u"Password", false, false}, {ValueType::number, u"", true, false},
    };
    for (const auto& expected : cases) {
        ParameterSettings settings;
        settings.valueType = expected.type;
        // Several values are allowed at first, so the check below shows that a secret mask takes
        // the permission away and that the other masks leave it alone.
        settings.allowMultipleValues = true;
        RDPromptingVarFieldDefinition parameter(nullptr, settings);
        EXPECT_EQ(parameter.setEditMask(expected.mask), expected.isTaken);
        EXPECT_EQ(parameter.isSecret(), expected.isSecret);
        EXPECT_EQ(parameter.allowsMultipleValues(), !expected.isSecret);
        // A mask belongs to the type it was set for, so any mask, secret or not, is gone after the
        // change to date.
        parameter.setValueType(ValueType::date);
        EXPECT_EQ(parameter.options().editMask, u"");
    }
}

TEST(Parameter, SortsWhatItOffers) {
    using enum QVParameterPicklistSortMethod;
    // As text, "1,000" comes before "9"; as a number it is read as one thousand and comes after
    // it. Text that isn't a number follows the numbers when ascending and precedes them when
    // descending. In the last row the descriptions decide: "a" for east, then "b" for 1,000.
    const struct {
        QVParameterPicklistSortMethod method;
        bool byDescription;
        std::vector<CString> texts;
    } cases[]{
        {alphanumericAscending, false, {u"1,000", u"9", u"east"}},
        {alphanumericDescending, false, {u"east", u"9", u"1,000"}},
        {numericAscending, false, {u"9", u"1,000", u"east"}},
        {numericDescending, false, {u"east", u"1,000", u"9"}},
        {alphanumericAscending, true, {u"east", u"1,000", u"9"}},
    };
    for (const auto& expected : cases) {
        ParameterSettings settings;
        // The value "9" occurs twice with different descriptions. The expected lists have three
        // entries, so a duplicate value is dropped even if its description differs.
        settings.defaultValues = {textValue(u"9", u"old"), textValue(u"1,000", u"b"),
                                  textValue(u"east", u"a"), textValue(u"9", u"c")};
        RDPromptingVarFieldDefinition parameter(nullptr, settings);
        parameter.setPicklistSort(expected.method, expected.byDescription, true);
        EXPECT_EQ(textsOf(parameter), expected.texts);
    }

    const auto dateValue = [](LONG year, WORD month, WORD day) {
        const LONG number = makeDayNumber(year, month, day);
        return ParameterValue{ValueCopy(ValueType::date, &number), {}};
    };
    // In both lists the second value is the smallest and the first the largest. The numbers differ
    // only in the third decimal, so a comparison of texts rounded to two decimals would find them
    // equal. The dates are chosen so that sorting by month or day before the year gives a wrong
    // order.
    ParameterSettings numbers, dates;
    numbers.valueType = ValueType::number;
    numbers.defaultValues = {numberValue(0.003), numberValue(0.001), numberValue(0.002)};
    dates.valueType = ValueType::date;
    dates.defaultValues = {dateValue(2024, 3, 1), dateValue(2023, 12, 1), dateValue(2024, 1, 15)};
    for (const auto& settings : {numbers, dates}) {
        // For types other than string, even the alphanumeric method has to sort by value and not
        // by the displayed text.
        for (const auto method : {alphanumericAscending, numericAscending}) {
            RDPromptingVarFieldDefinition parameter(nullptr, settings);
            parameter.setPicklistSort(method, false, true);
            ASSERT_EQ(parameter.defaultValues().size(), 3u);
            EXPECT_EQ(parameter.defaultValues().front().value, settings.defaultValues[1].value);
            EXPECT_EQ(parameter.defaultValues().back().value, settings.defaultValues[0].value);
        }
    }
}

// Sets many options to values other than their defaults, so that one that is lost on the way
// through a record shows up. The empty value between five and seven tests that a gap doesn't shift
// the descriptions.
ParameterSettings rangesOfNumbers() {
    ParameterSettings settings;
    settings.name = u"Limits";
    settings.valueType = ValueType::number;
    settings.promptText = u"Between?";
    settings.rangeLimitEnabled = true;
    settings.minimum = 100;
    settings.maximum = 9900;
    settings.minimumDateTime = {2453006, 3600};
    settings.allowMultipleValues = settings.rangeValues = settings.discreteAndRangeValues = true;
    settings.discreteValues = false;
    settings.disallowEditing = true;
    settings.picklistSortMethod = QVParameterPicklistSortMethod::numericDescending;
    settings.defaultValues = {numberValue(5, u"five"), {}, numberValue(7, u"seven")};
    return settings;
}

TEST(Parameter, ComesBackFromItsRecord) {
    const RDPromptingVarFieldDefinition saved(nullptr, rangesOfNumbers());
    RDPromptingVarFieldDefinition loaded;
    ASSERT_EQ(loadFrom(recordOf(saved), loaded), errors::none);

    const ParameterOptions& options = loaded.options();
    // getName() puts a question mark before the name given in the settings; storedName() returns
    // it without one.
    EXPECT_EQ(loaded.getName(), u"?Limits");
    // The loaded parameter takes the number from the record and gives up the one it received when
    // it was constructed.
    EXPECT_EQ(loaded.parameterNumber(), saved.parameterNumber());
    EXPECT_EQ(options.promptText, u"Between?");
    EXPECT_EQ(options.maximum, 9900);
    EXPECT_EQ(options.minimumDateTime.seconds, 3600u);
    EXPECT_TRUE(loaded.allowsMultipleValues() && loaded.allowsRangeValues() &&
                options.discreteAndRangeValues);
    EXPECT_TRUE(options.disallowEditing);
    EXPECT_EQ(options.picklistSortMethod, QVParameterPicklistSortMethod::numericDescending);
    // The missing value isn't saved, and the other values keep their descriptions.
    ASSERT_EQ(loaded.defaultValues().size(), 2u);
    // With the gap removed, seven has moved from index 2 to index 1. Its engine number is 7 * 100
    // = 700.
    EXPECT_EQ(*static_cast<const double*>(loaded.defaultValues()[1].value.get()), 700);
    EXPECT_EQ(loaded.defaultValues()[1].description, u"seven");

    RDPromptingVarFieldDefinition next;
    // Loading a number doesn't set the shared count back, so a new parameter still gets a higher
    // one.
    EXPECT_GT(next.parameterNumber(), saved.parameterNumber());
}

TEST(Parameter, RecordsOfOlderVersionsEndEarlier) {
    const CutRecord record(recordOf(RDPromptingVarFieldDefinition(nullptr, rangesOfNumbers())));
    std::size_t sound = 0;
    // Tries each length shorter than the whole body. A cut through the middle of an option or
    // before the end of the first version's options makes loading fail and is skipped; the rest
    // must load with defaults for what is absent.
    for (std::size_t length = 0; length < record.bodyLength(); ++length) {
        RDPromptingVarFieldDefinition loaded;
        if (loadFrom(record.cutTo(length), loaded)) continue;
        ++sound;
        // Options from the first version are always there. Those behind the end of the record have their
        // defaults.
        EXPECT_EQ(loaded.options().maximum, 9900);
        EXPECT_TRUE(loaded.options().allowNull);
        // The defaults below can be expected only at the shortest length that loads. Longer
        // records gradually contain the options, which then have the values of rangesOfNumbers().
        if (sound > 1) continue;
        EXPECT_EQ(loaded.options().minimumDateTime.day, ParameterMoment::noLimit);
        EXPECT_FALSE(loaded.allowsMultipleValues());
        EXPECT_TRUE(loaded.allowsDiscreteValues());
        // Without a stored source name, the parameter's own name is used.
        EXPECT_EQ(loaded.sourceParameterName(), u"Limits");
    }
    // Makes sure that the loop really checked something: if loading failed at every length, the
    // expectations inside it would never run.
    EXPECT_GT(sound, 20u);
}

// After saving and loading, a query parameter is one of a stored procedure. The refusal of null
// survives this, but the password mask doesn't.
TEST(Parameter, OfQueriesBecomeThoseOfProcedures) {
    ParameterSettings settings;
    settings.parameterType = QVParameterFieldType::query;
    settings.allowNull = false;
    settings.editMask = u"Password";
    RDPromptingVarFieldDefinition loaded;
    ASSERT_EQ(loadFrom(recordOf(RDPromptingVarFieldDefinition(nullptr, settings)), loaded), errors::none);
    EXPECT_EQ(loaded.options().parameterType, QVParameterFieldType::storedProcedure);
    EXPECT_FALSE(loaded.options().allowNull);
    EXPECT_TRUE(loaded.options().editMask.empty());
}

TEST(Parameter, HasANumberThatNoOtherOfItsReportHas) {
    MemoryReport report;
    // Creates the parameter through the field manager, because it is the manager that knows which
    // numbers the report already uses.
    const auto numberOfNew = [&](const CString& name) {
        ParameterSettings settings;
        settings.name = name;
        RDPromptingVarFieldDefinition* parameter = nullptr;
        EXPECT_EQ(report.getFieldManager()->createParameterField(settings, parameter), errors::none);
        return parameter->parameterNumber();
    };
    const WORD first = numberOfNew(u"First");
    // Creates parameters without a report until the next number would be that of the first parameter again.
    while (static_cast<WORD>(RDPromptingVarFieldDefinition().parameterNumber() + 1) != first) {
    }
    EXPECT_NE(numberOfNew(u"Second"), first);
}

// Holds the properties in memory, so what one parameter exports another can import. Both
// directions return the same configurable failure; read() fills its output even then, so the
// caller has to look at the error.
class HeldProperties : public ParameterObject {
public:
    ParameterProperties properties;
    ErrorNumber failure;
    ErrorNumber read(ParameterProperties& out) override {
        out = properties;
        return failure;
    }
    ErrorNumber write(const ParameterProperties& in) override {
        properties = in;
        return failure;
    }
};

TEST(Parameter, IsExchangedWithTheDataAccessComponent) {
    ParameterSettings settings;
    settings.name = u"Since";
    settings.valueType = ValueType::dateTime;
    // Only the upper limit is set. The lower one must come back as having no limit, and not as day
    // zero.
    settings.maximumDateTime = {2453006, 3601};
    settings.parameterType = QVParameterFieldType::storedProcedure;
    const RDPromptingVarFieldDefinition exported(nullptr, settings);
    HeldProperties object;
    ASSERT_EQ(exported.exportToParameterObject(object), errors::none);
    // A minimum that isn't set is passed to the object as -1.
    EXPECT_EQ(object.properties.minimum, -1);
    // The settings leave ranges off, so the kind exported is discrete.
    EXPECT_EQ(object.properties.shape, QVDiscreteOrRangeKind::discrete);

    RDPromptingVarFieldDefinition imported;
    ASSERT_EQ(imported.importFromParameterObject(object), errors::none);
    EXPECT_EQ(imported.storedName(), u"Since");
    EXPECT_EQ(imported.valueLength(), 8u);
    EXPECT_EQ(imported.options().maximumDateTime.day, 2453006u);
    EXPECT_EQ(imported.options().maximumDateTime.seconds, 3601u);
    EXPECT_EQ(imported.options().minimumDateTime.day, ParameterMoment::noLimit);

    object.failure = errors::accessDenied;
    // The object's own error isn't passed on: accessDenied arrives as the general oleFailed.
    EXPECT_EQ(imported.importFromParameterObject(object), errors::oleFailed);
}

}  // namespace
}  // namespace varnock
