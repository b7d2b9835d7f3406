/*
 * Collects the toolbar's state from the composition settings, the selection, the piano roll's
 * layout and the history, and pairs it with the callbacks that change it. Settings are written
 * through the composition store and view switches through the layout; both come back as new state
 * on the next render. Undo and redo callbacks are only passed through, but whether they are
 * available is worked out here for the clip or track in view.
 */
import { type CompositionSettings, compositionStore, selectionStore } from "@corvane/page/appState";
import {
  getHistoryAvailability,
  type HistoryScope,
  historyScopeMatches,
  useHistoryAvailability,
} from "@corvane/page/project/core";
import { useClip } from "@corvane/page/project/read";
import { usePianoRollLayout } from "../../model/layout/usePianoRollLayout.ts";
import { useProjectionSnapshot } from "../../model/selection/currentNotes.ts";
import { activeClipHasNotes } from "../content/useRollContent.ts";
import { isVelocityLaneVisible, toggleVelocityLane } from "../lane/VelocityLaneToggle.tsx";

type Tool = CompositionSettings["pianoRollTool"];
type DisplayMode = CompositionSettings["pianoRollDisplayMode"];

/**
 * Taken from what the hook returns, so a property added or renamed there changes the toolbar's
 * props as well.
 */
export type PianoRollToolbarState = ReturnType<typeof usePianoRollToolbarState>;

/** What the toolbar shows and switches. Undo and redo are those of the shown notes. */
export function usePianoRollToolbarState(onUndo?: () => void, onRedo?: () => void) {
  const settings = compositionStore.use.activeCompositionSettings();
  const trackId = selectionStore.use.trackId();
  const clip = useClip(selectionStore.use.activeClipId());
  const { notes: projectedNotes } = useProjectionSnapshot();
  const layout = usePianoRollLayout();
  const { undoScopes, redoScopes } = useHistoryAvailability();
  // Track mode needs an open clip. Without one the mode falls back to "clip", though the stored
  // setting stays as it is.
  const displayMode: DisplayMode = clip && settings.pianoRollDisplayMode === "track" ? "track" : "clip";
  // In Track mode the clip id is null, so the history is matched against the track rather than one
  // clip.
  const scope = { trackId, clipId: displayMode === "clip" ? clip?.id : null };
  const canFold = activeClipHasNotes({ hasActiveClip: clip !== undefined, projectedNotes });
  const change = compositionStore.getState().setCompositionSettings;
  // Folding shows as on only while there are notes to fold to; the stored switch is kept and takes
  // effect again once the clip has notes. Redo looks for the undone entry's own scope when a track
  // is selected but no clip is open.
  return {
    quantization: settings.quantization,
    targetName: clip?.name,
    activeTool: settings.pianoRollTool,
    displayMode,
    canToggleDisplayMode: clip !== undefined,
    isVelocityLaneVisible: isVelocityLaneVisible(layout.velocityLaneHeight),
    isScaleHighlightingEnabled: layout.scaleHighlightingEnabled,
    ghostNotesEnabled: layout.ghostNotesEnabled,
    isInspectorVisible: layout.inspectorVisible,
    hasKey: Boolean(settings.selectedKey) && settings.selectedKey !== "Any",
    isFolded: layout.foldEnabled && canFold,
    canFold,
    canUndo: historyScopeMatches(undoScopes, scope),
    canRedo: historyScopeMatches(redoScopes, clip || !trackId ? scope : scopeToRedo(trackId)),
    onUndo,
    onRedo,
    onOpenInspector: () => layout.setInspectorVisible(true),
    onToggleInspector: () => layout.setInspectorVisible(!layout.inspectorVisible),
    // Flips the stored value, not the shown one. They are equal whenever the menu item is enabled.
    onToggleFold: () => layout.setFoldEnabled(!layout.foldEnabled),
    onToggleVelocityLane: () => toggleVelocityLane(layout),
    onToggleScaleHighlighting: () => layout.setScaleHighlightingEnabled(!layout.scaleHighlightingEnabled),
    onToggleGhostNotes: () => layout.setGhostNotesEnabled(!layout.ghostNotesEnabled),
    onToolChange: (pianoRollTool: Tool) => change({ pianoRollTool }),
    onDisplayModeChange: (pianoRollDisplayMode: DisplayMode) => change({ pianoRollDisplayMode }),
  };
}

/** Where no clip is open: undoing a track's first stroke took its clip along, and redoing it brings both back. */
export function scopeToRedo(trackId: string): HistoryScope {
  // Only the latest undone entry counts, as redo would bring it back first. If it belongs to this
  // track its scope is returned with its clip id, although that clip is gone for now. With no
  // entry, or one of another track, the scope is the track without a clip.
  const undone = getHistoryAvailability().redoScopes.at(-1);
  return undone?.trackId === trackId ? undone : { trackId, clipId: null };
}
