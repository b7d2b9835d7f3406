/*
 * Connects the page's preset requests to the repository and to the file dialogs. Arguments arrive
 * untyped, so each handler checks its id, name or input before the library does any work with it.
 * The sender check and `wrap` are handed to the edge together with the handlers. What comes back
 * from applying or importing a preset is also scanned for library internals before it leaves.
 */
import { registerWrappedEdge, userPresetsEdge } from "@corvane/agent";
import type { Desktop, DesktopWindow, PageRequest } from "@corvane/desktop";
import { isUserPresetId, USER_PRESET_DEVICE_KIND, UserPresetError } from "@corvane/sound-catalog";
import { applyPresetToProject } from "./applyPresetToProject.ts";
import { wrap } from "./channelAnswer.ts";
import { leakScan } from "./leakScan.ts";
import { getUserPresetRepository } from "./openUserPresets.ts";
import { exportPreset, importPreset } from "./presetFiles.ts";
import { readPresetInput } from "./presetInput.ts";

interface UserPresetChannelsOptions {
  readonly desktop: Pick<Desktop, "app" | "dialogs" | "requests">;
  /**
   * A function, not a window: it is called at each export or import, so the dialog gets the window
   * of that moment, or null.
   */
  readonly getMainWindow: () => DesktopWindow | null;
  readonly assertTrustedSender: (request: PageRequest) => void;
}

/** The page's ways to the preset library, which the first call that gets so far opens. */
export function registerUserPresetIpc({
  desktop,
  getMainWindow,
  assertTrustedSender,
}: UserPresetChannelsOptions): void {
  registerWrappedEdge(
    desktop.requests,
    userPresetsEdge,
    {
      // The default stands in for undefined alone; null or another kind is refused before the
      // library is opened.
      list(_, deviceKind = USER_PRESET_DEVICE_KIND) {
        if (deviceKind === USER_PRESET_DEVICE_KIND) return getUserPresetRepository().list();
        throw new UserPresetError("UNSUPPORTED_DEVICE", `Unsupported user preset device kind: ${deviceKind}`);
      },
      // An id of the wrong form answers null, just like a well-formed id that has no preset, while
      // the changing calls throw NOT_FOUND.
      get: (_, id) => (isUserPresetId(id) ? getUserPresetRepository().get(id) : null),
      save: (_, input) => getUserPresetRepository().save(readPresetInput(input)),
      // The id is checked before the input is read, so a bad id is reported even when the input is
      // bad too.
      overwrite: (_, id, input) =>
        withPreset(id, (known) => getUserPresetRepository().overwrite(known, readPresetInput(input))),
      rename(_, id, name) {
        if (isUserPresetId(id) && typeof name === "string") return getUserPresetRepository().rename(id, name);
        throw new UserPresetError("NOT_FOUND", "Invalid user preset rename.");
      },
      duplicate: (_, id) => withPreset(id, (known) => getUserPresetRepository().duplicate(known)),
      delete: (_, id) => withPreset(id, (known) => getUserPresetRepository().delete(known)),
      async materializeForProject(_, id, projectId) {
        if (!isUserPresetId(id) || typeof projectId !== "string" || projectId === "") {
          throw new UserPresetError("NOT_FOUND", "User preset apply requires a user preset id and project id.");
        }
        // The await has to come before the scan: a promise turns into "{}" as JSON, and the scan
        // would find nothing in it.
        return leakScan(await applyPresetToProject(id, projectId));
      },
      exportPreset: (_, id) => withPreset(id, (known) => exportPreset(known, desktop, getMainWindow())),
      importPreset: async () => leakScan(await importPreset(desktop, getMainWindow())),
    },
    { assertTrustedSender, wrap },
  );
}

/** Who asks for something that can't be a preset doesn't open the library. */
function withPreset<Result>(id: unknown, work: (id: string) => Result): Result {
  if (isUserPresetId(id)) return work(id);
  throw new UserPresetError("NOT_FOUND", `Unknown user preset: ${id}`);
}
