#pragma once

#include <cstdint>
#include <memory>

class CKeyCoder;
class CStream;

// The base of every record that is kept in a file. A record has a binary form, which begins with a version
// byte, and a keyed form, which is written to and read from a keyed archive.
//
// A class with a binary form of its own writes GetVersion() as one byte, then its fields; its reader reads
// the byte into m_readVersion and chooses by it which fields follow. Old files count on every byte of it.
class CStreamable {
public:
    virtual ~CStreamable() = default;

    virtual void Read(CStream& stream);
    virtual void Write(CStream& stream) const;
    virtual std::uint8_t GetVersion() const { return 1; }
    // Records that CreateFromStream can make have a number of their own.
    virtual std::int16_t GetTypeID() const { return 0; }
    virtual void WriteTagged(CKeyCoder& coder) const;
    virtual void ReadTagged(CKeyCoder& coder);

    std::uint8_t GetReadVersion() const { return m_readVersion; }

    // How many bytes Write produces, and 4 more for the size that WriteSized puts in front.
    std::int32_t GetSize(bool withPrefix) const;
    void WriteSized(CStream& stream) const;
    // Leaves the stream after the record, whatever the record did or didn't read of it.
    void ReadSized(CStream& stream);

    void WriteWithType(CStream& stream) const;
    // Reads what WriteWithType wrote. Returns nothing for an unknown type; the stream is then behind the
    // type.
    static std::unique_ptr<CStreamable> CreateFromStream(CStream& stream);

    using Maker = std::unique_ptr<CStreamable> (*)();
    static void RegisterType(std::int16_t typeID, Maker maker);

protected:
    CStreamable() = default;
    CStreamable(const CStreamable&) = default;
    CStreamable& operator=(const CStreamable&) = default;

    std::uint8_t m_readVersion = 0;
};

// Makes a class known to CStreamable::CreateFromStream. Stands as a constant in the class's .cpp:
//     const RegisteredRecord<CPointCurve> pointCurveRecord(3);
template <class Record>
class RegisteredRecord {
public:
    explicit RegisteredRecord(std::int16_t typeID) {
        CStreamable::RegisterType(
            typeID, []() -> std::unique_ptr<CStreamable> { return std::make_unique<Record>(); });
    }
};
