/*
 * Lets an agent read a file attached to the chat, as RavoScript for MIDI and, where the features
 * allow it, as measurements for audio. The feature flags steer two things: available decides from
 * chatAttachments, and the description is a function that builds its text from audioAttachments.
 * The exported lines are the building blocks of both versions of that text.
 */
import { READ_ATTACHMENT_MAX_RAVOSCRIPT_CHARS } from "../attachments/midiReading.ts";
import { readAttachmentInputSchema } from "../attachments/requests.ts";
import { AUDIO_EVIDENCE_MAX_RANGE_SECONDS } from "../audioEvidence/tables.ts";
import { type AgentToolFeatures, defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

export const ATTACHMENT_ID_LINE =
  "attachmentId comes from an [Attachment …] block of this conversation; never invent one.";
export const PART_LINE =
  "Without part every part is read; part picks one, numbered from 1 as in the attachment's summary. bars {start, end} limits the window; notes that start before it are left out.";
export const POSITION_LINE =
  "Bars and beats are counted as a Studio clip in the file's time signature counts them, so the RavoScript can be pasted unchanged into a song in that time signature. In another one its rhythm would change: import the part, and cut the clip to what is wanted. Comment lines beginning with // head each part and each meter section.";
/**
 * The number comes from the constant, so the text follows when the limit changes.
 */
export const CAP_LINE = `The text is capped at ${READ_ATTACHMENT_MAX_RAVOSCRIPT_CHARS} characters, cut at a bar boundary. After a truncated read, read the next bars.`;
export const RETURNS_LINE =
  "Every read returns all parts, the tempo map and every time signature of the window. Lyrics are never in it, even where the file has them.";

export const readAttachmentTool = defineTool({
  name: "read_attachment",
  order: 95,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Read attachment", progress: "Reading attachment" },
  provider: { repairStringifiedFields: ["bars"] },
  inputSchema: readAttachmentInputSchema,
  // Depends on chatAttachments alone; audioAttachments changes the wording and not whether the
  // tool is there.
  available: (features) => features.chatAttachments,
  description: readAttachmentDescription,
});

/**
 * A function declaration is hoisted, which lets the tool entry above refer to it.
 */
export function readAttachmentDescription({ audioAttachments }: AgentToolFeatures): string {
  const midiLines = [PART_LINE, POSITION_LINE, CAP_LINE, RETURNS_LINE];
  // Without audio support the text names neither audio files nor inspect_audio, so the model isn't
  // told of something it can't use.
  if (!audioAttachments) {
    return [
      `Read a MIDI attachment of this chat as RavoScript. ${ATTACHMENT_ID_LINE}`,
      ...midiLines,
      "Read-only.",
    ].join("\n");
  }
  // The MIDI lines get a prefix here, because part and bars mean nothing for an audio file. The
  // line about attachmentId stays without one, as it holds for both kinds.
  return [
    `Read an attachment of this chat: a MIDI file as RavoScript, an audio file as measurements. ${ATTACHMENT_ID_LINE}`,
    ...midiLines.map((line) => `MIDI: ${line}`),
    `Audio: returns the file's format, length, sample rate and channels with the ${TOOL.inspect_audio} clip measurements of its first ${AUDIO_EVIDENCE_MAX_RANGE_SECONDS} seconds; part and bars do not apply. To analyze another stretch of the file, call ${TOOL.inspect_audio} with an attachment target.`,
    "Read-only.",
  ].join("\n");
}
