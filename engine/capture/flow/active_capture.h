#pragma once

// A camera capture between its shot and the end of its full-size processing, with its raw capture file. The
// capture controller owns it and uses it on the main thread; a derived class runs the processing.

#include <cstdint>
#include <memory>

#include "engine/foundation/streams/file_spec.h"

class CCamera;
class CRawImageFile;
class CTaskQueues;

// How thoroughly the camera processes a capture.
enum class CaptureKind : std::int32_t { kTemporary = 0, kNormal = 1, kSharpened = 2 };

class CActiveCapture {
public:
    enum class State { kCreated, kStarted, kStopped };

    // Unless the file exists, it is made empty; that throws when it fails.
    CActiveCapture(std::int32_t id, CCamera& camera, const CFileSpec& target, CaptureKind kind,
                   bool fileExists);
    virtual ~CActiveCapture();
    CActiveCapture(const CActiveCapture&) = delete;
    CActiveCapture& operator=(const CActiveCapture&) = delete;

    // Processes the capture that the camera holds. False when that could not be started.
    virtual bool Start() = 0;
    // Returns when the processing has let go of the camera.
    virtual void Stop() = 0;
    // True when it was started and has come to its end.
    virtual bool IsFinished() = 0;

    void StopAndMark();
    // From 0 to 1.
    double GetProgress() const;

    std::int32_t GetId() const { return m_nId; }
    void SetId(std::int32_t id) { m_nId = id; }
    State GetState() const { return m_nState; }
    const CFileSpec& GetFileSpec() const { return m_Target; }
    CRawImageFile& GetRawFile() const { return *m_pRawFile; }
    // It may have got another folder during the shot.
    void FollowFile();

protected:
    CCamera& m_camera;
    const CaptureKind m_nKind;
    State m_nState = State::kCreated;
    // Null before the first start.
    std::unique_ptr<CTaskQueues> m_pQueues;

private:
    std::int32_t m_nId;
    CFileSpec m_Target;
    std::unique_ptr<CRawImageFile> m_pRawFile;
};
