#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstring>

/// A pointer to a virtual method holds its offset in the table, plus one.
template <class Method>
std::size_t slot_of(Method method) {
    return (std::bit_cast<std::array<std::size_t, 2>>(method)[0] - 1) / sizeof(void*);
}

/// How many slots a class takes, its destructor's included: the one that its next method would get.
template <class Interface>
std::size_t slot_count() {
    struct Longer : Interface {
        virtual void next() = 0;
    };
    return slot_of(&Longer::next);
}

constexpr std::size_t DESTRUCTOR_SLOTS = 2;

/// Counts the method in the caller's `known`, to be held against `slot_count`.
#define EXPECT_SLOT(method, slot)                              \
    EXPECT_EQ(slot_of(&method), std::size_t{slot}) << #method; \
    ++known;

/// Calls the entry of an object's virtual table, as a program does that was compiled long ago.
template <class Result = int, class Object, class... Arguments>
__attribute__((no_sanitize("undefined"))) Result call_slot(Object* object, std::size_t slot, Arguments... arguments) {
    Result (**table)(Object*, Arguments...);
    std::memcpy(&table, static_cast<void*>(object), sizeof table);
    return table[slot](object, arguments...);
}
