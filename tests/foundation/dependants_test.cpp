#include "foundation/objects/observed_ptr.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>

namespace varnock {

namespace {

class Sender : public CZObjectWithDependencies {};

// Writes its name into a log that all listeners share, then calls `onUpdate`.
class Listener : public CZObject {
public:
    Listener(std::string& log, char name) : log_(log), name_(name) {}

    void update(CZObject* sender, DWORD, WordParam) override {
        log_ += name_;
        if (onUpdate) onUpdate(static_cast<Sender*>(sender));
    }

    std::function<void(Sender*)> onUpdate;

private:
    std::string& log_;
    char name_;
};

struct Dependants : testing::Test {
    std::string told() {
        log.clear();
        sender->notifyDependants(hint::stateChanged);
        return log;
    }

    std::string log;
    std::unique_ptr<Sender> sender = std::make_unique<Sender>();
    std::unique_ptr<Listener> a = std::make_unique<Listener>(log, 'a');
    std::unique_ptr<Listener> b = std::make_unique<Listener>(log, 'b');
    std::unique_ptr<Listener> c = std::make_unique<Listener>(log, 'c');
};

}  // namespace

TEST_F(Dependants, AreNotifiedFromTheLastToTheFirstAsOftenAsTheyRegistered) {
    for (Listener* listener : {a.get(), b.get(), a.get(), c.get()}) sender->addDependant(listener);
    EXPECT_EQ(told(), "caba");
    EXPECT_TRUE(sender->removeDependant(a.get()));
    EXPECT_EQ(told(), "cab");
    EXPECT_TRUE(sender->removeDependant(a.get()));
    EXPECT_FALSE(sender->removeDependant(a.get()));
    EXPECT_EQ(told(), "cb");
    EXPECT_EQ(sender->dependantCount(), 2u);
}

TEST_F(Dependants, AreRemovedWhenTheyOrTheSenderEnd) {
    Sender other;
    for (Listener* listener : {a.get(), b.get(), c.get()}) {
        sender->addDependant(listener);
        other.addDependant(listener);
    }
    b.reset();
    EXPECT_EQ(told(), "ca");
    sender.reset();
    other.notifyDependants(hint::stateChanged);
    EXPECT_EQ(log, "caca");
}

TEST_F(Dependants, MayBeAddedRemovedAndDeletedDuringANotification) {
    for (Listener* listener : {a.get(), b.get(), c.get()}) sender->addDependant(listener);
    Listener late(log, 'd');
    c->onUpdate = [&](Sender* from) {
        from->removeDependant(c.get());
        from->addDependant(&late);
        b.reset();
    };
    EXPECT_EQ(told(), "ca");
    EXPECT_EQ(told(), "da");

    // The sender is deleted during a notification that another notification has caused.
    late.onUpdate = [&](Sender* from) {
        late.onUpdate = [&](Sender*) { sender.reset(); };
        from->notifyDependants(hint::deleted);
    };
    EXPECT_EQ(told(), "dd");
    EXPECT_EQ(sender, nullptr);
}

TEST_F(Dependants, CanBePointersThatBecomeNullWithTheirObject) {
    ObservedPtr<Sender> pointer(sender.get());
    std::vector<ObservedPtr<Sender>> copies(3, pointer);
    copies.erase(copies.begin());
    copies[1] = {};
    EXPECT_EQ(copies[0].get(), sender.get());
    EXPECT_FALSE(copies[1]);
    EXPECT_EQ(sender->dependantCount(), 2u);
    sender->notifyDependants(hint::deleted);
    sender.reset();
    EXPECT_FALSE(pointer);
    EXPECT_FALSE(copies[0]);
}

TEST_F(Dependants, AreNotCopiedWithTheSender) {
    sender->addDependant(a.get());
    Sender copy(*sender);
    copy = *sender;
    copy.notifyDependants(hint::stateChanged);
    EXPECT_EQ(log, "");
    EXPECT_EQ(told(), "a");
}

}  // namespace varnock
