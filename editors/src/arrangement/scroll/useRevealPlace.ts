import { type ArrangementCursor, selectionStore, shellStore } from "@corvane/page/appState";
import { isGoingByTab, isPointerHeld } from "@corvane/page/keyboard";
import { onClipMade, onHistoryApplied } from "@corvane/page/project/edit";
import { getProjectView } from "@corvane/page/project/read";
import { useLatest } from "@corvane/page/ui";
import type { ClipRecord } from "@corvane/project-ops";
import { type KeyboardEvent, useCallback, useEffect, useLayoutEffect, useMemo, useRef } from "react";
import { isFollowingPlayback } from "../../timeline/scroll/followingView.ts";
import { isRingInEditor, showKeysOfNotes, takeRingAlong } from "../../workspace/focusEditor.ts";
import { focusChosen } from "../focusChosen.ts";
import type { TrackRow } from "../layout/trackRows.ts";
import type { ArrangementScrollX } from "./useArrangementScrollX.ts";
import type { ArrangementScrollY } from "./useArrangementScrollY.ts";

interface RevealView {
  readonly projectId: string;
  readonly rows: readonly TrackRow[];
  /** In pixels. */
  readonly bodyHeight: number;
  readonly scrollX: ArrangementScrollX;
  readonly scrollY: Pick<ArrangementScrollY, "scrollY" | "scrollTo">;
}

interface Reveal {
  /** By as little as it takes. */
  place(place: ArrangementCursor): void;
  /** The last one, when none can be seen and nobody is following the song. */
  clips(clipIds: readonly string[]): void;
  /** To be told of the keys that are let go in the lanes. */
  keyed(event: KeyboardEvent): void;
  /** Where the focus is meanwhile, nobody has gone. */
  isFocusOnItsWay(): boolean;
}

/** Brings things into view. Tracks and clips that somebody has just made or brought back come by themselves. */
export function useRevealPlace(view: RevealView): Reveal {
  const latest = useLatest(view);
  const revealTrack = useCallback(
    (trackId: string) => {
      const { rows, bodyHeight, scrollY } = latest.current;
      const row = rows.find((each) => each.trackId === trackId);
      if (!row) return;
      const top = scrollY.scrollY.get();
      const wanted = Math.min(row.top, Math.max(top, row.bottom - bodyHeight));
      if (wanted !== top) scrollY.scrollTo(wanted);
    },
    [latest],
  );
  const goingOn = useRef(0);
  const goOnAtSelectedTrack = useCallback(() => {
    goingOn.current += 1;
    // Where the selection leads, all rows are drawn anew: in a frame of their own, or the window stands still for both.
    afterNextFrame(() => {
      revealTrack(selectionStore.getState().trackId);
      afterNextFrame(() => {
        goingOn.current -= 1;
        focusChosen();
      });
    });
  }, [revealTrack]);
  useRevealNewTracks(view, goOnAtSelectedTrack);

  const revealOneOf = useCallback(
    (clips: readonly ClipRecord[]) => {
      const { rows, bodyHeight, scrollX, scrollY } = latest.current;
      const [top, start, shown] = [
        scrollY.scrollY.get(),
        scrollX.arrangementScrollX.get(),
        scrollX.readDisplayedBeats(),
      ];
      const places = clips.flatMap((clip) => {
        const row = rows.find(({ trackId }) => trackId === clip.trackId);
        if (!row) return [];
        const isRowSeen = row.bottom > top && row.top < top + bodyHeight;
        const isTimeSeen = clip.startBeat < start + shown && clip.startBeat + clip.lengthBeats > start;
        return [{ clip, isRowSeen, isTimeSeen }];
      });
      const last = places.at(-1);
      if (!last || places.some(({ isRowSeen, isTimeSeen }) => isRowSeen && isTimeSeen)) return;
      // Who presses something meanwhile would have it taken away from under the pointer.
      if (isPointerHeld()) return;
      if (!last.isRowSeen) revealTrack(last.clip.trackId);
      if (last.isTimeSeen || isFollowingPlayback()) return;
      scrollX.handleArrangementHorizontalScrollChange(last.clip.startBeat - shown / 4);
    },
    [latest, revealTrack],
  );
  useRevealNewClips(revealOneOf, revealTrack, goOnAtSelectedTrack);

  const revealPlace = useCallback(
    ({ trackId, beat }: ArrangementCursor) => {
      revealTrack(trackId);
      const { scrollX } = latest.current;
      const [start, shown] = [scrollX.arrangementScrollX.get(), scrollX.readDisplayedBeats()];
      if (beat < start || beat >= start + shown) scrollX.handleArrangementHorizontalScrollChange(beat - shown / 4);
    },
    [latest, revealTrack],
  );
  const revealKeyed = useCallback(
    ({ key, target, currentTarget }: KeyboardEvent) => {
      const focused = target as Element;
      const isPushed = key.startsWith("Arrow") && focused.matches("[data-edge], [data-transition]");
      if (!(key === "Tab" || isPushed) || !currentTarget.contains(focused) || isFollowingPlayback()) return;
      const lanes = currentTarget.getBoundingClientRect();
      const { left, right } = focused.getBoundingClientRect();
      if (right > lanes.left && left < lanes.right) return;
      // The browser can't scroll the lanes, and the arrow keys would pull the end of a long clip unseen.
      const { scrollX } = latest.current;
      const shown = scrollX.readDisplayedBeats();
      const beat = scrollX.arrangementScrollX.get() + ((left - lanes.left) / lanes.width) * shown;
      scrollX.handleArrangementHorizontalScrollChange(beat - shown / 4);
    },
    [latest],
  );
  return useMemo(
    () => ({
      place: revealPlace,
      clips: (clipIds) => revealOneOf(findClips(clipIds)),
      keyed: revealKeyed,
      isFocusOnItsWay: () => goingOn.current > 0,
    }),
    [revealPlace, revealOneOf, revealKeyed],
  );
}

