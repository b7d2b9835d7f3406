/*
 * Moves a preset between the library and a file that the user picks in a dialog. Export gets the
 * finished text from the repository, asks for a place and then writes; import asks first, reads
 * the text and hands it to the repository, which stores it as a new preset. A dismissed dialog
 * ends both with `canceled: true`. A disk error with a reason fit for the user becomes a
 * UserPresetError, and one without passes through as it is.
 */
import { readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { diskFailureMessage, type PresetExportAnswer, type PresetImportAnswer } from "@corvane/agent";
import type { Desktop, DesktopWindow } from "@corvane/desktop";
import { USER_PRESET_FILE_EXTENSION, UserPresetError } from "@corvane/sound-catalog";
import { whyNotRead } from "../localProject/storageFaults.ts";
import { replaceFile } from "../userPreferences/index.ts";
import { getUserPresetRepository } from "./openUserPresets.ts";

const PRESET_FILES = [{ name: "Corvane preset", extensions: [USER_PRESET_FILE_EXTENSION] }];

/** A preset that can't be exported fails before the user is asked where to. */
export async function exportPreset(
  id: string,
  { app, dialogs }: Pick<Desktop, "app" | "dialogs">,
  window: DesktopWindow | null,
): Promise<PresetExportAnswer> {
  const { fileName, json } = getUserPresetRepository().exportToFileContents(id);
  const path = await dialogs.saveFile(
    {
      title: "Export user preset",
      button: "Export",
      startPath: join(app.path("documents"), fileName),
      filters: PRESET_FILES,
    },
    window,
  );
  if (!path) return { canceled: true };
  try {
    replaceFile(path, json);
  } catch (error) {
    throw refusal(error, diskFailureMessage((error as NodeJS.ErrnoException).code));
  }
  // The answer carries the bare file name, so the folder that the user chose stays out of it.
  return { canceled: false, fileName: basename(path) };
}

export async function importPreset(
  { dialogs }: Pick<Desktop, "dialogs">,
  window: DesktopWindow | null,
): Promise<PresetImportAnswer> {
  // A dismissed dialog gives an empty list, which leaves `path` undefined.
  const [path] = await dialogs.openFiles(
    { title: "Import user preset", button: "Import", kind: "file", filters: PRESET_FILES },
    window,
  );
  if (!path) return { canceled: true };
  const text = await readFile(path, "utf8").catch((error) => {
    const reason = whyNotRead(error);
    // Without a reason, `reason &&` hands the empty value on and the original error is thrown.
    throw refusal(error, reason && `The preset can’t be read: ${reason}`);
  });
  return { canceled: false, envelope: getUserPresetRepository().importFromFileContents(text) };
}

/** The reason is for the user. Without one, the error is only for the log. */
const refusal = (error: unknown, reason: string | null | undefined): unknown =>
  reason ? new UserPresetError("UNSUPPORTED_SCHEMA", reason) : error;
