#include "platform/settings/settings_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unicode/uchar.h>
#include <unicode/ustring.h>
#include <unistd.h>

#include <charconv>
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "platform/text/code_page.h"

namespace varnock {

namespace {

constexpr std::string_view blanks = " \t\r";

std::string_view trim(std::string_view text) {
    const std::size_t first = text.find_first_not_of(blanks);
    if (first == std::string_view::npos) return {};
    return text.substr(first, text.find_last_not_of(blanks) - first + 1);
}

std::string quote(std::string_view text) {
    std::string result = "\"";
    for (const char c : text) {
        switch (c) {
            case '"':
                result += "\\\"";
                break;
            case '\\':
                result += "\\\\";
                break;
            case '\n':
                result += "\\n";
                break;
            case '\r':
                result += "\\r";
                break;
            default:
                result += c;
        }
    }
    return result + '"';
}

// Takes a quoted text off the front.
std::string unquote(std::string_view& text) {
    std::string result;
    std::size_t at = 1;
    for (; at < text.size() && text[at] != '"'; ++at) {
        if (text[at] != '\\' || at + 1 == text.size()) {
            result += text[at];
            continue;
        }
        const char escaped = text[++at];
        if (escaped == 'n') {
            result += '\n';
        } else if (escaped == 'r') {
            result += '\r';
        } else {
            // A path written with single backslashes is meant as it stands.
            if (escaped != '"' && escaped != '\\') result += '\\';
            result += escaped;
        }
    }
    text.remove_prefix(std::min(at + 1, text.size()));
    return result;
}

std::string written(const std::string& text) {
    const bool isPlain = text.find_first_of("=\"[];\r\n") == std::string::npos && trim(text) == text;
    return isPlain ? text : quote(text);
}

// A name up to the closing character, which is taken off with it; none without that character.
std::optional<std::string> takeName(std::string_view& line, char closing) {
    std::string quoted;
    const bool isQuoted = line.starts_with('"');
    if (isQuoted) quoted = unquote(line);
    const std::size_t end = line.find(closing);
    if (end == std::string_view::npos) return {};
    if (!isQuoted) quoted = trim(line.substr(0, end));
    line.remove_prefix(end + 1);
    return quoted;
}

// Writers take turns over a file beside the settings, since the settings file itself is replaced.
class WriterLock {
public:
    explicit WriterLock(const std::string& path)
        : descriptor_(::open((path + ".lock").c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600)) {
        if (descriptor_ >= 0) ::flock(descriptor_, LOCK_EX);
    }
    ~WriterLock() {
        if (descriptor_ >= 0) ::close(descriptor_);
    }
    WriterLock(const WriterLock&) = delete;
    WriterLock& operator=(const WriterLock&) = delete;
    bool isHeld() const { return descriptor_ >= 0; }

private:
    int descriptor_;
};

}  // namespace

std::u16string foldName(std::string_view name) {
    std::u16string wide(name.size(), u'\0');
    int32_t length = 0;
    UErrorCode status = U_ZERO_ERROR;
    u_strFromUTF8WithSub(wide.data(), static_cast<int32_t>(wide.size()), &length, name.data(),
                         static_cast<int32_t>(name.size()), 0xFFFD, nullptr, &status);
    wide.resize(U_SUCCESS(status) ? static_cast<std::size_t>(length) : 0);
    return foldName(wide);
}

std::u16string foldName(TextView name) {
    // Folding makes a unit three at most.
    std::u16string folded(name.size() * 3, u'\0');
    UErrorCode status = U_ZERO_ERROR;
    const int32_t length = u_strFoldCase(folded.data(), static_cast<int32_t>(folded.size()), name.data(),
                                         static_cast<int32_t>(name.size()), U_FOLD_CASE_DEFAULT, &status);
    folded.resize(U_SUCCESS(status) ? static_cast<std::size_t>(length) : 0);
    return folded;
}

void SettingsFile::setPath(std::string path) {
    const std::lock_guard hold(lock_);
    path_ = path.empty() ? ownPath_ : std::move(path);
    version_ = {};
    sections_.clear();
}

std::optional<SettingsFile::Value> SettingsFile::value(TextView section, TextView name) {
    const std::optional<StoredValue> found = storedValue(section, name);
    if (!found) return {};
    if (const auto* text = std::get_if<std::string>(&*found)) return fromUtf8(*text);
    return std::get<DWORD>(*found);
}

std::optional<std::string> SettingsFile::narrowText(TextView section, TextView name) {
    const std::optional<StoredValue> found = storedValue(section, name);
    const auto* text = found ? std::get_if<std::string>(&*found) : nullptr;
    return text ? std::optional(*text) : std::nullopt;
}

std::optional<SettingsFile::StoredValue> SettingsFile::storedValue(TextView section, TextView name) {
    const std::lock_guard hold(lock_);
    refresh();
    const auto inSections = sections_.find(foldName(section));
    if (inSections == sections_.end()) return {};
    const Section& values = inSections->second.content;
    const auto found = values.find(foldName(name));
    if (found == values.end()) return {};
    return found->second.content;
}

std::vector<CString> SettingsFile::names(TextView section) {
    std::vector<std::string> stored;
    {
        const std::lock_guard hold(lock_);
        refresh();
        if (const auto found = sections_.find(foldName(section)); found != sections_.end()) {
            for (const auto& [folded, value] : found->second.content) stored.push_back(value.name);
        }
    }
    std::vector<CString> texts;
    for (const std::string& name : stored) texts.push_back(fromUtf8(name));
    return texts;
}

bool SettingsFile::write(TextView section, std::optional<TextView> name, const std::optional<Value>& value) {
    const std::lock_guard hold(lock_);
    if (path_.empty()) return false;
    std::error_code ignored;
    std::filesystem::create_directories(std::filesystem::path(path_).parent_path(), ignored);
    const WriterLock turn(path_);
    // What can't be read must not be replaced by the new value alone.
    if (!turn.isHeld() || !refresh()) return false;
    if (!name) {
        const std::u16string removed = foldName(section);
        std::erase_if(sections_, [&](const auto& entry) {
            return entry.first == removed || entry.first.starts_with(removed + u'\\');
        });
    } else if (value) {
        auto& entry = sections_.try_emplace(foldName(section), toUtf8(section), Section()).first->second;
        const auto* text = std::get_if<CString>(&*value);
        const StoredValue stored = text ? StoredValue(toUtf8(*text)) : std::get<DWORD>(*value);
        entry.content.insert_or_assign(foldName(*name), Named<StoredValue>{toUtf8(*name), stored});
    } else if (const auto found = sections_.find(foldName(section)); found != sections_.end()) {
        found->second.content.erase(foldName(*name));
    }
    const bool saved = save();
    // The next reader takes what really stands in the file.
    version_ = {};
    return saved;
}

SettingsFile::StoredValue SettingsFile::parseValue(std::string_view text) {
    if (text.starts_with('"')) return unquote(text);
    const bool isHexadecimal = text.starts_with("0x");
    const char* first = text.data() + (isHexadecimal ? 2 : 0);
    const char* end = text.data() + text.size();
    DWORD number = 0;
    const auto parsed = std::from_chars(first, end, number, isHexadecimal ? 16 : 10);
    if (parsed.ec == std::errc() && parsed.ptr == end) return number;
    return std::string(text);
}

bool SettingsFile::refresh() {
    struct stat status;
    Version now;
    if (!path_.empty() && ::stat(path_.c_str(), &status) == 0) {
        now = {status.st_ino, static_cast<std::uint64_t>(status.st_size),
               static_cast<std::uint64_t>(status.st_mtim.tv_sec),
               static_cast<std::uint64_t>(status.st_mtim.tv_nsec)};
    }
    if (now == version_) return true;
    sections_.clear();
    version_ = {};
    if (now == Version()) return true;
    std::ifstream file(path_, std::ios::binary);
    std::string content(now.size, '\0');
    file.read(content.data(), static_cast<std::streamsize>(content.size()));
    if (!file.is_open() || file.bad()) return false;
    content.resize(static_cast<std::size_t>(file.gcount()));
    parse(content);
    version_ = now;
    return true;
}

void SettingsFile::parse(std::string_view content) {
    Section* section = nullptr;
    while (!content.empty()) {
        const std::size_t end = std::min(content.find('\n'), content.size());
        std::string_view line = trim(content.substr(0, end));
        content.remove_prefix(std::min(end + 1, content.size()));
        if (line.starts_with(';')) continue;
        const bool isSection = line.starts_with('[');
        if (isSection) line.remove_prefix(1);
        const std::optional<std::string> name = takeName(line, isSection ? ']' : '=');
        if (!name) continue;
        if (isSection) {
            section = &sections_.try_emplace(foldName(*name), *name, Section()).first->second.content;
        } else if (section) {
            section->insert_or_assign(foldName(*name), Named<StoredValue>{*name, parseValue(trim(line))});
        }
    }
}

bool SettingsFile::save() const {
    const std::string fresh = path_ + ".new";
    std::ofstream file(fresh, std::ios::binary | std::ios::trunc);
    for (const auto& [folded, section] : sections_) {
        file << '[' << written(section.name) << "]\n";
        for (const auto& [foldedName, entry] : section.content) {
            file << written(entry.name) << " = ";
            if (const auto* text = std::get_if<std::string>(&entry.content)) {
                file << quote(*text) << '\n';
            } else {
                file << std::get<DWORD>(entry.content) << '\n';
            }
        }
    }
    file.close();
    if (file && std::rename(fresh.c_str(), path_.c_str()) == 0) return true;
    std::remove(fresh.c_str());
    return false;
}

}  // namespace varnock
