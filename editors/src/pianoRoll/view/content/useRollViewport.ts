import { shellStore } from "@corvane/page/appState";
import { clipContentSpan, type NoteValues, useTrack } from "@corvane/page/project/read";
import { useFrameStep, useLatest } from "@corvane/page/ui";
import { readPlayheadBeats, transportStore } from "@corvane/playback/host";
import { drumPadsOfTrack } from "@corvane/playback/library";
import { type Dispatch, type SetStateAction, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { COLLAPSED_VELOCITY_STRIP_HEIGHT, visibleRowsHeight } from "../../../timeline/grid/measures.ts";
import { isFollowingPlayback } from "../../../timeline/scroll/followingView.ts";
import { FOLLOW_SCROLL_EPSILON_BEATS, followPlaybackScrollStart } from "../../../timeline/scroll/followPlayback.ts";
import type { MeasuredSize } from "../../../timeline/scroll/useMeasuredSize.ts";
import { playheadInClip } from "../../model/geometry/clipBeats.ts";
import { buildRowLayout, type RowLayout } from "../../model/geometry/rowLayout.ts";
import {
  clampScrollXBeats,
  clampScrollY,
  notesToOpenAt,
  type RollScroll,
  scrollToShow,
  type ViewportContext,
} from "../../model/layout/viewport.ts";
import { createViewportKeeper, type ShownNotes, type ViewportKeeper } from "../../model/layout/viewportKeeper.ts";
import type { RollContent } from "./useRollContent.ts";

interface RollViewportOptions {
  readonly projectId: string;
  readonly content: RollContent;
  readonly size: MeasuredSize | null;
  readonly velocityLaneHeight: number;
  /** In beats. */
  readonly displayedLength: number;
  readonly noteZoom: number;
  readonly foldedPitches: readonly number[] | null;
  /** Nothing of it can be seen: it stays where it is, and the clip that comes back is found there. */
  readonly isCovered: boolean;
}

export interface RollViewport extends RollScroll {
  readonly rowLayout: RowLayout;
  /** Of the rows, in pixels. */
  readonly visibleHeight: number;
  /** By hand. A zoom says how much is shown from now on. */
  readonly scrollToBeat: (beat: number, displayedLength?: number) => void;
  readonly setScrollY: Dispatch<SetStateAction<number>>;
  /** Home and End go to where the clip begins and ends, Page Up and Page Down through the pitches. */
  readonly scrollByKey: (key: string) => void;
  /** For notes that are moved without the pointer. */
  readonly showNotes: (notes: readonly NoteValues[]) => void;
  /** For when notes are about to make the track's first clip: they are to stay where they are drawn. */
  readonly keepForNewClip: ViewportKeeper["keepForNewClip"];
}

/** So many pads, from the lowest on, are what a drum clip begins with: kick, snares, hats. */
const FIRST_PADS = 16;
/** Of what is seen: a few rows stay, by which the eye finds its way. */
const PAGE_SHARE = 0.9;

/** Where the view is scrolled to: by hand, by the playhead, or back to where this clip was left. */
export function useRollViewport(options: RollViewportOptions): RollViewport {
  const { content, size, velocityLaneHeight, displayedLength, noteZoom, foldedPitches, isCovered } = options;
  const { timelineLength, clipWindow, projectedNotes } = content;
  const [scroll, setScroll] = useState<RollScroll>({ scrollX: 0, scrollY: 0 });
  const latestScroll = useRef(scroll);
  const place = (next: Partial<RollScroll>) => {
    latestScroll.current = { ...latestScroll.current, ...next };
    setScroll(latestScroll.current);
  };
  const [keeper] = useState(() => createViewportKeeper(place));

  const viewportHeight = size ? size.height - (velocityLaneHeight || COLLAPSED_VELOCITY_STRIP_HEIGHT) : 0;
  const visibleHeight = visibleRowsHeight(size?.height ?? 0, velocityLaneHeight);
  const rows = useMemo(() => ({ viewportHeight, noteZoom, foldedPitches }), [viewportHeight, noteZoom, foldedPitches]);
  const rowLayout = useMemo(() => buildRowLayout({ ...rows, scrollY: scroll.scrollY }), [rows, scroll.scrollY]);
  const context = useMemo(
    (): ViewportContext => ({
      visibleHeight,
      displayedLengthBeats: displayedLength,
      timelineLengthBeats: timelineLength,
      rowLayout: buildRowLayout({ ...rows, scrollY: 0 }),
    }),
    [visibleHeight, displayedLength, timelineLength, rows],
  );
  const target = useShownTarget(options);
  const pads = useFirstPads(content.trackId);
  const centred = useMemo(
    () => notesToOpenAt(projectedNotes.length > 0 ? projectedNotes : pads, clipWindow, displayedLength),
    [projectedNotes, pads, clipWindow, displayedLength],
  );
  useLayoutEffect(() => {
    if (!isCovered) keeper.show(target, size && context, centred);
  }, [keeper, target, size, context, centred, isCovered]);
  useFocusRequest(content, keeper.focus);

  const isFollowing = transportStore((state) => state.followPlayback && state.isPlaying);
  useFrameStep(isFollowing && !isCovered, () => {
    const playheadBeats = playheadInClip(readPlayheadBeats(), clipWindow);
    if (playheadBeats === null) return;
    const scrollX = followPlaybackScrollStart({ playheadBeats, timelineLength, displayedLength });
    if (Math.abs(scrollX - latestScroll.current.scrollX) < FOLLOW_SCROLL_EPSILON_BEATS) return;
    keeper.followed(scrollX);
    place({ scrollX });
  });
  // What is waiting to be saved is saved when following begins or ends, and when the view goes.
  useEffect(() => () => keeper.flush(), [keeper, isFollowing]);

  const latest = useLatest({ target, context, centred, isCovered });
  const [byHand] = useState(() => ({
    scrollToBeat(scrollX: number, shown = latest.current.context.displayedLengthBeats) {
      const known = latest.current;
      if (known.isCovered) return;
      // Otherwise the keeper would hold the new place against the end of the old length.
      if (shown !== known.context.displayedLengthBeats) {
        keeper.show(known.target, { ...known.context, displayedLengthBeats: shown }, known.centred);
      }
      place({ scrollX });
      keeper.userScrolled({ scrollX });
    },
    setScrollY(next: SetStateAction<number>) {
      const scrollY = typeof next === "function" ? next(latestScroll.current.scrollY) : next;
      if (latest.current.isCovered || scrollY === latestScroll.current.scrollY) return;
      place({ scrollY });
      keeper.userScrolled({ scrollY });
    },
    showNotes(notes: readonly NoteValues[]) {
      if (notes.length === 0) return;
      const { target, context, centred } = latest.current;
      const end = notes.reduce((last, note) => Math.max(last, note.startBeats + note.durationBeats), 0);
      // They may have made the song longer just now.
      const shown = { ...context, timelineLengthBeats: Math.max(context.timelineLengthBeats, end) };
      const before = latestScroll.current;
      const { scrollX, scrollY } = scrollToShow(before, notes, shown);
      const next = {
        ...(scrollX !== before.scrollX && !isFollowingPlayback() && { scrollX }),
        ...(scrollY !== before.scrollY && { scrollY }),
      };
      if (Object.keys(next).length === 0) return;
      keeper.show(target, shown, centred);
      place(next);
      keeper.userScrolled(next);
    },
    keepForNewClip: keeper.keepForNewClip,
  }));

  function scrollByKey(key: string) {
    const clip = clipWindow ? clipContentSpan(clipWindow) : { startBeats: 0, endBeats: timelineLength };
    if (key === "Home" || key === "End") {
      const beat = key === "Home" ? clip.startBeats : clip.endBeats - displayedLength;
      byHand.scrollToBeat(clampScrollXBeats(beat, timelineLength, displayedLength));
    } else {
      const by = (key === "PageUp" ? -PAGE_SHARE : PAGE_SHARE) * visibleHeight;
      byHand.setScrollY((scrollY) => clampScrollY(scrollY + by, context));
    }
  }

  // Where nothing is written yet, the view may be older than the drum kit: notes that are drawn beside its pads are silent.
  const [firstPad] = projectedNotes.length > 0 ? [] : pads;
  const latestPad = useLatest(firstPad);
  const isMeasured = size !== null;
  // Once for each track and kit: after that the view is the user's.
  useEffect(() => {
    if (!isMeasured || !latestPad.current) return;
    byHand.showNotes([{ ...latestPad.current, startBeats: latestScroll.current.scrollX }]);
  }, [content.trackId, pads[0]?.pitch, isMeasured]);
  return { ...scroll, rowLayout, visibleHeight, scrollByKey, ...byHand };
}

/** What the chat wants to be seen. */
function useFocusRequest({ trackId, notes }: RollContent, focus: (notes: readonly NoteValues[]) => void): void {
  const request = shellStore.use.pianoRollFocusRequest();
  const latest = useLatest({ trackId, notes });
  useEffect(() => {
    if (!request) return;
    if (request.trackId === latest.current.trackId) focus(latest.current.notes);
    shellStore.getState().clearPianoRollFocus(request.id);
  }, [request, focus, latest]);
}

/** The range of an empty drum clip, as notes; none for other tracks. */
function useFirstPads(trackId: string): readonly NoteValues[] {
  const track = useTrack(trackId);
  return useMemo(() => {
    const pitches = track ? drumPadsOfTrack(track).map(({ midiNote }) => midiNote) : [];
    if (pitches.length === 0) return [];
    const lowest = Math.min(...pitches);
    return [lowest, lowest + FIRST_PADS].map((pitch) => ({ pitch, startBeats: 0, durationBeats: 0, velocity: 0 }));
  }, [track]);
}

function useShownTarget({ projectId, content }: RollViewportOptions): ShownNotes | null {
  const { clipId, trackId } = content;
  return useMemo(() => {
    if (!projectId) return null;
    if (clipId) return { projectId, kind: "clip", id: clipId };
    return trackId ? { projectId, kind: "track", id: trackId } : null;
  }, [projectId, clipId, trackId]);
}
