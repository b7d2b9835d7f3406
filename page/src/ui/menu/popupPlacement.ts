/** The least distance between a popup and the window's edges. */
export const POPUP_VIEWPORT_MARGIN_PX = 10;
/** Between a trigger and what it opens. */
export const POPUP_GAP_PX = 4;

/** Where a popup begins that should begin at `start`: inside the window, or at its edge if the popup is too large. */
export const keepInWindow = (start: number, size: number, windowSize: number, margin: number): number =>
  Math.max(margin, Math.min(start, windowSize - margin - size));

interface VerticalSpan {
  readonly top: number;
  readonly bottom: number;
}

/** How high a popup can be on either side of its trigger. */
export const roomAround = (trigger: VerticalSpan, bounds: VerticalSpan, gap: number) => ({
  above: Math.max(0, trigger.top - gap - bounds.top),
  below: Math.max(0, bounds.bottom - trigger.bottom - gap),
});

interface PopupPlacementRequest {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
  readonly viewportWidth: number;
  readonly viewportHeight: number;
}

/** Keeps a popup inside the window; of one that is too large, the top left part stays visible. */
export function clampPopupPosition(request: PopupPlacementRequest): { left: number; top: number } {
  const { x, y, width, height, viewportWidth, viewportHeight } = request;
  return {
    left: keepInWindow(x, width, viewportWidth, POPUP_VIEWPORT_MARGIN_PX),
    top: keepInWindow(y, height, viewportHeight, POPUP_VIEWPORT_MARGIN_PX),
  };
}

interface AnchoredPopupRequest {
  readonly button: VerticalSpan & { readonly left: number; readonly width: number };
  readonly popup: { readonly width: number; readonly height: number };
  readonly viewport: { readonly width: number; readonly height: number };
  /** Between the popup and the window's edges. */
  readonly margin?: number;
  /** Between the popup and its button. */
  readonly gap?: number;
}

/** Below the button, or above it where the popup doesn't fit below and has more room; always inside the window. */
export function computeAnchoredPopupPosition(request: AnchoredPopupRequest) {
  const { button, popup, viewport } = request;
  const margin = finite(request.margin, 8);
  const gap = finite(request.gap, POPUP_GAP_PX);
  const viewportWidth = positive(viewport.width);
  const viewportHeight = positive(viewport.height);
  const height = positive(popup.height);
  const trigger = { top: finite(button.top), bottom: finite(button.bottom) };

  const { above, below } = roomAround(trigger, { top: margin, bottom: viewportHeight - margin }, gap);
  const opensUp = height > below && above > below;
  const maxHeight = Math.min(opensUp ? above : below, Math.max(0, viewportHeight - 2 * margin));
  const shownHeight = Math.min(height, maxHeight);
  const top = opensUp ? trigger.top - gap - shownHeight : trigger.bottom + gap;
  return {
    top: keepInWindow(top, shownHeight, viewportHeight, margin),
    left: keepInWindow(finite(button.left), finite(popup.width), viewportWidth, margin),
    maxHeight,
  };
}

interface VerticalPlacementRequest {
  readonly triggerTop: number;
  readonly triggerBottom: number;
  readonly boundTop: number;
  readonly boundBottom: number;
  readonly preferredHeight?: number;
  readonly gap?: number;
  readonly viewportTop?: number;
  readonly viewportBottom?: number;
}

interface VerticalPlacement {
  readonly openUp: boolean;
  readonly maxHeight: number;
}

/** Above the trigger where the panel fits there, else below it, else where there is more room. */
export function chooseVerticalPlacement(request: VerticalPlacementRequest): VerticalPlacement {
  const { preferredHeight, viewportTop, viewportBottom } = request;
  const gap = finite(request.gap, POPUP_GAP_PX);
  const trigger = { top: finite(request.triggerTop), bottom: finite(request.triggerBottom) };
  const top = Math.max(finite(request.boundTop), finite(viewportTop, -Infinity));
  const bottom = Math.min(finite(request.boundBottom), finite(viewportBottom, Infinity));
  const { above, below } = roomAround(trigger, { top, bottom }, gap);
  const wanted = Math.max(0, finite(preferredHeight, Infinity));
  const openUp = above >= wanted || (below < wanted && above >= below);
  return { openUp, maxHeight: Math.floor(openUp ? above : below) };
}

interface PopoverPanelRequest extends Omit<VerticalPlacementRequest, "boundTop" | "boundBottom"> {
  readonly triggerLeft: number;
  readonly viewportHeight: number;
}

/** The same, as the position of a panel that begins at its trigger's left edge. */
export function placePopoverPanel(
  request: PopoverPanelRequest,
): VerticalPlacement & { readonly left: number; readonly top?: number; readonly bottom?: number } {
  const { viewportTop, viewportBottom } = request;
  const viewportHeight = finite(request.viewportHeight);
  const gap = finite(request.gap, POPUP_GAP_PX);
  const placement = chooseVerticalPlacement({
    ...request,
    boundTop: finite(viewportTop),
    boundBottom: finite(viewportBottom, viewportHeight),
  });
  const left = wholePixels(finite(request.triggerLeft));
  return placement.openUp
    ? { ...placement, left, bottom: wholePixels(viewportHeight - finite(request.triggerTop) + gap) }
    : { ...placement, left, top: wholePixels(finite(request.triggerBottom) + gap) };
}

const wholePixels = (value: number) => Math.max(0, Math.floor(value));

const finite = (value: number | undefined, fallback = 0): number =>
  value !== undefined && Number.isFinite(value) ? value : fallback;

const positive = (value: number): number => Math.max(0, finite(value));
