/*
 * Shows the loop in the ruler, as a plain band or as an editor whose bar and two grips can be
 * dragged. Both turn beats into pixels in the same way and cut the band to what is in view. A
 * press starts a gesture that turns the pointer's place back into beats, lets `dragLoop` work out
 * the new span and reports it to the handlers. No loop is kept here: what is shown comes from the
 * props, so the parent has to pass the reported span back in.
 */
import "./ruler.css";
import { type GesturePoint, useGesture, useLatest } from "@corvane/page/ui";
import { type PointerEventHandler, type RefObject, useRef } from "react";
import { holdViewDuring } from "../scroll/followingView.ts";
import { KEEP_PRESSES } from "../scroll/overPress.ts";
import { dragLoop, type LoopDragPart, type LoopSpan } from "./loopDrag.ts";

/** Where the ruler lies and what it shows. The beats are those of the view: a clip's own in the piano roll. */
interface LoopRegionView {
  readonly loopStart: number;
  readonly loopEnd: number;
  readonly isLooping: boolean;
  readonly scrollX: number;
  readonly displayedLength: number;
  /** Of the column left of the time axis; 0 in the arrangement. */
  readonly pianoKeyWidth: number;
  readonly width: number;
}

/** The loop as a band in the ruler. */
export function LoopRegionBand(view: LoopRegionView) {
  const { left, width } = bandOf(view);
  return width > 0 ? <i className="loop-band" data-on={view.isLooping} style={{ left, width }} /> : null;
}

export interface LoopDragHandlers {
  /** Shows a loop. It isn't kept before the end of the drag. */
  readonly onLoopChange: (start: number, end: number, part: LoopDragPart) => void;
  /**
   * Brings no span along: the last one given to `onLoopChange` counts, and there may have been
   * none.
   */
  readonly onLoopChangeEnd: () => void;
  readonly onLoopChangeCancel: () => void;
}

interface LoopRegionEditorProps extends LoopRegionView, LoopDragHandlers {
  /** In beats; 0 is none. */
  readonly quantization?: number;
}

/** Lies over the ruler: the band is moved, its ends are pulled. */
export function LoopRegionEditor(props: LoopRegionEditorProps) {
  const layer = useRef<HTMLDivElement>(null);
  // A drag goes on over many renders. It reads the props through this ref, so that it follows a
  // scroll, a new width or new handlers on the way.
  const latest = useLatest(props);
  const take = (part: LoopDragPart) => ({ layer, latest, part });
  const move = useLoopDrag(take("move"));
  const pullStart = useLoopDrag(take("start"));
  const pullEnd = useLoopDrag(take("end"));
  const perBeat = pixelsPerBeatOf(props);
  // Written this way round, the test also catches NaN. It stands after the hooks, which have to
  // run on every render.
  if (!(perBeat > 0)) return null;
  const { left, width } = bandOf(props);
  const grip = { isActive: props.isLooping, ...KEEP_PRESSES };
  return (
    <div ref={layer} className="loop-editor">
      <i
        className="loop-bar"
        data-on={props.isLooping}
        style={{ left, width, opacity: width > 0 ? 1 : 0 }}
        {...KEEP_PRESSES}
        onPointerDown={move}
      />
      <LoopRegionGrip {...grip} direction="start" x={xOf(props, props.loopStart)} onPointerDown={pullStart} />
      <LoopRegionGrip {...grip} direction="end" x={xOf(props, props.loopEnd)} onPointerDown={pullEnd} />
    </div>
  );
}

interface LoopRegionGripProps {
  readonly x: number;
  readonly isActive: boolean;
  readonly direction: "start" | "end";
  readonly onPointerDown: PointerEventHandler;
}

function LoopRegionGrip({ x, isActive, direction, ...handlers }: LoopRegionGripProps) {
  return <i className="loop-grip" data-direction={direction} data-on={isActive} style={{ left: x }} {...handlers} />;
}

interface LoopDragOptions {
  readonly layer: RefObject<HTMLElement | null>;
  readonly latest: RefObject<LoopRegionEditorProps>;
  readonly part: LoopDragPart;
}

function useLoopDrag({ layer, latest, part }: LoopDragOptions): PointerEventHandler {
  const begin = useGesture((press) => {
    if (press.button !== 0) return undefined;
    const shown = (): LoopSpan => ({ start: latest.current.loopStart, end: latest.current.loopEnd });
    // The grabbed beat and the first span stay fixed for the whole drag, while each move also
    // passes on the span that is shown by then.
    const drag = { part, grabbedBeat: beatAt(layer, latest.current, press), initial: shown() };
    let last: LoopSpan | undefined;
    const move = (point: GesturePoint) => {
      const next = dragLoop(drag, beatAt(layer, latest.current, point), shown(), latest.current.quantization ?? 0);
      // Compared with what was reported last, not with the beginning: a move that changes nothing
      // is dropped, but a return to the first span is still reported.
      const before = last ?? drag.initial;
      if (next.start === before.start && next.end === before.end) return;
      last = next;
      latest.current.onLoopChange(next.start, next.end, part);
    };
    return holdViewDuring({
      move,
      end: () => latest.current.onLoopChangeEnd(),
      cancel: () => latest.current.onLoopChangeCancel(),
    });
  });
  return (event) => {
    // Keeps the press from handlers on the elements around the editor.
    event.stopPropagation();
    event.preventDefault();
    begin(event);
  };
}

function beatAt(
  layer: RefObject<HTMLElement | null>,
  view: LoopRegionView,
  { clientX }: Pick<GesturePoint, "clientX">,
): number {
  // Without a mounted layer this is NaN, which the check at the end turns into the beat at the
  // view's left edge.
  const left = layer.current?.getBoundingClientRect().left ?? Number.NaN;
  // With the layer at 100, a key column of 50, 20 pixels per beat and a scroll of 4, a pointer at
  // 250 is on beat (250 - 100 - 50) / 20 + 4 = 9.
  const beat = (clientX - left - view.pianoKeyWidth) / pixelsPerBeatOf(view) + view.scrollX;
  return Number.isFinite(beat) ? beat : view.scrollX;
}

/**
 * A view no wider than the key column has no room for time and gives 0; the editor then renders
 * nothing.
 */
const pixelsPerBeatOf = ({ width, pianoKeyWidth, displayedLength }: LoopRegionView): number =>
  width > pianoKeyWidth ? (width - pianoKeyWidth) / displayedLength : 0;

/**
 * The way back from `beatAt`, but counted from the layer's edge: beat 9 of the example there lies
 * at 50 + 5 * 20 = 150.
 */
const xOf = (view: LoopRegionView, beat: number): number =>
  view.pianoKeyWidth + (beat - view.scrollX) * pixelsPerBeatOf(view);

/** What of the band is in view. */
function bandOf(view: LoopRegionView): { readonly left: number; readonly width: number } {
  // Both ends are held between the key column and the right edge, so a loop wholly out of view has
  // them on the same spot and a width of 0.
  const clamp = (x: number) => Math.min(view.width, Math.max(view.pianoKeyWidth, x));
  const [left, right] = [clamp(xOf(view, view.loopStart)), clamp(xOf(view, view.loopEnd))];
  return { left, width: Math.max(0, right - left) };
}
