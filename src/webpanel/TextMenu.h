#pragma once

class QWebEngineView;

// Gives the view's text fields and selections their menu. Qt's own has no traditional Chinese, and
// offers what only a browser needs.
void offerTextMenu(QWebEngineView& view);
