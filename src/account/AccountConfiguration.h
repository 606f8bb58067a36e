#pragma once

#include "app/Configuration.h"

#include <QStringList>

// Where and how people sign in: from the environment, else from the build.
struct AccountConfiguration {
    AccountConfiguration(const QProcessEnvironment& environment, const Configuration& build);

    QUrl supabaseURL;
    std::optional<QString> publishableKey;
    std::optional<QUrl> authURL; // the sign-in page only; tokens always come from supabaseURL
    std::optional<QUrl> redirectURL;
    QStringList callbackSchemes;
    // Who may do what is meant for developers; lower case.
    QStringList developerAccountEmails{"developer@quillfern.example"};
};
