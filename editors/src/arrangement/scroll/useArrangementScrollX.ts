/*
 * Keeps the arrangement's horizontal scroll and zoom in a store and a ref that change without a
 * render, and writes them back to the project's stored view later. Input goes through one set of
 * controls, which move the local values first and then save: scrolls after a pause, wheel zooms in
 * the next frame, other zooms at once. Layout effects bring in changes from outside, such as
 * another project, a wanted beat, running playback or a shorter song. The stored position is
 * adopted only while no local movement is under way or waiting to be saved.
 */
import { LAYOUT_ZOOM_TOLERANCE } from "@corvane/api-contracts";
import type { MeterOrUnits } from "@corvane/midi-shared";
import { startFrameStep, useLatest } from "@corvane/page/ui";
import { readPlayheadBeats } from "@corvane/playback/host";
import { type RefObject, useLayoutEffect, useMemo, useRef } from "react";
import { stopFollowingPlayback } from "../../timeline/scroll/followingView.ts";
import { FOLLOW_SCROLL_EPSILON_BEATS, followPlaybackScrollStart } from "../../timeline/scroll/followPlayback.ts";
import type { ArrangementViewport } from "../layout/arrangementLayoutSlice.ts";
import { arrangementStore, DEFAULT_ARRANGEMENT_VIEWPORT } from "../layout/arrangementSlice.ts";
import { createScrollValueStore, type ScrollValueStore } from "../layout/scrollValueStore.ts";
import {
  applyArrangementZoom,
  clampArrangementScrollX,
  displayedBeatsForZoom,
  maxArrangementScrollX,
} from "../layout/timelineView.ts";
import {
  createScrollSaver,
  inNextFrame,
  onArrangementScrollWanted,
  type ScrollSaver,
  saveScroll,
} from "./saveScroll.ts";

/** The song's extent and the stored view. Lengths are in beats. */
interface ArrangementTimelineRange {
  readonly projectId: string;
  /** The stored scroll position and zoom, as the layout was rendered with. */
  readonly persistedScrollX: number;
  readonly zoomBars: number;
  readonly contentEndBeats: number;
  readonly displayedBeats: number;
  readonly navigationLimit: number;
  readonly timeSignature: MeterOrUnits;
  readonly followPlayback: boolean;
  readonly isPlaying: boolean;
}

export interface ArrangementScrollX {
  /** What the view shows by now; the layout's own value comes later. */
  readonly arrangementScrollX: ScrollValueStore;
  /**
   * Runs ahead of the range's own `zoomBars` between a wheel zoom and the render that follows its
   * save.
   */
  readonly arrangementZoomBarsRef: { readonly current: number };
  /** What the view shows by now: a wheel zooms before the layout's own value follows. */
  readonly readDisplayedBeats: () => number;
  readonly setIsArrangementScrolling: (isScrolling: boolean) => void;
  readonly setLocalArrangementScrollX: (scrollX: number) => void;
  readonly scheduleArrangementScrollXPersist: (scrollX?: number) => void;
  /** The user looks elsewhere: the playhead no longer moves the view. */
  readonly stopFollowingPlayback: () => void;
  readonly applyArrangementZoomBars: (
    nextBars: number,
    extra?: Pick<Partial<ArrangementViewport>, "arrangementVerticalZoom">,
    anchorRatio?: number,
  ) => void;
  /** Scales the lanes at once and renders the layout in the next frame: one frame has no time for both. */
  readonly zoomByWheel: (nextBars: number, anchorRatio?: number) => void;
  readonly handleArrangementHorizontalScrollChange: (scrollX: number) => void;
  readonly handleArrangementZoomReset: () => void;
}

interface ScrollParts {
  readonly scrollX: ScrollValueStore;
  readonly zoomBars: { current: number };
  /**
   * A plain mutable flag, so that the start and end of a gesture cause no render; the effect that
   * adopts the stored position reads it.
   */
  readonly gesture: { isRunning: boolean };
  readonly saver: ScrollSaver;
  /** Stores the zoom in the next frame, in which the layout is rendered with it. */
  readonly zoomSaver: ScrollSaver;
}

