#pragma once

#include <cstdint>
#include <memory>

#include "platform/window/object.h"

class CImageCorrection;
class CImageDescription;
class CStreamMemory;

// What a command records. The three changes of the setup behave alike.
enum class UndoKind : std::int32_t { None = -1, CameraNeutral = 1, Crop = 2, Setup = 3, SetupUpdate = 4 };

// A change that the preview can undo: a snapshot of the image's correction and description, and what else it
// takes to do and undo it. The preview's history owns the commands.
class CUndoCommand {
public:
    // A CChangedSetupCommand for the changes of the setup, otherwise a CCameraNeutralCommand without data.
    static std::unique_ptr<CUndoCommand> Create(UndoKind kind, const CImageCorrection* correction,
                                                const CImageDescription* description, std::int32_t index,
                                                std::unique_ptr<CObject> data = nullptr);
    // Null unless the command is of the class that Create makes for the kind.
    static CUndoCommand* AsTyped(CUndoCommand* command, UndoKind kind);

    // `index` is the id of the setup in force. Without correction and description there is no snapshot.
    CUndoCommand(const CImageCorrection* correction, const CImageDescription* description, std::int32_t index,
                 UndoKind kind, std::unique_ptr<CObject> data = nullptr);
    // Copies have neither snapshot nor data, and no serial number.
    CUndoCommand(const CUndoCommand& other);
    CUndoCommand& operator=(const CUndoCommand&) = delete;
    virtual ~CUndoCommand();

    virtual bool DoIt() = 0;
    virtual bool UndoIt() = 0;
    // Always gives the index; false when there is no snapshot.
    virtual bool RestoreSnapshot(CImageCorrection* correction, CImageDescription* description,
                                 std::int32_t& index);

    virtual bool IsValid() const { return true; }
    virtual void ClearResult() {}
    virtual bool IsEnabled() const { return m_enabled; }
    virtual void SetEnabled(bool enabled) { m_enabled = enabled; }
    virtual CObject* GetData() const { return m_data.get(); }
    virtual void FreeData() { m_data.reset(); }
    virtual void Reset();
    // Reset, then the other's enabled state, kind and index.
    virtual void CopyFrom(const CUndoCommand& other);
    // A place for a breakpoint or a log line in a derived class.
    virtual void Trace(const char* text) {}

    // The same setup with the same settings.
    bool HasSameSnapshot(const CUndoCommand& other) const;
    UndoKind GetKind() const { return m_kind; }
    std::int32_t GetIndex() const { return m_index; }
    // Of its entry in the history; -1 before.
    std::int32_t GetSerialNumber() const { return m_serialNumber; }
    void SetSerialNumber(std::int32_t number) { m_serialNumber = number; }

private:
    bool m_enabled = true;
    std::int32_t m_serialNumber = -1;
    UndoKind m_kind;
    std::int32_t m_index;
    std::unique_ptr<CStreamMemory> m_snapshot;
    std::unique_ptr<CObject> m_data;
};

// The snapshot is the whole change: the history restores it.
class CChangedSetupCommand : public CUndoCommand {
public:
    using CUndoCommand::CUndoCommand;

    bool DoIt() override { return true; }
    bool UndoIt() override { return true; }
};
