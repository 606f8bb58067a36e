#pragma once

#include <QString>

#include <vector>

// One way to take an utterance.
struct Reading {
    QString words;
    int doubt; // how much less likely than the likeliest, as a logarithm in the decoder's own base
};

// The words to go by. Where the best ones ask for nothing known, a request that sounds nearly the
// same was meant. Empty where a request can't be told from a denial.
QString meantWords(const QString& best, std::vector<Reading> others);
