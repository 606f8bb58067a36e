#pragma once

#include <QString>

// LibreOffice is one application to GTK, under another name to Qt 6, and to Qt 5 one for each kind
// of document. Its windows have still other names. Whoever forgets one shows a hidden document.
namespace LibreOffice {

// Identifiers of applications
inline bool isWhole(const QString& identifier)
{
    return identifier == "org.libreoffice" || identifier == "soffice";
}
inline bool isPart(const QString& identifier) { return identifier.startsWith("libreoffice-"); }
inline bool isAny(const QString& identifier) // also as others package it
{
    return identifier.contains("libreoffice", Qt::CaseInsensitive) || identifier == "soffice";
}

// What windows are called that don't tell the kind of their document
inline bool isStartCentre(const QString& name) { return name.endsWith("-startcenter"); }
inline bool isOfNoKind(const QString& name)
{
    return name.startsWith("soffice", Qt::CaseInsensitive) || name.startsWith("LibreOffice");
}

}
