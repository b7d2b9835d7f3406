import { TOOL } from "../toolNames.ts";
import { type ChatAttachmentData, uuidText } from "./chatAttachment.ts";
import { cleanDisplayText } from "./displayText.ts";
import {
  chatAttachmentAssetIdOf,
  chatAttachmentDataOfPart,
  isObjectValue,
  midiAttachmentPartCount,
} from "./messageAttachments.ts";
import {
  type MidiAttachmentSummary,
  type MidiPartSummary,
  roundToHundredths,
  type TimelinePosition,
} from "./midiSummary.ts";

// The words in which the agent learns of an attachment.

export const CHAT_ATTACHMENT_MAX_LISTED_MIDI_PARTS = 16;
export const CHAT_ATTACHMENT_MAX_LISTED_TIMING_CHANGES = 32;
export const CHAT_ATTACHMENT_MAX_QUOTED_NAME_LENGTH = 80;

interface ChatAttachmentTextOptions {
  /** How much of an audio attachment's sound goes with the turn. */
  listening?: { sentSeconds: number; totalSeconds: number };
}

export function chatAttachmentAgentText(
  attachment: ChatAttachmentData,
  { listening }: ChatAttachmentTextOptions = {},
): string {
  const { attachmentId, kind, fileName, byteLength } = attachment;
  const header = (kindWord: string, contentNote: string) =>
    `[Attachment ${attachmentId} · ${kindWord} · ${quotedName(fileName)} · ${attachmentSizeText(byteLength)} · ${contentNote}]`;
  if (kind === "midi") {
    return [header("MIDI", "contents not shown"), ...midiAttachmentSummaryLines(attachment.summary)].join("\n");
  }

  const { format, durationSeconds, sampleRate, channels, isCutOff } = attachment.summary;
  const lines = [
    header("audio", listening ? "audio follows" : "contents not shown"),
    `${format.toUpperCase()}, ${formatDurationText(durationSeconds, true)}, ${sampleRate} Hz, ${channelsText(channels)}`,
  ];
  if (isCutOff) {
    lines.push(
      "The file ends in the middle of its sound: tell the user that it seems incomplete, and to copy or export it again.",
    );
  }
  if (listening && listening.totalSeconds - listening.sentSeconds >= 1) {
    lines.push(
      `You can hear the first ${formatDurationText(listening.sentSeconds)} of ${formatDurationText(listening.totalSeconds)}; the rest is described by the summary only.`,
    );
  }
  return lines.join("\n");
}

/** The text of any message part, or nothing when the part is no attachment. */
export function chatAttachmentPartAgentText(part: unknown, options?: ChatAttachmentTextOptions): string | undefined {
  const data = chatAttachmentDataOfPart(part);
  if (data) return chatAttachmentAgentText(data, options);
  if (chatAttachmentAssetIdOf(part) === undefined || !isObjectValue(part) || !isObjectValue(part.data))
    return undefined;
  const attachmentId = uuidText.safeParse(part.data.attachmentId).data;
  return attachmentId ? `[Attachment ${attachmentId} · details unavailable]` : "[Attachment · details unavailable]";
}

export function midiAttachmentSummaryLines(summary: MidiAttachmentSummary): string[] {
  const { format, parts, noteCount, lengthBars, lengthQuarterNotes, durationSeconds } = summary;
  const barsNote = summary.studioBarsDifferFromFile ? " (as a Studio clip counts them, not the file's own bars)" : "";
  const tempos = summary.tempos.map(({ bpm, at, implied }) =>
    timingText(`${numberText(bpm)} BPM`, at, at.quarterNotes > 0, implied),
  );
  const timeSignatures = summary.timeSignatures.map(({ numerator, denominator, at, implied }) =>
    timingText(`${numerator}/${denominator}`, at, at.beat !== 1, implied),
  );
  return [
    `Format ${format}, ${midiAttachmentPartCount(summary)} parts, ${noteCount} notes, ${lengthBars} bars${barsNote} (${numberText(lengthQuarterNotes)} quarter notes, ${formatDurationText(durationSeconds)})`,
    ...(parts.length > 0 ? [`Parts: ${partList(summary)}`] : []),
    `Tempo: ${timingList(tempos, summary.tempoChangeCount, "tempo")}`,
    `Time signature: ${timingList(timeSignatures, summary.timeSignatureChangeCount, "time signature")}`,
  ];
}

/** Minutes and seconds, cut and never rounded up: `1:15`, or `1:15.3` with tenths. */
export function formatDurationText(seconds: number, withTenths = false): string {
  const tenths = Math.floor(seconds * 10);
  const whole = Math.floor(tenths / 10);
  const text = `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, "0")}`;
  return withTenths ? `${text}.${tenths % 10}` : text;
}

export function attachmentSizeText(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < 1024 ** 2) return `${Math.round(bytes / 1024)} KB`;
  return `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}

function partList(summary: MidiAttachmentSummary): string {
  const listed = summary.parts.slice(0, CHAT_ATTACHMENT_MAX_LISTED_MIDI_PARTS);
  const rest = midiAttachmentPartCount(summary) - listed.length;
  const items = listed.map(partText);
  if (rest > 0) items.push(`… and ${rest} more part${rest === 1 ? "" : "s"} (${TOOL.read_attachment} lists them all)`);
  return items.join("; ");
}

function partText({ index, name, instrument, percussion, channel, noteCount }: MidiPartSummary): string {
  const details: string[] = [];
  if (percussion) details.push("percussion");
  else if (instrument !== "") details.push(quotedName(instrument));
  if (channel !== null) details.push(`channel ${channel}`);
  details.push(`${noteCount} notes`);
  return `${index} ${quotedName(name)} — ${details.join(", ")}`;
}

function timingList(changes: string[], changeCount: number, noun: string): string {
  const items = changes.slice(0, CHAT_ATTACHMENT_MAX_LISTED_TIMING_CHANGES);
  const rest = changeCount - items.length;
  if (rest > 0) {
    items.push(
      `… and ${rest} more ${noun} change${rest === 1 ? "" : "s"} (${TOOL.read_attachment} returns the full ${noun} map)`,
    );
  }
  return items.join("; ");
}

function timingText(label: string, { bar, beat }: TimelinePosition, showBeat: boolean, implied?: true): string {
  return `${label} at bar ${bar}${showBeat ? ` beat ${numberText(beat)}` : ""}${implied ? " (not in file)" : ""}`;
}

/** Cut before it is escaped, so that the cut can't fall between a backslash and what it escapes. */
function quotedName(name: string): string {
  let text = cleanDisplayText(name, Number.POSITIVE_INFINITY);
  if (text.length > CHAT_ATTACHMENT_MAX_QUOTED_NAME_LENGTH) {
    text = `${cleanDisplayText(name, CHAT_ATTACHMENT_MAX_QUOTED_NAME_LENGTH - 1)}…`;
  }
  return `"${text.replace(/[\\"]/g, "\\$&")}"`;
}

function numberText(value: number): string {
  return String(roundToHundredths(value));
}

function channelsText(channels: number): string {
  if (channels === 1) return "mono";
  return channels === 2 ? "stereo" : `${channels} channels`;
}
