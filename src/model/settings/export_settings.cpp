#include "model/settings/export_settings.h"

#include "model/settings/setting_readers.h"
#include "model/settings/settings_holder.h"

namespace varnock {

namespace {

constexpr SettingReader exporting(u"Export");

bool isUsefulMagnification(LONG numerator, LONG denominator) {
    constexpr std::int64_t tooLarge = 126;  // in tenths: 12.6
    return denominator > 0 && numerator >= denominator &&
           std::int64_t{numerator} * 10 / denominator < tooLarge;
}

}  // namespace

ExportSettings::ExportSettings()
    : mailDestDLL(exporting.text(u"MailDestDLL")),
      mailDestType(exporting.number(u"MailDestType", 0)),
      bitmapMagnifNumerator(exporting.number(u"BitMapMagnifNumerator", 1)),
      bitmapMagnifDenominator(exporting.number(u"BitMapMagnifDenominator", 1)) {
    if (!isUsefulMagnification(bitmapMagnifNumerator, bitmapMagnifDenominator)) {
        bitmapMagnifNumerator = bitmapMagnifDenominator = 1;
    }
}

const ExportSettings& getExportSettings() {
    return getSettingsHolder().exporting;
}

}  // namespace varnock
