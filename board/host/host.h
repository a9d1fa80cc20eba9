// A whole board in this process: the component with all partners that it needs.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "board/partner/partners.h"

namespace board
{

// Makes what a board must have before its first start, in its folder; what is there already stays.
// The models are the component's and those of a product; without any: the sample product.
uint32_t MakeBoard(const std::string &folder, std::vector<std::string> models = {});
bool IsMade(const std::string &folder);
// The models of the sample product, without and with virtual systems.
std::vector<std::string> SampleProduct();
std::vector<std::string> VirtualProduct();
// And those of the one with scripts, templates and slow applications.
std::vector<std::string> ScriptedProduct();
// The same for the other board of a system, which gets the first one's models.
uint32_t MakeOtherBoard(const std::string &folder, const std::string &first);

// Where the open board's log is.
std::string LogFolder();

class Host
{
public:
    // Opens the folder, adds the partners, constructs the component and lets it start. The
    // configuration is ready when the loop has run long enough (IsReady).
    Host(const std::string &folder, const PLT_CFG &configuration);
    ~Host();
    Host(const Host &) = delete;
    Host &operator=(const Host &) = delete;

    uint32_t Result() const { return result; } // 0, or why the component could not be constructed
    // Empty, or in words why it was not even tried: the board would be in the way of one that runs.
    const std::string &Obstacle() const { return obstacle; }
    // The configuration may be edited and committed.
    bool IsReady() const;
    Application &App() { return *application; }
    // It comes back without its objects.
    void RestartApplication();
    // The first ECM, the DBMS, the ADM or the application ends and begins anew, while the component goes on.
    void RestartPartner(uint32_t type);
    // The command line, for sessions of somebody who sits there.
    Agent &Line() { return *commandLine; }

private:
    void StartPartners();
    static uint32_t Destruct(CFG_LOCAL_DATA *component);

    static inline Host *running = nullptr;
    uint32_t result, number, ecms = 1;
    std::string obstacle;
    std::vector<std::unique_ptr<Partner>> partners;
    std::unique_ptr<Partner> transfer;
    std::unique_ptr<Agent> commandLine;
    std::unique_ptr<Application> application;
    std::unique_ptr<Partner> upgradeService, product;
};

} // namespace board
