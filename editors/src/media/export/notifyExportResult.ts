/*
 * Turns a finished audio or MIDI export into one notice. Saved files get a button that opens their
 * folder through the desktop bridge, by the export's id, while a failure shows its message without
 * one. A cancelled export and a null save say nothing.
 */
import type { NoticeAction } from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";
import { pageLogger } from "@corvane/page/log";
import type { PlatformAdapter } from "@corvane/page/session";
import type { ExportOutcome } from "./exportAudio.ts";
import { exportFileNotice } from "./exportFileNotice.ts";
import type { SavedMidiFiles } from "./exportMidi.ts";

type Notify = PlatformAdapter["notify"];

/** Tells the user how an export went, in one notice. The text begins like "Mix exported to". */
export function notifyExportResult(notify: Notify, outcome: ExportOutcome, prefix: string): void {
  if (outcome.status === "cancelled") return;
  if (outcome.status === "failure") {
    notify("error", outcome.message);
    return;
  }
  const { destination, files } = outcome.export;
  const { displayName, folderName } = destination;
  // With "song.wav" and "Music", the prefix "Mix exported to" gives: Mix exported to song.wav in
  // “Music”. Without a folder name the last part is dropped.
  const text = `${prefix} ${displayName}${folderName ? ` in “${folderName}”` : ""}`;
  const notice = exportFileNotice(files);
  const openFolder = openFolderAction(notify, outcome.exportId);
  // The notice about the files sets the severity and adds its detail; without one, plain info is
  // enough.
  if (notice) notify(notice.type, `${text}. ${notice.detail}`, openFolder);
  else notify("info", text, openFolder);
}

/** Nothing was saved when the user has thought better of it. */
export function notifySavedMidi(notify: Notify, saved: SavedMidiFiles | null): void {
  if (!saved) return;
  const { count, folderName, exportId } = saved;
  const files = count === 1 ? "MIDI file" : `${count} MIDI files`;
  notify("info", `${files} exported to “${folderName}”`, openFolderAction(notify, exportId));
}

const openFolderAction = (notify: Notify, exportId: string): NoticeAction => ({
  label: "Open folder",
  async run() {
    // A rejection is logged here and doesn't leave run. Without a bridge the chain yields
    // undefined, which leads to the warning below.
    const isOpened = await desktopBridge()
      ?.mediaExport.openFolder(exportId)
      .catch((error) => pageLogger.warn("[mediaExport] The folder couldn't be opened", error));
    if (!isOpened) notify("warn", "The folder couldn't be opened.");
  },
});
