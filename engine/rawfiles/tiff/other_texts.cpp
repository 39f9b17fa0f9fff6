/*
 * Fills an IPTC handler with texts from a directory's XMP packet and plain TIFF tags, and makes a
 * reduced XMP packet from which the technical properties are gone. Both ways parse the packet with
 * ParseXmp and reach its descriptions with GetDescriptions. AddOtherTexts then walks kPlaces and
 * looks in XMP before it turns to the TIFF tag. MakeXmpOfTexts removes properties by name and
 * saves the rest. A missing packet gives null pugixml nodes, over which the loops simply run zero
 * times.
 */
#include "engine/rawfiles/tiff/other_texts.h"

#include <algorithm>
#include <pugixml.hpp>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include "common/older_texts.h"
#include "engine/foundation/streams/stream.h"
#include "engine/rawfiles/tiff/image_file_directory.h"
#include "engine/rawfiles/tiff/iptc_handler.h"

namespace {

struct TextPlace {
    std::uint8_t dataSet;
    // Compared with its prefix as plain text, because pugixml doesn't resolve namespaces.
    const char* property;
    // Holds the same text; 0 for none.
    std::uint16_t tag = 0;
};

// The order of the rows is the order in which AddOtherTexts adds what it finds. Keywords have no
// tag, so they come from XMP alone.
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
    // The limit keeps the size positive when it is cast to the signed type that Read takes.
    std::string packet(std::min<std::uint32_t>(size, INT32_MAX), '\0');
    // A short read shortens the packet, so that no zero bytes trail behind the XML.
    packet.resize(stream->Read(packet.data(), static_cast<std::int32_t>(packet.size())));
    return packet;
}

// A property is an attribute, an element, or an element with a list. Of a list of languages the first one is
// the default.
std::vector<std::string> FindTexts(const pugi::xml_node& descriptions, const char* property) {
    // The first description that has the property decides; later ones aren't merged with it.
    // Within a description an attribute goes before an element.
    for (const pugi::xml_node& description : descriptions.children("rdf:Description")) {
        if (const pugi::xml_attribute text = description.attribute(property)) return {text.value()};
        const pugi::xml_node element = description.child(property);
        if (!element) continue;
        if (const pugi::xml_node languages = element.child("rdf:Alt"))
            return {languages.child("rdf:li").text().get()};
        std::vector<std::string> texts;
        // The name of the list element doesn't matter here: an rdf:Bag or rdf:Seq with the items
        // "sea" and "sky" gives two texts.
        for (const pugi::xml_node& list : element.children()) {
            for (const pugi::xml_node& item : list.children("rdf:li"))
                texts.emplace_back(item.text().get());
        }
        return texts.empty() ? std::vector<std::string>{element.text().get()} : texts;
    }
    // Empty only when no description has the property. One that is there but blank gives a single
    // empty string, and then AddOtherTexts doesn't turn to the TIFF tag.
    return {};
}

pugi::xml_document ParseXmp(const CImageFileDirectory& directory) {
    pugi::xml_document packet;
    const std::string bytes = ReadXmp(directory);
    // parse_default drops processing instructions; parse_pi keeps them, so a wrapper made of them
    // is still there when MakeXmpOfTexts saves the packet. load_buffer copies the bytes, which may
    // therefore end with this method.
    packet.load_buffer(bytes.data(), bytes.size(), pugi::parse_default | pugi::parse_pi);
    return packet;
}

// The x:xmpmeta element is optional around rdf:RDF. The result is only a handle into the packet,
// which must outlive it.
pugi::xml_node GetDescriptions(const pugi::xml_document& packet) {
    const pugi::xml_node whole = packet.child("x:xmpmeta");
    return whole ? whole.child("rdf:RDF") : packet.child("rdf:RDF");
}

