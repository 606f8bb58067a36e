#include "platform/Links.h"
#include "support/WaitUntil.h"

#include <QFile>
#include <QTemporaryDir>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

TEST(Links, LeaveOpenFilesToThisProgram)
{
    const QTemporaryDir folder;
    QFile browser(folder.filePath("xdg-open"));
    ASSERT_TRUE(browser.open(QIODevice::WriteOnly));
    browser.write(
        "#!/bin/sh\nls -l /proc/$$/fd >\"$0.writing\" && mv \"$0.writing\" \"$0.files\"\n");
    browser.setPermissions(QFile::ReadOwner | QFile::ExeOwner);
    browser.close();
    const QByteArray path = qgetenv("PATH");
    qputenv("PATH", folder.path().toUtf8() + ":" + path);
    const int ours = open(QFile::encodeName(folder.filePath("ours")), O_CREAT | O_RDWR, 0600);

    EXPECT_FALSE(openInBrowser(QUrl("file:///etc/passwd")));
    EXPECT_TRUE(openInBrowser(QUrl("https://quillfern.example")));
    QFile files(browser.fileName() + ".files");
    ASSERT_TRUE(waitUntil([&] { return files.open(QIODevice::ReadOnly); }));
    const QByteArray inherited = files.readAll();
    EXPECT_TRUE(inherited.contains("xdg-open")); // the script itself
    EXPECT_FALSE(inherited.contains("/ours"));
    close(ours);
    qputenv("PATH", path);
}
