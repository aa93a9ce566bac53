// The old archive form of a class, listed once. It is only read:
//
//     ErrorNumber RDLineObject::loadArchive(CArchive& archive) {
//         ArchiveFields fields(archive, RDDrawingObject::loadArchive(archive));
//         const WORD version = fields.version(0x0501);
//         fields.int16(style_);         // a short or a 16-bit BOOL, whatever the member's type
//         fields.rect(area_);
//         fields.object(formula_);      // std::unique_ptr or CountedPtr: this object is an owner
//         fields.reference(section_);   // plain pointer: somebody else is
//         fields.skip16();
//         if (version > 0x0500) fields.string(name_);
//         return fields.error();
//     }
//
// The first error sticks: later fields keep their values, and `error` answers it.
#pragma once

#include "foundation/archives/archive_values.h"
#include "foundation/archives/side_archives.h"
#include "foundation/containers/pointer_array.h"
#include "foundation/containers/value_arrays.h"
#include "foundation/objects/stored_value.h"

namespace varnock {

class ArchiveFields {
public:
    static constexpr WORD firstVersion = 0x0500;

    // Takes the result of reading the base class. An archive that is being written is not supported.
    explicit ArchiveFields(CArchive& archive, ErrorNumber base = errors::none)
        : archive_(archive), error_(archive.isLoading() ? base : errors::notSupported) {}

    ErrorNumber error() const noexcept { return error_; }
    void fail(ErrorNumber error) {
        if (!error_) error_ = error;
    }

    // The version word that each class of a hierarchy has; it must lie between the given ones.
    WORD version(WORD newest = firstVersion, WORD oldest = firstVersion) {
        WORD stored = 0;
        int16(stored);
        if (stored < oldest || stored > newest) fail(errors::wrongVersion);
        return stored;
    }

    // Integers, enumerations and booleans of any width, from the width that the method names.
    template <class T>
    void int8(T& value) {
        number<BYTE>(value);
    }
    template <class T>
    void int16(T& value) {
        number<WORD>(value);
    }
    template <class T>
    void int32(T& value) {
        number<DWORD>(value);
    }
    template <class T>
    void int64(T& value) {
        number<std::uint64_t>(value);
    }
    void float64(double& value) { number<double>(value); }
    void skip16() { skip<WORD>(); }
    void skip32() { skip<DWORD>(); }

    void string(CString& text) {
        read([&] { text = archive_.readString(); });
    }
    // A text behind a flag that says when it is missing: the member then keeps its own.
    void optionalString(CString& text) {
        bool missing = true;
        int16(missing);
        if (!missing) string(text);
    }
    void strings(CZStringArray& texts) {
        texts.removeAll();
        list([&] { texts.add(archive_.readString()); });
    }
    // Points and sizes.
    template <class T>
    void pair(T& first, T& second) {
        int32(first);
        int32(second);
    }
    void rect(RECT& rectangle) {
        pair(rectangle.left, rectangle.top);
        pair(rectangle.right, rectangle.bottom);
    }

    // An object of the member's class, or none.
    template <class Owner>
    void object(Owner& owner) {
        run([&] { return archiveReadObjectSafe(archive_, owner); });
    }
    template <class T>
    void reference(T*& object) {
        run([&] { return archiveReadObjectSafe(archive_, object); });
    }
    // Other objects may still refer to it.
    void skipObject() {
        read([&] { archive_.ReadObject(nullptr); });
    }
    // A 32-bit count and the objects, into a vector of owners. What was read before an error stays.
    template <class Owner>
    void objects(std::vector<Owner>& owners) {
        owners.clear();
        list([&] {
            Owner owner;
            object(owner);
            if (!error_) owners.push_back(std::move(owner));
        });
    }
    template <class T>
    void references(CZTypedPtrArray<T>& objects) {
        objects.removeAll();
        list([&] {
            T* object = nullptr;
            reference(object);
            if (!error_) objects.add(object);
        });
    }

    // For objects that refer to each other all over the file, so that one may be read inside another that it
    // should own. When all have been read, the members take theirs, and then the actions run; see
    // CArchive::whenRead.
    template <class T>
    void objectLater(std::unique_ptr<T>& owner) {
        T* object = nullptr;
        reference(object);
        later(CArchive::Step::take, [&owner, &archive = archive_, number = archive_.numberOf(object)] {
            owner = take<T>(archive, number);
        });
    }
    template <class T>
    void objectsLater(std::vector<std::unique_ptr<T>>& owners) {
        std::vector<DWORD> numbers;
        list([&] {
            T* object = nullptr;
            reference(object);
            if (object) numbers.push_back(archive_.numberOf(object));
        });
        later(CArchive::Step::take, [&owners, &archive = archive_, numbers = std::move(numbers)] {
            owners.clear();
            for (const DWORD number : numbers) owners.push_back(take<T>(archive, number));
        });
    }
    template <class Action>
    void whenRead(Action&& action) {
        later(CArchive::Step::goOn, [action = std::forward<Action>(action)] { orThrow(action()); });
    }
    // Runs now what waits for the end, as the reader of the outermost object needs its parts before that.
    void completeParts() {
        read([&] { archive_.runWaiting(); });
    }

    // A member with an archive form of its own.
    template <class T>
    void part(T& member) {
        run([&] { return member.loadArchive(archive_); });
    }
    // What has no description: the function reads from the archive itself and answers an error number.
    template <class Read>
    void custom(Read&& read) {
        run([&] { return read(archive_); });
    }
    // Fields that later versions put beside the archive, where the file has them:
    // `fields.side(1282, [&](ArchiveFields& more) { more.int16(limit_); });`
    template <class Read>
    void side(WORD id, Read&& read) {
        if (error_) return;
        const CZErrorInfoPtr before = getCurrentError();
        CArchive* beside = sideArchive(archive_, id);
        // A file without this side archive is sound, so the failed search leaves no error behind.
        if (!beside) {
            setCurrentError(before).ignore();
            return;
        }
        ArchiveFields more(*beside);
        read(more);
        fail(more.error());
    }

private:
    template <class Action>
    void later(CArchive::Step step, Action&& action) {
        read([&] { archive_.whenRead(step, std::forward<Action>(action)); });
    }
    // None for the number 0, which stands for no object.
    template <class T>
    static std::unique_ptr<T> take(CArchive& archive, DWORD number) {
        if (number == 0) return nullptr;
        CObject* object = archive.objectAt(number);
        if (!object || !archive.giveObject(object, ObjectOwner::one)) {
            throw CArchiveException(CArchiveException::Cause::badIndex);
        }
        return std::unique_ptr<T>(static_cast<T*>(object));
    }
    template <class Operation>
    void run(Operation&& operation) {
        // The operation may read fields itself, and their errors count too.
        if (!error_) fail(operation());
    }
    template <class Operation>
    void read(Operation&& operation) {
        run([&] { return guarded(operation); });
    }
    template <class Stored, class T>
    void number(T& value) {
        read([&] { value = fromStored<T>(archive_.readValue<Stored>()); });
    }
    template <class Stored>
    void skip() {
        read([&] { archive_.readValue<Stored>(); });
    }
    template <class Element>
    void list(Element&& element) {
        DWORD count = 0;
        int32(count);
        for (; count > 0 && !error_; --count) read(element);
    }

    CArchive& archive_;
    ErrorNumber error_;
};

}  // namespace varnock