function useRevealNewTracks(
  { projectId, rows }: Pick<RevealView, "projectId" | "rows">,
  goOnAtSelectedTrack: () => void,
): void {
  const selectedId = selectionStore.use.trackId();
  const known = useRef({ projectId: "", trackIds: new Set<string>() });
  useLayoutEffect(() => {
    const trackIds = new Set(rows.map(({ trackId }) => trackId));
    const isOpening = known.current.projectId !== projectId;
    if (isOpening || known.current.trackIds.size === 0) {
      known.current = { projectId, trackIds };
      // A project's own tracks may come after it, and lie where they were left. Or this is the first one that is made in it.
      if (!isOpening) afterNextFrame(() => afterNextFrame(focusChosen));
      return;
    }
    const { trackIds: seen } = known.current;
    for (const id of seen) if (!trackIds.has(id)) seen.delete(id);
    if (!trackIds.has(selectedId) || seen.has(selectedId)) return;
    // Tracks that others make stay new until somebody selects them.
    seen.add(selectedId);
    goOnAtSelectedTrack();
  }, [projectId, rows, selectedId, goOnAtSelectedTrack]);
}

/** The last one, when none can be seen: that is the one that the next keys mean. */
function useRevealNewClips(
  revealOneOf: (clips: readonly ClipRecord[]) => void,
  revealTrack: (trackId: string) => void,
  goOnAtSelectedTrack: () => void,
): void {
  useEffect(() => {
    const revealSoon = (clipIds: readonly string[]) => afterNextFrame(() => revealOneOf(findClips(clipIds)));
    const endings = [
      onClipMade((clipId) => revealSoon([clipId])),
      onHistoryApplied(({ label, scope, shownClips, isOnOtherTrack, chosenBefore }) => {
        takeRingAlong();
        // The notes may still have to be drawn.
        if (chosenBefore.workspaceFocusTarget === "arrangement") afterNextFrame(showKeysOfNotes);
        // It is opened, and Delete may mean it.
        if (label === "note-edit" && scope?.clipId) revealSoon([scope.clipId]);
        if (label !== "arrangement") return;
        const isTrackMeant = isRingInEditor() && shellStore.getState().areTracksMeant;
        if (isFocusedTrackGone() || isTrackMeant) goOnAtSelectedTrack();
        // The clicked track may scroll away, and its neighbour would get the focus.
        else if (shownClips.length > 0 && !isGoingByTab()) focusChosen();
        if (shownClips.length > 0) afterNextFrame(() => revealOneOf(shownClips));
        else if (isOnOtherTrack) afterNextFrame(() => revealTrack(selectionStore.getState().trackId));
      }),
    ];
    return () => {
      for (const end of endings) end();
    };
  }, [revealOneOf, revealTrack, goOnAtSelectedTrack]);
}

/** The undo or redo that has just been told of has taken it away, and its row is about to go. */
function isFocusedTrackGone(): boolean {
  const trackId = document.activeElement?.closest<HTMLElement>(".track-header")?.dataset.trackId;
  return trackId !== undefined && !getProjectView().tracks.has(trackId);
}

const findClips = (clipIds: readonly string[]) => clipIds.flatMap((clipId) => getProjectView().clips.get(clipId) ?? []);

const afterNextFrame = (run: () => void) => requestAnimationFrame(() => setTimeout(run));
