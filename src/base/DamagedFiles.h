#pragma once

#include <QStringList>

// A file that can't be read makes way for a new one, and stays beside it for whoever wants to save
// something of it.

// Files whose names go on with one of `endings` belong to it.
void putAside(const QString& filePath, const QStringList& endings = {""});
// The path of the latest one; empty without any.
QString lastFilePutAside(const QString& filePath);
void removeFilesPutAside(const QString& filePath);
