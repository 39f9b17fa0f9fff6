/*
 * Checks the remote control server from the bytes of a message up to whole sessions over loopback
 * sockets. Server and clients share one thread: a client that waits for something runs the
 * fixture's wait function, which delivers Qt's events and polls the server until the condition
 * holds. Requests that get through are fetched with TakeRequest and answered with SendResponse, so
 * a test plays the part of the program behind the server. Delays are tested by advancing a test
 * clock and not by waiting.
 */
#include "Win/Source/remote/remote_server.h"

#include <gmock/gmock.h>

#include <QCoreApplication>
#include <QDeadlineTimer>

#include "platform/network/password_hash.h"
#include "tests/support/remote_client.h"
#include "tests/support/test_clock.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using enum EEventType;
using testing::HasSubstr;

// "secret" with the salt "salt" and one iteration, from Python's hashlib.pbkdf2_hmac.
constexpr const char* kStoredPassword =
    "1:73616c74:38df428b309308e48c3687e7f90bda0e9cf253568c21ec754a0e076ab4ab6423";

TEST(WireFormat, IsAsThePageDescribesIt) {
    // The length in the first four bytes does not count itself: 36 follows from 10 bytes of header
    // (version, type, token, user), 12 for three numbers and 14 for three texts with their closing
    // zeros. Numbers have their highest byte first, so the token 0, 0, 1, 2 is 258.
    const Bytes request = {0,   0,   0, 36,  1,   9,   0,   0,  1,   2,   0,   0,   0,   0,
                           0,   0,   0, 5,   0,   0,   0,   20, 255, 255, 255, 255, '5', '0',
                           '0', '0', 0, 'V', 'a', 's', 'e', 0,  '/', 'i', 'n', 0};
    CEventReader reader;
    // Fed byte by byte, the reader must hold back the event until the last byte has come, since a
    // socket may split a message anywhere.
    for (const std::uint8_t byte : request) {
        ASSERT_EQ(reader.TakeEvent(), nullptr);
        reader.Append({&byte, 1});
    }
    const auto event = reader.TakeEvent();
    EXPECT_EQ(event->DumpBody(),
              "Capture type: 5, aperture: 20, shutter speed: -1, ISO: 5000, name: Vase, path: /in");

    // The response carries the token of its request, by which a client can match the two. Its
    // length is 18: the header's 10 bytes, 4 for the error code, 1 for the mode and 3 for "No"
    // with its zero.
    const auto response = CreateResponseTo(*event);
    response->m_nUserId = 7;
    response->m_lLumiVistaErrorCode = eErrorLumiVistaPathInvalid;
    response->m_nLumiVistaMode = RemoteMode::kCamera;
    response->m_sReason = "No";
    EXPECT_EQ(PackEvent(*response),
              (Bytes{0, 0, 0, 18, 1, 10, 0, 0, 1, 2, 0, 0, 0, 7, 0, 0, 0, 118, 2, 'N', 'o', 0}));
}

TEST(Password, IsSaltedAndChecked) {
    // Equal passwords give different hashes because the salt differs each time. Checking works all
    // the same, as the salt is kept in the stored text.
    const std::string stored = HashPassword("pæss");
    EXPECT_NE(stored, HashPassword("pæss"));
    EXPECT_TRUE(IsPasswordRight("pæss", stored));
    EXPECT_TRUE(IsPasswordRight("secret", kStoredPassword));
    EXPECT_FALSE(IsPasswordRight("Secret", kStoredPassword));
    // Stored texts with missing parts or zero iterations must match nothing, not even the empty
    // password.
    for (const char* damaged : {"", "::", "1:73616c74:", "0:73616c74:00"})
        EXPECT_FALSE(IsPasswordRight("", damaged)) << damaged;
}

class RemoteServer : public testing::Test {
protected:
    void SetUp() override { Start(false); }
    // Port 0 lets the system pick a free port, which clients then learn from GetPort. Tests call
    // this a second time to go on with other settings.
    void Start(bool acceptsOtherComputers) {
        std::string error;
        ASSERT_TRUE(server.Start(
            {.port = 0, .acceptsOtherComputers = acceptsOtherComputers, .passwordHash = kStoredPassword},
            error))
            << error;
    }
    std::unique_ptr<RemoteClient> Connect(bool logsOn, const char* host = "127.0.0.1") {
        auto client = std::make_unique<RemoteClient>(server.GetPort(), wait, host);
        if (logsOn) {
            EXPECT_EQ(client->LogOn("secret")->m_lLumiVistaErrorCode, eErrorOK);
        }
        return client;
    }