// Of the former version, and of the programs that have made it.
bool IsTechnical(std::string_view property) {
    // The colon belongs to each prefix; without it "exif" would match "exifEX:" names too.
    constexpr std::string_view sets[] = {
        "tiff:", "exif:", "exifEX:", "aux:", "crs:", "crss:", "crd:", "xmpMM:", "xmpDM:", "photoshop:"};
    constexpr std::string_view texts[] = {"photoshop:Instructions",
                                          "photoshop:AuthorsPosition",
                                          "photoshop:City",
                                          "photoshop:State",
                                          "photoshop:Country",
                                          "photoshop:TransmissionReference",
                                          "photoshop:Headline",
                                          "photoshop:Credit",
                                          "photoshop:Source",
                                          "photoshop:CaptionWriter",
                                          "photoshop:DateCreated",
                                          "photoshop:Category",
                                          "photoshop:SupplementalCategories",
                                          "photoshop:Urgency"};
    constexpr std::string_view choices[] = {"xmp:Rating", "xmp:Label", "xmp:Nickname", "xmp:Identifier"};
    if (property == "dc:format") return true;
    // Must come before the test of the sets, where "exif:" would also catch the place, such as
    // exif:GPSLatitude.
    if (property.starts_with("exif:GPS")) return false;
    // Here the rule is turned round: all of xmp: is technical except the listed choices. So
    // xmp:Rating stays and xmp:CreateDate goes.
    if (property.starts_with("xmp:")) return std::ranges::count(choices, property) == 0;
    const auto isOfSet = [property](std::string_view set) { return property.starts_with(set); };
    // For example, photoshop:City is in a set but also among the texts, so it stays;
    // photoshop:ColorMode is only in the set and goes; dc:title is in no set and stays.
    return std::ranges::any_of(sets, isOfSet) && std::ranges::count(texts, property) == 0;
}

// Returns whether a text is left.
bool RemoveTechnical(pugi::xml_node description) {
    bool hasText = false;
    for (pugi::xml_attribute next, property = description.first_attribute(); property; property = next) {
        // Fetched before the removal, after which the attribute can't lead to its neighbour any
        // more. The loop over the elements does the same.
        next = property.next_attribute();
        const std::string_view name = property.name();
        if (IsTechnical(name)) {
            description.remove_attribute(property);
        } else {
            // Namespace declarations and names such as rdf:about stay in the description but don't
            // count, since they say nothing about the picture.
            hasText |= !name.starts_with("xmlns") && !name.starts_with("rdf:") && !name.starts_with("xml:");
        }
    }
    for (pugi::xml_node next, property = description.first_child(); property; property = next) {
        next = property.next_sibling();
        if (IsTechnical(property.name()))
            description.remove_child(property);
        else
            hasText = true;
    }
    return hasText;
}

}  // namespace

std::string MakeXmpOfTexts(const CImageFileDirectory& directory) {
    const pugi::xml_document packet = ParseXmp(directory);
    bool hasText = false;
    // The |= calls RemoveTechnical for every description, also after a text was found; a
    // short-circuiting || would leave later ones uncleaned.
    for (const pugi::xml_node& description : GetDescriptions(packet).children("rdf:Description"))
        hasText |= RemoveTechnical(description);
    if (!hasText) return {};
    std::ostringstream bytes;
    // Without format_no_declaration pugixml would put an XML declaration in front of the packet.
    packet.save(bytes, "", pugi::format_raw | pugi::format_no_declaration);
    return bytes.str();
}

void AddOtherTexts(const CImageFileDirectory& directory, CIPTCHandler& texts) {
    const pugi::xml_document packet = ParseXmp(directory);
    const pugi::xml_node descriptions = GetDescriptions(packet);
    for (const TextPlace& place : kPlaces) {
        // A text that the handler has already wins. For keywords one is enough: those in XMP are
        // then not merged with it.
        if (!texts.GetTag(place.dataSet).GetText().empty()) continue;
        std::vector<std::string> found = FindTexts(descriptions, place.property);
        if (found.empty() && place.tag != 0) found = {ToValidUtf8(directory.GetString(place.tag))};
        // Only keywords can be several.
        if (place.dataSet != CTagIPTC::kKeywords) {
            // Several values become one text: the creators "Ann" and "Bob" give "Ann; Bob".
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
