/*
 * Turns a task into one answer: a file's bytes are parsed into facts, and the facts are rendered
 * as RavoScript for reading or importing. Tasks that already carry facts skip the parsing and join
 * the others in readMidiFacts and parseMidiFacts. A part or bar that the file lacks comes back as
 * an invalidSelection outcome, while a thrown error becomes an error answer in runMidiWorkerTask.
 * Part numbers count from 1, so they are lowered by one before they index facts.parts.
 */
import {
  CHAT_ATTACHMENT_MAX_LISTED_MIDI_PARTS,
  CHAT_ATTACHMENT_MAX_MIDI_NAME_LENGTH,
  CHAT_ATTACHMENT_MAX_MIDI_PARTS,
  cleanDisplayText,
  type ImportAttachmentRequest,
  type MidiAttachmentImport,
  type MidiAttachmentReading,
  midiAttachmentImportSchema,
  midiAttachmentReadingOf,
  midiAttachmentSummaryOf,
  READ_ATTACHMENT_MAX_RAVOSCRIPT_CHARS,
  type ReadAttachmentRequest,
} from "@corvane/agent-contracts";
import {
  type MidiFileFacts,
  midiFileLosses,
  midiFilePartsToRavoScript,
  midiFileStartTiming,
  readMidiFileFacts,
  renderMidiFileRavoScript,
  summarizeMidiFile,
  writtenNoteCount,
} from "@corvane/midi-shared";
import { errorMessage } from "@corvane/sound-catalog";
import { type InvalidSelection, type MidiWorkerMessage, midiWorkerTaskSchema } from "./midiWorkerMessages.ts";

/** Never throws: whatever goes wrong is an answer too. */
export function runMidiWorkerTask(input: unknown): MidiWorkerMessage {
  const task = midiWorkerTaskSchema.safeParse(input).data;
  if (!task) return { error: "The MIDI worker got an invalid task" };
  try {
    switch (task.task) {
      case "summarize":
        return summarizeMidiBytes(task.bytes);
      case "read":
        return readMidiBytes(task.bytes, task.request);
      case "render":
        return { outcome: readMidiFacts(task.facts, task.request) };
      case "import":
        return parseMidiBytes(task.bytes, task.request);
      case "render-import":
        return { outcome: parseMidiFacts(task.facts, task.request) };
    }
  } catch (error) {
    return { error: errorMessage(error) };
  }
}

function summarizeMidiBytes(bytes: Uint8Array) {
  return { summary: midiAttachmentSummaryOf(summarizeMidiFile(bytes)) };
}

function readMidiBytes(bytes: Uint8Array, request: ReadAttachmentRequest) {
  const facts = readMidiFileFacts(bytes);
  // The facts go along with an invalid selection too, so a corrected request can be answered by a
  // render task.
  return { outcome: readMidiFacts(facts, request), facts };
}

function parseMidiBytes(bytes: Uint8Array, request: ImportAttachmentRequest) {
  const facts = readMidiFileFacts(bytes);
  return { outcome: parseMidiFacts(facts, request), facts };
}

export function readMidiFacts(
  facts: MidiFileFacts,
  { part, bars }: ReadAttachmentRequest,
): { reading: MidiAttachmentReading } | InvalidSelection {
  const result = renderMidiFileRavoScript(facts, {
    part,
    bars,
    maxChars: READ_ATTACHMENT_MAX_RAVOSCRIPT_CHARS,
    cleanName,
  });
  if (result.ok) return { reading: midiAttachmentReadingOf(result.reading) };
  const { reason, summary } = result;
  // When the request named no part, the message speaks of part 1.
  if (reason === "part_out_of_range") return { invalidSelection: partOutOfRangeMessage(part ?? 1, summary.parts) };
  // Any other reason is told as a start bar past the end. A length of 0 is raised to 1, so the
  // message then reads "1 bar".
  const lengthBars = Math.max(1, summary.lengthBars);
  return {
    invalidSelection: `bars.start ${bars?.start ?? 1} is past the end of the file, which has ${lengthBars} ${lengthBars === 1 ? "bar" : "bars"}.`,
  };
}

