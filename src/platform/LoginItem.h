#pragma once

#include <QString>

// Starts a program when its user logs in.
class LoginItem {
public:
    // What the program gets, so that it can tell this from a start by the user.
    static constexpr const char* argument = "--at-login";

    // `identifier` is that of the program's .desktop file.
    LoginItem(const QString& identifier, QString name, QString executable);

    // Disabled is what the user has switched off. That is theirs to change.
    enum class Status { Enabled, Disabled, NotRegistered };
    Status status() const;
    // Returns an error text, empty when it has worked.
    QString registerItem() const;

private:
    const QString m_path;
    const QString m_name;
    const QString m_executable;
};
