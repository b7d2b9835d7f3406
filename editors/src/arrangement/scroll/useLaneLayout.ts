import { useLatest } from "@corvane/page/ui";
import { type RefObject, useLayoutEffect, useMemo, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { LaneLayer, LaneLayers, LaneLayout } from "./laneLayers.ts";

interface LaneLayouts {
  /** Without it there is nothing to show yet. */
  readonly layout: LaneLayout | null;
  /** With which the view last rested: what only a hand needs is there for this one. */
  readonly settledLayout: LaneLayout | null;
}

/** A lane of clips. The element may be used for one track after another. */
interface ClipLane {
  readonly trackId: string;
  readonly isInView: LaneLayer["isInView"];
}

interface LaidOut extends LaneLayouts {
  /** What the lane showed then. */
  readonly laidFor?: object;
  readonly settledFor?: object;
}

/** For an element that moves with the scroll. A lane of clips says whether it is in view; other elements always are. */
export function useLaneLayout(
  layers: LaneLayers,
  index: number,
  lane?: ClipLane,
): LaneLayouts & { readonly layerRef: RefObject<HTMLDivElement | null> } {
  const [laid, setLaid] = useState<LaidOut>(NOT_LAID);
  const layerRef = useRef<HTMLDivElement>(null);
  const trackId = lane?.trackId;
  /** Another one each time, also when the lane comes back to a track. */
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

/** What a canvas draws in one piece. */
interface LayoutPage {
  readonly startBeat: number;
  readonly lengthBeats: number;
  readonly width: number;
}

/** The numbers of sixteen bars need so much. */
const NARROWEST_PAGE = 400;

/**
 * A layout in parts that are as wide as the view: what is drawn on a canvas depends on how much that shows. Where a
 * view is too narrow for its numbers, several share a part and so have fewer of them.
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
  // However the layout lies on them, their number stays.
  const count = Math.max(last - first, Math.floor(layout.lengthBeats / lengthBeats + TOLERANCE) + 1);
  // Each page keeps its place in the list for as long as it is there.
  return Array.from({ length: count }, (_, place) => ({
    startBeat: (first + ((((place - first) % count) + count) % count)) * lengthBeats,
    lengthBeats,
    width,
  }));
}

const TOLERANCE = 1e-6;
