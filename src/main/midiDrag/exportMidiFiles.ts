import { randomUUID } from "node:crypto";
import { closeSync, mkdirSync, openSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Desktop, DesktopWindow } from "@corvane/desktop";
import { isRecord } from "@corvane/sound-catalog";
import { rememberExportFolder } from "../export/exportedFolders.ts";
import { sanitizeExportDisplayName } from "../export/exportNames.ts";
import { ensureUniquePath, sanitizeFileNameForFs } from "./fileNames.ts";
import { toBufferStrict } from "./midiBytes.ts";

type MidiExportAnswer =
  | { success: true; count: number; destination: string; exportId: string }
  | { success: false; cancelled: true }
  | { success: false; error: string };

/** Saves the files into a folder that the user chooses, beside what is there already. */
export async function exportMidiFiles(
  input: unknown,
  { app, dialogs }: Pick<Desktop, "app" | "dialogs">,
  window: DesktopWindow | null,
): Promise<MidiExportAnswer> {
  const { files, defaultFolderName } = isRecord(input) ? input : {};
  if (!Array.isArray(files) || files.length === 0) return { success: false, error: "No files to export" };
  const [folder] = await dialogs.openFiles(
    {
      title: "Choose export folder",
      button: "Export Here",
      startPath: join(app.path("documents"), sanitizeFileNameForFs(textOr(defaultFolderName, "Corvane MIDI"))),
      kind: "folder",
      canCreateFolder: true,
    },
    window,
  );
  if (!folder) return { success: false, cancelled: true };

  mkdirSync(folder, { recursive: true });
  const written: string[] = [];
  try {
    for (const file of files) {
      const { fileName, bytes } = isRecord(file) ? file : {};
      const path = ensureUniquePath(folder, midiFileName(fileName));
      // A file that has come to that path meanwhile is no more replaced than any other.
      const opened = openSync(path, "wx");
      written.push(path);
      try {
        writeFileSync(opened, toBufferStrict(bytes));
      } finally {
        closeSync(opened);
      }
    }
  } catch (error) {
    // On a full disk, some files would be there, and one of them without its end.
    for (const path of written) rmSync(path, { force: true });
    throw error;
  }
  const exportId = randomUUID();
  rememberExportFolder(exportId, folder, "directory");
  return { success: true, count: files.length, destination: folder, exportId };
}

/** A track may have a name that no file can have: too long, or that of a device. */
function midiFileName(wanted: unknown): string {
  const name = sanitizeExportDisplayName(textOr(wanted, "track.mid"), "file");
  return /\.mid$/i.test(name) ? name : sanitizeExportDisplayName(`${name}.mid`, "file.mid");
}

const textOr = (value: unknown, fallback: string): string => (typeof value === "string" && value ? value : fallback);
