// Meters move in every frame, and to hand over a canvas costs the page the same for a small one as for a large one. So all
// that stand in one line are drawn on a few canvases, which lie over them and scroll with them.

/** In CSS pixels, from the meter's upper left corner. */
export interface MeterBrush {
  readonly context: CanvasRenderingContext2D;
  readonly width: number;
  readonly height: number;
  /** The element's own text colour. */
  readonly color: string;
}

interface BoardMeter {
  /** Once more. */
  readonly draw: () => void;
  readonly remove: () => void;
}

export interface MeterBoard {
  /** Draws a meter where the element lies, as soon as that is known and whenever its size changes. */
  add(element: HTMLElement, paint: (brush: MeterBrush) => void): BoardMeter;
  /** Finds out anew where the meters lie. */
  placeAll(): void;
  /** Keeps the canvases in their place until the answered operation is called. */
  connect(): () => void;
}

/** Where the next meter comes: below the one before, or beside it. */
export type MeterLine = "down" | "across";

interface Place {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

interface Page {
  readonly canvas: HTMLCanvasElement;
  readonly context: CanvasRenderingContext2D;
  readonly place: Place;
}

interface Meter {
  readonly element: HTMLElement;
  readonly paint: (brush: MeterBrush) => void;
  /** None while it can't be seen. */
  at: { readonly page: number; readonly place: Place; readonly color: string } | null;
}

/** In pixels. */
const PAGE_LENGTH = 1024;
/** So far may a meter reach beyond the page on which it begins. They may be of different heights. */
const LOWEST_END = 64;

export function createMeterBoard(ground: { readonly current: HTMLElement | null }, line: MeterLine): MeterBoard {
  const pages = new Map<number, Page>();
  const meters = new Map<Element, Meter>();
  /** The numbers of the pages to draw at the end of this step. */
  const changed = new Set<number>();
  // It tells of each element once at first. By then the page has been laid out, and to measure costs nothing.
  const sizes = new ResizeObserver((entries) => {
    for (const { target } of entries) {
      if (target === ground.current) placeAll();
      const meter = meters.get(target);
      if (meter) place(meter);
    }
  });

  function placeAll() {
    for (const element of meters.keys()) {
      sizes.unobserve(element);
      sizes.observe(element);
    }
  }

  function place(meter: Meter) {
    change(meter);
    const { left, top, width, height } = meter.element.getBoundingClientRect();
    const origin = ground.current!.getBoundingClientRect();
    const place = { left: left - origin.left, top: top - origin.top, width, height };
    const page = Math.floor((line === "down" ? place.top : place.left) / PAGE_LENGTH);
    const isSeen = width > 0 && height > 0;
    meter.at = isSeen ? { page, place, color: getComputedStyle(meter.element).color } : null;
    if (isSeen) layOutPage(page, place);
    change(meter);
  }

  /** It is as wide as its meters, or as high. */
  function layOutPage(number: number, { left, top, width, height }: Place) {
    const start = number * PAGE_LENGTH;
    const place =
      line === "down"
        ? { left, top: start, width, height: PAGE_LENGTH + LOWEST_END }
        : { left: start + (left % width), top, width: PAGE_LENGTH + width, height };
    // As sharp as the screen. But a meter that stands is the same all across: one column of pixels does for it.
    const across = Math.round(place.width * (line === "down" ? devicePixelRatio : 1 / width));
    const down = Math.round(place.height * devicePixelRatio);
    const known = pages.get(number);
    if (known?.canvas.height === down && isSamePlace(known.place, place)) return;
    const canvas = known?.canvas ?? ground.current!.appendChild(document.createElement("canvas"));
    pages.set(number, { canvas, context: canvas.getContext("2d")!, place });
    canvas.width = across;
    canvas.height = down;
    for (const side of ["left", "top", "width", "height"] as const) canvas.style[side] = `${place[side]}px`;
  }

  function change({ at }: Meter) {
    if (!at) return;
    if (changed.size === 0) queueMicrotask(drawChanged);
    changed.add(at.page);
  }

  function drawChanged() {
    const numbers = [...changed];
    // First, so that a meter that fails doesn't keep the others from being drawn again.
    changed.clear();
    for (const number of numbers) {
      const { canvas, context, place } = pages.get(number)!;
      const [across, down] = [canvas.width / place.width, canvas.height / place.height];
      // Unless all of it is wiped, the browser copies the picture that is being shown.
      context.resetTransform();
      context.clearRect(0, 0, canvas.width, canvas.height);
      for (const { at, paint } of meters.values()) {
        if (at?.page !== number) continue;
        const { left, top, width, height } = at.place;
        context.setTransform(across, 0, 0, down, (left - place.left) * across, (top - place.top) * down);
        paint({ context, width, height, color: at.color });
      }
    }
  }

  return {
    add(element, paint) {
      const meter: Meter = { element, paint, at: null };
      meters.set(element, meter);
      sizes.observe(element);
      return {
        draw: () => change(meter),
        remove() {
          change(meter);
          meters.delete(element);
          sizes.unobserve(element);
        },
      };
    },
    placeAll,
    connect() {
      sizes.observe(ground.current!);
      return () => sizes.disconnect();
    },
  };
}

const isSamePlace = (one: Place, other: Place): boolean =>
  one.left === other.left && one.top === other.top && one.width === other.width && one.height === other.height;
