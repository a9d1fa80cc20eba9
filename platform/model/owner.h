// Whose a record is. All virtual systems keep their records in one running database. Those of a
// detached one, which has a configuration of its own, are the records that name it in their `vs`
// field. All others are records of virtual system 0: also those of one that is gone.
#pragma once
#include <map>

#include "platform/model/record.h"

namespace model
{

// Whose configuration a message or a session means when it names this virtual system: one that is
// not detached shares that of virtual system 0.
uint32_t DetachedOrFirst(uint32_t vs);

// Removes what CMF_InitVRIndex has made.
uint32_t DeleteVsIndex(uint32_t rdb, uint32_t vs);

// Asks the database once for each virtual system: make a new one when containers may have changed.
class Owners
{
public:
    Owners(uint32_t cdb, uint32_t db) : m_cdb(cdb), m_db(db) {}
    // The owner is 0 or a detached one, whose container need not be in this database.
    bool Has(uint32_t owner, Row row) { return owner ? row.Vs() == owner : !IsDetached(row.Vs()); }

private:
    bool IsDetached(uint32_t vs);
    uint32_t m_cdb, m_db;
    std::map<uint32_t, bool> m_detached;
};

} // namespace model

// At the end of an edit, of which parts may have been undone: leaves on the session's list of
// operated virtual systems those that its candidate still creates or deletes.
uint32_t PLT_SettleOperatedVs(uint16_t usSessionId);
