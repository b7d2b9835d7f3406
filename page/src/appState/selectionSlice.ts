import { normalizeTimeSignature } from "@corvane/midi-shared";
import type { ClipRecord } from "@corvane/project-ops";
import { pageLogger } from "../log/pageLogger.ts";
import { defineStoreSlice } from "../store/storeSlice.ts";
import { type AppView, batchAppViewUpdates, getAppView } from "./appView.ts";
import { arrangementLayoutPort } from "./ports.ts";

/** What the editors below the arrangement show. */
export type EditorTarget =
  | { readonly kind: "track"; readonly trackId: string }
  | { readonly kind: "clip"; readonly trackId: string; readonly clipId: string };

export interface ArrangementCursor {
  readonly trackId: string;
  readonly beat: number;
  /** The clip that an edit has taken the cursor to. Without it, the user has pointed at the place. */
  readonly broughtToClipId?: string;
  /** Where the earliest of the clips began that were cut, though maybe on the track of another. */
  readonly isWhereCut?: boolean;
  /** Another place has been marked in a ruler since, or shown by the agent. */
  readonly isLeft?: boolean;
  /** The song has begun to play since. */
  readonly isBeforePlay?: boolean;
}

/** A copy that stays as it was when the clip is changed or deleted. */
export interface ClipboardClip
  extends Pick<
    ClipRecord,
    "trackId" | "name" | "ravoscript" | "version" | "startBeat" | "lengthBeats" | "contentOffsetBeats"
  > {
  readonly asset: NonNullable<ClipRecord["asset"]> | null;
  readonly audioState: NonNullable<ClipRecord["audioState"]> | null;
}

/** Where it was copied counts: its notes are written in that project's meter, and its recording lies there. */
export interface CopiedClip {
  readonly clipId: string;
  readonly clip: ClipboardClip;
  readonly projectId: string;
  readonly timeSignature: string;
}

/** What is selected in the track list. */
export interface SelectedTracks {
  readonly selectedTrackIds: readonly string[];
  readonly anchorId: string | null;
}

export interface SelectionState {
  /** Empty when no track is selected. */
  trackId: string;
  /** What was armed last, by the user or for them: they play that next unless they select something else first. */
  trackToPlay: string | null;
  activeClipId: string | null;
  /** The active clip when nobody chose it: its track was selected, and the editors show it. */
  clipOpenWithTrack: string | null;
  /** What is moved, copied and deleted together with the chosen clip, which is one of them; void with any other chosen. */
  pickedClipIds: ReadonlySet<string>;
  editorTarget: EditorTarget | null;
  selectedTrackIds: readonly string[];
  trackSelectionAnchorId: string | null;
  arrangementCursor: ArrangementCursor | null;
  arrangementClipboard: CopiedClip | null;
  /** Without a clip, the active one stays; it goes when no track is given. */
  setTrack(trackId: string, clipId?: string | null): void;
  setEditorTarget(target: EditorTarget | null): void;
  setTrackListSelection(selection: SelectedTracks): void;
  setArrangementCursor(cursor: ArrangementCursor | null): void;
  /** It stays where it is for keys, but may no longer be what "here" means. */
  leaveArrangementCursor(how: "isLeft" | "isBeforePlay"): void;
  copyClipToArrangementClipboard(clipId: string): void;
  /** Opens a clip, and with it its track. Null closes the clip and stays on the track. */
  switchClip(clipId: string | null): void;
  switchTrack(trackId: string | null): void;
}

