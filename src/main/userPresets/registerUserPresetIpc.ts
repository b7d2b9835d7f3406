import type { Desktop, DesktopWindow, PageRequest } from "@corvane/desktop";
import { isUserPresetId, USER_PRESET_DEVICE_KIND, UserPresetError } from "@corvane/sound-catalog";
import { applyPresetToProject } from "./applyPresetToProject.ts";
import { wrap } from "./channelAnswer.ts";
import { leakScan } from "./leakScan.ts";
import { getUserPresetRepository } from "./openUserPresets.ts";
import { exportPreset, importPreset } from "./presetFiles.ts";
import { readPresetInput } from "./presetInput.ts";

export interface UserPresetChannelsOptions {
  readonly desktop: Pick<Desktop, "app" | "dialogs" | "requests">;
  readonly getMainWindow: () => DesktopWindow | null;
  readonly assertTrustedSender: (request: PageRequest) => void;
}

/** The page's ways to the preset library, which the first call that gets so far opens. */
export function registerUserPresetIpc({
  desktop,
  getMainWindow,
  assertTrustedSender,
}: UserPresetChannelsOptions): void {
  const handle = (name: string, answer: (...args: unknown[]) => unknown) =>
    desktop.requests.handle(`userPresets/${name}`, (request, ...args) =>
      wrap(() => {
        assertTrustedSender(request);
        return answer(...args);
      }),
    );

  /** Who asks for something that can't be a preset doesn't open the library. */
  const handlePreset = (name: string, answer: (id: string, ...args: unknown[]) => unknown) =>
    handle(name, (id, ...args) => {
      if (isUserPresetId(id)) return answer(id, ...args);
      throw new UserPresetError("NOT_FOUND", `Unknown user preset: ${id}`);
    });

  handle("list", (deviceKind = USER_PRESET_DEVICE_KIND) => {
    if (deviceKind === USER_PRESET_DEVICE_KIND) return getUserPresetRepository().list();
    throw new UserPresetError("UNSUPPORTED_DEVICE", `Unsupported user preset device kind: ${deviceKind}`);
  });
  handle("get", (id) => (isUserPresetId(id) ? getUserPresetRepository().get(id) : null));
  handle("save", (input) => getUserPresetRepository().save(readPresetInput(input)));
  handlePreset("overwrite", (id, input) => getUserPresetRepository().overwrite(id, readPresetInput(input)));
  handle("rename", (id, name) => {
    if (isUserPresetId(id) && typeof name === "string") return getUserPresetRepository().rename(id, name);
    throw new UserPresetError("NOT_FOUND", "Invalid user preset rename.");
  });
  handlePreset("duplicate", (id) => getUserPresetRepository().duplicate(id));
  handlePreset("delete", (id) => getUserPresetRepository().delete(id));
  handle("materializeForProject", async (id, projectId) => {
    if (!isUserPresetId(id) || typeof projectId !== "string" || projectId === "") {
      throw new UserPresetError("NOT_FOUND", "User preset apply requires a user preset id and project id.");
    }
    return leakScan(await applyPresetToProject(id, projectId));
  });
  handlePreset("export", (id) => exportPreset(id, desktop, getMainWindow()));
  handle("import", async () => leakScan(await importPreset(desktop, getMainWindow())));
}
