#pragma once

#include <QString>

// Steps that turn the chunks of a live transcript into readable text.

// Without control tokens, on one line.
QString cleanedTranscriptChunk(const QString& text);
// The cleaned chunk; empty when it is no speech but the program's own messages read back or a tool
// call that the model spoke.
QString sanitizedTranscriptChunk(const QString& text);
// The same with a space in front where the text begins with one.
QString transcriptPiece(const QString& text);
// A service may send the next piece, the whole text so far, or a piece that overlaps the last one.
// What begins with a space is the next piece, even where it says the same again: " 7", " 7".
QString mergedTranscriptText(const QString& existing, const QString& incoming);
// Whether it is the whole text so far, perhaps with more.
bool repeatsTranscriptText(const QString& existing, const QString& incoming);
// Services put spaces between the words of a language that has none.
QString withoutSpacesInChinese(QString text);
// Corrects what is often misheard.
QString normalizedTranscriptTerms(QString text);
// The end of a long text, from a whole word on.
QString tailTruncatedTranscriptText(const QString& text, qsizetype limit);
