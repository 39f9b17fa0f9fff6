// The base of the camera backs' mode pages. A page class is a table of fields, each with its type and its
// offset from the page code: page.Get(page.kExposureTime). Bytes beyond a page's length read as 0.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "engine/devices/pages/mode_page.h"

class CDateTime;

// `count` values in a row. An index outside them reads 0 and writes nothing.
template <class Value>
struct PageField {
    std::size_t offset;
    std::size_t count = 1;
};

class CBackPage : public CModePage {
public:
    template <class Value>
    using Field = PageField<Value>;
    using Flag = Field<bool>;
    using Byte = Field<std::uint8_t>;
    using Word = Field<std::uint16_t>;
    using Long = Field<std::uint32_t>;
    struct Text {
        std::size_t offset;
        std::size_t size;
    };
    // A 16-bit year, then a byte each for month, day, hour, minute and second.
    struct Date {
        std::size_t offset;
    };

    static constexpr Byte kVersion{3};

    using CModePage::CModePage;

    template <class Value>
    Value Get(Field<Value> field, std::size_t index = 0) const {
        if (index >= field.count) return {};
        return static_cast<Value>(GetNumber(field.offset + index * sizeof(Value), sizeof(Value)));
    }
    template <class Value>
    void Set(Field<Value> field, std::uint32_t value, std::size_t index = 0) {
        if (index >= field.count) return;
        SetNumber(field.offset + index * sizeof(Value), sizeof(Value), static_cast<Value>(value));
    }
    template <class Value, std::size_t count>
    void GetAll(Field<Value> field, std::array<Value, count>& values) const {
        for (std::size_t i = 0; i < count; ++i)
            values[i] = Get(field, i);
    }
    template <class Value, std::size_t count>
    void SetAll(Field<Value> field, const std::array<Value, count>& values) {
        for (std::size_t i = 0; i < count; ++i)
            Set(field, values[i], i);
    }
    std::string Get(Text field) const { return GetText(kHeaderSize + field.offset, field.size); }
    CDateTime Get(Date field) const;
    void Set(Date field, const CDateTime& time);

protected:
    // The 16-bit sum of the bytes from `first` to `last`.
    std::uint16_t SumBytes(std::size_t first, std::size_t last) const;

private:
    std::uint32_t GetNumber(std::size_t offset, std::size_t size) const;
    void SetNumber(std::size_t offset, std::size_t size, std::uint32_t value);
};
