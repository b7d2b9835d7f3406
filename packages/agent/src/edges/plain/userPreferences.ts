import type { LastOpenProjectRecord } from "../../preferences/lastOpenProject.ts";
import type { MachinePreferences } from "../../preferences/machinePreferences.ts";
import { plainChannel } from "./plainEdge.ts";

export const userPreferencesEdge = {
  /** As stored; nothing before the first start has stored any. */
  get: plainChannel<() => unknown>("user-preferences/get"),
  set: plainChannel<(patch: Partial<MachinePreferences>) => MachinePreferences>("user-preferences/set", 1),
  getLastOpenProject: plainChannel<(userId: string) => LastOpenProjectRecord | null>(
    "user-preferences/get-last-project",
    1,
  ),
  /** Null stands for the home screen. */
  setLastOpenProject: plainChannel<(userId: string, value: LastOpenProjectRecord | null) => void>(
    "user-preferences/set-last-project",
    2,
  ),
};
