// The approvals of pictures whose own files can't hold them: DNG files, and those in a back.
#pragma once

#include <deque>
#include <memory>
#include <set>
#include <string>

class CRawImageFile;

class CKeptApprovals {
public:
    // One for all lists of the program.
    static std::shared_ptr<CKeptApprovals> GetShared();

    bool Contains(const CRawImageFile& image);
    void Set(const CRawImageFile& image, bool approved);
    // For the next start; does nothing without a change.
    void Store();

private:
    void Read();

    // The oldest ones first.
    std::deque<std::string> m_pictures;
    std::set<std::string> m_found;
    bool m_isRead = false;
    bool m_isChanged = false;
};
