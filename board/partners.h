// The partners that a board's component needs beside it. Those that share the component's
// databases run in its process; each is one file.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "board/agent.h"

namespace board
{

std::unique_ptr<Partner> MakeEcm();       // turns scripted objects into plain ones, shows configuration as text
std::unique_ptr<Partner> MakeDbms();      // keeps the configuration: merges candidates, writes and compares files
std::unique_ptr<Partner> MakeAdm();       // hands changes to the applications that own the classes
std::unique_ptr<Agent> MakeCommandLine(); // plays configuration text in sessions of its own

// An application that owns the product's classes.
class Application : public Partner
{
public:
    Application();
    // What it has been told since it started, oldest first: "create port port2 mtu 9000".
    const std::vector<std::string> &Told() const { return told; }
    // Tells the component that the applications' databases are there. Saves wait for it.
    void ReportReady();

protected:
    void Handle(const DMS_MSG &message) override;

private:
    void Update(const DMS_MSG &message);
    uint32_t Take(const CMF_ATOM *atom);
    std::vector<std::string> told;
};

} // namespace board
