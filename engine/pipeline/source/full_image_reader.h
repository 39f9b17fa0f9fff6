// Reads the whole 16-bit image of a raw capture file into memory, reduced by a whole factor so that it fits a
// pixel budget. A derived class does it on a thread of its own; the caller touches the output only after Poll
// has returned false. One reader reads one file once.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/foundation/streams/file_spec.h"
#include "engine/pipeline/filters/resize.h"

class CStream;
class CStreamBuffer;
class CTaskQueues;

// What the reader asks of a raw capture file. The class of those files derives from it.
class CRawImageInput {
public:
    virtual ~CRawImageInput() = default;

    virtual bool IsKnownRawFile() = 0;
    // Opens the file again and reads its directory.
    virtual bool Open(bool readOnly) = 0;
    virtual std::int32_t GetImageWidth() const = 0;
    virtual std::int32_t GetImageHeight() const = 0;
    // The file's stream, where the pixels begin. Not owned.
    virtual CStream* SeekImageData() = 0;
    virtual CFileSpec GetFileSpec() const = 0;
};

class CFullImageReader {
public:
    // The output has room for 3 samples of each pixel of the reduced image, which GetReducedSize tells
    // beforehand.
    CFullImageReader(std::unique_ptr<CRawImageInput> file, std::int64_t pixelBudget, std::uint16_t* output);
    virtual ~CFullImageReader();
    CFullImageReader(const CFullImageReader&) = delete;
    CFullImageReader& operator=(const CFullImageReader&) = delete;

    struct Size {
        std::int32_t width;
        std::int32_t height;
        // Pixels of the file for each pixel of the reduced image, along a side.
        std::int32_t factor;
    };
    static Size GetReducedSize(std::int32_t width, std::int32_t height, std::int64_t pixelBudget);

    // False for a file that is no raw capture file or cannot be opened: there is nothing to start then.
    bool IsUsable() const { return m_input != nullptr; }
    std::int32_t GetOutputWidth() const { return m_size.width; }
    std::int32_t GetOutputHeight() const { return m_size.height; }

    virtual void Start() {}
    virtual void Wait() {}
    // True while the reading runs.
    virtual bool Poll() { return m_running; }
    void Stop();
    // Reads a line; true when the image is complete or the reading was cancelled.
    bool ReadStep();

    // From 0 to 1.
    float GetProgressFraction();
    CFileSpec GetFileSpec() const;

protected:
    std::unique_ptr<CTaskQueues> m_taskQueues;
    bool m_running = false;

private:
    std::unique_ptr<CRawImageInput> m_file;
    std::unique_ptr<CStreamBuffer> m_input;
    std::int32_t m_imageWidth = 0;
    std::int32_t m_imageHeight = 0;
    Size m_size{};
    std::int32_t m_linesRead = 0;
    std::uint16_t* m_output;
    std::vector<std::uint16_t> m_line;
    CResize m_resizer;
};
