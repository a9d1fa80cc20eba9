// The file beside the configuration points that names those on trial. A copy of the points needs it, too.
#pragma once

inline constexpr char PLT_DM_TRIAL_NOTE[] = "trial.note";
