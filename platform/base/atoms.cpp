/*
 * Keeps names and numbers in text files in the runtime folder, one for messages and one for atoms.
 * Each call makes a SharedTable, which takes the lock and reads the file, searches or changes the
 * entries in memory, and writes them back after a change. The two tables count separately, so a
 * message and an atom can have the same number.
 */
#include "platform/base/atoms.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <string>
#include <vector>

#include "platform/base/runtime_folder.h"
#include "platform/base/sync.h"

namespace {

constexpr int kFirstNumber = 0xC000;
constexpr int kLastNumber = 0xFFFF;
constexpr int kMaximumNameLength = 255;

struct Entry {
    int number = 0;
    int uses = 0;
    CString name;
};

// A table that all processes of the user share, held for the life of this object. In the file a line has the
// number, the count of uses, and the name.
class SharedTable {
public:
    // The lock comes before the reading, so that no other process can change the table between the
    // reading and Save.
    explicit SharedTable(const char* name) : m_mutex(CString("table of ") + name), m_lock(&m_mutex, true) {
        const std::string folder = GetRuntimeFolder();
        if (folder.empty()) {
            // m_path stays empty, which makes Save fail and AddUse return 0.
            return;
        }
        m_path = folder + name;
        std::ifstream file(m_path);
        Entry entry;
        // get() takes the one space after the count, so a name keeps its own leading spaces.
        for (std::string text;
             file >> entry.number >> entry.uses && file.get() && std::getline(file, text);) {
            entry.name = text;
            // In a damaged table a name could have the number of one of the system's own messages.
            if (entry.number >= kFirstNumber && entry.number <= kLastNumber) m_entries.push_back(entry);
        }
    }

    Entry* Find(const CString& name) {
        return FindIf([&](const Entry& entry) { return entry.name.CompareNoCase(name) == 0; });
    }
    Entry* Find(int number) {
        return FindIf([&](const Entry& entry) { return entry.number == number; });
    }

    int AddUse(const CString& name) {
        // A line break in a name would split its line in the file.
        if (name.IsEmpty() || name.GetLength() > kMaximumNameLength || name.FindOneOf("\r\n") >= 0) {
            return 0;
        }
        Entry* entry = Find(name);
        if (!entry) {
            // The lowest free number is taken: with 0xC000 and 0xC002 in use, 0xC001. When all are
            // in use, the loop stops at 0x10000.
            int number = kFirstNumber;
            while (Find(number)) {
                ++number;
            }
            if (number > kLastNumber) {
                return 0;
            }
            entry = &m_entries.emplace_back(Entry{number, 0, name});
        }
        ++entry->uses;
        const int number = entry->number;
        // If saving fails, the raised count is lost with this object.
        return Save() ? number : 0;
    }

    bool RemoveUse(int number) {
        Entry* entry = Find(number);
        if (!entry) {
            return false;
        }
        --entry->uses;
        // This frees the number for another name. From here on entry must not be used.
        std::erase_if(m_entries, [](const Entry& unused) { return unused.uses <= 0; });
        return Save();
    }

private:
    template <class Condition>
    Entry* FindIf(Condition condition) {
        const auto found = std::find_if(m_entries.begin(), m_entries.end(), condition);
        return found == m_entries.end() ? nullptr : &*found;
    }

    // A process that is killed meanwhile must not leave half a table.
    bool Save() const {
        const std::string newPath = m_path + ".new";
        std::ofstream file(newPath);
        for (const Entry& entry : m_entries) {
            file << entry.number << ' ' << entry.uses << ' ' << entry.name.String() << '\n';
        }
        // Closing writes out what is still buffered, so that a full disk shows in good() before
        // the old table is replaced.
        file.close();
        return !m_path.empty() && file.good() && std::rename(newPath.c_str(), m_path.c_str()) == 0;
    }

    CNamedMutex m_mutex;
    CSingleLock m_lock;
    std::string m_path;
    std::vector<Entry> m_entries;
};

constexpr const char* kAtoms = "atoms";

}  // namespace

std::uint32_t RegisterWindowMessage(const CString& name) {
    SharedTable table("messages");
    // A name that is already there gets no further use. Its count stays at 1, and nothing here
    // takes uses from this table.
    const Entry* entry = table.Find(name);
    return static_cast<std::uint32_t>(entry ? entry->number : table.AddUse(name));
}

std::uint16_t GlobalAddAtom(const CString& name) {
    return static_cast<std::uint16_t>(SharedTable(kAtoms).AddUse(name));
}

std::uint16_t GlobalFindAtom(const CString& name) {
    SharedTable table(kAtoms);
    const Entry* entry = table.Find(name);
    return static_cast<std::uint16_t>(entry ? entry->number : 0);
}

CString GlobalGetAtomName(std::uint16_t atom) {
    SharedTable table(kAtoms);
    const Entry* entry = table.Find(atom);
    return entry ? entry->name : CString();
}

bool GlobalDeleteAtom(std::uint16_t atom) {
    return SharedTable(kAtoms).RemoveUse(atom);
}
