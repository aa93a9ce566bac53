#include "foundation/modules/dialog_templates.h"

#include <gtest/gtest.h>

#include "platform/text/code_page.h"
#include "support/text.h"

namespace varnock {

TEST(DialogTemplates, getAFontThatShowsDoubleByteText) {
    DialogTemplate dialog{7, u"Export", u"Helv", 8, {}, 0, nullptr};
    EXPECT_FALSE(adjustDialogTemplateFont(dialog));
    setAnsiCodePage(932);
    const auto adjusted = adjustDialogTemplateFont(dialog);
    ASSERT_TRUE(adjusted);
    EXPECT_NE(CString(adjusted->fontFace), u"Helv");
    EXPECT_EQ(adjusted->id, 7u);
    dialog.fontSize = 11;
    EXPECT_EQ(adjustDialogTemplateFont(dialog)->fontSize, 11u);
    dialog.fontFace = u"Arial";
    EXPECT_FALSE(adjustDialogTemplateFont(dialog));
    setAnsiCodePage(1252);
}

}  // namespace varnock
