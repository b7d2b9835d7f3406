/*
 * Measures the peak of a clip's selected source range, sets the gain that follows from it, and
 * reports progress and result as one line of text. The hook guards against a second run and
 * decides whether the text still holds; the function below it does the measuring and the edit.
 * Since the project, the clip or its gain may change during the wait, the state is read anew after
 * it.
 */
import { getAppView } from "@corvane/page/appState";
import { messageOf } from "@corvane/page/log";
import { type HistoryGesture, inHistoryPlace } from "@corvane/page/project/core";
import { applyClipUpdate } from "@corvane/page/project/edit";
import { useAppViewSelector } from "@corvane/page/project/read";
import { analyzeSelectedSourcePeak, audioAnalysisServicesPort } from "@corvane/playback/plans";
import { type ClipRecord, normalizeAudioClipGain } from "@corvane/project-ops";
import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { type AudioNormalize, validateAudioClipEdit } from "../../arrangement/index.ts";

const NO_CHANGE = "No change — the selected source range is silent.";

const readGain = (clipId: string | null) => getAppView().entities.clips.get(clipId ?? "")?.audioState?.gainDb;

interface Told {
  readonly clipId: string;
  readonly text: string;
  /** The clip's when this was found. With another one, it isn't true any more. */
  readonly gainDb?: number;
}

/** Sets a clip's gain so that its highest sample reaches -1 dBFS, and tells how it goes. */
export function usePeakNormalize(activeClipId: string | null): AudioNormalize {
  const [busy, setBusy] = useState(false);
  const [told, setTold] = useState<Told | null>(null);
  const isRunning = useRef(false);
  // Leaving a clip drops its text. One that arrives for a clip already left is kept, and shows if
  // that clip is the next one opened.
  useEffect(() => setTold((told) => (told?.clipId === activeClipId ? told : null)), [activeClipId]);

  const onNormalize = useCallback(async (clipId: string) => {
    const { projectId, entities } = getAppView();
    const clip = entities.clips.get(clipId);
    // The ref is needed beside the state: this callback is made once and would go on seeing the
    // first value of busy.
    if (!clip?.audioState || !clip.asset || isRunning.current) return;
    const isCurrent = () => getAppView().projectId === projectId;
    isRunning.current = true;
    setBusy(true);
    setTold({ clipId, text: "Analyzing the selected source range…" });
    // Measuring takes a moment. An undo that is pressed meanwhile means this, and not the edit before it.
    const text = await inHistoryPlace("arrangement", (gesture) => normalizePeak(clip, isCurrent, gesture)).catch(
      (error) => messageOf(error, "Peak Normalize failed."),
    );
    isRunning.current = false;
    setBusy(false);
    // The gain is read after the edit, so that a later change of it makes the text stale. If
    // another project was opened, nothing is told.
    setTold(isCurrent() ? { clipId, text, gainDb: readGain(clipId) } : null);
  }, []);
  // While it is analyzing no gain is recorded, so that text can't go stale.
  const isStale = useAppViewSelector(() => told?.gainDb !== undefined && readGain(told.clipId) !== told.gainDb);
  // Another clip may have been opened meanwhile.
  const status = told?.clipId === activeClipId && !isStale ? told.text : null;
  return useMemo(() => ({ busy, status, onNormalize }), [busy, status, onNormalize]);
}

async function normalizePeak(clip: ClipRecord, isCurrent: () => boolean, gesture: HistoryGesture): Promise<string> {
  const { audioAnalysisPort } = audioAnalysisServicesPort.read();
  const peakDb = await analyzeSelectedSourcePeak(getAppView(), clip, audioAnalysisPort, isCurrent);
  const { entities, activeCompositionSettings } = getAppView();
  // It may have got other fades while it was measured.
  const current = entities.clips.get(clip.id) ?? clip;
  const operations = normalizeAudioClipGain(current, peakDb, activeCompositionSettings.tempo);
  const gainDb = operations[0]?.patch.audioState?.gainDb;
  // No operation came back, so there is nothing to apply and no step in the history.
  if (gainDb === undefined) return NO_CHANGE;
  await applyClipUpdate(clip.id, validateAudioClipEdit(clip.id, operations), { gesture });
  const gain = `${gainDb >= 0 ? "+" : ""}${gainDb.toFixed(1)} dB`;
  // A peak of -6 dB with +5 gives -1 and counts as reached. A peak of -48 with a gain of +24 ends
  // at -24, and the text says so.
  const reachedDb = (peakDb ?? 0) + gainDb;
  if (reachedDb < -1.05) return `A clip's gain ends at ${gain}: the peak reaches ${reachedDb.toFixed(1)} dBFS.`;
  return `Peak normalized to -1 dBFS (${gain}).`;
}
