#pragma once

#include <QString>

// The keys of everything that the program keeps in its Settings.
namespace UserDefaultsKeyCatalog {

// Account
inline const QString supabaseAccessToken = "supabaseAccessToken"; // only read, to move it away
inline const QString supabaseRefreshToken = "supabaseRefreshToken"; // likewise
inline const QString supabaseAccessTokenExpiresAt = "supabaseAccessTokenExpiresAt";
inline const QString areStoredSupabaseTokensVoid = "areStoredSupabaseTokensVoid";
inline const QString supabaseRefreshTokenHash = "supabaseRefreshTokenHash"; // of the last sign-in
inline const QString betaAccessEmail = "betaAccessEmail";
inline const QString betaAccessUserID = "betaAccessUserID";
inline const QString companionUserID = "companionUserID"; // whose choices and work are kept here
inline const QString developerModeEnabled = "developerModeEnabled";
inline const QString quillfernClientInstanceID = "quillfernClientInstanceID";

// Ids of projects that were only made to start a session in. They go again if they stay untouched.
inline const QString projectsMadeForSessions = "projectsMadeForSessions";

// Onboarding and permissions
inline const QString hasCompletedGeminiLiveOnboarding = "hasCompletedGeminiLiveOnboarding";
inline const QString hasShownOnboardingAdaptivePanelReveal =
    "hasShownOnboardingAdaptivePanelReveal";
inline const QString hasScreenContentPermission = "hasScreenContentPermission";
inline const QString hasRequestedScreenRecordingPermissionDuringOnboarding =
    "hasRequestedScreenRecordingPermissionDuringOnboarding";
inline const QString hasPreviouslyConfirmedScreenRecordingPermission =
    "example.quillfern.hasPreviouslyConfirmedScreenRecordingPermission";

// Live session
inline const QString geminiLiveSessionContextText = "geminiLiveSessionContextText";
inline const QString geminiLiveSessionWorkflowID = "geminiLiveSessionWorkflowID";
inline const QString geminiLiveSessionSourceTemplateName = "geminiLiveSessionSourceTemplateName";
inline const QString geminiLiveSessionSourceTemplateSummary =
    "geminiLiveSessionSourceTemplateSummary";
inline const QString geminiLiveSessionSourceTemplateSlug = "geminiLiveSessionSourceTemplateSlug";
inline const QString geminiLiveListeningMode = "geminiLiveListeningMode";
inline const QString geminiResponseLanguagePreference = "geminiResponseLanguagePreference";
inline const QString geminiLiveVoiceName = "geminiLiveVoiceName";
inline const QString quillfernLiveProvider = "quillfernLiveProvider";
inline const QString geminiLiveHoldShortcut = "geminiLiveHoldShortcut";
inline const QString geminiLiveSessionSoundsEnabled = "geminiLiveSessionSoundsEnabled";

// Appearance and windows
inline const QString quillfernAppearanceMode = "quillfernAppearanceMode";
inline const QString AdaptiveBarNormalizedPosition = "AdaptiveBarNormalizedPosition";
inline const QString AdaptiveBarScreenID = "AdaptiveBarScreenID";
inline const QString isDockIconVisible = "isDockIconVisible";
inline const QString NSInitialToolTipDelay = "NSInitialToolTipDelay"; // milliseconds

// What the model may see
inline const QString screenCaptureApplicationVisibilityMode =
    "screenCaptureApplicationVisibilityMode";
inline const QString screenCaptureApplicationVisibilityBundleIdentifiers =
    "screenCaptureApplicationVisibilityBundleIdentifiers";

}
