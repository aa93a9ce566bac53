// Which settings of a connection hold passwords, by their names.
#pragma once

#include <algorithm>

#include "platform/text/characters.h"

namespace varnock {

// "PWD", "TLSKEYPWD", "SSLPassword", "AccessToken", "Api_Key" and the like. A "SSLKEY" only leads to a file.
inline bool isNameOfSecret(TextView name) noexcept {
    // In small letters, and without the blanks and marks between its words.
    const auto endsWith = [name](TextView ending) {
        std::size_t at = name.size();
        for (std::size_t left = ending.size(); left > 0; --left) {
            do {
                if (at == 0) return false;
            } while (TextView(u" _-").find(name[--at]) != TextView::npos);
            if (toLowerChar(name[at]) != ending[left - 1]) return false;
        }
        return true;
    };
    // The first one says that a driver can tell an expired password.
    constexpr TextView harmless[] = {u"canhandleexppwd", u"bypass"};
    constexpr TextView secrets[] = {u"password",   u"passwd",     u"pwd",      u"pass",
                                    u"passphrase", u"token",      u"secret",   u"apikey",
                                    u"accesskey",  u"accountkey", u"secretkey"};
    return std::ranges::none_of(harmless, endsWith) && std::ranges::any_of(secrets, endsWith);
}

}  // namespace varnock
