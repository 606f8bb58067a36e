#include "TextMenu.h"

#include "base/Localized.h"

#include <QMenu>
#include <QWebEngineContextMenuRequest>
#include <QWebEngineView>

static void showMenu(QWebEngineView& view, QPoint place)
{
    using Request = QWebEngineContextMenuRequest;
    using Page = QWebEnginePage;
    const Request* const request = view.lastContextMenuRequest();
    if (!request) return;
    auto* const menu = new QMenu(&view);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    const auto add = [&](const QString& title, Page::WebAction action, Request::EditFlag flag) {
        menu->addAction(title, &view, [&view, action] { view.triggerPageAction(action); })
            ->setEnabled(request->editFlags().testFlag(flag));
    };
    const bool isField = request->isContentEditable();
    if (isField) {
        add(localized("Undo"), Page::Undo, Request::CanUndo);
        add(localized("Redo"), Page::Redo, Request::CanRedo);
        menu->addSeparator();
        add(localized("Cut"), Page::Cut, Request::CanCut);
    }
    add(localized("Copy"), Page::Copy, Request::CanCopy);
    if (isField) {
        add(localized("Paste"), Page::Paste, Request::CanPaste);
        menu->addSeparator();
        add(localized("Select all"), Page::SelectAll, Request::CanSelectAll);
    }
    menu->popup(view.mapToGlobal(place));
}

void offerTextMenu(QWebEngineView& view)
{
    view.setContextMenuPolicy(Qt::CustomContextMenu);
    QObject::connect(&view, &QWidget::customContextMenuRequested, &view,
        [&view](QPoint place) { showMenu(view, place); });
}