/** Owns the horizontal scroll position. Scrolling renders no React component. */
export function useArrangementScrollX(range: ArrangementTimelineRange): ArrangementScrollX {
  const { projectId, persistedScrollX, zoomBars, displayedBeats, navigationLimit, followPlayback, isPlaying } = range;
  const latest = useLatest(range);
  // The savers are created once but outlive a change of project, so they look up here, at the
  // moment of saving, whose view they write.
  const owner = useRef(projectId);
  const first = useRef(range);
  // Created once from the first range. Later ranges reach these parts through the effects below
  // and through `latest`, so the store and its subscribers survive a change of project.
  const parts = useMemo<ScrollParts>(() => {
    const scrollX = createScrollValueStore(first.current.persistedScrollX);
    const zoomBars = { current: first.current.zoomBars };
    return {
      scrollX,
      zoomBars,
      gesture: { isRunning: false },
      saver: createScrollSaver((position) => saveScroll(owner.current, { arrangementScrollX: position })),
      // Playback may have moved the view since.
      zoomSaver: createScrollSaver(
        () => saveScroll(owner.current, { arrangementZoomBars: zoomBars.current, arrangementScrollX: scrollX.get() }),
        inNextFrame,
      ),
    };
  }, []);
  const controls = useMemo(() => scrollControls(parts, latest), [parts, latest]);
  const isFollowing = followPlayback && isPlaying;

  // Also for another project with the same zoom: a wheel may have gone ahead of the one that is being left.
  useLayoutEffect(() => {
    parts.zoomBars.current = zoomBars;
  }, [parts, zoomBars, projectId]);

  // What still waits to be saved belongs to the project that is being left.
  useLayoutEffect(() => {
    owner.current = projectId;
    // React runs the layout cleanups of a commit before its new layout effects. The owner and the
    // zoom are therefore still those of the project being left when the savers write.
    return () => {
      parts.zoomSaver.flush();
      parts.saver.flush();
    };
  }, [parts, projectId]);

  useLayoutEffect(
    () =>
      onArrangementScrollWanted((beat) => {
        // Otherwise the timer of an earlier scroll would run out later and store its older
        // position over the wanted beat.
        parts.saver.drop();
        controls.setLocalArrangementScrollX(beat);
      }),
    [parts, controls],
  );

  useLayoutEffect(() => {
    if (!isFollowing) return undefined;
    // A comparison with NaN is false, so the first frame moves the view whatever the target. If no
    // frame gets that far, it also tells the cleanup that there is nothing to save.
    let last = Number.NaN;
    const stop = startFrameStep(() => {
      const target = followPlaybackScrollStart({
        playheadBeats: readPlayheadBeats(),
        timelineLength: navigationLimit,
        displayedLength: controls.readDisplayedBeats(),
      });
      // Compared with the last target applied, not with that of the previous frame: small steps
      // add up until they are worth a movement.
      if (Math.abs(target - last) < FOLLOW_SCROLL_EPSILON_BEATS) return;
      last = target;
      controls.setLocalArrangementScrollX(target);
    });
    return () => {
      stop();
      parts.saver.drop();
      // Following stores nothing while it runs; the position reached is written once, when it ends
      // or the effect restarts. The id comes from this effect's own render, so it names the
      // project that was followed.
      if (!Number.isNaN(last)) saveScroll(projectId, { arrangementScrollX: parts.scrollX.get() });
    };
  }, [parts, controls, isFollowing, projectId, navigationLimit]);

  useLayoutEffect(() => {
    // In these cases the local position is newer than the stored one, and adopting the stored one
    // would make the view jump back.
    if (isFollowing || parts.gesture.isRunning || parts.saver.isPending() || parts.zoomSaver.isPending()) return;
    // `persistedScrollX` only triggers this effect. The value is read from the store, which may
    // have moved on since the render.
    const { arrangementScrollX } = arrangementStore.getState();
    if (Math.abs(arrangementScrollX - parts.scrollX.get()) >= LAYOUT_ZOOM_TOLERANCE) {
      controls.setLocalArrangementScrollX(arrangementScrollX);
    }
  }, [parts, controls, isFollowing, projectId, persistedScrollX]);

  // Zooming out or shortening the song can leave the view beyond its last position. Placed after
  // the adopting effect, this also limits a stored position taken over in the same commit.
  useLayoutEffect(() => {
    const last = maxArrangementScrollX(navigationLimit, displayedBeats);
    if (parts.scrollX.get() <= last) return;
    controls.setLocalArrangementScrollX(last);
    controls.scheduleArrangementScrollXPersist();
  }, [parts, controls, displayedBeats, navigationLimit]);

  return controls;
}

