#include "QuillfernAnalytics.h"

using Keys = std::set<QString>;

static const Keys templateKeys{
    "template_slug", "template_name", "template_category", "workflow_id"};

static Keys withTemplateKeys(Keys keys)
{
    keys.insert(templateKeys.begin(), templateKeys.end());
    return keys;
}

std::optional<QuillfernAnalytics::EventDefinition> QuillfernAnalytics::eventDefinition(
    const QString& name)
{
    static const std::map<QString, EventDefinition> catalogue{
        {"gemini_live_session_started",
            {"working_session_started",
                {"provider", "model", "thinking_level", "has_microphone_permission",
                    "has_screen_recording_permission", "has_screen_content_permission",
                    "has_accessibility_permission"}}},
        {"gemini_live_session_ended",
            {"working_session_ended",
                {"provider", "model", "thinking_level", "duration_seconds", "end_reason",
                    "reconnect_count", "audio_chunk_count", "screen_frame_count",
                    "received_audio_chunk_count", "suppressed_echo_audio_chunk_count"}}},
        {"gemini_live_session_failed",
            {"working_session_failed",
                {"provider", "model", "thinking_level", "phase", "status_code", "error_category"}}},
        {"gemini_live_push_to_talk_used",
            {"push_to_talk_used", {"provider", "model", "thinking_level", "duration_seconds"}}},
        {"gemini_live_latency_metric",
            {"live_latency_metric",
                {"provider", "model", "thinking_level", "metric_name", "elapsed_ms", "detail"}}},
        {"gemini_live_search_requested",
            {"live_search_requested",
                {"provider", "model", "thinking_level", "search_type", "has_recency_filter",
                    "include_domain_count", "exclude_domain_count"}}},
        {"project_plan_started",
            {"project_plan_started",
                {"goal_character_count", "background_character_count",
                    "constraints_character_count"}}},
        {"project_plan_succeeded",
            {"project_plan_succeeded",
                {"mode", "step_count", "source_count", "clarifying_question_count", "model"}}},
        {"project_plan_failed",
            {"project_plan_failed", {"error_category", "status_code", "model"}}},
        {"project_template_import_started", {"project_template_import_started", templateKeys}},
        {"project_template_import_succeeded", {"project_template_import_succeeded", templateKeys}},
        {"project_template_import_failed",
            {"project_template_import_failed", withTemplateKeys({"error_category"})}},
        {"project_template_apply_failed",
            {"project_template_apply_failed", withTemplateKeys({"error_category"})}},
        {"project_template_applied", {"project_template_applied", templateKeys}},
        {"project_template_session_started",
            {"project_template_session_started", withTemplateKeys({"model", "thinking_level"})}},
        {"project_template_guide_started",
            {"project_template_guide_started", withTemplateKeys({"model", "thinking_level"})}},
        {"settings_update_check_clicked", {"settings_update_check_clicked", {}}},
        {"beta_sign_out", {"beta_sign_out", {}}},
    };
    const auto found = catalogue.find(name);
    return found == catalogue.end() ? std::nullopt : std::optional(found->second);
}