export const { slice: selectionSlice, store: selectionStore } = defineStoreSlice<SelectionState>(
  "selection",
  (set, get) => ({
    trackId: "",
    trackToPlay: null,
    activeClipId: null,
    clipOpenWithTrack: null,
    pickedClipIds: new Set(),
    editorTarget: null,
    selectedTrackIds: [],
    trackSelectionAnchorId: null,
    arrangementCursor: null,
    arrangementClipboard: null,

    setTrack(trackId, clipId = trackId ? get().activeClipId : null) {
      if (trackId === get().trackId && clipId === get().activeClipId) return;
      pageLogger.debug("[AgentStore] setTrack:", { trackId, clipId });
      set({ trackId, activeClipId: clipId, trackToPlay: null });
    },

    setEditorTarget(editorTarget) {
      if (!isSameTarget(editorTarget, get().editorTarget)) set({ editorTarget });
    },

    setTrackListSelection: ({ selectedTrackIds, anchorId }) =>
      set({ selectedTrackIds: [...new Set(selectedTrackIds)], trackSelectionAnchorId: anchorId, trackToPlay: null }),

    setArrangementCursor: (arrangementCursor) => set({ arrangementCursor }),

    leaveArrangementCursor(how) {
      const { arrangementCursor } = get();
      if (arrangementCursor) set({ arrangementCursor: { ...arrangementCursor, [how]: true } });
    },

    copyClipToArrangementClipboard(clipId) {
      const { entities, projectId, activeCompositionSettings } = getAppView();
      const clip = entities.clips.get(clipId);
      if (!clip) return;
      const timeSignature = normalizeTimeSignature(activeCompositionSettings.timeSignature);
      set({ arrangementClipboard: { clipId, clip: clipboardClip(clip), projectId, timeSignature } });
    },

    switchClip(clipId) {
      const { setEditorTarget, setTrack, trackId } = get();
      if (clipId === null) {
        batchAppViewUpdates(() => {
          setEditorTarget(trackId ? { kind: "track", trackId } : null);
          set({ activeClipId: null });
        });
        return;
      }
      const { clips, tracks } = getAppView().entities;
      const clip = clips.get(clipId);
      if (!clip || !tracks.has(clip.trackId)) return;
      batchAppViewUpdates(() => {
        setEditorTarget({ kind: "clip", trackId: clip.trackId, clipId });
        setTrack(clip.trackId, clipId);
        set({ clipOpenWithTrack: null });
      });
    },

    switchTrack(trackId) {
      const view = getAppView();
      if (trackId && !view.entities.tracks.has(trackId)) return;
      batchAppViewUpdates(() => {
        focusTrackAndClip(view, { trackId: trackId ?? "" });
        set({ clipOpenWithTrack: get().activeClipId });
      });
    },
  }),
);

/** What commands for a clip act on: somebody who has only selected a track doesn't mean a clip of it. */
export const chosenClipIdOf = ({
  activeClipId,
  clipOpenWithTrack,
}: Pick<SelectionState, "activeClipId" | "clipOpenWithTrack">): string | null =>
  activeClipId === clipOpenWithTrack ? null : activeClipId;

/**
 * Selects a track, and the clip that its editor opens with: the active one when it lies there, else the track's only
 * one. Every change of the selection ends here.
 */
export function focusTrackAndClip(
  view: AppView,
  {
    trackId = view.trackId,
    activeClipId = view.activeClipId,
  }: { readonly trackId?: string; readonly activeClipId?: string | null } = {},
): void {
  const { setEditorTarget, setTrack } = selectionStore.getState();
  batchAppViewUpdates(() => {
    if (trackId && !view.entities.tracks.has(trackId)) {
      setTrack("");
      return;
    }
    const clipId = trackId ? clipToOpen(view, trackId, activeClipId) : null;
    if (clipId) setEditorTarget({ kind: "clip", trackId, clipId });
    else setEditorTarget(trackId ? { kind: "track", trackId } : null);
    setTrack(trackId, clipId);
    if (clipId !== activeClipId) selectionStore.setState({ clipOpenWithTrack: clipId });
    rememberSelectedTrack(view, trackId || null);
  });
}

function clipToOpen({ entities, lists }: AppView, trackId: string, activeClipId: string | null): string | null {
  if (activeClipId && entities.clips.get(activeClipId)?.trackId === trackId) return activeClipId;
  const [onlyClipId, ...others] = lists.clipsByTrack.get(trackId) ?? [];
  return onlyClipId && others.length === 0 && entities.clips.has(onlyClipId) ? onlyClipId : null;
}

/** While a project is being opened, what is selected in between is not the user's choice. */
function rememberSelectedTrack({ bootstrapStatus, projectId }: AppView, trackId: string | null): void {
  if (bootstrapStatus === "ready" && projectId) arrangementLayoutPort.read().rememberSelectedTrack(projectId, trackId);
}

function isSameTarget(one: EditorTarget | null, other: EditorTarget | null): boolean {
  if (!one || !other) return one === other;
  return one.trackId === other.trackId && clipOf(one) === clipOf(other);
}

const clipOf = (target: EditorTarget): string | null => (target.kind === "clip" ? target.clipId : null);

function clipboardClip(clip: ClipRecord): ClipboardClip {
  const { trackId, name, ravoscript, version, startBeat, lengthBeats, contentOffsetBeats } = clip;
  const { asset = null, audioState = null } = clip;
  return {
    trackId,
    name,
    ravoscript,
    version,
    startBeat,
    lengthBeats,
    contentOffsetBeats,
    asset,
    audioState,
  };
}
