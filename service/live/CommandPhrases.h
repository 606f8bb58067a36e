#pragma once

#include <QStringList>

// What people say to the service, as a language model for its ear. The patterns are those of
// Wording.
namespace CommandPhrases {

// Random sentences, the same ones each time. Each pattern gets as many as any other.
std::vector<QStringList> sentences(const std::vector<const char*>& patterns, int count);

// A trigram model of the sentences, in the ARPA format.
QByteArray languageModel(const std::vector<QStringList>& sentences);

}
