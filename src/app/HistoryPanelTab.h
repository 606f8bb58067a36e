#pragma once

#include "base/JsonRecord.h"

enum class HistoryPanelTab { Projects, TaskHistory, SessionHistory };

// What the page calls them.
template <>
inline constexpr auto namesOf<HistoryPanelTab> = std::to_array<Name<HistoryPanelTab>>(
    {{HistoryPanelTab::Projects, "projects"}, {HistoryPanelTab::TaskHistory, "taskHistory"},
        {HistoryPanelTab::SessionHistory, "sessionHistory"}});
