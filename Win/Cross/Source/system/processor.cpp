/*
 * Detects the processor on the first call and answers from that record afterwards. A feature
 * counts only when both the processor and the system report it.
 */
#include "Win/Cross/Source/system/processor.h"

#include <string_view>

#include "platform/base/system_info.h"

static const ProcessorInfo& GetProcessor() {
    static const ProcessorInfo processor = [] {
        ProcessorInfo info;
        DetectProcessor(&info);
        return info;
    }();
    return processor;
}

std::uint32_t GetCPUFeatureFlags() {
    return GetProcessor().processorFeatures & GetProcessor().systemFeatures;
}

bool HasCPUFeature(std::uint32_t features) {
    // Comparing with the whole mask demands every bit; a plain test for non-zero would accept one
    // of several.
    return (GetCPUFeatureFlags() & features) == features;
}

bool IsGenuineIntel() {
    return std::string_view(GetProcessor().vendor) == "GenuineIntel";
}

std::int32_t GetCPUVectorBytes() {
    const std::uint32_t features = GetCPUFeatureFlags();
    if (features & (kProcessorSSE | kProcessorSSE2)) return 16;
    if (features & (kProcessorMMX | kProcessor3DNow)) return 8;
    return 2;
}
