// Detection of connection settings that contain passwords, by their names.
#pragma once

#include <algorithm>

#include "platform/text/characters.h"

namespace varnock {

// Whether a setting with this name is secret, such as "PWD", "TLSKEYPWD", "SSLPassword", "AccessToken" and
// "Api_Key". "SSLKEY" isn't, because it only contains the path of a file.
inline bool isNameOfSecret(TextView name) noexcept {
    // Ignores case, and blanks and marks between words.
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
    // Names that end like secrets but aren't. The first says whether a driver can detect an expired password.
    constexpr TextView harmless[] = {u"canhandleexppwd", u"bypass"};
    constexpr TextView secrets[] = {u"password",   u"passwd",     u"pwd",      u"pass",
                                    u"passphrase", u"token",      u"secret",   u"apikey",
                                    u"accesskey",  u"accountkey", u"secretkey"};
    return std::ranges::none_of(harmless, endsWith) && std::ranges::any_of(secrets, endsWith);
}

}  // namespace varnock
