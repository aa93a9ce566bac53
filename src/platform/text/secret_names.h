// Which settings of a connection hold passwords, by their names.
#pragma once

#include <algorithm>

#include "platform/text/characters.h"

namespace varnock {

// "PWD", "TLSKEYPWD", "SSLPassword", "AccessToken" and the like.
inline bool isNameOfSecret(TextView name) noexcept {
    const auto endsWith = [name](TextView ending) {
        return name.size() >= ending.size() &&
               std::ranges::equal(name.substr(name.size() - ending.size()), ending, {}, toLowerChar);
    };
    // Says that a driver can tell an expired password.
    if (endsWith(u"can_handle_exp_pwd")) return false;
    return endsWith(u"password") || endsWith(u"passwd") || endsWith(u"pwd") || endsWith(u"token");
}

}  // namespace varnock
