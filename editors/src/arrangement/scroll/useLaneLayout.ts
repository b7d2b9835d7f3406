import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useLatest } from "../../pianoRoll/model/edit/useLatest.ts";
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

/** A layout in parts that are as wide as the view: what is drawn on a canvas depends on how much that shows. */
export function layoutPages({ startBeat, lengthBeats }: LaneLayout, displayedBeats: number): readonly number[] {
  const first = Math.floor(startBeat / displayedBeats);
  const last = Math.ceil((startBeat + lengthBeats) / displayedBeats);
  return Array.from({ length: last - first }, (_, page) => (first + page) * displayedBeats);
}
