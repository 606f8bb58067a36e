#pragma once

#include <QSaveFile>

// Puts the content into the place of the old file. On a full disk commit() alone would put an empty
// one there, and say that all is well.
inline bool saveWhole(QSaveFile& file, const QByteArray& content)
{
    return file.write(content) == content.size() && file.flush() && file.commit();
}