    int argumentCount = 0;
    QCoreApplication application{argumentCount, nullptr};
    TestClock clock;
    // Declared before the server, whose callback appends to it, so that it outlives the server.
    std::string log;
    CRemoteServer server{[] {}, [this](const std::string& line) { log += line + "\n"; }};
    const RemoteClient::Wait wait = [this](const std::function<bool()>& done) {
        // The limit runs on Qt's own clock. It therefore ends a hopeless wait after ten real
        // seconds, even while the test clock stands still.
        for (const QDeadlineTimer limit(10'000); !done(); server.Poll()) {
            if (limit.hasExpired()) throw std::runtime_error("Waited in vain. " + log);
            QCoreApplication::processEvents();
        }
    };
};

TEST_F(RemoteServer, ListensOnLoopbackUnlessToldOtherwise) {
    EXPECT_TRUE(Connect(false, "127.0.0.2")->IsClosed());
    Start(true);
    Connect(true, "127.0.0.2");
}

TEST_F(RemoteServer, OnlyThoseWhoHaveLoggedOnGetThrough) {
    // A command sent before logging on ends the connection, which Receive shows by returning
    // nullptr.
    const auto stranger = Connect(false);
    stranger->Send(kSingleShot);
    EXPECT_EQ(stranger->Receive(), nullptr);

    const auto member = Connect(true);
    const auto guesser = Connect(false);
    EXPECT_EQ(guesser->LogOn("hunter2")->m_lLumiVistaErrorCode, eErrorNOK);
    EXPECT_EQ(guesser->Receive(), nullptr);
    EXPECT_THAT(log, Not(HasSubstr("hunter2")));
    EXPECT_EQ(server.TakeRequest(), nullptr);

    // The user is the connection, whatever the client claims.
    CEventHeader forged;
    forged.m_nUserId = 99;
    const std::int32_t token = member->Send(kGetCameraSetup, std::move(forged));
    // Logging off leaves the connection open for the request sent just before it: the request can
    // still be taken, bears the user number from the server instead of 99, and its response
    // reaches the client.
    const std::int32_t user = member->Ask(kLogoff)->m_nUserId;
    const auto request = server.TakeRequest();
    EXPECT_EQ(request->m_nUserId, user);
    server.SendResponse(*CreateResponseTo(*request));
    EXPECT_EQ(member->Receive()->m_nToken, token);

    clock.Advance(1000);
    member->Send(kSingleShot);
    EXPECT_EQ(member->Receive(), nullptr);
    EXPECT_EQ(server.TakeRequest(), nullptr);
}

TEST_F(RemoteServer, AWrongPasswordHoldsUpTheNextGuess) {
    const auto member = Connect(true);
    Connect(false)->LogOn("first");
    const auto next = Connect(false);
    next->Send(kLogon);
    // Each ping makes the server poll, so it has had several chances to answer the waiting logon.
    // The pings also show that members are not held up.
    for (int turn = 0; turn < 5; ++turn)
        member->Ask(kPing);
    EXPECT_FALSE(next->HasResponse());
    clock.Advance(1000);
    EXPECT_EQ(next->Receive()->m_lLumiVistaErrorCode, eErrorNOK);
}

TEST_F(RemoteServer, GuessersCannotKeepARightPasswordOut) {
    const auto send = [](RemoteClient& client, const char* password) {
        CEventLogonRequest request;
        request.m_sPassword = password;
        client.Send(kLogon, std::move(request));
    };
    std::vector<std::unique_ptr<RemoteClient>> guessers;
    // More guessers come than the server has places, so the right password has to get in even
    // though the queue is overfull.
    while (guessers.size() < CRemoteServer::kMostConnections + 3) {
        guessers.push_back(Connect(false));
        send(*guessers.back(), "guess");
    }
    const auto late = Connect(false);
    send(*late, "secret");
    // Only one guess is read each second, in the order of their coming.
    for (std::size_t seconds = 0; !late->HasResponse(); ++seconds) {
        ASSERT_LE(seconds, guessers.size()) << log;
        // The clock stands still during these turns, which give Qt and the server time to pass on
        // what has arrived. The late client must be answered after at most as many seconds as
        // there are guessers.
        for (int turn = 0; turn < 20; ++turn) {
            QCoreApplication::processEvents();
            server.Poll();
        }
        clock.Advance(1000);
    }
    EXPECT_EQ(late->Receive()->m_lLumiVistaErrorCode, eErrorOK);

    // Another computer's client has nothing to do with it.
    Start(true);
    // The test clock is not advanced between the wrong guess and the right password, so the second
    // address would wait in vain if the delay applied to all addresses together.
    Connect(false)->LogOn("guess");
    RemoteClient other(server.GetPort(), wait, "127.0.0.1", "127.0.0.2");
    EXPECT_EQ(other.LogOn("secret")->m_lLumiVistaErrorCode, eErrorOK);
}

TEST_F(RemoteServer, ABadMessageClosesOnlyItsOwnConnection) {
    // The first two cases consist of a length alone, 0x4001 (16385) and -1, and must be refused
    // without waiting for a body. Length 10 is a bare header: enough for type 17, too short for
    // type 9, which needs a body.
    const std::pair<const char*, Bytes> cases[] = {
        {"oversized", {0, 0, 0x40, 1}},
        {"negative length", {255, 255, 255, 255}},
        {"empty", {0, 0, 0, 0}},
        {"another version", {0, 0, 0, 10, 2, 17, 0, 0, 0, 1, 0, 0, 0, 0}},
        {"unknown type", {0, 0, 0, 10, 1, 21, 0, 0, 0, 1, 0, 0, 0, 0}},
        {"body missing", {0, 0, 0, 10, 1, 9, 0, 0, 0, 1, 0, 0, 0, 0}},
        {"text without end", {0, 0, 0, 11, 1, 1, 0, 0, 0, 1, 0, 0, 0, 0, 'a'}},
        {"a byte too many", {0, 0, 0, 11, 1, 17, 0, 0, 0, 1, 0, 0, 0, 0, 0}},
        {"a response", PackEvent(*CreateEvent(GetResponseType(kPing)))},
    };
    // The bystander's ping after each case proves that the server still serves the others.
    const auto bystander = Connect(true);
    for (const auto& [name, bytes] : cases) {
        const auto client = Connect(true);
        client->SendBytes(bytes);
        EXPECT_EQ(client->Receive(), nullptr) << name;
        bystander->Ask(kPing);
    }
    EXPECT_EQ(server.TakeRequest(), nullptr);
}

TEST_F(RemoteServer, TheStalledAndTheSilentAreDroppedButNotTheIdle) {
    const auto silent = Connect(false);
    const auto stalled = Connect(true);
    const auto idle = Connect(true);
    // These are 5 of the 14 bytes of a message. The ping that follows lets the server read them
    // before the clock moves, so that the stalled message's time starts now.
    stalled->SendBytes({0, 0, 0, 10, 1});
    idle->Ask(kPing);
    clock.Advance(CRemoteServer::kPatienceMilliseconds - 1);
    // A trickle does not renew the time.
    stalled->SendBytes({17});
    idle->Ask(kPing);
    EXPECT_FALSE(silent->IsClosed() || stalled->IsClosed());
    // Together with the advance above this is one millisecond more than the server's patience. The
    // idle client has no message half sent and stays, even after ten times as long.
    clock.Advance(2);
    EXPECT_EQ(silent->Receive(), nullptr);
    EXPECT_EQ(stalled->Receive(), nullptr);
    clock.Advance(10 * CRemoteServer::kPatienceMilliseconds);
    idle->Ask(kPing);
}

TEST_F(RemoteServer, SilentStrangersCannotKeepAClientOut) {
    const auto member = Connect(true);
    std::vector<std::unique_ptr<RemoteClient>> others;
    // With the member counted, this fills all places. Each newcomer that logs on then pushes out
    // the stranger who came first among those left, and takes its slot in the list so that its own
    // connection stays open.
    while (others.size() + 1 < CRemoteServer::kMostConnections)
        others.push_back(Connect(false));
    for (std::unique_ptr<RemoteClient>& other : others) {
        auto newcomer = Connect(true);
        EXPECT_EQ(other->Receive(), nullptr);
        other = std::move(newcomer);
    }
    EXPECT_EQ(Connect(false)->Receive(), nullptr) << "all places are members' now";
    member->Ask(kPing);
}

TEST_F(RemoteServer, AFloodIsAnsweredBusyAndGoesWithItsClient) {
    auto client = Connect(true);
    // None of these requests is taken, so they stay open and the next one exceeds the limit.
    for (int count = 0; count < CRemoteServer::kMostOpenRequests; ++count)
        client->Send(kSingleShot);
    EXPECT_EQ(client->Ask(kSingleShot)->m_lLumiVistaErrorCode, eErrorLumiVistaBusy);
    // The server notices the closed connection while it is polled, so the test waits for the user
    // count to fall before it looks for leftover requests.
    client.reset();
    wait([&] { return server.CountUsers() == 0; });
    EXPECT_EQ(server.TakeRequest(), nullptr);
}

}  // namespace
