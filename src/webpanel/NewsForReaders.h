#pragma once

#include <QWidget>

// Has screen readers say something. They speak a notification as soon as it shows.
class NewsForReaders : public QWidget {
public:
    explicit NewsForReaders(QWidget& parent);
    void tell(const QString& words);

private:
    bool m_isNotification = false;
};
