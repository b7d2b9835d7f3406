/*
 * Sums up an attachment in one line: its name, then what is known of the audio or of the MIDI
 * selection, joined by dots. Both branches return pieces in a fixed order with undefined for what
 * is missing, and summarizeAttachment drops those gaps.
 */
import { isInspectAudioResultData } from "@corvane/agent-contracts";
import { countOf, finiteNumber, listOf, presentText, type ResultData, recordOf } from "../resultData.ts";

/** "loop.wav · 2:05.3 · 44.1 kHz stereo", "song.mid · Piano · bars 5–12" */
export function summarizeAttachment(data: ResultData): string {
  const name = presentText(data.fileName) ?? "Attachment";
  // Whatever is not marked as audio is read as MIDI.
  const pieces = data.kind === "audio" ? audioPieces(data) : midiPieces(data);
  return [name, ...pieces].filter(Boolean).join(" · ");
}

type Pieces = readonly (string | undefined)[];

function audioPieces({ durationSeconds, sampleRate, channels, analysis }: ResultData): Pieces {
  // finiteNumber runs on each of the three, so later checks need to look for undefined only.
  const [seconds, rate, channelCount] = [durationSeconds, sampleRate, channels].map(finiteNumber);
  // Tenths are cut, not rounded, so they can't carry into the seconds: 125.39 gives "2:05" and
  // ".3". A rate of 44100 becomes 441, then "44.1".
  return [
    seconds === undefined ? undefined : `${clockText(seconds)}.${Math.floor(seconds * 10) % 10}`,
    rate === undefined || channelCount === undefined
      ? undefined
      : `${Math.round(rate / 100) / 10} kHz ${channelText(channelCount)}`,
    analyzedPartText(analysis),
  ];
}

/** 125.3 becomes "2:05". */
const clockText = (seconds: number): string =>
  `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, "0")}`;

function channelText(count: number): string {
  if (count === 1) return "mono";
  return count === 2 ? "stereo" : `${count} channels`;
}

function analyzedPartText(analysis: unknown): string | undefined {
  if (!isInspectAudioResultData(analysis) || analysis.target.kind !== "attachment") return undefined;
  // The analyzed part is worth telling only when the range was limited; otherwise this piece is
  // left out.
  if (!analysis.warnings.some(({ code }) => code === "RANGE_LIMITED")) return undefined;
  return `first ${clockText(analysis.resolvedRange.endSeconds)} analyzed`;
}

function midiPieces(data: ResultData): Pieces {
  const { part, bars } = recordOf(data.selection) ?? {};
  const throughBar = finiteNumber(recordOf(data.truncated)?.throughBar);
  return [
    partText(data, finiteNumber(part)),
    barsText(recordOf(bars), data.lengthBars),
    throughBar === undefined ? undefined : `truncated at bar ${throughBar}`,
  ];
}

function partText({ parts, partCount }: ResultData, selected: number | undefined): string {
  const list = listOf(parts);
  if (selected === undefined) return countOf(finiteNumber(partCount) ?? list.length, "part");
  // A part is found by its own index field, not by its place in the list.
  const part = list.map(recordOf).find((each) => each?.index === selected);
  return presentText(part?.name) ?? `Part ${selected}`;
}

function barsText(bars: ResultData | undefined, lengthBars: unknown): string | undefined {
  const [start, end] = [finiteNumber(bars?.start), finiteNumber(bars?.end)];
  if (start === undefined || end === undefined) return undefined;
  // Bars 1 to 20 of 20 are the whole piece and read "20 bars".
  if (start === 1 && end === lengthBars) return countOf(end, "bar");
  return start === end ? `bar ${start}` : `bars ${start}–${end}`;
}
