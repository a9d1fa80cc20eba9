// The management file of the configuration points: their base, and the "extra" part of the running database's
// description, which says who has changed and saved last. Only this folder's files include this header.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>

namespace model
{

class PointManagement
{
public:
    static constexpr size_t EXTRA_SIZE = 10804; // of a running database's description, from byte 264 on
    using Extra = std::array<uint8_t, EXTRA_SIZE>;

    // Without a file, or with a damaged one, there is no base.
    void Read(const std::string &folder);
    void Forget();

    std::optional<uint32_t> base; // the next start knows it when Write has succeeded
    uint32_t Write();

    // In host order. Until a commit has set it, that of the running database.
    uint32_t GetExtra(Extra &extra) const;
    uint32_t SetExtra(const Extra &extra, uint32_t newBase);

private:
    bool WriteBaseInPlace() const; // which a full disk takes, too
    bool WriteExtraInPlace() const;

    std::string m_path;
    std::optional<Extra> m_extra;
};

} // namespace model
