#include "engine/foundation/archives/xmarkup.h"

#include <pugixml.hpp>

#include "engine/foundation/texts/text_helpers.h"
#include "engine/foundation/texts/utf16.h"

namespace {

// Line ends and blanks belong to a value, and bytes stay what they are: a value may be binary data.
constexpr unsigned int kParseOptions = pugi::parse_escapes | pugi::parse_cdata | pugi::parse_ws_pcdata_single;

bool IsContainer(std::string_view name) {
    return name == "dict" || name == "array";
}

bool IsElement(const pugi::xml_node& node) {
    return node.type() == pugi::node_element;
}

pugi::xml_node NextElement(pugi::xml_node node) {
    do {
        node = node.next_sibling();
    } while (node && !IsElement(node));
    return node;
}

// The next node of a walk through everything below `top`.
pugi::xml_node NextBelow(pugi::xml_node node, const pugi::xml_node& top) {
    if (node.first_child()) return node.first_child();
    while (node && node != top) {
        if (node.next_sibling()) return node.next_sibling();
        node = node.parent();
    }
    return {};
}

std::string TextFromUtf16(std::string_view bytes) {
    std::u16string units;
    for (std::size_t i = 0; i + 1 < bytes.size(); i += 2) {
        units += static_cast<char16_t>(static_cast<std::uint8_t>(bytes[i]) |
                                       static_cast<std::uint8_t>(bytes[i + 1]) << 8);
    }
    return Utf8FromUtf16(units.c_str());
}

void AppendEscaped(std::string& text, std::string_view value, bool inAttribute = false) {
    for (const char character : value) {
        if (character == '<') {
            text += "&lt;";
        } else if (character == '>') {
            text += "&gt;";
        } else if (character == '&') {
            text += "&amp;";
        } else if (character == '"' && inAttribute) {
            text += "&quot;";
        } else {
            text += character;
        }
    }
}

void AppendStartTag(std::string& text, const pugi::xml_node& element) {
    text.append("<").append(element.name());
    for (const pugi::xml_attribute& attribute : element.attributes()) {
        text.append(" ").append(attribute.name()).append("=\"");
        AppendEscaped(text, attribute.value(), true);
        text += '"';
    }
}

void AppendElement(std::string& text, const pugi::xml_node& element) {
    AppendStartTag(text, element);
    const std::string_view value = element.child_value();
    if (IsElement(element.first_child())) {
        text += ">\r\n";
        for (const pugi::xml_node& child : element.children())
            AppendElement(text, child);
        text.append("</").append(element.name()).append(">");
    } else if (value.empty()) {
        text += "/>";
    } else {
        text += '>';
        AppendEscaped(text, value);
        text.append("</").append(element.name()).append(">");
    }
    text += "\r\n";
}

}  // namespace

struct CXMarkup::Document {
    pugi::xml_document tree;
    std::string prologue;
    // The text that was parsed, or was last asked for; empty after a change.
    std::string text;
    bool isGrowing = false;
};

CXMarkup::CXMarkup() : m_document(std::make_shared<Document>()) {}
CXMarkup::~CXMarkup() = default;
CXMarkup::CXMarkup(const CXMarkup&) = default;
CXMarkup& CXMarkup::operator=(const CXMarkup&) = default;
CXMarkup::CXMarkup(CXMarkup&&) noexcept = default;
CXMarkup& CXMarkup::operator=(CXMarkup&&) noexcept = default;

std::string CXMarkup::DecodeText(std::string_view bytes) {
    if (bytes.starts_with("\xFF\xFE")) return TextFromUtf16(bytes.substr(2));
    return std::string(bytes.substr(0, bytes.find('\0')));
}

bool CXMarkup::SetDoc(std::string text) {
    *this = CXMarkup();
    const bool isWhole =
        m_document->tree.load_buffer(text.data(), text.size(), kParseOptions, pugi::encoding_utf8);
    if (!isWhole) {
        m_document->tree.reset();
        return false;
    }
    const pugi::xml_node propertyList = m_document->tree.child("plist");
    if (propertyList) m_document->prologue = text.substr(0, propertyList.offset_debug() - 1);
    m_document->text = std::move(text);
    m_position = propertyList.child("dict").internal_object();
    return true;
}

