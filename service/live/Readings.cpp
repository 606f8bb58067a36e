#include "Readings.h"

#include "service/answers/Wish.h"

#include <algorithm>

namespace {
constexpr int nearlyTheSame = 250;
constexpr int hardlyToTell = 100;
}

QString meantWords(const QString& best, std::vector<Reading> others)
{
    std::ranges::stable_sort(others, {}, &Reading::doubt);
    QString words = best;
    Wish wish = Wish::in(best);
    for (const Reading& other : others) {
        if (other.doubt >= nearlyTheSame) break;
        const Wish otherWish = Wish::in(other.words);
        if (wish.kind == Wish::Kind::Unknown && otherWish.kind != Wish::Kind::Unknown) {
            words = other.words;
            wish = otherWish;
        } else if (wish.isRequest() && otherWish.kind == Wish::Kind::Denial
            && other.doubt < hardlyToTell) {
            return {};
        }
    }
    return words;
}
