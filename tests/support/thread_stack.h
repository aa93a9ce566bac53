// Runs a function on a thread with a given stack size, because hosts in other languages have smaller stacks.
#pragma once

#include <gtest/gtest.h>
#include <pthread.h>

#include <functional>

namespace varnock {

inline void runWithStack(std::size_t size, std::function<void()> work) {
    pthread_attr_t attributes;
    ASSERT_EQ(pthread_attr_init(&attributes), 0);
    ASSERT_EQ(pthread_attr_setstacksize(&attributes, size), 0);
    const auto run = [](void* given) -> void* {
        (*static_cast<std::function<void()>*>(given))();
        return nullptr;
    };
    pthread_t thread;
    ASSERT_EQ(pthread_create(&thread, &attributes, run, &work), 0);
    pthread_join(thread, nullptr);
    pthread_attr_destroy(&attributes);
}

}  // namespace varnock
