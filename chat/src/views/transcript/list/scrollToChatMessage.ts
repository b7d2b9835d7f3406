import { prefersReducedMotion } from "../activity/reducedMotion.ts";

/** So many frames nothing may move before the place of a message is held to be its own. */
const STILL_FRAMES = 10;
const MAX_WAIT_MS = 2000;

/**
 * Brings a message of the user into view. One that isn't drawn yet has a place, which draws it when that comes near. What
 * is drawn around it then moves it, so it is followed until all is still.
 */
export async function scrollToChatMessage(messageId: string): Promise<void> {
  const id = CSS.escape(messageId);
  const findMessage = () => document.querySelector(`[data-message-id="${id}"]`);
  const drawn = findMessage();
  if (drawn) {
    const behavior = prefersReducedMotion() ? "instant" : "smooth";
    return drawn.scrollIntoView({ behavior, block: "center" });
  }

  const end = performance.now() + MAX_WAIT_MS;
  let top = Number.NaN;
  for (let still = 0; still < STILL_FRAMES && performance.now() < end; still += 1) {
    const message = findMessage();
    const target = message ?? document.querySelector(`[data-message-place~="${id}"]`);
    if (!target) return;
    if (!message || target.getBoundingClientRect().top !== top) still = 0;
    target.scrollIntoView({ block: "center" });
    top = target.getBoundingClientRect().top;
    await new Promise(requestAnimationFrame);
  }
}
