#include "formula/environment/condition_names.h"

#include <iterator>
#include <span>

#include "foundation/text/text_compare.h"

namespace varnock {

namespace {

// By the options' numbers from 1 on.
constexpr TextView conditionNames[] = {u"Suppress_If_Duplicate",
                                       u"Suppress_If_Zero",
                                       u"Negative_Type",
                                       u"Use_Thousands_Separators",
                                       u"Use_Leading_Zero",
                                       u"N_Decimal_Places",
                                       u"Rounding_Type",
                                       u"Currency_Symbol_Type",
                                       u"Use_One_Currency_Symbol_Per_Page",
                                       u"Currency_Position_Type",
                                       u"Thousand_Symbol",
                                       u"Decimal_Symbol",
                                       u"Currency_Symbol",
                                       u"Allow_Field_Clipping",
                                       u"Boolean_Output_Type",
                                       u"Date_Windows_Default_Type",
                                       u"Date_Order",
                                       u"Year_Type",
                                       u"Month_Type",
                                       u"Day_Type",
                                       u"Date_First_Separator",
                                       u"Date_Second_Separator",
                                       u"Day_Of_Week_Type",
                                       u"Day_Of_Week_Separator",
                                       u"Time_Base",
                                       u"AM_PM_Type",
                                       u"Hour_Type",
                                       u"Minute_Type",
                                       u"Second_Type",
                                       u"Hour_Minute_Separator",
                                       u"Minute_Second_Separator",
                                       u"AM_String",
                                       u"PM_String",
                                       u"Date_Time_Order",
                                       u"Date_Time_Separator_String",
                                       u"Word_Wrap",
                                       u"First_Line_Indent",
                                       u"Left_Indent",
                                       u"Right_Indent",
                                       u"Max_N_Lines",
                                       u"Left_Line_Style",
                                       u"Right_Line_Style",
                                       u"Top_Line_Style",
                                       u"Bottom_Line_Style",
                                       u"Tight_Horizontal",
                                       u"Tight_Vertical",
                                       u"Drop_Shadow",
                                       u"Fore_Color",
                                       u"Back_Color",
                                       u"Line_Width",
                                       u"Fill_Style",
                                       u"Object_Visibility",
                                       u"Hor_Alignment",
                                       u"Ver_Alignment",
                                       u"Keep_Object_Together",
                                       u"Split_Adornment",
                                       u"Expand",
                                       u"Tool_Tip_Text",
                                       u"Section_Visibility",
                                       u"Show_Area",
                                       u"New_Page_Before",
                                       u"New_Page_After",
                                       u"Keep_Area_Or_Section_Together",
                                       u"Suppress_Blank_Section",
                                       u"Reset_Page_N_After",
                                       u"Print_At_Bottom_Of_Page",
                                       u"Underlay_Section",
                                       u"Section_Back_Color",
                                       u"Font_Color",
                                       u"On_Demand_Subreport",
                                       u"Era_Type",
                                       u"Calendar_Type",
                                       u"Date_Zero_Separator",
                                       u"Date_Third_Separator",
                                       u"Day_Of_Week_Position",
                                       u"Hyperlink_Text",
                                       u"Text_Interpretation",
                                       u"Day_Of_Week_Enclosure",
                                       u"Use_Reverse_Sign_For_Display",
                                       u"Rotation",
                                       u"Font_Size",
                                       u"Font_Strikeout",
                                       u"Font_Underline",
                                       u"Font_Style",
                                       u"Font_Name",
                                       u"Subreport_Tab_Text",
                                       u"Css_Class_Text",
                                       u"Chart_Color_Format_Formula",
                                       u"Display_String"};

constexpr TextView periods[] = {u"daily",     u"weekly",    u"biweekly",     u"semimonthly",
                                u"monthly",   u"quarterly", u"semiannually", u"annually",
                                u"by second", u"by minute", u"by hour",      u"by AMPM"};
constexpr std::span<const TextView> dateTimeWords(periods);
constexpr std::span<const TextView> dateWords = dateTimeWords.first(8);
constexpr std::span<const TextView> timeWords = dateTimeWords.subspan(8);
constexpr TextView booleanWords[] = {u"any change", u"change to Yes", u"change to No", u"every Yes",
                                     u"every No",   u"next is Yes",   u"next is No"};

bool parseWord(std::span<const TextView> words, const CString& text, LONG& condition) {
    condition = 0;
    if (text.empty()) return true;
    for (std::size_t i = 0; i < words.size(); ++i) {
        if (compareStringsNoCase(text, words[i]) != 0) continue;
        condition = static_cast<LONG>(i);
        return true;
    }
    return false;
}

}  // namespace

TextView getFormulaKindName(FormulaKind kind) noexcept {
    switch (kind) {
        case FormulaKind::recordSelection:
            return u"Record_Selection";
        case FormulaKind::groupSelection:
            return u"Group_Selection";
        case FormulaKind::recordSearch:
            return u"Record_Search";
        case FormulaKind::groupSearch:
            return u"Group_Search";
        case FormulaKind::runningTotalCondition:
            return u"Running_Total_Condition_Formula";
        default:
            return {};
    }
}

TextView getConditionFormulaName(LONG id) noexcept {
    return id >= 1 && id <= static_cast<LONG>(std::size(conditionNames)) ? conditionNames[id - 1]
                                                                         : TextView();
}

TextView getGroupConditionWord(ValueType groupFieldType, LONG condition) noexcept {
    std::span<const TextView> words;
    if (groupFieldType == ValueType::date) words = dateWords;
    if (groupFieldType == ValueType::time) words = timeWords;
    if (groupFieldType == ValueType::dateTime) words = dateTimeWords;
    // The first condition of booleans is that of all other types.
    if (groupFieldType == ValueType::boolean && condition != 0) words = booleanWords;
    return condition >= 0 && static_cast<std::size_t>(condition) < words.size()
               ? words[static_cast<std::size_t>(condition)]
               : TextView();
}

bool parseDateGroupCondition(const CString& text, LONG& condition) {
    return parseWord(dateWords, text, condition);
}

bool parseTimeGroupCondition(const CString& text, LONG& condition) {
    return parseWord(timeWords, text, condition);
}

bool parseDateTimeGroupCondition(const CString& text, LONG& condition) {
    return parseWord(dateTimeWords, text, condition);
}

bool parseBooleanGroupCondition(const CString& text, LONG& condition) {
    return parseWord(booleanWords, text, condition);
}

}  // namespace varnock
