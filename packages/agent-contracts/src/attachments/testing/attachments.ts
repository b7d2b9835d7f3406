/*
 * Builds sample attachments for tests, each a complete valid default that a test changes only
 * where it matters. MIDI samples pass through the real summary function and then the schema.
 */
import { type ChatAttachmentData, chatAttachmentDataSchema } from "../chatAttachment.ts";
import { type MidiFileDescription, midiAttachmentSummaryOf } from "../midiSummary.ts";

export const ATTACHMENT_ID = "0b0e7a52-1f3c-4a5d-9e6f-7a8b9c0d1e2f";
export const ASSET_ID = "11111111-2222-3333-4444-555555555555";

export const start = { bar: 1, beat: 1, quarterNotes: 0 };

/**
 * Changes are spread last and replace whole fields: a given parts list takes the place of the Bass
 * part and isn't added to it. The defaults agree with each other, as 16 quarter notes at 120 BPM
 * last 8 seconds and fill 4 bars of 4/4. A test that changes one of them may have to change the
 * others.
 */
export function midiFile(changes: Partial<MidiFileDescription> = {}): MidiFileDescription {
  return {
    format: 1,
    parts: [{ name: "Bass", instrument: "Fretless Bass", percussion: false, channel: 2, noteCount: 12 }],
    tempos: [],
    timeSignatures: [],
    defaultTempoBpm: 120,
    defaultTimeSignature: { numerator: 4, denominator: 4 },
    noteCount: 12,
    lengthQuarterNotes: 16,
    lengthBars: 4,
    durationSeconds: 8,
    ...changes,
  };
}

const base = { version: 1, attachmentId: ATTACHMENT_ID, assetId: ASSET_ID } as const;

export function midiAttachment(file: Partial<MidiFileDescription> = {}, fileName = "Song.mid"): ChatAttachmentData {
  const summary = midiAttachmentSummaryOf(midiFile(file));
  const data = { ...base, fileName, mediaType: "audio/midi", byteLength: 2048, kind: "midi", summary };
  // Parsing throws when changed fields give a summary that the schema refuses, so such a test
  // fails here.
  return chatAttachmentDataSchema.parse(data);
}

export function audioAttachment(durationSeconds = 75.36, channels = 2): ChatAttachmentData {
  const summary = { format: "wav", durationSeconds, sampleRate: 48_000, channels } as const;
  return { ...base, fileName: "Loop.wav", mediaType: "audio/wav", byteLength: 1024 ** 2, kind: "audio", summary };
}
