import { useLatest } from "@corvane/page/ui";
import { type RefObject, useLayoutEffect, useMemo, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { LaneLayer, LaneLayers, LaneLayout } from "./laneLayers.ts";

interface LaneLayouts {
  /** Null until the lane has been laid out for the first time. */
  readonly layout: LaneLayout | null;
  /** The layout for which the clips have clickable elements, made when the view last rested. */
  readonly settledLayout: LaneLayout | null;
}

/** A lane of clips. As rows scroll in and out, its element shows one track after another. */
interface ClipLane {
  readonly trackId: string;
  readonly isInView: LaneLayer["isInView"];
}

interface LaidOut extends LaneLayouts {
  /** The `showing` for which `layout` was made, and below the one for `settledLayout`. */
  readonly laidFor?: object;
  readonly settledFor?: object;
}

/** Registers an element as a layer of the timeline, and renders it again for each new layout. */
export function useLaneLayout(
  layers: LaneLayers,
  index: number,
  lane?: ClipLane,
): LaneLayouts & { readonly layerRef: RefObject<HTMLDivElement | null> } {
  const [laid, setLaid] = useState<LaidOut>(NOT_LAID);
  const layerRef = useRef<HTMLDivElement>(null);
  const trackId = lane?.trackId;
  /** A new identity each time that the lane shows another track, also when it comes back to an earlier one. */
  const showing = useMemo(() => ({ trackId }), [trackId]);
  const latest = useLatest({ lane, showing });
  const hasClips = lane !== undefined;
  const layer = useMemo<LaneLayer>(
    () => ({
      get element() {
        return layerRef.current!;
      },
      index,
      isInView: (reach) => latest.current.lane?.isInView(reach) ?? true,
      lay(layout) {
        const laidFor = latest.current.showing;
        flushSync(() => setLaid((before) => ({ ...before, layout, laidFor })));
      },
      ...(hasClips && {
        settle(window) {
          const settledFor = latest.current.showing;
          flushSync(() =>
            setLaid((before) => ({
              ...before,
              settledLayout: before.layout && { ...before.layout, ...window },
              settledFor,
            })),
          );
        },
      }),
    }),
    [index, latest, hasClips],
  );
  const { laidFor, settledLayout, settledFor } = laid;
  const layout = useMemo(
    () => (laid.layout && laidFor !== showing ? layers.forNextTrack(laid.layout, index) : laid.layout),
    [layers, index, laid.layout, laidFor, showing],
  );
  const latestLayout = useLatest(layout);
  useLayoutEffect(() => layers.add(layer), [layers, layer]);
  useLayoutEffect(() => layers.reuse(layer, latestLayout.current), [layers, layer, latestLayout, showing]);
  return { layerRef, layout, settledLayout: settledFor === showing ? settledLayout : null };
}

const NOT_LAID: LaidOut = { layout: null, settledLayout: null };

/** The part of a layout that one canvas draws. */
interface LayoutPage {
  readonly startBeat: number;
  readonly lengthBeats: number;
  readonly width: number;
}

/** In pixels: the width that the bar numbers of sixteen bars need. */
const NARROWEST_PAGE = 400;

/**
 * Divides a layout into pages for the ruler's canvases. A page is as wide as the view, since the spacing of its bar
 * numbers depends on how many bars it shows; for a very narrow view, it is a multiple of that.
 */
export function layoutPages(
  layout: Pick<LaneLayout, "startBeat" | "lengthBeats" | "pixelsPerBeat">,
  viewWidth: number,
): readonly LayoutPage[] {
  if (!(viewWidth > 0)) return [];
  const width = viewWidth * Math.ceil(NARROWEST_PAGE / viewWidth);
  const lengthBeats = width / layout.pixelsPerBeat;
  const first = Math.floor(layout.startBeat / lengthBeats);
  const last = Math.ceil((layout.startBeat + layout.lengthBeats) / lengthBeats);
  // The number of pages is the same wherever the layout begins, so that no canvas is added or removed by a scroll.
  const count = Math.max(last - first, Math.floor(layout.lengthBeats / lengthBeats + TOLERANCE) + 1);
  // A page keeps its index in the list while it exists, and so its canvas.
  return Array.from({ length: count }, (_, place) => ({
    startBeat: (first + ((((place - first) % count) + count) % count)) * lengthBeats,
    lengthBeats,
    width,
  }));
}

const TOLERANCE = 1e-6;
