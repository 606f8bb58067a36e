#pragma once

#include "PanelServices.h"
#include "app/DockIconVisibilityManager.h"
#include "app/ScreenCaptureApplicationVisibilitySettings.h"
#include "webpanel/WebPanelPage.h"

enum class CompanionPanelPage { Home, Settings };

template <>
inline constexpr auto namesOf<CompanionPanelPage> = std::to_array<Name<CompanionPanelPage>>(
    {{CompanionPanelPage::Home, "home"}, {CompanionPanelPage::Settings, "settings"}});

// What the companion panel needs beside what all panels do.
struct CompanionPanelServices : PanelServices {
    DockIconVisibilityManager& dockIcon;
    ScreenCaptureApplicationVisibilitySettings& screenCapture;
    const Configuration& configuration;
    LiveSessionManager::MakeClient makeClient; // for the report on what the model is told
    std::function<void()> checkForUpdates;
    std::function<void()> quit;
};

// All that the companion panel shows, as its page reads it.
Json companionPageState(const CompanionPanelServices& services, CompanionPanelPage page);
// The published values that it is made of.
void followCompanion(WebPanelPage& page, const CompanionPanelServices& services);

// Its parts with rules of their own
Json companionStatus(GeminiLiveSessionStatus status, const CompanionPermissions& permissions);
Json sessionTemplateState(const SessionInstructions& instructions);
Json companionSettingsState(const CompanionPanelServices& services);
QString appVersionText(const QString& version, const QString& build);
Json holdShortcutState(const GeminiLiveShortcutMonitor& shortcuts,
    GeminiLiveListeningMode listeningMode, bool mayWatchKeys);
QString workflowMemoryStatusText(const std::vector<GeminiLiveWorkflowMemoryEntry>& entries);
Json currentProjectState(const CompanionMemory& memory);
Json templateImportState(const SessionInstructionTemplateImportState& state);