void CXMarkup::StartPropertyList(std::string prologue) {
    *this = CXMarkup();
    m_document->prologue = std::move(prologue);
    m_document->isGrowing = true;
    pugi::xml_node propertyList = m_document->tree.append_child("plist");
    propertyList.append_attribute("version").set_value("1.0");
    m_position = propertyList.append_child("dict").internal_object();
}

const std::string& CXMarkup::GetDoc() const {
    if (m_document->text.empty() && HasRoot()) {
        m_document->text = m_document->prologue;
        for (const pugi::xml_node& root : m_document->tree.children())
            AppendElement(m_document->text, root);
    }
    return m_document->text;
}

bool CXMarkup::HasRoot() const {
    return !m_document->tree.document_element().empty();
}

std::string CXMarkup::GetPrologue() const {
    return m_document->prologue;
}

std::size_t CXMarkup::KeyHash::operator()(std::string_view key) const {
    std::size_t hash = 14695981039346656037ULL;
    for (const char character : key) {
        hash = (hash ^ static_cast<unsigned char>(ToLower(character))) * 1099511628211ULL;
    }
    return hash;
}

bool CXMarkup::KeyEqual::operator()(std::string_view left, std::string_view right) const {
    return std::equal(left.begin(), left.end(), right.begin(), right.end(),
                      [](char one, char other) { return ToLower(one) == ToLower(other); });
}

const CXMarkup::KeyIndex& CXMarkup::GetIndex(Position dictionary) {
    const auto [entry, isNew] = m_indexes.try_emplace(dictionary);
    if (isNew) {
        for (const pugi::xml_node& key : pugi::xml_node(dictionary).children("key")) {
            const pugi::xml_node value = NextElement(key);
            // A key that is followed by another key has lost its value.
            const bool hasValue = value && std::string_view(value.name()) != "key";
            entry->second.try_emplace(key.child_value(), hasValue ? value.internal_object() : nullptr);
        }
    }
    return entry->second;
}

CXMarkup::Position CXMarkup::FindValue(std::string_view key) {
    if (!m_position) return nullptr;
    const KeyIndex& index = GetIndex(m_position);
    const auto entry = index.find(key);
    return entry != index.end() ? entry->second : nullptr;
}

CXMarkup::Position CXMarkup::FindValueDeep(std::string_view key) const {
    const pugi::xml_node top(m_position);
    for (pugi::xml_node node = top.first_child(); node; node = NextBelow(node, top)) {
        if (!IsElement(node) || !KeyEqual()(node.child_value(), key)) continue;
        if (std::string_view(node.name()) == "key") return NextElement(node).internal_object();
        if (std::string_view(node.parent().name()) == "array") return node.internal_object();
    }
    return nullptr;
}

std::vector<CXMarkup::Position> CXMarkup::GetElements(Position parent) const {
    std::vector<Position> elements;
    for (const pugi::xml_node& node : pugi::xml_node(parent).children()) {
        if (IsElement(node)) elements.push_back(node.internal_object());
    }
    return elements;
}

std::string_view CXMarkup::GetName(Position element) const {
    return pugi::xml_node(element).name();
}

std::string_view CXMarkup::GetValueText(Position element) const {
    const std::string_view name = GetName(element);
    if (IsContainer(name)) return name;
    const std::string_view text = pugi::xml_node(element).child_value();
    return text.empty() && (name == "true" || name == "false") ? name : text;
}

CXMarkup::Position CXMarkup::AddElement(std::string_view name, std::string_view text) {
    if (!m_position) return nullptr;
    m_document->text.clear();
    m_document->isGrowing = true;
    m_indexes.erase(m_position);
    pugi::xml_node element = pugi::xml_node(m_position).append_child(std::string(name).c_str());
    if (!text.empty()) {
        element.append_child(pugi::node_pcdata).set_value(std::string(text).c_str());
    }
    return element.internal_object();
}

CXMarkup CXMarkup::OpenAt(Position element) const {
    CXMarkup child;
    if (m_document->isGrowing) {
        child.m_position = child.m_document->tree.append_copy(pugi::xml_node(element)).internal_object();
    } else {
        child.m_document = m_document;
        child.m_position = element;
    }
    return child;
}
