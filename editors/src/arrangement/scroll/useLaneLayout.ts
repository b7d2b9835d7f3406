import { useLatest } from "@corvane/page/ui";
import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { LaneLayers, LaneLayout } from "./laneLayers.ts";

/** For an element that moves with the scroll. Without a layout there is nothing to show yet. */
export function useLaneLayout(
  layers: LaneLayers,
  index: number,
  isInView: () => boolean = always,
): { readonly layerRef: RefObject<HTMLDivElement | null>; readonly layout: LaneLayout | null } {
  const [layout, setLayout] = useState<LaneLayout | null>(null);
  const layerRef = useRef<HTMLDivElement>(null);
  const latest = useLatest(isInView);
  useLayoutEffect(
    () =>
      layers.add({
        element: layerRef.current!,
        index,
        isInView: () => latest.current(),
        lay: (next) => flushSync(() => setLayout(next)),
      }),
    [layers, index, latest],
  );
  return { layerRef, layout };
}

const always = () => true;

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
export function layoutPages(layout: LaneLayout, viewWidth: number): readonly LayoutPage[] {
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
