// What moves all the time is an animation that stands still and is set forward by hand. Whenever a style moves an element,
// the browser puts the layers of the whole page together anew.

/** In pixels. */
const REACH = 1_000_000_000;

export type SlideDirection = "left" | "right" | "down";

/** From 0, so that the numbers between are exact. */
const ENDS: Readonly<Record<SlideDirection, string>> = {
  left: `-${REACH}px`,
  right: `${REACH}px`,
  down: `0 ${REACH}px`,
};

/** Answers how to put an element so many pixels away from its place. */
export const createSlide = (element: Element, direction: SlideDirection): ((pixels: number) => void) =>
  standStill(element, { translate: ["0px", ENDS[direction]] }, REACH);

/** Answers how to show an element at a share of its height, from its transform's origin. */
export const createRise = (element: Element): ((share: number) => void) => {
  const rise = standStill(element, { scale: ["1 0", "1 1"] }, FULL_HEIGHT);
  return (share) => rise(share * FULL_HEIGHT);
};

const FULL_HEIGHT = 1000;

function standStill(element: Element, keyframes: PropertyIndexedKeyframes, duration: number) {
  const animation = element.animate(keyframes, { duration, fill: "both" });
  animation.pause();
  return (at: number) => {
    animation.currentTime = Math.max(0, at);
  };
}
