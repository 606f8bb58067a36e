#pragma once

#include "AccountStorage.h"
#include "CompanionMemory.h"
#include "UnsentRecords.h"

// Brings the user's changes to the server as records, which are kept on the disk until they are
// there. A record goes in its turn; one that the service has no answer for while it takes others
// goes again later. Whatever comes late replaces nothing newer.
class RecordDelivery {
public:
    RecordDelivery(CompanionMemory& memory, QString filePath, Clock& clock)
        : m_memory(memory)
        , m_clock(clock)
        , m_unsent(std::move(filePath))
    {
    }

    // `about` is the id of the project or entry.
    template <typename Request, typename Response>
    void add(AccountStorage& account, StorageRoute<Request, Response> route,
        const std::type_identity_t<Request>& body, QUuid about = {})
    {
        add(account, route.path, jsonText(toJson(body)), about);
    }
    // What is added by `describe` stays on the disk, until the next draft takes its place. Only
    // another run of the program sends it, when this one could not finish it.
    void replaceDraft(AccountStorage& account, const std::function<void()>& describe);
    bool isDrafting() const { return m_isDrafting; }
    // Drops what waits, on the disk, too.
    void clearUserData(AccountStorage& account);
    // Goes on with what an earlier run of the program, or an earlier sign-in, left. To be called
    // before anything else is added. Waits for `formerEnds` first.
    void restore(AccountStorage& account, std::vector<Promise<bool>> formerEnds);

private:
    using Send = Task<> (RecordDelivery::*)(AccountStorage&, UnsentRecord, std::stop_token);
    struct Way {
        const char* route;
        StorageQueue AccountStorage::* queue;
        const char* failureText;
        Send send = &RecordDelivery::sendText;
    };
    static const std::vector<Way> ways;

    void add(AccountStorage& account, const char* route, QByteArray body, QUuid about);
    void enqueue(AccountStorage& account, UnsentRecord record, bool isOld = false);
    Task<> deliver(AccountStorage& account, const Way& way, std::shared_ptr<UnsentRecord> record,
        std::stop_token stop);
    // False when nothing of it is left to be stored.
    Task<bool> bringUpToDate(
        AccountStorage& account, const Way& way, UnsentRecord& record, std::stop_token stop);
    void forget(AccountStorage& account, const UnsentRecord& record);
    void onStored(AccountStorage& account, const UnsentRecord& record);
    void repeatLater(AccountStorage& account, UnsentRecord& record);

    Task<> sendText(AccountStorage& account, UnsentRecord record, std::stop_token stop);
    Task<> sendMessages(AccountStorage& account, UnsentRecord record, std::stop_token stop);
    Task<> sendSessionHistory(AccountStorage& account, UnsentRecord record, std::stop_token stop);
    Task<> sendScreenQuestion(AccountStorage& account, UnsentRecord record, std::stop_token stop);

    CompanionMemory& m_memory;
    Clock& m_clock;
    UnsentRecords m_unsent;
    bool m_isDrafting = false;
};
