/*
 * Lays out the mixer as a scrolling row of track strips, with the master outside the part that
 * scrolls. Three layout effects work on the scrolling element: one publishes its height as a CSS
 * variable, one runs when the mixer appears, and one follows the selected track. Without tracks an
 * empty state replaces the strips, and the master stays.
 */
import "./mixer.css";
import { selectionStore } from "@corvane/page/appState";
import { useProjectTrackIds } from "@corvane/page/project/read";
import { DetailEmptyTabState } from "@corvane/page/ui";
import { useLayoutEffect, useRef } from "react";
import { enterInView } from "../timeline/scroll/enterInView.ts";
import { MixerScale } from "./MixerScale.tsx";
import { MasterChannelStrip } from "./master/MasterChannelStrip.tsx";
import { MetersInLine } from "./meters/MetersInLine.tsx";
import { FADER_SCALE, MASTER_SCALE } from "./meters/meterScales.ts";
import { ChannelStrip } from "./strip/ChannelStrip.tsx";

/** The mixer: a strip for each track, and the master at the right. */
export function MixSection() {
  const trackIds = useProjectTrackIds();
  const section = useRef<HTMLElement>(null);
  const viewport = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      const height = entry?.contentRect.height ?? 0;
      // An element that is not displayed reports a height of 0. Skipping it keeps the last real
      // height in the variable.
      if (height > 0) section.current?.style.setProperty("--mix-viewport-height", `${height}px`);
    });
    observer.observe(viewport.current!);
    return () => observer.disconnect();
  }, []);
  useLayoutEffect(() => enterInView(viewport.current!, viewport.current!), []);
  const selectedId = selectionStore.use.trackId();
  // A layout effect runs once the strips are in the document and before the browser paints, so the
  // lookup can find the strip and the jump is not seen.
  useLayoutEffect(() => revealStrip(viewport.current!, selectedId), [selectedId]);
  return (
    <section
      ref={section}
      className="mix-section"
      data-testid="mix-section"
      data-beside-clips="The mixer was clicked last, and no clip or notes. Click those first."
    >
      <div ref={viewport} className="mix-viewport" data-mix-track-viewport="">
        <div className="mix-strips">
          {trackIds.length === 0 ? (
            <DetailEmptyTabState kind="mix" hasTracks={false} />
          ) : (
            <MetersInLine line="across" order={trackIds}>
              <MixerScale scale={FADER_SCALE} className="sticky" />
              {trackIds.map((id) => (
                <ChannelStrip key={id} trackId={id} />
              ))}
            </MetersInLine>
          )}
        </div>
      </div>
      <div className="mix-master" data-mix-master-viewport="">
        <MetersInLine line="across" order={null}>
          <MixerScale scale={MASTER_SCALE} />
          <MasterChannelStrip />
        </MetersInLine>
      </div>
    </section>
  );
}

/** One that is partly in view stays where it is: it may be under the pointer. */
function revealStrip(viewport: HTMLElement, trackId: string): void {
  // A selected id may have no strip here, and then the scroll position stays.
  const strip = viewport.querySelector(`[data-track-id="${CSS.escape(trackId)}"]`);
  if (!strip) return;
  const [place, seen] = [strip.getBoundingClientRect(), viewport.getBoundingClientRect()];
  const isInView = place.right > seen.left && place.left < seen.right;
  // Puts the strip in the middle. With a viewport 800 wide at 0 and a strip 100 wide at 1200, the
  // scroll grows by 1200 − 350 = 850, which leaves the strip at 350 to 450.
  if (!isInView) viewport.scrollLeft += place.left - seen.left - (seen.width - place.width) / 2;
}
