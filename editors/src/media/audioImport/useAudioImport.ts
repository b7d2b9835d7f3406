import { errorMessageOf, pageLogger } from "@corvane/page/log";
import { createAudioTrack, type PlacedAudioClip } from "@corvane/page/project/edit";
import { useEffect, useState } from "react";
import { currentImportSession, isImportSessionCurrent } from "../import/importSession.ts";
import { importAudioFileToTrack } from "./importAudioFileToTrack.ts";

export interface AudioImportHandlers {
  readonly onSuccess?: (placed: PlacedAudioClip) => void;
  readonly onError?: (error: Error) => void;
}

export interface AudioImport {
  importAudioToTrack(trackId: string, options?: { readonly startBeat?: number }): Promise<void>;
  createAudioTrackAndImport(): Promise<void>;
  readonly isImporting: boolean;
  /** They go by themselves after a while. */
  readonly error: string | null;
  readonly warning: string | null;
  readonly clearError: () => void;
  readonly clearWarning: () => void;
}

const ERROR_SHOWN_MS = 6000;
const WARNING_SHOWN_MS = 8000;

/** For views that offer to import an audio file and say how it went. */
export function useAudioImport({ onSuccess, onError }: AudioImportHandlers = {}): AudioImport {
  const [isImporting, setIsImporting] = useState(false);
  const [error, setError] = usePassingText(ERROR_SHOWN_MS);
  const [warning, setWarning] = usePassingText(WARNING_SHOWN_MS);

  async function run(what: string, fallback: string, action: () => Promise<void>) {
    setIsImporting(true);
    setError(null);
    setWarning(null);
    try {
      await action();
    } catch (thrown) {
      pageLogger.error(`[useAudioImport] ${what} failed`, thrown);
      const failure = new Error(errorMessageOf(thrown, fallback), { cause: thrown });
      setError(failure.message);
      onError?.(failure);
    } finally {
      setIsImporting(false);
    }
  }

  const importAudioToTrack: AudioImport["importAudioToTrack"] = (trackId, { startBeat } = {}) =>
    run("import", "Audio import failed", async () => {
      const outcome = await importAudioFileToTrack(trackId, { startBeat, onSuccess });
      if (outcome.status === "ok") setWarning(outcome.durationWarning ?? null);
    });

  return {
    importAudioToTrack,
    async createAudioTrackAndImport() {
      const session = currentImportSession();
      let trackId: string | undefined;
      await run("create audio track", "Failed to create audio track", async () => {
        trackId = (await createAudioTrack()).id;
      });
      if (trackId && session && isImportSessionCurrent(session)) await importAudioToTrack(trackId);
    },
    isImporting,
    error,
    warning,
    clearError: () => setError(null),
    clearWarning: () => setWarning(null),
  };
}

function usePassingText(shownMs: number) {
  // An object, so that the same text again is shown for its full time.
  const [shown, setShown] = useState<{ readonly text: string } | null>(null);
  useEffect(() => {
    if (!shown) return;
    const timer = setTimeout(() => setShown(null), shownMs);
    return () => clearTimeout(timer);
  }, [shown, shownMs]);
  return [shown?.text ?? null, (text: string | null) => setShown(text === null ? null : { text })] as const;
}
