/**
 * Decides whether a scrolling box keeps to its end while text streams in, and where it should then
 * stand. The two limits differ on purpose: 10 px from the end, a following box goes on following,
 * but a released one stays released until it is within 2 px.
 */
export const STICK_TO_BOTTOM_RELEASE_PX = 16;
export const STICK_TO_BOTTOM_REATTACH_PX = 2;

interface ScrollMetrics {
  readonly scrollTop: number;
  readonly scrollHeight: number;
  readonly clientHeight: number;
}

export type StickEvent =
  { readonly type: "wheel"; readonly deltaY: number } | { readonly type: "scroll"; readonly metrics: ScrollMetrics };

interface StickState {
  readonly isStreaming: boolean;
  readonly stickToBottom: boolean;
}

/** Whether a box still follows its text after the user has scrolled. */
export function nextStickToBottom({ isStreaming, stickToBottom, event }: StickState & { readonly event: StickEvent }) {
  if (!isStreaming) return stickToBottom;
  // Turning the wheel upwards lets go at once, even within the 16 px; turning it downwards changes
  // nothing by itself.
  if (event.type === "wheel") return event.deltaY < 0 ? false : stickToBottom;
  const limit = stickToBottom ? STICK_TO_BOTTOM_RELEASE_PX : STICK_TO_BOTTOM_REATTACH_PX;
  return distanceToBottom(event.metrics) <= limit;
}

export const stickyScrollTop = ({
  isStreaming,
  stickToBottom,
  metrics,
}: StickState & { readonly metrics: ScrollMetrics }): number =>
  isStreaming && stickToBottom ? Math.max(0, metrics.scrollHeight - metrics.clientHeight) : metrics.scrollTop;

export const distanceToBottom = ({ scrollHeight, clientHeight, scrollTop }: ScrollMetrics): number =>
  scrollHeight - clientHeight - scrollTop;
