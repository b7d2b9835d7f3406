/*
 * Turns changes of project settings into saves, in two ways. Single settings are queued for saving
 * at once. The loop is staged as a draft during a drag and saved only when the drag ends, or
 * dropped when it is cancelled. Both ways pass the outcome of a save to tellIfUnsaved, and the
 * hooks only keep the plain functions' results stable between renders.
 */
import { useMemo } from "react";
import {
  commitProjectSettingDraft,
  discardProjectSettingDraft,
  stageProjectSettingDraft,
} from "../../core/commands/projectSettingDrafts.ts";
import { type ProjectSettings, queueProjectMetadataUpdate } from "../../core/commands/queueProjectMetadataUpdate.ts";
import { tellIfUnsaved } from "../../core/commands/tellUnsavedSetting.ts";
import { type ClipWindow, clipBeatToTimelineBeat } from "../notes/clipWindow.ts";

/**
 * Takes null and undefined away, so the updates for a single setting always carry a value.
 */
type Setting<Name extends keyof ProjectSettings> = NonNullable<ProjectSettings[Name]>;

interface ProjectSettingsUpdater {
  queueUpdate(updates: ProjectSettings): void;
  /** Answers whether it is saved. */
  queueTempoUpdate(tempo: Setting<"tempo">): Promise<boolean>;
  queueKeyUpdate(key: Setting<"key">): void;
  queueScaleUpdate(scale: Setting<"scale">): void;
  queueQuantizationUpdate(quantization: Setting<"quantization">): void;
  queueLoopEnabledUpdate(loopEnabled: Setting<"loopEnabled">): void;
}

/**
 * Shared by the queued updates and the loop's commit, so both are filed in the history under the
 * same label.
 */
const HISTORY = { history: { label: "project" } } as const;

/** Null when no project is open. */
export const useProjectSettingsUpdater = (projectId: string | null | undefined): ProjectSettingsUpdater | null =>
  useMemo(() => (projectId ? projectSettingsUpdater(projectId) : null), [projectId]);

export function projectSettingsUpdater(projectId: string): ProjectSettingsUpdater {
  const save = (updates: ProjectSettings) => tellIfUnsaved(queueProjectMetadataUpdate(projectId, updates, HISTORY));
  // Drops the answer, for callers that don't wait; only the tempo update hands it on.
  const queueUpdate = (updates: ProjectSettings) => void save(updates);
  return {
    queueUpdate,
    queueTempoUpdate: (tempo) => save({ tempo }),
    queueKeyUpdate: (key) => queueUpdate({ key }),
    queueScaleUpdate: (scale) => queueUpdate({ scale }),
    queueQuantizationUpdate: (quantization) => queueUpdate({ quantization }),
    queueLoopEnabledUpdate: (loopEnabled) => queueUpdate({ loopEnabled }),
  };
}

interface LoopRegionHandlers {
  onLoopChange(startBeat: number, endBeat: number): void;
  onLoopChangeEnd(): void;
  onLoopChangeCancel(): void;
}

/**
 * In beats of the timeline, since it is applied after the conversion.
 */
const SHORTEST_LOOP_BEATS = 1;

/** For dragging the loop. With a clip's window, the beats are those of the clip's notes. */
export const useLoopRegionHandlers = (projectId: string, window?: ClipWindow): LoopRegionHandlers =>
  useMemo(() => loopRegionHandlers(projectId, window), [projectId, window]);

/**
 * The window is fixed when the handlers are made. In the hook a new window object makes new
 * handlers, so callers should keep theirs stable.
 */
export function loopRegionHandlers(projectId: string, window?: ClipWindow): LoopRegionHandlers {
  const toTimeline = (beat: number) => (window ? clipBeatToTimelineBeat(window, beat) : beat);
  return {
    onLoopChange(startBeat, endBeat) {
      const loopStart = toTimeline(startBeat);
      // The start stays put and the end gives way, also when dragged past it: without a window, 6
      // to 2 becomes 6 to 7.
      const loopEnd = Math.max(toTimeline(endBeat), loopStart + SHORTEST_LOOP_BEATS);
      // Each move replaces the draft under the same "loop" name that the end and the cancel refer
      // to.
      stageProjectSettingDraft(projectId, "loop", { loopStart, loopEnd });
    },
    onLoopChangeEnd: () => void tellIfUnsaved(commitProjectSettingDraft(projectId, "loop", HISTORY)),
    onLoopChangeCancel: () => discardProjectSettingDraft(projectId, "loop"),
  };
}
