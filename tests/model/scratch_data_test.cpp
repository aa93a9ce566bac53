// Temporary streams, the parameters of stored procedures, and the names of OLAP drivers.
#include <gtest/gtest.h>

#include "fields/report/olap_driver_names.h"
#include "model/data/database_parameter.h"
#include "model/data/temp_streams.h"

namespace varnock {
namespace {

TEST(TempStreams, KeepWhatIsWrittenUntilTheyAreReleased) {
    TempStreamFactory factory;
    using Kind = TempStreamFactory::Kind;
    const std::pair<Kind, bool> kinds[] = {
        {Kind::file, false}, {Kind::file, true}, {Kind::stream, false}, {Kind::stream, true}};
    std::vector<CZFileBase*> streams;
    for (const auto& [kind, buffered] : kinds) {
        CZFileBase* stream = factory.createStream(kind, buffered);
        ASSERT_TRUE(stream);
        EXPECT_EQ(stream->write("scratch", 7), errors::none);
        streams.push_back(stream);
    }
    for (CZFileBase* stream : streams) {
        char text[8] = {};
        std::uint32_t done = 0;
        EXPECT_EQ(stream->seekToBegin(), errors::none);
        EXPECT_EQ(stream->read(text, 7, done), errors::none);
        EXPECT_STREQ(text, "scratch");
        EXPECT_TRUE(factory.releaseStream(stream, true));
        EXPECT_FALSE(factory.releaseStream(stream, true));
    }
}

TEST(DatabaseParameter, TakesItsTypeFromTheDatabase) {
    PhysDbParam parameter(0, 0, 0, u"Limit", ValueType::string, false, false);
    const std::pair<std::int16_t, ValueType> types[] = {{12, ValueType::string},
                                                        {-9, ValueType::string},
                                                        {3, ValueType::number},
                                                        {-7, ValueType::boolean},
                                                        {11, ValueType::dateTime},
                                                        {93, ValueType::dateTime},
                                                        {-4, PhysDbParam::unknownValueType},
                                                        {0, PhysDbParam::unknownValueType}};
    for (const auto& [sqlType, valueType] : types) {
        parameter.sqlType = sqlType;
        parameter.deriveValueType();
        EXPECT_EQ(parameter.valueType, valueType) << sqlType;
    }
}

TEST(DatabaseParameter, DropsItsValuesOnlyWhenAllowed) {
    PhysDbParam parameter(12, 0, 0, std::nullopt, ValueType::string, false, false);
    EXPECT_TRUE(parameter.isNameMissing());
    EXPECT_TRUE(parameter.hasDefaultLimits());
    parameter.paramLimits[4] = 1;
    EXPECT_FALSE(parameter.hasDefaultLimits());
    const BYTE bytes[] = {1, 2, 3};
    parameter.addValue(bytes, {}, 4, 5);
    parameter.resetValues(false);
    ASSERT_EQ(parameter.paramValues().size(), 1u);
    EXPECT_EQ(parameter.paramValues()[0].firstValue.size(), 3u);
    parameter.resetValues(true);
    EXPECT_TRUE(parameter.paramValues().empty());
    EXPECT_TRUE(parameter.areValuesReset());
}

TEST(OlapDriverNames, AreBroughtUpToDate) {
    const std::pair<const char16_t*, const char16_t*> names[] = {{u"pqmtarvs.dll", u"PQMOLAP.DLL"},
                                                                 {u"PXSTARVS.DLL", u"PQSOLAP.DLL"},
                                                                 {u"PQMOLAP.DLL", u""},
                                                                 {u"P", u""},
                                                                 {u"", u""}};
    for (const auto& [old, expected] : names) {
        CString current;
        EXPECT_EQ(mapLegacyOlapDriverName(old, current), *expected != 0);
        EXPECT_EQ(current, expected);
    }
}

}  // namespace
}  // namespace varnock
