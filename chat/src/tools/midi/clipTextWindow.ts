import { type BarRange, READ_ATTACHMENT_MAX_RAVOSCRIPT_CHARS } from "@corvane/agent-contracts";
import { MAX_PATCH_EVENTS, resolveMeter } from "@corvane/midi-shared";
import type { ClipRecord } from "@corvane/project-ops";

type ClipText = Pick<ClipRecord, "ravoscript" | "contentOffsetBeats" | "lengthBeats">;

interface ClipTextWindow {
  readonly ravoscript: string;
  /** Missing when this is the whole text. */
  readonly shownBars?: BarRange & { readonly last: number };
}

const barOfLine = (line: string): number => Number(line.match(/@(\d+)/)?.[1] ?? 0);
const lastBarOf = (ravoscript: string): number =>
  ravoscript.split("\n").reduce((latest, line) => Math.max(latest, barOfLine(line)), 1);

/** What the agent reads of a clip's text: these bars, or else all. A long text ends early, with a whole bar. */
export function clipTextWindow(clip: ClipText, meter: string, bars?: BarRange): ClipTextWindow {
  const { ravoscript } = clip;
  if (!bars && ravoscript.length <= READ_ATTACHMENT_MAX_RAVOSCRIPT_CHARS) return { ravoscript };
  const lines = ravoscript.split("\n").map((line) => ({ line, bar: barOfLine(line) }));
  const last = lastBarOf(ravoscript);
  const start = bars?.start ?? Math.min(playedBars(clip, meter).start, last);
  const wanted = lines.filter(({ bar }) => bar >= start && bar <= (bars?.end ?? last));

  let length = 0;
  const byBar = [...wanted].sort((one, other) => one.bar - other.bar);
  const overflowing = byBar.find(({ line, bar }) => {
    length += line.length + 1;
    return length > READ_ATTACHMENT_MAX_RAVOSCRIPT_CHARS && bar > byBar[0]!.bar;
  });
  const end = overflowing ? overflowing.bar - 1 : Math.max(start, Math.min(bars?.end ?? last, last));
  if (start <= 1 && end >= last) return { ravoscript };
  const shown = wanted.filter(({ bar }) => bar <= end).map(({ line }) => line);
  return { ravoscript: shown.join("\n"), shownBars: { start, end, last } };
}

/**
 * The part of a clip's text that an edit is made in, and what stays as it is. Both halves of a split clip keep the whole
 * text; when that has more notes than an edit can hold, only the bars that the clip plays are edited.
 */
export function editablePart(clip: ClipText, meter: string): { readonly text: string; readonly rest: string } {
  const lines = clip.ravoscript.split("\n");
  if (lines.length <= MAX_PATCH_EVENTS) return { text: clip.ravoscript, rest: "" };
  const { start, end } = playedBars(clip, meter);
  const isPlayed = (line: string) => barOfLine(line) >= start && barOfLine(line) <= end;
  return {
    text: lines.filter(isPlayed).join("\n"),
    rest: lines.filter((line) => line.trim() && !isPlayed(line)).join("\n"),
  };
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
