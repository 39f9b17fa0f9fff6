#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace pugi {
struct xml_node_struct;
}

// A property list (a "plist" holding one "dict" of keys and values) and a current dictionary in it, in which
// keys are looked up and entries are added. Copies share the parsed tree: a document is parsed once, however
// many archives look into it.
class CXMarkup {
public:
    // An element. It lives as long as a copy of the document does; null stands for none.
    using Position = pugi::xml_node_struct*;

    CXMarkup();
    ~CXMarkup();
    CXMarkup(const CXMarkup&);
    CXMarkup& operator=(const CXMarkup&);
    CXMarkup(CXMarkup&&) noexcept;
    CXMarkup& operator=(CXMarkup&&) noexcept;

    // The text in a file's bytes: 8-bit text as it stands, or UTF-16 after its byte-order mark. A zero ends
    // it.
    static std::string DecodeText(std::string_view bytes);

    // Parses a text and goes to its root dictionary. False, and an empty document, for a text that isn't
    // whole.
    bool SetDoc(std::string text);
    // Begins an empty property list after the text that is to stand before it.
    void StartPropertyList(std::string prologue = {});
    // The whole text; every element line ends with CR LF.
    const std::string& GetDoc() const;
    bool HasRoot() const;
    // What stands before the start tag of the property list.
    std::string GetPrologue() const;

    Position GetPosition() const { return m_position; }
    void SetPosition(Position position) { m_position = position; }

    // The value element after a key of the current dictionary; of several equal keys the first counts.
    Position FindValue(std::string_view key);
    // The same in everything that the current dictionary holds, in document order. Inside arrays it also
    // finds an element whose own text is the key.
    Position FindValueDeep(std::string_view key) const;

    std::vector<Position> GetElements(Position parent) const;
    std::string_view GetName(Position element) const;
    // The text of an element; for a container and for the empty elements "true" and "false" their name.
    std::string_view GetValueText(Position element) const;

    // Adds an element at the end of the current dictionary or array.
    Position AddElement(std::string_view name, std::string_view text = {});

    // A document that shows one element of this one as its current dictionary. It doesn't see what is added
    // to this one later.
    CXMarkup OpenAt(Position element) const;

private:
    struct Document;
    struct KeyHash {
        std::size_t operator()(std::string_view key) const;
    };
    struct KeyEqual {
        bool operator()(std::string_view left, std::string_view right) const;
    };
    using KeyIndex = std::unordered_map<std::string_view, Position, KeyHash, KeyEqual>;

    const KeyIndex& GetIndex(Position dictionary);

    std::shared_ptr<Document> m_document;
    Position m_position = nullptr;
    // Of each dictionary in which a key was looked up. Each copy has its own, so that threads may read
    // copies.
    std::unordered_map<Position, KeyIndex> m_indexes;
};
