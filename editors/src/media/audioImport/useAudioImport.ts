/*
 * Runs audio imports for a view and holds what the view shows of them: a busy flag, an error text
 * and a warning text. Both ways to import go through `run`, which clears the old texts, waits for
 * the outcome and turns it into state and callbacks. The two texts live in `usePassingText`, where
 * a timer empties them.
 */
import { messageOf, pageLogger } from "@corvane/page/log";
import type { PlacedAudioClip } from "@corvane/page/project/edit";
import { useEffect, useState } from "react";
import {
  type AudioImportOutcome,
  importAudioFileToNewTrack,
  importAudioFileToTrack,
} from "./importAudioFileToTrack.ts";

interface AudioImportHandlers {
  /**
   * Handed on to the import functions; `run` itself calls only the other two handlers.
   */
  readonly onSuccess?: (placed: PlacedAudioClip) => void;
  readonly onError?: (error: Error) => void;
  /** For a view that goes when its clip comes. */
  readonly onWarning?: (text: string) => void;
}

interface AudioImport {
  /**
   * A failed import doesn't reject this promise: it is told through `error` and `onError`.
   */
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
export function useAudioImport({ onSuccess, onError, onWarning }: AudioImportHandlers = {}): AudioImport {
  const [isImporting, setIsImporting] = useState(false);
  const [error, setError] = usePassingText(ERROR_SHOWN_MS);
  const [warning, setWarning] = usePassingText(WARNING_SHOWN_MS);

  async function run(importFile: () => Promise<AudioImportOutcome>) {
    setIsImporting(true);
    setError(null);
    setWarning(null);
    try {
      const outcome = await importFile();
      // An outcome with another status than "ok" leaves no text behind, and the `finally` below
      // still ends the busy state.
      if (outcome.status !== "ok" || !outcome.warning) return;
      setWarning(outcome.warning);
      onWarning?.(outcome.warning);
    } catch (thrown) {
      pageLogger.error(`[useAudioImport] import failed`, thrown);
      const failure = new Error(messageOf(thrown, "Audio import failed"), { cause: thrown });
      setError(failure.message);
      onError?.(failure);
    } finally {
      setIsImporting(false);
    }
  }

  return {
    importAudioToTrack: (trackId, { startBeat } = {}) =>
      run(() => importAudioFileToTrack(trackId, { startBeat, onSuccess })),
    createAudioTrackAndImport: () => run(() => importAudioFileToNewTrack({ onSuccess })),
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
  // Each new text cancels the timer of the one before. With 6000 ms, a text that is replaced after
  // 4000 ms gives way to one that stays until 10000 ms.
  useEffect(() => {
    if (!shown) return;
    const timer = setTimeout(() => setShown(null), shownMs);
    return () => clearTimeout(timer);
  }, [shown, shownMs]);
  return [shown?.text ?? null, (text: string | null) => setShown(text === null ? null : { text })] as const;
}
