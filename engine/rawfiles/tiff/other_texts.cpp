#include "engine/rawfiles/tiff/other_texts.h"

#include <algorithm>
#include <pugixml.hpp>
#include <string>
#include <vector>

#include "common/older_texts.h"
#include "engine/foundation/streams/stream.h"
#include "engine/rawfiles/tiff/image_file_directory.h"
#include "engine/rawfiles/tiff/iptc_handler.h"

namespace {

struct TextPlace {
    std::uint8_t dataSet;
    const char* property;
    // Holds the same text; 0 for none.
    std::uint16_t tag = 0;
};

constexpr TextPlace kPlaces[] = {
    {CTagIPTC::kCaption, "dc:description", kTagImageDescription},
    {CTagIPTC::kByline, "dc:creator", kTagArtist},
    {CTagIPTC::kRightsNotice, "dc:rights", kTagCopyright},
    {CTagIPTC::kKeywords, "dc:subject"},
    {5, "dc:title"},
    {40, "photoshop:Instructions"},
    {85, "photoshop:AuthorsPosition"},
    {90, "photoshop:City"},
    {92, "Iptc4xmpCore:Location"},
    {95, "photoshop:State"},
    {101, "photoshop:Country"},
    {103, "photoshop:TransmissionReference"},
    {105, "photoshop:Headline"},
    {110, "photoshop:Credit"},
    {115, "photoshop:Source"},
    {122, "photoshop:CaptionWriter"},
};

std::string ReadXmp(const CImageFileDirectory& directory) {
    std::uint32_t size = 0;
    CStream* const stream = directory.SeekTagData(kTagXMP, size);
    if (!stream) return {};
    std::string packet(std::min<std::uint32_t>(size, INT32_MAX), '\0');
    packet.resize(stream->Read(packet.data(), static_cast<std::int32_t>(packet.size())));
    return packet;
}

// A property is an attribute, an element, or an element with a list. Of a list of languages the first one is
// the default.
std::vector<std::string> FindTexts(const pugi::xml_node& descriptions, const char* property) {
    for (const pugi::xml_node& description : descriptions.children("rdf:Description")) {
        if (const pugi::xml_attribute text = description.attribute(property)) return {text.value()};
        const pugi::xml_node element = description.child(property);
        if (!element) continue;
        if (const pugi::xml_node languages = element.child("rdf:Alt"))
            return {languages.child("rdf:li").text().get()};
        std::vector<std::string> texts;
        for (const pugi::xml_node& list : element.children()) {
            for (const pugi::xml_node& item : list.children("rdf:li"))
                texts.emplace_back(item.text().get());
        }
        return texts.empty() ? std::vector<std::string>{element.text().get()} : texts;
    }
    return {};
}

}  // namespace

void AddOtherTexts(const CImageFileDirectory& directory, CIPTCHandler& texts) {
    pugi::xml_document packet;
    const std::string bytes = ReadXmp(directory);
    packet.load_buffer(bytes.data(), bytes.size());
    const pugi::xml_node root = packet.child("x:xmpmeta") ? packet.child("x:xmpmeta") : packet;
    const pugi::xml_node descriptions = root.child("rdf:RDF");
    for (const TextPlace& place : kPlaces) {
        if (!texts.GetTag(place.dataSet).GetText().empty()) continue;
        std::vector<std::string> found = FindTexts(descriptions, place.property);
        if (found.empty() && place.tag != 0) found = {ToValidUtf8(directory.GetString(place.tag))};
        // Only keywords can be several.
        if (place.dataSet != CTagIPTC::kKeywords) {
            std::string all;
            for (const std::string& text : found)
                all += (all.empty() ? "" : "; ") + text;
            found = {all};
        }
        for (const std::string& text : found) {
            if (!text.empty()) texts.AddTag(CTagIPTC(CTagIPTC::kApplicationRecord, place.dataSet, text));
        }
    }
}
