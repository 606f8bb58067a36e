#include "EventTracker.h"

void EventTracker::trackEvent(const QString& name, Json properties)
{
    const auto event = QuillfernAnalytics::eventDefinition(name);
    if (!event) return;
    if (name.startsWith("gemini_live_") || name == "project_template_session_started"
        || name == "project_template_guide_started")
        properties.update(m_clientContext.liveProviderEventProperties(m_session.liveProvider()));
    if (name == "gemini_live_session_started") {
        properties["has_microphone_permission"] = m_companion.hasMicrophonePermission();
        properties["has_screen_recording_permission"] = m_companion.hasScreenRecordingPermission();
        properties["has_screen_content_permission"] = m_companion.hasScreenContentPermission();
        properties["has_accessibility_permission"] = m_companion.hasAccessibilityPermission();
    }
    m_analytics.capture(event->canonicalName,
        QuillfernAnalytics::allowedProperties(properties, event->allowedKeys));
}
