#include "platform/settings/atoms.h"

#include <map>
#include <mutex>

#include "platform/settings/settings_file.h"

namespace varnock {

namespace {

struct Atoms {
    std::mutex lock;
    std::map<std::u16string, int> announced;
};

Atoms& atoms() {
    static auto* all = new Atoms;
    return *all;
}

}  // namespace

void addGlobalAtom(TextView name) {
    const std::lock_guard hold(atoms().lock);
    ++atoms().announced[foldName(name)];
}

bool findGlobalAtom(TextView name) {
    const std::lock_guard hold(atoms().lock);
    return atoms().announced.contains(foldName(name));
}

void deleteGlobalAtom(TextView name) {
    const std::lock_guard hold(atoms().lock);
    const auto found = atoms().announced.find(foldName(name));
    if (found != atoms().announced.end() && --found->second == 0) atoms().announced.erase(found);
}

}  // namespace varnock
