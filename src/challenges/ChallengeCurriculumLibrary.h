#pragma once

#include "ChallengeRecord.h"

#include <QStringList>

// The challenges that come with the program, each under its slug.
namespace ChallengeCurriculumLibrary {

const QStringList& templateSlugs();

// A fresh challenge from a template, on its first day. None for an unknown slug.
std::optional<ChallengeRecord> record(const QString& slug, const QDateTime& now);

}