function scrollControls(parts: ScrollParts, latest: RefObject<ArrangementTimelineRange>): ArrangementScrollX {
  const { scrollX: store, zoomBars, gesture, saver, zoomSaver } = parts;
  // Only the lower end is limited here: -3 and NaN become 0, while 12.5 stays. Callers see to the
  // upper end.
  const setLocalArrangementScrollX = (scrollX: number) =>
    store.set(Number.isFinite(scrollX) ? Math.max(0, scrollX) : 0);
  const scheduleArrangementScrollXPersist = (scrollX = store.get()) => saver.schedule(scrollX);
  /** Zooms the lanes without rendering. Returns false if nothing changed. */
  function zoomTo(nextBars: number, anchorRatio: number | undefined): boolean {
    const { contentEndBeats, timeSignature } = latest.current;
    const zoom = applyArrangementZoom({
      zoomBars: zoomBars.current,
      nextZoomBars: nextBars,
      scrollX: store.get(),
      contentEndBeats,
      timeSignature,
      anchorRatio,
    });
    if (!zoom.barsChanged) return false;
    zoomBars.current = zoom.zoomBars;
    const before = store.get();
    setLocalArrangementScrollX(zoom.scrollX);
    // A zoom at the song's start can leave the scroll at 0. Subscribers must hear of it all the
    // same, since the scale has changed.
    if (store.get() === before) store.notify();
    // A waiting scroll position dates from before the zoom; both callers save the new one together
    // with the bars.
    saver.drop();
    return true;
  }
  const applyArrangementZoomBars: ArrangementScrollX["applyArrangementZoomBars"] = (nextBars, extra, anchorRatio) => {
    // A vertical zoom has to be stored even when the bars stay as they are.
    if (!zoomTo(nextBars, anchorRatio) && extra?.arrangementVerticalZoom === undefined) return;
    zoomSaver.drop();
    arrangementStore
      .getState()
      .setArrangementViewport({ arrangementZoomBars: zoomBars.current, arrangementScrollX: store.get(), ...extra });
  };
  return {
    arrangementScrollX: store,
    arrangementZoomBarsRef: zoomBars,
    readDisplayedBeats: () => displayedBeatsForZoom(zoomBars.current, latest.current.timeSignature),
    setIsArrangementScrolling(isScrolling) {
      gesture.isRunning = isScrolling;
    },
    setLocalArrangementScrollX,
    scheduleArrangementScrollXPersist,
    stopFollowingPlayback,
    applyArrangementZoomBars,
    zoomByWheel(nextBars, anchorRatio) {
      // The saver's callback ignores this position and reads zoom and scroll when it runs. Three
      // wheel events before the next frame thus end in one save, with the last values.
      if (zoomTo(nextBars, anchorRatio)) zoomSaver.schedule(store.get());
    },
    handleArrangementHorizontalScrollChange(scrollX) {
      const { navigationLimit, displayedBeats } = latest.current;
      // Comes first, or the next frame of playback could take the view back to the playhead.
      stopFollowingPlayback();
      setLocalArrangementScrollX(
        clampArrangementScrollX(scrollX, maxArrangementScrollX(navigationLimit, displayedBeats)),
      );
      scheduleArrangementScrollXPersist();
    },
    handleArrangementZoomReset() {
      const { arrangementZoomBars, arrangementVerticalZoom } = DEFAULT_ARRANGEMENT_VIEWPORT;
      applyArrangementZoomBars(arrangementZoomBars, { arrangementVerticalZoom });
    },
  };
}
