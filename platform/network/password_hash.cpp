/*
 * Turns a password into a text fit for storing and checks later attempts against it. Both ways go
 * through Derive: a new text gets a fresh salt from the system's generator, while a check takes
 * salt and iteration count from the stored text. So texts made with another count stay valid when
 * kIterations changes.
 */
#include "platform/network/password_hash.h"

#include <QList>
#include <QPasswordDigestor>
#include <QRandomGenerator>

namespace {

// A logon is checked on the main thread, which this keeps busy for about a tenth of a second.
constexpr int kIterations = 50'000;
// The count comes from the stored text, so this bounds how long a check can keep its thread busy.
constexpr int kMostIterations = 2'000'000;
constexpr int kHashBytes = 32;

QByteArray ToBytes(std::string_view text) {
    return {text.data(), std::ssize(text)};
}

QByteArray Derive(std::string_view password, const QByteArray& salt, int iterations) {
    return QPasswordDigestor::deriveKeyPbkdf2(QCryptographicHash::Sha256, ToBytes(password), salt, iterations,
                                              kHashBytes);
}

}  // namespace

std::string HashPassword(std::string_view password) {
    quint32 random[4];
    QRandomGenerator::system()->fillRange(random);
    const QByteArray salt(reinterpret_cast<const char*>(random), sizeof random);
    return std::to_string(kIterations) + ":" + salt.toHex().toStdString() + ":" +
           Derive(password, salt, kIterations).toHex().toStdString();
}

bool IsPasswordRight(std::string_view password, std::string_view stored) {
    const QList<QByteArray> fields = ToBytes(stored).split(':');
    if (fields.size() != 3) return false;
    // Text that is not a number gives 0, which the range check below refuses.
    const int iterations = fields[0].toInt();
    const QByteArray expected = QByteArray::fromHex(fields[2]);
    if (iterations < 1 || iterations > kMostIterations || expected.size() != kHashBytes) return false;

    const QByteArray found = Derive(password, QByteArray::fromHex(fields[1]), iterations);
    if (found.size() != kHashBytes) return false;
    // Collects differing bits without an early exit; 0 means that all 32 bytes agree.
    int difference = 0;
    for (int index = 0; index < kHashBytes; ++index)
        difference |= found[index] ^ expected[index];
    return difference == 0;
}
