/*
 * Keeps a list of approved pictures in a file of the settings folder. Contains and Set read that
 * file at their first call and then work in memory, where a set answers the questions and a deque
 * keeps the order of age. Both hold the same keys and have to be changed together. Changes reach
 * the file when Store is called.
 */
#include "engine/capture/browser/kept_approvals.h"

#include <algorithm>
#include <utility>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/texts/string_printf.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

// Beyond this number Set drops the oldest approval for each new one.
constexpr std::size_t kMostPictures = 20'000;

CFileSpec GetListFile() {
    CFileSpec file = GetSettingsFolderSpec();
    file.SetName("Approved");
    return file;
}

// A back may begin its numbers anew, so the date counts too.
std::string MakeKey(const CRawImageFile& image) {
    // The text is compared whole and also stored, so with another format the stored approvals
    // would no longer be found. A file that is moved gets another key.
    const CDateTime date = image.GetCaptureDate();
    return StringPrintf("%s %llu %d-%d-%d %d:%d:%d", image.GetFileSpec().GetFullPath().c_str(),
                        static_cast<unsigned long long>(image.GetCaptureIdentity()), date.GetYear(),
                        date.GetMonth(), date.GetDay(), date.GetHour(), date.GetMinute(), date.GetSecond());
}

}  // namespace

std::shared_ptr<CKeptApprovals> CKeptApprovals::GetShared() {
    // The users own the object together. When the last one lets go it ends, and the next call
    // makes a new one that reads the file again.
    static std::weak_ptr<CKeptApprovals> shared;
    std::shared_ptr<CKeptApprovals> approvals = shared.lock();
    if (!approvals) shared = approvals = std::make_shared<CKeptApprovals>();
    return approvals;
}

void CKeptApprovals::Read() {
    // Marked as read before anything can fail, so a missing or unreadable file is not tried again.
    if (std::exchange(m_isRead, true) || !gStreamFactory->FileExists(GetListFile())) return;
    const std::unique_ptr<CStream> stream = gStreamFactory->OpenFileStream(GetListFile());
    if (!stream->IsOK()) return;
    // An empty string ends the list. No key is empty, as MakeKey puts in spaces and the date.
    for (std::string picture = stream->ReadString(); !picture.empty(); picture = stream->ReadString())
        if (m_found.insert(picture).second) m_pictures.push_back(picture);
}

bool CKeptApprovals::Contains(const CRawImageFile& image) {
    Read();
    return !m_found.empty() && m_found.contains(MakeKey(image));
}

void CKeptApprovals::Set(const CRawImageFile& image, bool approved) {
    Read();
    const std::string picture = MakeKey(image);
    // Approving a picture again changes nothing, not even its age.
    if (m_found.contains(picture) == approved) return;
    m_isChanged = true;
    if (approved) {
        m_found.insert(picture);
        m_pictures.push_back(picture);
    } else {
        m_found.erase(picture);
        std::erase(m_pictures, picture);
    }
    // One call adds one picture at most, so dropping a single one is enough.
    if (m_pictures.size() <= kMostPictures) return;
    m_found.erase(m_pictures.front());
    m_pictures.pop_front();
}

void CKeptApprovals::Store() try {
    if (!m_isChanged) return;
    const std::unique_ptr<CNewFile> file = gStreamFactory->MakeNewFile(GetListFile());
    for (const std::string& picture : m_pictures)
        file->GetStream().WriteString(picture);
    file->Commit();
    // Reset after the commit, so that a failed attempt is made again at the next call.
    m_isChanged = false;
} catch (const std::exception& failure) {
    // They hold until the program ends, and the next one stores them, too.
    DebugLog(kDebugLogAlways, "The approvals were not stored: %s", failure.what());
}
