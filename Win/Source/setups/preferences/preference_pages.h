// The pages of the preferences sheet, which owns them. They change nothing until it calls StoreFields.
#pragma once

#include <map>

#include "Win/Source/setups/forms/field_page.h"

class CPreferences;

class CGeneralPrefsPage : public CFieldPage {
public:
    explicit CGeneralPrefsPage(CPreferences& preferences);

protected:
    const MessageMap& GetMessageMap() const override;
    void DoDataExchange(CDataExchange* exchange) override;

private:
    void OnBrowse();
};

class CScannerPrefsPage : public CFieldPage {
public:
    explicit CScannerPrefsPage(CPreferences& preferences);

protected:
    void DoDataExchange(CDataExchange* exchange) override;

private:
    const bool m_needsWhiteCalibration;
};

class CCameraPrefsPage : public CFieldPage {
public:
    explicit CCameraPrefsPage(CPreferences& preferences);

    bool StoreFields() override;

protected:
    const MessageMap& GetMessageMap() const override;
    void DoDataExchange(CDataExchange* exchange) override;

private:
    int GetDelay(std::int32_t body) const;
    void ShowDelay();
    void OnBodyChanged();

    CPreferences& m_preferences;
    const Choices m_bodies;
    // Each body has a delay of its own: whose the field shows, and those that the user has changed.
    std::int32_t m_shownBody;
    std::map<std::int32_t, int> m_changedDelays;
};

class CProfilePrefsPage : public CFieldPage {
public:
    explicit CProfilePrefsPage(CPreferences& preferences);
};

// Its commands act at once.
class CToolsPrefsPage : public CPropertyPage {
public:
    CToolsPrefsPage();

protected:
    const MessageMap& GetMessageMap() const override;

private:
    void OnShellHandlers(UINT id);
    void OnChooseViewer();
    void OnZap();
    void OnCollectPresets();
};

// For the service mode. Its values last until the program ends.
class CDebugPrefsPage : public CFieldPage {
public:
    CDebugPrefsPage();

    // Whether StoreFields has changed what transports read when they are made.
    bool HasChangedDeviceSetting() const { return m_deviceSettingChanged; }

private:
    void BindBlockSize(UINT id, std::uint32_t& bytes);

    bool m_deviceSettingChanged = false;
};
