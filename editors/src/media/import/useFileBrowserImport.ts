import type { FileBrowserEntry } from "@corvane/agent";
import { selectionStore } from "@corvane/page/appState";
import { isFocusMovedByKeys } from "@corvane/page/keyboard";
import { messageOf } from "@corvane/page/log";
import { useMidiImportDecision } from "@corvane/page/project/edit";
import { getProjectView, trackDeviceKind } from "@corvane/page/project/read";
import { useUserSetting, useUserSettingsActions } from "@corvane/page/settings";
import type { DeviceKind } from "@corvane/sound-catalog";
import { type ReactNode, useRef } from "react";
import { focusEditor } from "../../workspace/focusEditor.ts";
import type { ImportFile } from "./importFiles.ts";
import { type ImportContext, importFilesIntoArrangement } from "./importFilesIntoArrangement.ts";
import { countImport, tellOfReading } from "./importSession.ts";
import { importStartBeat, importTargetFromSelection, trackKindOf } from "./importTargets.ts";
import type { ImportLayout, ImportTarget } from "./planImportPlacements.ts";
import { useImportNotifier } from "./useImportNotifier.ts";

export type SampleLoadOutcome =
  | { readonly status: "loaded"; readonly warnings: readonly string[] }
  | { readonly status: "failed"; readonly message: string }
  | { readonly status: "cancelled" };

/** What loads audio files onto a track's instrument, for the instruments that can play them. */
export type SampleTargets = {
  readonly [Kind in DeviceKind]?: (trackId: string, files: readonly ImportFile[]) => Promise<SampleLoadOutcome>;
};

/** A row of the file browser. */
interface ActivatedRow extends Pick<FileBrowserEntry, "name" | "relPath"> {
  readonly kind: FileBrowserEntry["kind"] | "root";
  readonly rootId: string;
}

interface FileBrowserImport {
  /** Brings files to where the user is working: into the selected instrument, or to the playhead. */
  activate(rows: readonly ActivatedRow[]): Promise<void>;
  /** Brings dropped files to where they were dropped. */
  importSources(files: readonly ImportFile[], target: ImportTarget, layout?: ImportLayout): Promise<void>;
  notify(message: string): void;
  /** For the view to show. */
  readonly dialog: ReactNode;
}

const NO_SAMPLE_TARGETS: SampleTargets = {};

/** Imports files one request at a time. Failures are told to the user. */
export function useFileBrowserImport(
  client: ImportContext["client"] | null,
  sampleTargets = NO_SAMPLE_TARGETS,
): FileBrowserImport {
  const splitPreference = useUserSetting("midi_import_split");
  const { updateUserSettings } = useUserSettingsActions();
  const { decide: decideMidi, dialog } = useMidiImportDecision({ onRemember: updateUserSettings });
  const notify = useImportNotifier("import");
  const isBusy = useRef(false);
  /** The files that were activated, while they are imported. */
  const activated = useRef("");

  async function runAlone(run: () => Promise<{ status: string; message?: string; warnings?: readonly string[] }>) {
    isBusy.current = true;
    try {
      const { message, warnings = [] } = await countImport(run());
      for (const text of message ? [message] : warnings) notify(text);
    } catch (error) {
      notify(messageOf(error, "Import failed."));
    } finally {
      isBusy.current = false;
      activated.current = "";
    }
  }

  async function importFiles(files: readonly ImportFile[], target: ImportTarget, layout?: ImportLayout) {
    if (!client || files.length === 0) return;
    const context = { client, decideMidi, splitPreference, onCopying: tellOfCopying };
    await runAlone(async () => {
      const outcome = await importFilesIntoArrangement(files, target, context, layout);
      if (outcome.status === "imported") goOnAtClips();
      return outcome;
    });
  }

  async function activate(rows: readonly ActivatedRow[]) {
    const files = rows.flatMap(importFileOfRow);
    const asked = JSON.stringify(files);
    if (isBusy.current) {
      // Of a click or a key too many, the user needn't hear.
      if (files.length > 0 && asked !== activated.current) {
        notify("Another import is still running. Choose these files again when it is done.");
      }
      return;
    }
    activated.current = asked;
    const track = getProjectView().tracks.get(selectionStore.getState().trackId);
    const selected = track && { id: track.id, kind: trackKindOf(track) };
    const loadSamples = selected?.kind === "midi" ? sampleTargets[trackDeviceKind(track!)] : undefined;
    if (client && selected && loadSamples && files.length > 0 && files.every(({ kind }) => kind === "audio")) {
      return runAlone(() => loadSamples(selected.id, files));
    }
    const kinds = files.map(({ kind }) => kind);
    const target = importTargetFromSelection(selected ?? null, kinds, importStartBeat());
    return importFiles(files, target, { findRoom: true });
  }

  async function importSources(...request: Parameters<typeof importFiles>) {
    if (isBusy.current) return notify("Another import is still running. Drop these files again when it is done.");
    await importFiles(...request);
  }

  return { activate, importSources, notify, dialog };
}

const importFileOfRow = ({ kind, rootId, relPath, name }: ActivatedRow): readonly ImportFile[] =>
  kind === "audio" || kind === "midi" ? [{ source: { kind: "browser", rootId, relPath }, kind, name }] : [];

/** Of a large file nothing can be seen before it has been copied and read. */
const tellOfCopying = (files: readonly ImportFile[]) =>
  tellOfReading(`Importing ${files.length === 1 ? `“${files[0]!.name}”` : `${files.length} files`}…`);

/**
 * The row that was pressed in the browser keeps Delete and the arrow keys to itself. They are for what has come now, unless the
 * user goes from file to file by keys.
 */
function goOnAtClips(): void {
  const isAtRow = document.activeElement?.matches("[role=treeitem], [role=option]");
  if (isAtRow && !isFocusMovedByKeys()) focusEditor("arrangement");
}
