// A named, dated pair of an image correction and an image description: one setting of an image, or a setup.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "engine/foundation/streams/streamable.h"
#include "engine/foundation/time/date_time.h"

class CImageCorrection;
class CImageDescription;

class CImageSetting : public CStreamable {
public:
    CImageSetting();
    // Takes both; either may be null.
    CImageSetting(std::unique_ptr<CImageCorrection> correction,
                  std::unique_ptr<CImageDescription> description);
    // The copy has a correction and a description of its own.
    CImageSetting(const CImageSetting& other);
    CImageSetting& operator=(const CImageSetting&) = delete;
    ~CImageSetting() override;

    // Only a setting with a correction and a description can be written.
    void Read(CStream& stream) override;
    void Write(CStream& stream) const override;
    void WriteTagged(CKeyCoder& coder) const override;
    void ReadTagged(CKeyCoder& coder) override;

    std::string GetName() const { return m_name; }
    void SetName(const std::string& name) { m_name = name; }
    std::string GetInfo() const { return m_info; }
    void SetInfo(const std::string& info) { m_info = info; }
    CDateTime GetCreated() const { return m_created; }
    void SetCreated(const CDateTime& time) { m_created = time; }
    CDateTime GetModified() const { return m_modified; }
    void SetModified(const CDateTime& time) { m_modified = time; }
    // What a picture's file has in the list beside its first setting was stored on purpose, by a save for
    // example. Only one with this flag may be replaced by the user's next changes.
    static constexpr std::uint32_t kTakesChanges = 0x10000;
    std::uint32_t GetFlags() const { return m_flags; }
    void SetFlags(std::uint32_t flags) { m_flags = flags; }

    // Null for a setting that has none. Not owned.
    CImageCorrection* GetCorrection() const { return m_correction.get(); }
    CImageDescription* GetDescription() const { return m_description.get(); }
    void SetCorrection(std::unique_ptr<CImageCorrection> correction);
    void SetDescription(std::unique_ptr<CImageDescription> description);

    // The selection in a list of settings; not stored.
    bool IsSelected() const { return m_selected; }
    void SetSelected(bool selected) { m_selected = selected; }

private:
    void MakeMissingParts();

    std::string m_name;
    std::string m_info;
    CDateTime m_created;
    CDateTime m_modified;
    std::uint32_t m_flags = 0;
    std::unique_ptr<CImageDescription> m_description;
    std::unique_ptr<CImageCorrection> m_correction;
    bool m_selected = false;
};
