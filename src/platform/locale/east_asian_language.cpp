#include "platform/locale/east_asian_language.h"

#include "platform/locale/locale_record.h"

namespace varnock {

std::string eastAsianLanguage() {
    icu::Locale user = userLocaleRecord().parts().language;
    const std::string language = user.getLanguage();
    if (language != "zh" && language != "ja" && language != "ko") return {};
    UErrorCode status = U_ZERO_ERROR;
    user.addLikelySubtags(status);
    return language + "-" + user.getCountry();
}

}  // namespace varnock