export function parseMidiFacts(
  facts: MidiFileFacts,
  request: ImportAttachmentRequest,
): { parsed: MidiAttachmentImport } | InvalidSelection {
  const partCount = facts.parts.length;
  // Without a choice all parts are taken: three parts give [1, 2, 3]. The Set drops repeats but
  // keeps the order of first mention, so [3, 1, 3] becomes [3, 1], and the parts are listed and
  // rendered in that order.
  const chosen = [...new Set(request.parts ?? facts.parts.map((_, index) => index + 1))];
  const missing = chosen.find((part) => part > partCount);
  // Has to come before the lookups below, which count on no number lying past the last part.
  if (missing !== undefined) return { invalidSelection: partOutOfRangeMessage(missing, facts.parts) };
  // Counted after the repeats are gone, so naming a part twice doesn't use up the limit.
  if (chosen.length > CHAT_ATTACHMENT_MAX_MIDI_PARTS) {
    return {
      invalidSelection: `This file has ${partCount} parts. Pass parts with at most ${CHAT_ATTACHMENT_MAX_MIDI_PARTS} part numbers to import it.`,
    };
  }
  const parts = chosen.map((index) => {
    const part = facts.parts[index - 1]!;
    return { index, name: cleanName(part.name), noteCount: writtenNoteCount(part) };
  });
  const file = { partCount, ...midiFileStartTiming(facts), ...lossesOf(facts, chosen) };
  const textOf = (...numbers: number[]) => midiFilePartsToRavoScript(facts, numbers);
  // For parts 3 and 1, merging renders both into one text with textOf(3, 1), while splitting calls
  // textOf(3) and textOf(1) and gives each part its own.
  const parsed: MidiAttachmentImport = request.merge
    ? { layout: "merge", ...file, parts, ravoscript: textOf(...chosen) }
    : { layout: "split", ...file, parts: parts.map((part) => ({ ...part, ravoscript: textOf(part.index) })) };
  // The schema only judges here; what is returned is the object built above, not the parsed copy.
  const { success } = midiAttachmentImportSchema.safeParse(parsed);
  if (!success) throw new Error("The MIDI file has timing Corvane cannot import");
  return { parsed };
}

/** Only what there is: most files fit a project. */
function lossesOf(facts: MidiFileFacts, chosen: readonly number[]) {
  // Zero skipped notes, a false flag and a first beat of 1 become undefined. The fields in others
  // pass through unchanged.
  const { skippedNoteCount, changesTempo, changesMeter, firstBeat, ...others } = midiFileLosses(
    facts,
    chosen.map((index) => facts.parts[index - 1]!),
  );
  return {
    ...others,
    skippedNoteCount: skippedNoteCount || undefined,
    changesTempo: changesTempo || undefined,
    changesMeter: changesMeter || undefined,
    firstBeat: firstBeat === 1 ? undefined : firstBeat,
  };
}

export function partOutOfRangeMessage(part: number, parts: readonly { name: string }[]): string {
  const count = parts.length;
  if (count === 0) return `Part ${part} does not exist: this file has no parts with notes.`;
  // A part whose name is empty after cleaning is listed by its number alone.
  const listed = parts.slice(0, CHAT_ATTACHMENT_MAX_LISTED_MIDI_PARTS).map(({ name }, index) => {
    const label = cleanName(name);
    return label ? `${index + 1} "${label}"` : `${index + 1}`;
  });
  // The last entry gives the total, not the remainder: of 40 parts, a shortened list ends in "…
  // 40".
  if (count > listed.length) listed.push(`… ${count}`);
  return `Part ${part} does not exist. This file has ${count} ${count === 1 ? "part" : "parts"}: ${listed.join(", ")}.`;
}

export function cleanName(name: string): string {
  return cleanDisplayText(name, CHAT_ATTACHMENT_MAX_MIDI_NAME_LENGTH);
}
