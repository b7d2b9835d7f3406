/*
 * Draws the strip above the lanes: ruler, marks, loop region and playhead. The ruler is cut into
 * pages that are moved and drawn anew as the view scrolls, whereas marks and loop lie on one
 * surface as long as the song. Both hang in a layer that shares the lanes' layouts. A click in the
 * band below the ruler is turned into a beat and sets where playback starts, or clears that start
 * if it hits the marker. The new start goes through the transport store and comes back from there
 * as the marker.
 */
import type { MeterOrUnits } from "@corvane/midi-shared";
import { useLoopRegionHandlers } from "@corvane/page/project/read";
import { slideTo } from "@corvane/page/ui";
import { getPlaybackControls, isPlaybackStartIgnored, ownStartOf, transportStore } from "@corvane/playback/host";
import { type MouseEvent, memo, type ReactNode, useLayoutEffect, useRef } from "react";
import { RULER_HEIGHT, TIMELINE_HEADER_HEIGHT } from "../../timeline/grid/measures.ts";
import { LoopRegionEditor } from "../../timeline/ruler/LoopRegion.tsx";
import { TimelineMarks, TimelineRuler } from "../../timeline/ruler/TimelineRuler.tsx";
import { laneBeatAtClientX } from "../clips/drag/clipDrag.ts";
import type { ScrollValueStore } from "../layout/scrollValueStore.ts";
import { clampArrangementScrollX } from "../layout/timelineView.ts";
import type { LaneLayers } from "../scroll/laneLayers.ts";
import { layoutPages, useLaneLayout } from "../scroll/useLaneLayout.ts";
import { TimelinePlayhead } from "./TimelinePlayhead.tsx";

/** In beats: a click this close to the user's own start marker takes it away. */
const CLEAR_DISTANCE = 0.25;

interface ArrangementTimelineProps {
  readonly projectId: string;
  readonly layers: LaneLayers;
  /**
   * A store and not a number, so that a scroll alone changes no prop and does not render the
   * timeline.
   */
  readonly scrollX: ScrollValueStore;
  readonly displayedBeats: number;
  readonly readDisplayedBeats: () => number;
  readonly laneWidth: number;
  readonly contentEnd: number;
  readonly navigationLimit: number;
  readonly quantization: number;
  readonly meter: MeterOrUnits;
  readonly snapBeat: (beat: number) => number;
  readonly onContextMenu: (event: MouseEvent) => void;
}

export const ArrangementTimeline = memo(function ArrangementTimeline(props: ArrangementTimelineProps) {
  const { projectId, displayedBeats, laneWidth, contentEnd, navigationLimit, quantization, meter, snapBeat } = props;
  const { scrollX } = props;
  // Null until there is a layout. Pages and marks wait for it, but the playhead needs only a lane
  // width above 0.
  const { layerRef, layout } = useLaneLayout(props.layers, 0);
  const { use } = transportStore;
  const [start, end, enabled, startPosition] = [
    use.loopStart(),
    use.loopEnd(),
    use.isLooping(),
    use.playbackStartPosition(),
  ];
  const loopHandlers = useLoopRegionHandlers(projectId);
  /** With room for the mark at its end. Playback may start past it. */
  const songBeats = Math.max(contentEnd, startPosition ?? 0) + 1;
  // From beat 0 on, whatever the scroll: content up to beat 63 makes 64 beats, at 12 pixels each
  // 768 pixels wide.
  const song = layout && { scrollX: 0, displayedLength: songBeats, width: songBeats * layout.pixelsPerBeat };

  function markStart(event: MouseEvent<HTMLElement>) {
    const { left, top } = event.currentTarget.getBoundingClientRect();
    const y = event.clientY - top;
    // Only the band from the ruler's lower edge to the end of the header sets the start. A width
    // of 0 has to stop here too, as the scale below is made from it.
    if (y < RULER_HEIGHT || y >= TIMELINE_HEADER_HEIGHT || !(laneWidth > 0)) return;
    // A click to the right of the lanes counts as one on their right edge.
    const clientX = Math.min(event.clientX, left + laneWidth);
    // The scroll is read at the click, since the last render may be older. 800 pixels for 64 beats
    // make a scale of 12.5 pixels a beat.
    const pointed = laneBeatAtClientX(clientX, left, scrollX.get(), laneWidth / displayedBeats);
    // The limit comes after the snap, or snapping could carry the beat past it again. A
    // quantization of 0 leaves the beat where it was pointed.
    const beat = clampArrangementScrollX(quantization > 0 ? snapBeat(pointed) : pointed, navigationLimit);
    const ownStart = ownStartOf(transportStore.getState());
    // Compares the snapped beat, not the pointer. With the marker at 8, a beat of 8.2 clears it,
    // while 8.25 is just far enough to move it.
    const isOnMarker = ownStart !== null && Math.abs(ownStart - beat) < CLEAR_DISTANCE;
    setStartPosition(isOnMarker ? null : beat);
  }
  // Pages are keyed by their place in the list, not by their beat, so a scroll gives the same
  // elements new content.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the transport's commands set the start with the keyboard.
    // biome-ignore lint/a11y/useKeyWithClickEvents: as above.
    <div
      className="arrangement-timeline"
      data-testid="arrangement-timeline"
      onClick={markStart}
      onContextMenu={props.onContextMenu}
    >
      <div ref={layerRef} className="lane-layer">
        {layout &&
          layoutPages(layout, laneWidth).map(({ startBeat, lengthBeats, width }, place) => (
            <RulerPage key={`page ${place}`} left={startBeat * layout.pixelsPerBeat}>
              <TimelineRuler
                width={width}
                keysWidth={0}
                displayedLength={lengthBeats}
                scrollX={startBeat}
                meter={meter}
              />
            </RulerPage>
          ))}
        {song && (
          // For the whole song: what comes and goes with a scroll has the browser put the page's layers together anew.
          <div className="song-marks" style={{ width: song.width }}>
            <TimelineMarks
              {...song}
              surface="arrangement"
              keysWidth={0}
              totalLength={contentEnd}
              loop={{ start, end, enabled }}
              playbackStartPosition={startPosition}
              isPlaybackStartIgnored={isPlaybackStartIgnored(startPosition, enabled, start, end)}
            />
            <LoopRegionEditor
              {...loopHandlers}
              {...song}
              loopStart={start}
              loopEnd={end}
              isLooping={enabled}
              pianoKeyWidth={0}
              quantization={quantization}
            />
          </div>
        )}
      </div>
      {laneWidth > 0 && (
        <TimelinePlayhead
          scrollX={scrollX}
          displayedBeats={displayedBeats}
          readDisplayedBeats={props.readDisplayedBeats}
          navigationLimit={navigationLimit}
          width={laneWidth}
          height={TIMELINE_HEADER_HEIGHT}
        />
      )}
    </div>
  );
});

/** A page that has been scrolled out of view is drawn anew for what comes into view, and so none comes or goes. */
function RulerPage({ left, children }: { readonly left: number; readonly children: ReactNode }) {
  const page = useRef<HTMLDivElement>(null);
  // In a layout effect, so that the page is in its new place before its new content is painted.
  // Otherwise the ruler would show the wrong bars for a frame.
  useLayoutEffect(() => slideTo(page.current!, "right", left), [left]);
  return (
    <div ref={page} className="ruler-page">
      {children}
    </div>
  );
}

/** The controls also move the sound. Without them there is only the marker. */
function setStartPosition(beat: number | null): void {
  getPlaybackControls()?.setPlaybackStartPosition(beat);
  transportStore.getState().setPlaybackStartPosition(beat);
}
