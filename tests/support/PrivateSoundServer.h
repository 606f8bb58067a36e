#pragma once

#include <QFile>
#include <QFileInfo>
#include <QLocalServer>
#include <QProcess>
#include <QTemporaryDir>

#include <pulse/simple.h>

#include <memory>
#include <span>
#include <stdexcept>
#include <vector>

// A sound server for one test program, with a silent speaker and a microphone that hears what
// speak() is given. While it lives PULSE_SERVER names it.
class PrivateSoundServer {
public:
    enum class Devices { SpeakerAndMicrophone, None };

    explicit PrivateSoundServer(
        Devices devices = Devices::SpeakerAndMicrophone, int microphoneRate = 48000)
        : m_devices(devices)
        , m_microphoneRate(microphoneRate)
    {
        qputenv("PULSE_SERVER", "unix:" + path("native").toUtf8());
        start();
    }
    ~PrivateSoundServer() { stop(); }

    void start()
    {
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        for (const char* const name : {"HOME", "PULSE_RUNTIME_PATH", "PULSE_STATE_PATH"})
            environment.insert(name, m_directory.path());
        m_server.setProcessEnvironment(environment);
        m_server.setProcessChannelMode(QProcess::ForwardedErrorChannel);

        QStringList arguments{"-n", "--daemonize=no", "--exit-idle-time=-1", "--use-pid-file=no",
            "--disable-shm=yes", "--log-level=error"};
        const auto load = [&](const QString& module) { arguments << "-L" << module; };
        if (m_devices == Devices::SpeakerAndMicrophone) {
            load("module-null-sink sink_name=speaker norewinds=1"); // else it starts seconds late
            load(QString("module-pipe-source source_name=microphone format=s16le channels=1 "
                         "rate=%1 file=%2")
                    .arg(m_microphoneRate)
                    .arg(path("microphone")));
        }
        // A desktop's server makes up a speaker when the last one has gone.
        load("module-always-sink");
        // Last, so that everything is there once the socket is.
        load("module-native-protocol-unix auth-anonymous=1 socket=" + path("native"));
        m_server.start(QFileInfo(__FILE__).path() + "/sound-server", arguments);
        while (!QFile::exists(path("native")))
            if (m_server.waitForFinished(5) || m_server.state() == QProcess::NotRunning)
                throw std::runtime_error("pulseaudio did not start");
        m_microphone.setFileName(path("microphone"));
        if (m_devices != Devices::None
            && !m_microphone.open(QIODevice::WriteOnly | QIODevice::Unbuffered))
            throw std::runtime_error("The microphone's pipe can't be opened");
    }

    void stop()
    {
        m_microphone.close();
        m_server.terminate();
        if (!m_server.waitForFinished(5000)) m_server.kill();
        m_server.waitForFinished();
        QFile::remove(path("native"));
    }

    // Samples at the microphone's rate. They are recorded as fast as they come.
    void speak(std::span<const qint16> samples)
    {
        m_microphone.write(reinterpret_cast<const char*>(samples.data()), samples.size_bytes());
    }

    // The lines that the control program answers.
    static QList<QByteArray> pactl(const QStringList& arguments)
    {
        QProcess pactl;
        pactl.start("pactl", arguments);
        pactl.waitForFinished();
        const QByteArray answer = pactl.readAllStandardOutput().trimmed();
        return answer.isEmpty() ? QList<QByteArray>() : answer.split('\n');
    }

private:
    QString path(const QString& name) const { return m_directory.filePath(name); }

    Devices m_devices;
    int m_microphoneRate;
    QTemporaryDir m_directory;
    QProcess m_server;
    QFile m_microphone;
};

// A sound server that accepts connections and never answers, as one may whose session manager is
// missing. While it lives PULSE_SERVER names it.
class SilentSoundServer {
public:
    SilentSoundServer()
    {
        const QString path = m_directory.filePath("native");
        if (!m_server.listen(path)) throw std::runtime_error("Could not listen");
        qputenv("PULSE_SERVER", "unix:" + path.toUtf8());
    }
    bool isAsked() { return m_server.waitForNewConnection(0) || m_server.hasPendingConnections(); }

private:
    QTemporaryDir m_directory;
    QLocalServer m_server;
};

// Another program plays that at the speaker, at 24000 Hz. Returns when it was heard.
inline void playElsewhere(std::span<const float> samples)
{
    const pa_sample_spec format{PA_SAMPLE_FLOAT32NE, 24000, 1};
    pa_simple* const film = pa_simple_new(
        nullptr, "Film", PA_STREAM_PLAYBACK, nullptr, "Film", &format, nullptr, nullptr, nullptr);
    if (!film) throw std::runtime_error("The speaker can't be played on");
    pa_simple_write(film, samples.data(), samples.size_bytes(), nullptr);
    pa_simple_drain(film, nullptr);
    pa_simple_free(film);
}

// Listens at the speaker of a PrivateSoundServer, in real time.
class SpeakerListener {
public:
    explicit SpeakerListener(int sampleRate)
    {
        const pa_sample_spec format{PA_SAMPLE_S16NE, uint32_t(sampleRate), 1};
        // As a player's: a shorter one would make the speaker quicker.
        const uint32_t fragment = sampleRate / 50 * sizeof(qint16);
        const pa_buffer_attr buffer{
            uint32_t(-1), uint32_t(-1), uint32_t(-1), uint32_t(-1), fragment};
        m_stream.reset(pa_simple_new(nullptr, "Listener", PA_STREAM_RECORD, "speaker.monitor",
            "Listener", &format, nullptr, &buffer, nullptr));
        if (!m_stream) throw std::runtime_error("The speaker can't be listened to");
    }

    // Waits until that many more samples were played.
    std::vector<qint16> listen(size_t count)
    {
        std::vector<qint16> samples(count);
        if (pa_simple_read(m_stream.get(), samples.data(), count * sizeof(qint16), nullptr) < 0)
            throw std::runtime_error("The speaker has gone");
        return samples;
    }

private:
    std::unique_ptr<pa_simple, decltype([](pa_simple* stream) { pa_simple_free(stream); })>
        m_stream;
};
