/*
 * Keeps an image's setup as bytes in a memory stream, written when a command is constructed and
 * read back by RestoreSnapshot. Create and AsTyped choose the class by the same test of the kind,
 * so they have to change together. A command whose snapshot could not be written still exists and
 * knows its index.
 */
#include "Win/Source/preview/undo/undo_command.h"

#include "Win/Source/preview/undo/camera_neutral_command.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/keyed_settings.h"
#include "engine/imagemodel/setups/setup_handler.h"

// Relies on the enum's order, with Crop, Setup and SetupUpdate next to each other. None lies
// outside, so Create makes a CCameraNeutralCommand for it as well.
static bool IsSetupChange(UndoKind kind) {
    return kind >= UndoKind::Crop && kind <= UndoKind::SetupUpdate;
}

// False when it fails: the change itself goes on, and only this step of the history is lost.
static bool WriteSetupSnapshot(const CImageCorrection* correction, CStream* stream,
                               const CImageDescription* description) try {
    if (!correction || !description) return false;
    // Without the device's settings and the soft proof, a change of which is no step.
    CImageDescription image;
    image.TakeOver(*description);
    const std::unique_ptr<CImageSetting> setting = CSetupHandler::MakeImageSetting(correction, &image);
    // With the flag off in each snapshot, HasSameSnapshot does not see a difference in soft proof
    // alone.
    setting->GetCorrection()->SetSoftProof(false);
    WriteSettingsToKeyCoder(setting->GetCorrection(), stream, &image);
    return true;
} catch (const std::exception&) {
    return false;
}

static void ReadSetupSnapshot(CStream* stream, CImageCorrection* correction,
                              CImageDescription* description) try {
    // The stream may stand at its end after writing or an earlier restore.
    stream->Seek(0);
    // The description is read into a copy, so an exception leaves the caller's one as it was,
    // while the correction is changed in place.
    CImageDescription image = *description;
    // The snapshot holds the soft proof as off, so the present choice is carried across the
    // reading.
    const bool hasSoftProof = correction->GetSoftProof();
    ReadSettingsFromKeyCoder(stream, correction, &image);
    correction->SetSoftProof(hasSoftProof);
    description->TakeOver(image);
} catch (const std::exception&) {
    // What was read so far is in force, and the caller must show it.
}

std::unique_ptr<CUndoCommand> CUndoCommand::Create(UndoKind kind, const CImageCorrection* correction,
                                                   const CImageDescription* description, std::int32_t index,
                                                   std::unique_ptr<CObject> data) {
    try {
        if (!IsSetupChange(kind))
            return std::make_unique<CCameraNeutralCommand>(correction, description, index);
        return std::make_unique<CChangedSetupCommand>(correction, description, index, kind, std::move(data));
    } catch (const std::bad_alloc&) {
        // Callers must expect null when memory runs out; other exceptions pass through.
        return nullptr;
    }
}

// Tests the class, not the command's own kind: a Crop command is also returned when Setup is asked
// for.
CUndoCommand* CUndoCommand::AsTyped(CUndoCommand* command, UndoKind kind) {
    if (IsSetupChange(kind)) return dynamic_cast<CChangedSetupCommand*>(command);
    return dynamic_cast<CCameraNeutralCommand*>(command);
}

CUndoCommand::CUndoCommand(const CImageCorrection* correction, const CImageDescription* description,
                           std::int32_t index, UndoKind kind, std::unique_ptr<CObject> data)
    : m_kind(kind), m_index(index), m_data(std::move(data)) {
    m_snapshot = std::make_unique<CStreamMemory>();
    // A partly written stream is thrown away, so a non-null m_snapshot is a complete one.
    if (!WriteSetupSnapshot(correction, m_snapshot.get(), description)) m_snapshot.reset();
}

CUndoCommand::CUndoCommand(const CUndoCommand& other)
    : m_enabled(other.m_enabled), m_kind(other.m_kind), m_index(other.m_index) {}

CUndoCommand::~CUndoCommand() = default;

bool CUndoCommand::RestoreSnapshot(CImageCorrection* correction, CImageDescription* description,
                                   std::int32_t& index) {
    index = m_index;
    if (!m_snapshot) return false;
    // Exceptions end inside this call, so true means that a snapshot was there, not that all of it
    // was read.
    ReadSetupSnapshot(m_snapshot.get(), correction, description);
    return true;
}

// Without a snapshot a command equals none, not even itself.
bool CUndoCommand::HasSameSnapshot(const CUndoCommand& other) const {
    return m_index == other.m_index && m_snapshot && other.m_snapshot &&
           m_snapshot->GetBytes() == other.m_snapshot->GetBytes();
}

void CUndoCommand::Reset() {
    m_enabled = true;
    m_serialNumber = -1;
    m_kind = UndoKind::None;
    m_index = -1;
    m_snapshot.reset();
    m_data.reset();
}

void CUndoCommand::CopyFrom(const CUndoCommand& other) {
    // Without this test, copying a command onto itself would wipe it before its values are read.
    if (&other == this) return;
    // Qualified, so that an override of Reset in a derived class does not run.
    CUndoCommand::Reset();
    m_enabled = other.m_enabled;
    m_kind = other.m_kind;
    m_index = other.m_index;
}
