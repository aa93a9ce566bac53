/*
 * Checks the logon dialog by playing the user's part: a ScriptedView holds a queue of expected
 * windows, and a script types, clicks and compares while its window is open. Two tests run real
 * logons, one from a wrong password to success and one from a missing database file to the right
 * one. The last builds a tree of properties by hand, and a lambda answers the sheet's requests
 * with further properties. The sheet writes into the same property objects, so the results are
 * read from them afterwards.
 */
#include "ui/logon/logon_sheet.h"

#include <gmock/gmock.h>

#include "platform/com/safe_array.h"
#include "platform/ui/debug_output.h"
#include "support/database_report.h"
#include "support/scripted_view.h"
#include "ui/logon/tab_page.h"

namespace varnock {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// The controls of a page have consecutive IDs from here on, so firstItem + 3 is the fourth one,
// the password.
constexpr DWORD firstItem = DbLogonTabPage::firstControlId;
constexpr DWORD propertyList = 1004;
constexpr DWORD editValue = 1001;
constexpr DWORD editedValue = 1006;

// The hook lets connect show the sheet. It is shared state, so the destructor empties it for the
// tests that follow.
class LogonSheet : public PostgresTest {
protected:
    LogonSheet() { logonSheetHook().exchange(logOnWithDialog); }
    ~LogonSheet() override { logonSheetHook().exchange({}); }
};

TEST_F(LogonSheet, ComesBackUntilThePasswordIsRight) {
    run("CREATE TABLE t (n integer); INSERT INTO t VALUES (7);");
    add(u"t");
    ASSERT_TRUE(document->doSaveCopy(folder.text("first.rpt"), false, 0));
    // Dropping the document and the shared engine leaves no open connection to reuse, so the
    // reopened copy has to log on anew.
    document.reset();
    releaseSharedQueryEngine();
    document = DatabaseReport::open(folder.text("first.rpt"));
    QEObjectRef connection = database().getTable(0)->getConnection();
    connection.setProperty(u"Token", u"hush", true);

    CString logged;
    // No view is set yet, so the sheet can't be shown and counts as cancelled; connect then
    // reports the failed logon. With a view, a cancelled sheet yields userCancelled instead, as
    // the next call shows.
    setDebugOutput([&](TextView line) { logged += line; });
    EXPECT_EQ(connection.connect({.prompt = true}), errors::logonFailed)
        << "without a dialog, the logon must fail with its own error";
    EXPECT_THAT(lastErrorText(), HasSubstr("user ID and password"));

    constexpr DWORD password = firstItem + 3;
    ScriptedView user;
    user.expect("Logon Properties", [](ScriptedWindow&) {});
    EXPECT_EQ(connection.connect({.prompt = true}), errors::userCancelled);
    user.expect("Logon Properties", [&](ScriptedWindow& sheet) {
        EXPECT_THAT(
            sheet.texts(),
            testing::IsSupersetOf({"&Data source:", "D&atabase:", "&User ID:", "&Password:", "reporter"}));
        EXPECT_TRUE(sheet.hasFocus(password) && (sheet[password].style & wire::style::password));
        sheet.type(password, "wrong");
        sheet.click(WizardSheet::nextId);
        sheet.select(propertyList, "Token|********");
        // Queued before the click on the button, because that click opens the window while this
        // script is still running.
        user.expect("Edit Value", [](ScriptedWindow& edit) {
            EXPECT_TRUE(edit[editedValue].style & wire::style::password);
            edit.type(editedValue, "");
            edit.click(dialogId::ok);
        });
        sheet.click(editValue);
        sheet.click(WizardSheet::finishId);
        // The wrong password brings the sheet back within the same call of connect, so this one
        // call needs both windows.
        user.expect("Logon Properties", [&](ScriptedWindow& again) {
            again.type(password, PostgresCluster::password);
            again.click(WizardSheet::finishId);
        });
    });
    EXPECT_EQ(connection.connect({.prompt = true}), errors::none) << lastErrorText();
    setDebugOutput({});
    EXPECT_EQ(document->rows({u"t.n"}), "7\n");
    // The empty text from the Edit Value window has replaced the old value, although the first
    // attempt made with it failed.
    EXPECT_EQ(connection.getProperty(u"Token"), u"");
    EXPECT_FALSE(connection.getProperties()->find(u"Logon Page"));
    EXPECT_EQ(logged, u"No user can answer, so the dialog \"Logon Properties\" counts as cancelled.\n");

    ASSERT_TRUE(document->doSaveCopy(folder.text("second.rpt"), false, 0));
    const auto saved = DatabaseReport::open(folder.text("second.rpt"));
    for (const QEPropertyPtr& property :
         saved->database().getTable(0)->getConnection().getProperties()->items)
        EXPECT_THAT(toUtf8(property->text()), Not(HasSubstr("s3cr")));
}

TEST_F(DatabaseTest, TheLogonSheetBrowsesForAMissingFile) {
    run("CREATE TABLE t (n INT);");
    QEObjectRef connection;
    ASSERT_EQ(QEObjectRef::create(nullptr, connection), errors::none);
    connection.setDllName(u"sqlite");
    // The database lies in data.db, so this path leads to no file until the user chooses the right
    // one.
    connection.setProperty(property_name::dataFile, folder.text("moved.db"));
    ScriptedView user;
    user.expect("Logon Properties",
                [](ScriptedWindow& sheet) {
                    sheet.click(firstItem + DbLogonControlItem::browseButtonIds);
                    sheet.click(WizardSheet::finishId);
                })
        .expect("Open", [&](ScriptedWindow& files) {
            EXPECT_EQ(toUtf8(files.shown.state.file.start), folder.path("moved.db"));
            files.choosePath(folder.path("data.db"));
        });
    // This answer tells just that the user finished the sheet; the connect that follows proves
    // that the chosen path reached the connection.
    EXPECT_EQ(logOnWithDialog(*connection.connection()), LogonSheetAnswer::accepted);
    EXPECT_EQ(connection.connect(), errors::none) << lastErrorText();
}

// --- What a query engine may describe.

QEPropertyPtr described(TextView name, Variant value = {}, std::vector<QEPropertyPtr> attributes = {}) {
    QEPropertyPtr property(new QEProperty(name));
    // The type follows from the variant: VT_BOOL gives boolean, VT_UI4 gives int32u, and the rest,
    // such as a list or an empty value, gives string. It is read before the value is moved away.
    property->valueType = value.vt == VT_BOOL  ? ValueType::boolean
                          : value.vt == VT_UI4 ? ValueType::int32u
                                               : ValueType::string;
    property->setValue(std::move(value));
    property->children = new QEPropertySet;
    property->children->items = std::move(attributes);
    return property;
}
QEPropertyPtr numbered(TextView name, DWORD number) {
    Variant value;
    value.vt = VT_UI4;
    value.ui4 = number;
    return described(name, value);
}
Variant listOf(std::initializer_list<TextView> texts) {
    Variant list;
    list.vt = VT_ARRAY | VT_VARIANT;
    list.array = safeArrayCreateVector(VT_VARIANT, 0, static_cast<ULONG>(texts.size()));
    auto* element = static_cast<VARIANT*>(list.array->data);
    // detach hands the text over to the array, so the temporary Variant doesn't free it.
    for (const TextView text : texts) *element++ = Variant(text).detach();
    return list;
}
// An update is a property named after its target, with the kind and the value as attributes. The
// properties in below hang under the value, as the controls of a page do.
QEPropertyPtr updateOf(TextView name, LogonUpdate::Kind kind, Variant value,
                       std::vector<QEPropertyPtr> below = {}) {
    return described(name, {},
                     {numbered(logon_attribute::updateType, static_cast<DWORD>(kind)),
                      described(logon_attribute::updateValue, std::move(value), std::move(below))});
}
// Takes the children of a nameless property, which may go away because the returned pointer keeps
// the set.
QEPropertySetPtr setOf(std::vector<QEPropertyPtr> items) {
    return described(u"", {}, std::move(items))->children;
}

TEST(LogonPages, FollowTheRepliesOfTheRequestHandler) {
    using namespace logon_attribute;
    using Update = LogonUpdate::Kind;
    enum Handler : DWORD { trusted = 1, databases, extraPage, startOver };
    const QEPropertyPtr isTrusted =
        described(u"Trusted", Variant(false), {numbered(requestHandler, trusted)});
    const QEPropertyPtr database = described(u"Database", Variant(u"db"),
                                             {numbered(controlType, 5), numbered(requestHandler, databases),
                                              described(listValues, listOf({u"db_test"}))});
    const QEPropertyPtr userName = described(u"User", Variant(u"ann"));
    // The shown name has no Latin letter, so the access key U comes from the name User and is put
    // in brackets.
    userName->localizedName = u"\u7528\u6237";
    // b, a and B are shown as a, b: sorted, and without B, which differs from b just in case.
    const QEPropertyPtr mode =
        described(u"Mode", Variant(u"b"),
                  {numbered(controlType, 3), described(listValues, listOf({u"b", u"a", u"B"}))});
    const QEPropertyPtr restart =
        described(u"Reset", {}, {numbered(controlType, 10), numbered(requestHandler, startOver)});
    const QEPropertySetPtr dialogSet = setOf({
        described(dialogCaption, Variant(u"Connect")),
        described(
            u"Main", {},
            {described(tab, Variant(true)),
             described(tabProperties, {},
                       {isTrusted, database, userName, described(u"Odd", {}, {numbered(controlType, 8)})})}),
        described(u"Extra", {}, {described(tab, Variant(false)), numbered(requestHandler, extraPage)}),
    });

    std::string asked;
    DbLogonSheet logon(dialogSet, [&](DWORD handler, TextView message, QEPropertySet&) {
        asked += std::to_string(handler) + toUtf8(message) + " ";
        // Reads the property and not the control, so the sheet must store the click before it
        // asks.
        const bool trusts = getBoolValue(isTrusted.get()) != 0;
        switch (handler) {
            case trusted:  // the reply sets the same box, which must not cause another request
                // At the start trusts is false: User can be used and Extra stays hidden. After the
                // click it is the other way round. The name extra must find the page Extra
                // regardless of case.
                return setOf({updateOf(u"User", Update::enable, Variant(!trusts)),
                              updateOf(u"extra", Update::show, Variant(trusts)),
                              updateOf(u"Trusted", Update::value, Variant(trusts))});
            case databases:
                return setOf({updateOf(u"Database", Update::list, listOf({u"sales", u"db_test"}))});
            case extraPage:
                return setOf({updateOf(u"Extra", Update::controls, {},
                                       {described(tabProperties, {}, {mode, restart})})});
            default:
                return setOf(
                    {updateOf(u"Extra", Update::reset, {}), updateOf(u"Main", Update::activate, {})});
        }
    });
    ScriptedView user;
    user.expect("Connect", [&](ScriptedWindow& sheet) {
        EXPECT_THAT(sheet.texts(), ElementsAre("Main", "< &Back", "&Next >", "&Finish", "Cancel",
                                               "&Trusted:", "&Database:", "db", "\u7528\u6237(&U):", "ann"));
        EXPECT_FALSE(sheet.canUse(WizardSheet::backId) || sheet.canUse(WizardSheet::nextId));
        sheet.use(firstItem + 1, {wire::EventKind::droppedDown});
        EXPECT_THAT(sheet.items(firstItem + 1), ElementsAre("db_test", "sales"));
        sheet.click(firstItem);
        EXPECT_FALSE(sheet.canUse(firstItem + 2));

        sheet.click(WizardSheet::nextId);
        EXPECT_THAT(sheet.items(firstItem), ElementsAre("a", "b"));
        EXPECT_EQ(sheet.selected(firstItem), "b");
        EXPECT_EQ(sheet.text(firstItem + 1), "&Reset");
        EXPECT_LT(sheet[firstItem + 1].place.bottom, sheet[WizardSheet::finishId].place.top)
            << "the sheet must grow with its controls";
        // Changed before the reset, to check below that mode keeps the choice after its control is
        // gone.
        sheet.select(firstItem, "a");
        sheet.click(firstItem + 1);
        EXPECT_THAT(sheet.texts(), AllOf(Contains("Main"), Not(Contains("&Reset"))));
        sheet.click(WizardSheet::finishId);
    });
    EXPECT_EQ(logon.doModal(), dialogId::ok);
    // Main asks handler 1 once when it opens and again on the click. Showing Extra sends 3 without
    // a message, Reset sends 4, and the return to Main asks 1 again.
    EXPECT_EQ(
        asked,
        "1UI_Message_ButtonClick 2UI_Message_DropDown 1UI_Message_ButtonClick 3 4UI_Message_ButtonClick "
        "1UI_Message_ButtonClick ");
    EXPECT_EQ(database->text(), u"db");
    EXPECT_EQ(mode->text(), u"a");
    EXPECT_EQ(getBoolValue(findPropertyAttribute(dialogSet->find(u"Extra"), tab)), 1);
}

}  // namespace
}  // namespace varnock
