// The time limit of tests, which ends those that hang.
#pragma once

#include <unistd.h>

// Called before each test. Tests that go on for as long as the user wants call it before each of their random
// cases.
inline void restartTimeLimit() {
    ::alarm(600);
}
