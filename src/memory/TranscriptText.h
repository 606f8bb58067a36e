#pragma once

#include <QString>

// Steps that turn the chunks of a live transcript into readable text.

// Without control tokens, on one line.
QString cleanedTranscriptChunk(const QString& text);
// The cleaned chunk; empty when it is no speech but the program's own messages read back or a tool
// call that the model spoke.
QString sanitizedTranscriptChunk(const QString& text);
// A service may send the next piece, the whole text so far, or a piece that overlaps the last one.
QString mergedTranscriptText(const QString& existing, const QString& incoming);
// Services put spaces between the words of a language that has none.
QString withoutSpacesInChinese(QString text);
// Corrects what is often misheard.
QString normalizedTranscriptTerms(QString text);
// The end of a long text, from a whole word on.
QString tailTruncatedTranscriptText(const QString& text, qsizetype limit);
