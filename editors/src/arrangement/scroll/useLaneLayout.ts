import { useLatest } from "@corvane/page/ui";
import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { LaneLayer, LaneLayers, LaneLayout } from "./laneLayers.ts";

export interface LaneLayouts {
  /** Without it there is nothing to show yet. */
  readonly layout: LaneLayout | null;
  /** With which the view last rested: what only a hand needs is there for this one. */
  readonly settledLayout: LaneLayout | null;
}

/** For an element that moves with the scroll. A lane of clips says whether it is in view; other elements always are. */
export function useLaneLayout(
  layers: LaneLayers,
  index: number,
  isInView?: LaneLayer["isInView"],
): LaneLayouts & { readonly layerRef: RefObject<HTMLDivElement | null> } {
  const [layouts, setLayouts] = useState<LaneLayouts>({ layout: null, settledLayout: null });
  const layerRef = useRef<HTMLDivElement>(null);
  const latest = useLatest(isInView);
  const hasClips = isInView !== undefined;
  useLayoutEffect(
    () =>
      layers.add({
        element: layerRef.current!,
        index,
        isInView: (reach) => latest.current?.(reach) ?? true,
        lay: (layout) => flushSync(() => setLayouts((before) => ({ ...before, layout }))),
        ...(hasClips && {
          settle: () => flushSync(() => setLayouts(({ layout }) => ({ layout, settledLayout: layout }))),
        }),
      }),
    [layers, index, latest, hasClips],
  );
  return { layerRef, ...layouts };
}

/** What a canvas draws in one piece. */
export interface LayoutPage {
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
  return Array.from({ length: last - first }, (_, page) => ({
    startBeat: (first + page) * lengthBeats,
    lengthBeats,
    width,
  }));
}
