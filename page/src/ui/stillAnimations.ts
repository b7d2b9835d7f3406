// What moves all the time is an animation that stands still and is set forward by hand. Whenever a style moves an element,
// the browser puts the layers of the whole page together anew.

/** In pixels. */
const REACH = 1_000_000_000;

/** From 0, so that the numbers between are exact. */
const SLIDES = {
  left: ["0px", `-${REACH}px`],
  right: ["0px", `${REACH}px`],
  down: ["0px", `0 ${REACH}px`],
};

const MOST_STRETCH = 10;

const STRETCHES = { across: ["0 1", `${MOST_STRETCH} 1`], down: ["1 0", `1 ${MOST_STRETCH}`] };

type Moved = "translate" | "scale";

const animations = { translate: new Map<Element, Animation>(), scale: new Map<Element, Animation>() };

/** Puts an element so many pixels away from its place, always in the same direction. */
export function slideTo(element: Element, direction: keyof typeof SLIDES, pixels: number): void {
  setForward(element, "translate", SLIDES[direction], pixels);
}

/** Makes an element up to ten times as wide or high as it is, or less, from its transform's origin. */
export function stretchTo(element: Element, along: keyof typeof STRETCHES, factor: number): void {
  setForward(element, "scale", STRETCHES[along], (factor / MOST_STRETCH) * REACH);
}

/** `at` is from 0 to `REACH`. */
function setForward(element: Element, moved: Moved, keyframes: string[], at: number) {
  let animation = animations[moved].get(element);
  if (!animation) {
    forgetGone(animations[moved]);
    animation = element.animate({ [moved]: keyframes }, { duration: REACH, fill: "both" });
    animation.pause();
    animations[moved].set(element, animation);
  }
  animation.currentTime = Math.max(0, at);
}

/** The browser keeps an animation that stands still, and its element with it, until it is cancelled. */
function forgetGone(all: Map<Element, Animation>) {
  for (const [element, animation] of all) {
    if (element.isConnected) continue;
    animation.cancel();
    all.delete(element);
  }
}
