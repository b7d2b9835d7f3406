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

const animations = new WeakMap<Element, Animation>();

/** Puts an element so many pixels away from its place, always in the same direction. */
export function slideTo(element: Element, direction: keyof typeof SLIDES, pixels: number): void {
  setForward(element, { translate: SLIDES[direction] }, pixels);
}

/** Shows an element at a share of its height, from its transform's origin. */
export function riseTo(element: Element, share: number): void {
  setForward(element, { scale: ["1 0", "1 1"] }, share * REACH);
}

/** `at` is from 0 to `REACH`. */
function setForward(element: Element, keyframes: PropertyIndexedKeyframes, at: number) {
  let animation = animations.get(element);
  if (!animation) {
    animation = element.animate(keyframes, { duration: REACH, fill: "both" });
    animation.pause();
    animations.set(element, animation);
  }
  animation.currentTime = Math.max(0, at);
}
