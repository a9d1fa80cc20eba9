// Tries sequences of steps, each in a process of its own, several at once, and tells which of them break a rule.
#pragma once
#include <functional>
#include <string>
#include <vector>

// A beginning and the steps behind it, as they are printed and typed: "cfg choose:old.cfg commit".
using Sequence = std::vector<std::string>;
Sequence Words(const std::string &line);

// A place where steps are taken. Its functions run in processes of their own, and say by the
// expectations of GoogleTest what is wrong.
struct World {
    std::vector<std::string> beginnings;
    std::vector<std::string> steps;
    // Whether a sequence tells more than one without its last step.
    std::function<bool(const Sequence &)> makesSense;
    // Makes what all sequences with that beginning start from, in a new folder.
    std::function<void(const std::string &beginning, const std::string &folder)> prepare;
    std::function<void(const Sequence &, const std::string &folder)> play;
    size_t pairs, longer; // how many of them a usual run tries
    // What has broken a rule once, and is too long to be met by chance. A usual run tries these, too.
    std::vector<std::string> again{};
    bool triesSingles = true;
    std::vector<size_t> lengths{3, 5}; // steps of the longer ones
};

// A sequence that is known to break a rule, and why. Longer ones with the same steps in the same
// order are left out until it holds.
struct KnownFault {
    const char *sequence, *cause;
};

// All single steps, pairs, and some longer sequences; or what the environment asks for (sequence_test.cpp).
void TryAll(const World &world, const std::vector<KnownFault> &known);
