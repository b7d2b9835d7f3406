import type { MeterInfo } from "@corvane/midi-shared";

/** In beats. */
export interface LoopSpan {
  readonly start: number;
  readonly end: number;
}

export interface FeltBeat {
  /** How much of the song is played until then, in beats. */
  readonly distanceBeats: number;
  readonly isDownbeat: boolean;
}

/** Positions are sums of fractions: what is that close to a beat lies on it. */
const ON_BEAT = 1e-6;

/**
 * The beats that a musician counts, from a position on and as the song goes: bars are counted from its start, and a loop
 * jumps back, also where it doesn't end on a beat.
 */
export function* feltBeatsFrom(
  position: number,
  { feltBeatsPerBar, absoluteUnitPerFeltBeat: unit }: Pick<MeterInfo, "feltBeatsPerBar" | "absoluteUnitPerFeltBeat">,
  loop: LoopSpan | null,
): Generator<FeltBeat, void> {
  const firstFrom = (beats: number) => Math.ceil(beats / unit - ON_BEAT);
  const jumps = loop !== null && position < loop.end;
  const isPastLoop = (index: number) => jumps && index * unit >= loop.end - ON_BEAT * unit;
  let index = firstFrom(position);
  let distanceBeats = index * unit - position;
  for (;;) {
    if (isPastLoop(index)) {
      const first = firstFrom(loop!.start);
      // A short loop may have no beat in it.
      if (isPastLoop(first)) return;
      distanceBeats += loop!.end - index * unit + (first * unit - loop!.start);
      index = first;
    }
    yield { distanceBeats, isDownbeat: index % feltBeatsPerBar === 0 };
    index += 1;
    distanceBeats += unit;
  }
}

/** Where the song is after so many beats. A loop that lies behind it has no say. */
export function advanceInLoop(position: number, beats: number, loop: LoopSpan | null): number {
  const reached = position + beats;
  if (!loop || position >= loop.end || reached < loop.end) return reached;
  return loop.start + ((reached - loop.start) % (loop.end - loop.start));
}
