/*
 * Maps each condition id to fixed facts about its formula: name, display text, the option set that
 * accepts it and the code of what it computes. The id is the position in the table, so row n must
 * describe the condition with number n, and `describeCondition` can find it without a search. The
 * ids of the display texts cannot be calculated in the same way, because some are out of sequence:
 * condition 58 has 23268 but condition 59 has 23257. Row 0 is reserved for `none` and also serves
 * as the answer for unknown ids.
 */
#include "fields/formats/condition_ids.h"

#include <iterator>

namespace varnock {

namespace {

// The last number of each row is stored in files and determines the type of the formula's result: 22, 32 and
// 33 mean Boolean; 0, 23 and all above 34 text; all others a number.
constexpr ConditionDescription conditions[] = {
    {u"", 0, FormatRecordKind::none, 0},
    {u"Suppress_If_Duplicate", 23200, FormatRecordKind::commonField, 22},             // ConditionId 1
    {u"Suppress_If_Zero", 23201, FormatRecordKind::number, 22},                       // ConditionId 2
    {u"Negative_Type", 23202, FormatRecordKind::number, 18},                          // ConditionId 3
    {u"Use_Thousands_Separators", 23203, FormatRecordKind::number, 22},               // ConditionId 4
    {u"Use_Leading_Zero", 23204, FormatRecordKind::number, 22},                       // ConditionId 5
    {u"N_Decimal_Places", 23205, FormatRecordKind::number, 24},                       // ConditionId 6
    {u"Rounding_Type", 23206, FormatRecordKind::number, 24},                          // ConditionId 7
    {u"Currency_Symbol_Type", 23207, FormatRecordKind::number, 20},                   // ConditionId 8
    {u"Use_One_Currency_Symbol_Per_Page", 23208, FormatRecordKind::number, 22},       // ConditionId 9
    {u"Currency_Position_Type", 23209, FormatRecordKind::number, 19},                 // ConditionId 10
    {u"Thousand_Symbol", 23210, FormatRecordKind::number, 23},                        // ConditionId 11
    {u"Decimal_Symbol", 23211, FormatRecordKind::number, 23},                         // ConditionId 12
    {u"Currency_Symbol", 23212, FormatRecordKind::number, 23},                        // ConditionId 13
    {u"Allow_Field_Clipping", 23213, FormatRecordKind::number, 22},                   // ConditionId 14
    {u"Boolean_Output_Type", 23214, FormatRecordKind::boolean, 21},                   // ConditionId 15
    {u"Date_Windows_Default_Type", 23215, FormatRecordKind::date, 11},                // ConditionId 16
    {u"Date_Order", 23216, FormatRecordKind::date, 6},                                // ConditionId 17
    {u"Year_Type", 23217, FormatRecordKind::date, 7},                                 // ConditionId 18
    {u"Month_Type", 23218, FormatRecordKind::date, 8},                                // ConditionId 19
    {u"Day_Type", 23219, FormatRecordKind::date, 9},                                  // ConditionId 20
    {u"Date_First_Separator", 23220, FormatRecordKind::date, 23},                     // ConditionId 21
    {u"Date_Second_Separator", 23221, FormatRecordKind::date, 23},                    // ConditionId 22
    {u"Day_Of_Week_Type", 23222, FormatRecordKind::date, 10},                         // ConditionId 23
    {u"Day_Of_Week_Separator", 23223, FormatRecordKind::date, 23},                    // ConditionId 24
    {u"Time_Base", 23224, FormatRecordKind::time, 12},                                // ConditionId 25
    {u"AM_PM_Type", 23225, FormatRecordKind::time, 16},                               // ConditionId 26
    {u"Hour_Type", 23226, FormatRecordKind::time, 13},                                // ConditionId 27
    {u"Minute_Type", 23227, FormatRecordKind::time, 14},                              // ConditionId 28
    {u"Second_Type", 23228, FormatRecordKind::time, 15},                              // ConditionId 29
    {u"Hour_Minute_Separator", 23229, FormatRecordKind::time, 23},                    // ConditionId 30
    {u"Minute_Second_Separator", 23230, FormatRecordKind::time, 23},                  // ConditionId 31
    {u"AM_String", 23231, FormatRecordKind::time, 23},                                // ConditionId 32
    {u"PM_String", 23232, FormatRecordKind::time, 23},                                // ConditionId 33
    {u"Date_Time_Order", 23233, FormatRecordKind::dateTime, 17},                      // ConditionId 34
    {u"Date_Time_Separator_String", 23234, FormatRecordKind::dateTime, 23},           // ConditionId 35
    {u"Word_Wrap", 23235, FormatRecordKind::none, 0},                                 // ConditionId 36
    {u"First_Line_Indent", 23236, FormatRecordKind::none, 0},                         // ConditionId 37
    {u"Left_Indent", 23237, FormatRecordKind::none, 0},                               // ConditionId 38
    {u"Right_Indent", 23238, FormatRecordKind::none, 0},                              // ConditionId 39
    {u"Max_N_Lines", 23239, FormatRecordKind::none, 0},                               // ConditionId 40
    {u"Left_Line_Style", 23240, FormatRecordKind::borderOptions, 5},                  // ConditionId 41
    {u"Right_Line_Style", 23241, FormatRecordKind::borderOptions, 5},                 // ConditionId 42
    {u"Top_Line_Style", 23242, FormatRecordKind::borderOptions, 5},                   // ConditionId 43
    {u"Bottom_Line_Style", 23243, FormatRecordKind::borderOptions, 5},                // ConditionId 44
    {u"Tight_Horizontal", 23244, FormatRecordKind::borderOptions, 22},                // ConditionId 45
    {u"Tight_Vertical", 23245, FormatRecordKind::none, 0},                            // ConditionId 46
    {u"Drop_Shadow", 23246, FormatRecordKind::borderOptions, 22},                     // ConditionId 47
    {u"Fore_Color", 23247, FormatRecordKind::borderOptions, 1},                       // ConditionId 48
    {u"Back_Color", 23248, FormatRecordKind::borderOptions, 2},                       // ConditionId 49
    {u"Line_Width", 23249, FormatRecordKind::borderOptions, 0},                       // ConditionId 50
    {u"Fill_Style", 23250, FormatRecordKind::borderOptions, 0},                       // ConditionId 51
    {u"Object_Visibility", 23251, FormatRecordKind::reportObject, 22},                // ConditionId 52
    {u"Hor_Alignment", 23252, FormatRecordKind::reportObject, 3},                     // ConditionId 53
    {u"Ver_Alignment", 23253, FormatRecordKind::none, 0},                             // ConditionId 54
    {u"Keep_Object_Together", 23254, FormatRecordKind::reportObject, 22},             // ConditionId 55
    {u"Split_Adornment", 23255, FormatRecordKind::reportObject, 22},                  // ConditionId 56
    {u"Expand", 23256, FormatRecordKind::reportObject, 22},                           // ConditionId 57
    {u"Tool_Tip_Text", 23268, FormatRecordKind::reportObject, 23},                    // ConditionId 58
    {u"Section_Visibility", 23257, FormatRecordKind::sectionOptions, 22},             // ConditionId 59
    {u"Show_Area", 23258, FormatRecordKind::sectionOptions, 22},                      // ConditionId 60
    {u"New_Page_Before", 23259, FormatRecordKind::sectionOptions, 22},                // ConditionId 61
    {u"New_Page_After", 23260, FormatRecordKind::sectionOptions, 22},                 // ConditionId 62
    {u"Keep_Area_Or_Section_Together", 23261, FormatRecordKind::sectionOptions, 22},  // ConditionId 63
    {u"Suppress_Blank_Section", 23262, FormatRecordKind::sectionOptions, 22},         // ConditionId 64
    {u"Reset_Page_N_After", 23263, FormatRecordKind::sectionOptions, 22},             // ConditionId 65
    {u"Print_At_Bottom_Of_Page", 23264, FormatRecordKind::sectionOptions, 22},        // ConditionId 66
    {u"Underlay_Section", 23265, FormatRecordKind::sectionOptions, 22},               // ConditionId 67
    {u"Section_Back_Color", 23266, FormatRecordKind::sectionOptions, 2},              // ConditionId 68
    {u"Font_Color", 23267, FormatRecordKind::fontColour, 1},                          // ConditionId 69
    {u"On_Demand_Subreport", 23270, FormatRecordKind::subreportObject, 23},           // ConditionId 70
    {u"Era_Type", 23273, FormatRecordKind::date, 25},                                 // ConditionId 71
    {u"Calendar_Type", 23272, FormatRecordKind::date, 26},                            // ConditionId 72
    {u"Date_Zero_Separator", 23274, FormatRecordKind::date, 23},                      // ConditionId 73
    {u"Date_Third_Separator", 23275, FormatRecordKind::date, 23},                     // ConditionId 74
    {u"Day_Of_Week_Position", 23271, FormatRecordKind::date, 27},                     // ConditionId 75
    {u"Hyperlink_Text", 23280, FormatRecordKind::reportObject, 23},                   // ConditionId 76
    {u"Text_Interpretation", 23276, FormatRecordKind::string, 28},                    // ConditionId 77
    {u"Day_Of_Week_Enclosure", 23277, FormatRecordKind::date, 29},                    // ConditionId 78
    {u"Use_Reverse_Sign_For_Display", 23278, FormatRecordKind::number, 22},           // ConditionId 79
    {u"Rotation", 23279, FormatRecordKind::none, 0},                                  // ConditionId 80
    {u"Font_Size", 23285, FormatRecordKind::fontColour, 31},                          // ConditionId 81
    {u"Font_Strikeout", 23287, FormatRecordKind::fontColour, 32},                     // ConditionId 82
    {u"Font_Underline", 23286, FormatRecordKind::fontColour, 33},                     // ConditionId 83
    {u"Font_Style", 23284, FormatRecordKind::fontColour, 34},                         // ConditionId 84
    {u"Font_Name", 23283, FormatRecordKind::fontColour, 35},                          // ConditionId 85
    {u"Subreport_Tab_Text", 23269, FormatRecordKind::subreportObject, 23},            // ConditionId 86
    {u"Css_Class_Text", 23281, FormatRecordKind::reportObject, 23},                   // ConditionId 87
    {u"Chart_Color_Format_Formula", 23282, FormatRecordKind::none, 0},                // ConditionId 88
    {u"Display_String", 23288, FormatRecordKind::reportObject, 23},                   // ConditionId 89
};

}  // namespace

// Returns a reference into the constant table, so it stays valid for the whole run and the caller
// owns nothing. For example, `yearType` is 18 and leads to "Year_Type", display text 23217, the
// date options and code 7, which makes the formula's result a number. To recognize an unknown id,
// test for an empty name: the pointer is not null even then. The record kind is not enough,
// because known conditions such as `wordWrap` also have the kind `none`. A new condition needs the
// next enum number and a row at the end of the table; a row elsewhere would give later ids the
// wrong description.
const ConditionDescription& describeCondition(ConditionId id) noexcept {
    // The enum is based on a signed LONG, and ids that come from files could be outside its named
    // values. The unsigned conversion turns a negative id into a large index, -1 into 4294967295,
    // so the single upper bound below covers both ends of the range.
    const auto index = static_cast<DWORD>(id);
    // The table has 90 rows, so 89 is the last valid index and 90 already leads to row 0. The gap
    // up to `areaNumber` is not filled: that id is 0x7FFF, or 32767, and therefore also gets the
    // description without a name, although it is a named condition. Code that needs a name for it
    // has to handle it separately. The limit comes from the table itself and grows with it. Row 0
    // must keep its empty name and the kind `none`, or unknown ids would pass for a real
    // condition.
    return conditions[index < std::size(conditions) ? index : 0];
}

}  // namespace varnock
