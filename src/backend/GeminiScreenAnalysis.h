#pragma once

// A question about the screen: as it is asked, sent and answered.

#include "Backend.h"
#include "live/values/ScreenAnalysis.h"

#include <variant>

struct ScreenQuestion {
    QString text;
    QByteArray imageData; // JPEG
    QDateTime askedAt;
    GeminiResolvedResponseLanguage responseLanguage = GeminiResolvedResponseLanguage::English;
    bool usesResponsiveProfile = true; // sooner rather than more accurate
    bool isModelDelegated = false; // asked by the live model, not by the user
};

class GeminiScreenAnalysisClientError : public BackendError {
    using BackendError::BackendError;
};

struct GeminiScreenAnalysisRequest {
    struct Image {
        QString mimeType = "image/jpeg";
        QString data; // Base64

        static void fields(auto& self, auto&& field)
        {
            field("mime_type", self.mimeType);
            field("data", self.data);
        }
        bool operator==(const Image&) const = default;
    };

    QString prompt;
    QString responseLanguage;
    QString thinkingLevel;
    Image image;
    Json metadata;

    // Throws a GeminiScreenAnalysisClientError when there is no question or too large an image.
    static GeminiScreenAnalysisRequest from(
        const ScreenQuestion& question, const QuillfernClientContext& context);

    static void fields(auto& self, auto&& field)
    {
        field("prompt", self.prompt);
        field("response_language", self.responseLanguage);
        field("thinking_level", self.thinkingLevel);
        field("image", self.image);
        field("metadata", self.metadata);
    }
    bool operator==(const GeminiScreenAnalysisRequest&) const = default;
};

struct GeminiScreenAnalysisResult {
    QString model = "unknown";
    QString answerText; // one line for a small card
    QString detailText; // the full answer
    GeminiScreenAnalysisConfidence confidence = GeminiScreenAnalysisConfidence::Low;

    static void fields(auto& self, auto&& field)
    {
        field("model", self.model, IfAbsent::KeepInitial);
        field("answer_text", self.answerText, IfAbsent::KeepInitial);
        field("detail_text", self.detailText, IfAbsent::KeepInitial);
        field("confidence", self.confidence, IfAbsent::KeepInitial);
    }
    bool operator==(const GeminiScreenAnalysisResult&) const = default;
};

// Texts are cleaned and cut, and missing ones replaced.
template <>
struct JsonValue<GeminiScreenAnalysisResult> {
    static GeminiScreenAnalysisResult read(const Json& json);
    static Json write(const GeminiScreenAnalysisResult& result) { return writeRecord(result); }
};

// How far the current question has come: none, loading, answered, or failed.
struct GeminiScreenAnalysisLoading {
    bool operator==(const GeminiScreenAnalysisLoading&) const = default;
};
struct GeminiScreenAnalysisFailure {
    QString message;
    bool operator==(const GeminiScreenAnalysisFailure&) const = default;
};
using GeminiScreenAnalysisState = std::variant<std::monostate, GeminiScreenAnalysisLoading,
    GeminiScreenAnalysisResult, GeminiScreenAnalysisFailure>;
