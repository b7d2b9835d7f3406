/*
 * Gives a component the preview preferences under short names, together with a function that takes
 * changes in the form in which they are stored.
 */
import { MACHINE_PREFERENCES_DEFAULTS, type MachinePreferences, resolveFileBrowserPreviewGainDb } from "@corvane/agent";
import { useOptionalUserSettings } from "@corvane/page/settings";
import { useState } from "react";

export interface FilePreviewPrefs {
  readonly autoPreview: boolean;
  readonly loop: boolean;
  readonly gainDb: number;
}

type StoredPrefs = Partial<
  Pick<MachinePreferences, "file_browser_auto_preview" | "file_browser_preview_loop" | "file_browser_preview_gain">
>;

/** Without the user's settings around it, the view keeps its own. */
export function useFilePreviewPrefs(): readonly [FilePreviewPrefs, (patch: StoredPrefs) => void] {
  const settings = useOptionalUserSettings();
  const [own, setOwn] = useState<MachinePreferences>(MACHINE_PREFERENCES_DEFAULTS);
  // The user's settings come first; the view's own values, which begin as the defaults, count only
  // where there are none.
  const stored = settings?.settings ?? own;
  const prefs = {
    autoPreview: stored.file_browser_auto_preview,
    loop: stored.file_browser_preview_loop,
    gainDb: resolveFileBrowserPreviewGainDb(stored.file_browser_preview_gain),
  };
  // A patch holds just the fields that change. The local path lays it over the latest values, so
  // two patches in a row both hold.
  const update = (patch: StoredPrefs) =>
    settings ? void settings.updateUserSettings(patch) : setOwn((values) => ({ ...values, ...patch }));
  return [prefs, update];
}
