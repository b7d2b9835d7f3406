/*
 * Runs exports and bounces, and turns what comes of them into notices. Whatever is started through
 * exportAndTell or bounceAndTell is counted in runningExportsStore until it settles. In between,
 * the user first hears of downloads that a mix or stems have to wait for, then the runner for the
 * chosen kind does the work, and its result becomes a notice with an action that opens the folder.
 * The commands go the same way, but load the stored settings first, as no view hands them any.
 */
import {
  type AppCommand,
  type ExportAudioSettings,
  type NoticeAction,
  resolveMachinePreferences,
} from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";
import { messageOf, pageLogger } from "@corvane/page/log";
import { getWorkingAppView } from "@corvane/page/project/core";
import { type PlatformAdapter, sessionStore } from "@corvane/page/session";
import type { InstrumentDownload } from "@corvane/playback/host";
import { createStore } from "zustand";
import { listAwaitedInstruments, withListedNames } from "../../transport/index.ts";
import { type ExportOutcome, runMixExport, runStemsExport, runTrackBounceExport } from "./exportAudio.ts";
import { exportFileNotice } from "./exportFileNotice.ts";
import { exportProjectMidi, MIDI_EXPORT_FAILED_MESSAGE, type SavedMidiFiles } from "./exportMidi.ts";
import { settleNotes } from "./settleProject.ts";

export const EXPORT_KINDS = ["mix", "stems", "midi"] as const;
export type ExportChoice = (typeof EXPORT_KINDS)[number];

type Notify = PlatformAdapter["notify"];

/** Outlives the view that shows it. */
export const runningExportsStore = createStore(() => ({ count: 0 }));

/** Whichever button or menu began it, the toolbar shows that it runs: a long song takes minutes. */
async function countExport(run: () => Promise<void>): Promise<void> {
  // Adds to the count as it is at that moment. Two exports that overlap give 1, 2, 1, 0, so the
  // end of one doesn't hide the other.
  const count = (change: number) => runningExportsStore.setState((running) => ({ count: running.count + change }));
  count(1);
  // The count must also fall after a failure, or the toolbar would show an export that has long
  // ended.
  try {
    await run();
  } finally {
    count(-1);
  }
}

/** Exports the open project, and tells the user how it went. */
export const exportAndTell = (choice: ExportChoice, settings: ExportAudioSettings, notify: Notify): Promise<void> =>
  countExport(() => exportProject(choice, settings, notify));

async function exportProject(choice: ExportChoice, settings: ExportAudioSettings, notify: Notify): Promise<void> {
  // MIDI files hold notes and no sound, so no instrument has to be there.
  if (choice !== "midi") await tellOfDownloads(notify);
  switch (choice) {
    case "mix": {
      // Read before the export, since the user may change solo while it runs.
      const remark = soloText();
      return notifyExportResult(notify, await runMixExport(settings), "Mix exported to", remark);
    }
    case "stems":
      return notifyExportResult(notify, await runStemsExport(settings), "Stems exported to");
    case "midi":
      // The audio runs report a failure in their outcome, whereas an error here is thrown, so it
      // is logged and told on the spot. The view is read only once settleNotes is done, so the
      // files show the project as it is then.
      try {
        await settleNotes();
        return notifySavedMidi(notify, await exportProjectMidi(getWorkingAppView()));
      } catch (error) {
        pageLogger.error("[DawWorkspace] Failed to export MIDI:", error);
        notify("error", messageOf(error, MIDI_EXPORT_FAILED_MESSAGE));
      }
  }
}

/**
 * Takes the stored settings, and doesn't tell of awaited downloads beforehand.
 */
export const bounceAndTell = (notify: Notify, trackId: string): Promise<void> =>
  countExport(async () => {
    const settings = await loadExportAudioSettings();
    notifyExportResult(notify, await runTrackBounceExport(trackId, settings), "Bounce exported to");
  });

/** Whoever has listened to one track alone may have forgotten it. */
function soloText(): string | undefined {
  // A track that is both soloed and muted isn't heard, so it isn't named. With none left, the list
  // is an empty text and there is no remark.
  const heard = [...getWorkingAppView().entities.tracks.values()].filter(({ muted, solo }) => solo && !muted);
  const names = new Intl.ListFormat("en").format(heard.map(({ name }) => `“${name}”`));
  return names ? `Solo is on, so it holds only ${names}.` : undefined;
}

/** The export waits for them by itself. */
async function tellOfDownloads(notify: Notify): Promise<void> {
  const text = downloadsText(await withListedNames(listAwaitedInstruments()));
  if (text) notify("info", text);
}

/** Null when nothing is on its way. */
export function downloadsText(awaited: readonly InstrumentDownload[]): string | null {
  if (awaited.length === 0) return null;
  const names = new Intl.ListFormat("en").format(awaited.map(({ displayName }) => displayName));
  return `The export begins as soon as ${names} ${awaited.length > 1 ? "are" : "is"} downloaded.`;
}

/** As the main process keeps them, for whoever isn't a view. */
export async function loadExportAudioSettings(): Promise<ExportAudioSettings> {
  // Without a desktop bridge, stored is undefined and is passed on like that.
  const stored = await desktopBridge()?.userPreferences.get();
  return resolveMachinePreferences(stored).export_audio;
}

/**
 * Loads the settings at each run, so a format that was changed since counts. A command's notify
 * says "warning" where this code says "warn"; the other levels pass unchanged.
 */
const exportCommand = (choice: ExportChoice): Pick<AppCommand, "enabled" | "run"> => ({
  enabled: () => sessionStore.getState().projectId !== "",
  run: async ({ notify }) =>
    exportAndTell(choice, await loadExportAudioSettings(), (level, message, action) =>
      notify(level === "warn" ? "warning" : level, message, action),
    ),
});

export const exportCommands = {
  "export.midi": exportCommand("midi"),
  "export.mix": exportCommand("mix"),
  "export.stems": exportCommand("stems"),
} as const;

/** Tells the user how an export went, in one notice. The text begins like "Mix exported to". */
export function notifyExportResult(notify: Notify, outcome: ExportOutcome, prefix: string, remark?: string): void {
  // Who cancels knows it already, so there is no notice.
  if (outcome.status === "cancelled") return;
  if (outcome.status === "failure") {
    notify("error", outcome.message);
    return;
  }
  const { destination, files } = outcome.export;
  const { displayName, folderName } = destination;
  const text = `${prefix} ${displayName}${folderName ? ` in “${folderName}”` : ""}`;
  const notice = exportFileNotice(files);
  const openFolder = openFolderAction(notify, outcome.exportId);
  const details = [notice?.detail, remark].filter(Boolean).join(" ");
  // A remark makes this a warning, whatever the files' own notice says. "Song.wav" in the folder
  // "Music" with solo on reads: Mix exported to Song.wav in “Music”. Solo is on, so it holds only
  // “Bass”.
  notify(remark ? "warn" : (notice?.type ?? "info"), details ? `${text}. ${details}` : text, openFolder);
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
    const isOpened = await desktopBridge()
      ?.mediaExport.openFolder(exportId)
      .catch((error) => pageLogger.warn("[mediaExport] The folder couldn't be opened", error));
    // Without a bridge the whole chain gives undefined, which the user hears of like a failure.
    if (!isOpened) notify("warn", "The folder couldn't be opened.");
  },
});
