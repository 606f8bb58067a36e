#pragma once

#include "WebPanelPage.h"

class WebPanelEngine;

// Lets a page copy texts, and open web links in the browser: "copyText" and "openLink".
void answerTextActions(WebPanelPage& page, const WebPanelEngine& engine);
