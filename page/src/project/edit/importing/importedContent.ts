import type { AudioImportResult } from "@corvane/agent";
import {
  type MeterOrUnits,
  normalizeRavoScript,
  reencodeRavoscriptForTimeSignature,
  resolveMeter,
} from "@corvane/midi-shared";
import { audioWindowLengthBeats, type ClipRecord, createAudioClipState } from "@corvane/project-ops";
import { lengthForScript } from "../../read/notes/clipLength.ts";
import type { InstrumentAssignment } from "../../read/parameters/instrumentChange.ts";
import type { ImportTiming } from "./importTiming.ts";

/** What becomes a clip. */
export type ImportContent = MidiContent | AudioContent;

export interface MidiContent {
  readonly kind: "midi";
  readonly name: string;
  readonly ravoscript: string;
  /** The meter in which the text is written; 4/4 when absent. */
  readonly encodedMeter?: MeterOrUnits;
  /** Plays it on a track that has no sound yet. */
  readonly device?: InstrumentAssignment;
}

interface AudioContent {
  readonly kind: "audio";
  readonly asset: ImportedAudio;
}

export type ImportedAudio = Omit<AudioImportResult, "extension" | "durationWarning">;

export const toClipAssetReference = (audio: ImportedAudio): NonNullable<ClipRecord["asset"]> => {
  const { assetId, contentHash, byteLength, mediaType, durationSeconds, channels, sampleRate } = audio;
  return { assetId, contentHash, byteLength, mediaType, durationSeconds, channels, sampleRate };
};

export const importedContentName = (content: ImportContent): string =>
  content.kind === "audio" ? content.asset.clipName : content.name;

/** As long as the sound, or whole bars that hold the notes. */
export function importedClipLengthBeats(content: ImportContent, timing: ImportTiming): number {
  if (content.kind === "audio") {
    return audioWindowLengthBeats(createAudioClipState(toClipAssetReference(content.asset)), timing.tempo);
  }
  const meter = resolveMeter(timing.timeSignature);
  return lengthForScript(importedScript(content, timing), meter.absoluteUnitsPerBar, meter);
}

/** The notes where they were, in the meter that the project will have. */
export function importedScript({ ravoscript, encodedMeter }: MidiContent, { timeSignature }: ImportTiming): string {
  const [from, to] = [resolveMeter(encodedMeter), resolveMeter(timeSignature)];
  const reencoded = reencodeRavoscriptForTimeSignature(ravoscript, from.timeSignature, to.timeSignature, from, to);
  return normalizeRavoScript(reencoded, to);
}
