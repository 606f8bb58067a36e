#pragma once

#include "Clock.h"
#include "JsonRecord.h"

#include <QStringList>

// What the program remembers between starts: small values under fixed keys, in one JSON file that
// only its user may read. A value of another type than the one asked for reads as absent.
class Settings {
public:
    // Kept in memory only, for tests.
    Settings() = default;
    // A file that can't be read makes way for a new one.
    explicit Settings(QString filePath);
    static bool isDamaged(const QString& filePath);
    Settings(const Settings&) = delete;
    Settings& operator=(const Settings&) = delete;

    template <typename T>
    std::optional<T> value(const QString& key) const
    {
        for (const Json* layer : {&m_values, &m_registered}) {
            const auto found = layer->find(key.toStdString());
            if (found == layer->end()) continue;
            try {
                return fromJson<T>(*found);
            } catch (const JsonError&) {
                return std::nullopt;
            }
        }
        return std::nullopt;
    }
    QString text(const QString& key) const { return value<QString>(key).value_or(QString()); }
    bool flag(const QString& key, bool ifAbsent = false) const
    {
        return value<bool>(key).value_or(ifAbsent);
    }
    bool contains(const QString& key) const { return m_values.contains(key.toStdString()); }

    // Written at once, and each second again while the disk takes nothing. An absent value removes
    // the key.
    template <typename T>
    void set(const QString& key, const T& value)
    {
        store(key, toJson(value));
    }
    void set(const QString& key, const char* text) { set(key, QString::fromUtf8(text)); }
    void remove(const QString& key) { store(key, Json()); }

    // What a key reads as while nothing is stored under it. Never written.
    template <typename T>
    void registerDefault(const QString& key, const T& value)
    {
        m_registered[key.toStdString()] = toJson(value);
    }

private:
    void store(const QString& key, Json value);
    QString save() const; // what went wrong, or nothing

    QString m_filePath;
    Json m_values = Json::object();
    Json m_registered = Json::object();
    SystemClock m_clock;
    TaskSlot m_retry;
};
