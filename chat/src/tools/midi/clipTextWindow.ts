import { type BarRange, READ_ATTACHMENT_MAX_RAVOSCRIPT_CHARS } from "@corvane/agent-contracts";
import { MAX_PATCH_EVENTS, type MeterInfo, parseRavoScriptLine, readBarBeat, resolveMeter } from "@corvane/midi-shared";
import type { ClipRecord } from "@corvane/project-ops";

type ClipText = Pick<ClipRecord, "ravoscript" | "contentOffsetBeats" | "lengthBeats">;

interface ClipTextWindow {
  readonly ravoscript: string;
  /** Missing when this is the whole text. */
  readonly shownBars?: BarRange & { readonly last: number };
  /** The notes from before these bars that still sound in them. */
  readonly heldNotes?: string;
}

/** Less than a thirty-second note, which may be meant. */
const EARLY_BEATS = 0.12;

/** A note that was played a little before a bar belongs to the bar that it opens. Lines without a place are in none. */
function barOfLine(line: string, meter: MeterInfo): number {
  const place = readBarBeat(line, meter);
  if (!place) return 0;
  const beatsLeft = (meter.feltBeatsPerBar + 1 - place.beat) * meter.absoluteUnitPerFeltBeat;
  return beatsLeft > 0 && beatsLeft < EARLY_BEATS ? place.bar + 1 : place.bar;
}

const lastBarOf = (ravoscript: string): number =>
  ravoscript.split("\n").reduce((latest, line) => Math.max(latest, Number(line.match(/@(\d+)/)?.[1] ?? 0)), 1);

function linesWithBars(ravoscript: string, meter: string) {
  const [last, info] = [lastBarOf(ravoscript), resolveMeter(meter)];
  return ravoscript.split("\n").map((line) => ({ line, bar: Math.min(barOfLine(line, info), last) }));
}

/** As the agent reads single bars: their lines stand together there, which they needn't do in the clip's text. */
export const inBarOrder = (ravoscript: string, meter: string): string =>
  linesWithBars(ravoscript, meter)
    .filter(({ line }) => line.trim())
    .sort((one, other) => one.bar - other.bar)
    .map(({ line }) => line)
    .join("\n");

/** What the agent reads of a clip's text: these bars, or else all. A long text ends early, with a whole bar. */
export function clipTextWindow(clip: ClipText, meter: string, bars?: BarRange): ClipTextWindow {
  const { ravoscript } = clip;
  if (!bars && ravoscript.length <= READ_ATTACHMENT_MAX_RAVOSCRIPT_CHARS) return { ravoscript };
  const last = lastBarOf(ravoscript);
  const start = bars?.start ?? Math.min(playedBars(clip, meter).start, last);
  const wanted = linesWithBars(ravoscript, meter)
    .filter(({ bar }) => bar >= start && bar <= (bars?.end ?? last))
    .sort((one, other) => one.bar - other.bar);

  let length = 0;
  const overflowing = wanted.find(({ line, bar }) => {
    length += line.length + 1;
    return length > READ_ATTACHMENT_MAX_RAVOSCRIPT_CHARS && bar > wanted[0]!.bar;
  });
  const end = overflowing ? overflowing.bar - 1 : Math.max(start, Math.min(bars?.end ?? last, last));
  if (start <= 1 && end >= last) return { ravoscript };
  const shown = wanted.filter(({ bar }) => bar <= end).map(({ line }) => line);
  const heldNotes = findHeldNotes(ravoscript, start, resolveMeter(meter)).join("\n");
  return { ravoscript: shown.join("\n"), shownBars: { start, end, last }, ...(heldNotes && { heldNotes }) };
}

function findHeldNotes(ravoscript: string, bar: number, meter: MeterInfo): readonly string[] {
  const barBeat = (bar - 1) * meter.absoluteUnitsPerBar;
  return ravoscript.split("\n").filter((line) => {
    if (barOfLine(line, meter) >= bar) return false;
    const element = parseRavoScriptLine(line, meter);
    if (element.type !== "note" || element.data.type === "rest") return false;
    return element.data.startBeats + element.data.durationBeats > barBeat + EARLY_BEATS;
  });
}

/**
 * The part of a clip's text that an edit is made in, and what stays as it is. Both halves of a split clip keep the whole
 * text; when that has more notes than an edit can hold, only the bars that the clip plays are edited.
 */
export function editablePart(clip: ClipText, meter: string): { readonly text: string; readonly rest: string } {
  const lines = linesWithBars(clip.ravoscript, meter);
  if (lines.length <= MAX_PATCH_EVENTS) return { text: clip.ravoscript, rest: "" };
  const { start, end } = playedBars(clip, meter);
  const textOf = (isPlayed: boolean) =>
    lines
      .filter(({ line, bar }) => line.trim() && (bar >= start && bar <= end) === isPlayed)
      .map(({ line }) => line)
      .join("\n");
  return { text: textOf(true), rest: textOf(false) };
}

/** Undefined where the text counts its bars as the song does, and all of it is heard. */
export function describeHeardBars(clip: ClipText & Pick<ClipRecord, "startBeat">, meter: string): string | undefined {
  const { startBeat, contentOffsetBeats } = clip;
  const text = playedBars(clip, meter);
  if (startBeat === 0 && contentOffsetBeats === 0 && lastBarOf(clip.ravoscript) <= text.end) return undefined;
  const song = playedBars({ ...clip, contentOffsetBeats: startBeat }, meter);
  const beats = startBeat - contentOffsetBeats;
  const isInStep = beats % resolveMeter(meter).absoluteUnitsPerBar === 0;
  const shift = isInStep ? "" : `, ${Math.abs(beats)} beats ${beats > 0 ? "later" : "earlier"} than the text counts`;
  return `bars ${text.start} to ${text.end} of this text are heard, in bars ${song.start} to ${song.end} of the song${shift}`;
}

function playedBars({ contentOffsetBeats, lengthBeats }: ClipText, meter: string): BarRange {
  const { absoluteUnitsPerBar } = resolveMeter(meter);
  return {
    start: Math.floor(contentOffsetBeats / absoluteUnitsPerBar) + 1,
    end: Math.ceil((contentOffsetBeats + lengthBeats) / absoluteUnitsPerBar),
  };
}
