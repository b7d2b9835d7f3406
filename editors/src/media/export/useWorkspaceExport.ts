/*
 * Tells a component whether an export is running and which choices have something to export, and
 * lets it start one. The running count lives in a store outside the component, while the
 * availability is derived from the project view.
 */
import { assetIdForClip, type ExportAudioSettings, hasNotes } from "@corvane/agent";
import { type ProjectView, useProjectViewSelector } from "@corvane/page/project/read";
import { usePlatformAdapter } from "@corvane/page/ui";
import { useStore } from "zustand";
import { type ExportChoice, exportAndTell, runningExportsStore } from "./exportAndTell.ts";

interface WorkspaceExport {
  readonly isExporting: boolean;
  readonly availability: ExportAvailability;
  /** Does nothing while another export runs. */
  readonly start: (choice: ExportChoice, settings: ExportAudioSettings) => Promise<void>;
}

export function useWorkspaceExport(): WorkspaceExport {
  const { notify } = usePlatformAdapter();
  const isExporting = useStore(runningExportsStore, ({ count }) => count > 0);
  const availability = useProjectViewSelector(exportAvailability, isSameAvailability);
  return {
    isExporting,
    availability,
    async start(choice, settings) {
      // Reads the count at the time of the call: isExporting dates from the last render and could
      // be out of date.
      if (runningExportsStore.getState().count === 0 && availability[choice]) {
        await exportAndTell(choice, settings, notify);
      }
    },
  };
}

/**
 * The selector builds a new object at each run, so the values are compared. Stems need no check,
 * as they have the same value as mix.
 */
const isSameAvailability = (one: ExportAvailability, other: ExportAvailability): boolean =>
  one.midi === other.midi && one.mix === other.mix;

/** What there is in the project to be exported. Notes can be heard as well as written down. */
function exportAvailability({ tracks, clips, clipsByTrack, trackOrder }: ProjectView) {
  // A function, because an iterator can be walked only once and both checks below may need one
  // from the start.
  const ownClips = () =>
    trackOrder
      .values()
      .flatMap((id) => clipsByTrack.get(id) ?? [])
      .map((id) => clips.get(id));
  const midi =
    trackOrder.some((id) => hasNotes(tracks.get(id) ?? {})) || ownClips().some((clip) => clip && hasNotes(clip));
  const sound = midi || ownClips().some((clip) => clip && assetIdForClip(clip) !== undefined);
  return { midi, mix: sound, stems: sound } satisfies Record<ExportChoice, boolean>;
}

export type ExportAvailability = ReturnType<typeof exportAvailability>;
