// Whose a record is. All virtual systems keep their records in one running database. Those of a
// detached one, which has a configuration of its own, are the records that name it in their `vs`
// field. All others are records of virtual system 0: also those of one that is gone.
#pragma once
#include <map>

#include "platform/model/record.h"

namespace model
{

inline constexpr uint32_t CONTAINER_CLASS = 0x0814065A; // says which virtual systems are detached

// Asks the database once for each virtual system: make a new one when containers may have changed.
class Owners
{
public:
    Owners(uint32_t cdb, uint32_t db) : m_cdb(cdb), m_db(db) {}
    uint32_t Of(Row row) { return Of(row.Vs()); }
    uint32_t Of(uint32_t vs);

private:
    uint32_t m_cdb, m_db;
    std::map<uint32_t, bool> m_detached;
};

} // namespace model
