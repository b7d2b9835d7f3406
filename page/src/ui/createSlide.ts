/** In pixels. */
const REACH = 1_000_000_000;

export type SlideDirection = "left" | "right" | "down";

/** From 0, so that the numbers between are exact. */
const ENDS: Readonly<Record<SlideDirection, string>> = {
  left: `-${REACH}px`,
  right: `${REACH}px`,
  down: `0 ${REACH}px`,
};

/**
 * Answers how to put an element so many pixels away from its place. It is an animation that stands still and is set
 * forward by hand: whenever a style moves an element, the browser puts the layers of the whole page together anew.
 */
export function createSlide(element: Element, direction: SlideDirection): (pixels: number) => void {
  const slide = element.animate({ translate: ["0px", ENDS[direction]] }, { duration: REACH, fill: "both" });
  slide.pause();
  return (pixels) => {
    slide.currentTime = Math.max(0, pixels);
  };
}
