import type { ExportAudioSettings } from "@corvane/agent";
import { useProjectViewSelector } from "@corvane/page/project/read";
import { usePlatformAdapter } from "@corvane/page/ui";
import { createStore, useStore } from "zustand";
import { type ExportChoice, exportAndTell } from "./exportAndTell.ts";
import { type ExportAvailability, exportAvailability } from "./exportAvailability.ts";

/** Outlives the view that started the export. */
const runningStore = createStore(() => ({ isExporting: false }));

interface WorkspaceExport {
  readonly isExporting: boolean;
  readonly availability: ExportAvailability;
  /** Does nothing while another export runs. */
  readonly start: (choice: ExportChoice, settings: ExportAudioSettings) => Promise<void>;
}

export function useWorkspaceExport(): WorkspaceExport {
  const { notify } = usePlatformAdapter();
  const { isExporting } = useStore(runningStore);
  const availability = useProjectViewSelector(exportAvailability, isSameAvailability);
  return {
    isExporting,
    availability,
    async start(choice, settings) {
      if (runningStore.getState().isExporting || !availability[choice]) return;
      runningStore.setState({ isExporting: true });
      try {
        await exportAndTell(choice, settings, notify);
      } finally {
        runningStore.setState({ isExporting: false });
      }
    },
  };
}

const isSameAvailability = (one: ExportAvailability, other: ExportAvailability): boolean =>
  one.midi === other.midi && one.mix === other.mix;
