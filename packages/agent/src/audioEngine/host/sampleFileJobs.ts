import type { AudioFileFormat } from "@corvane/agent-contracts";
import type { TrustedGeneratedNormalization } from "@corvane/sound-catalog";

// Work on files that the host does for the main process, beside playing.

export interface ProbeSampleFileOptions {
  absolutePath: string;
  /** The file's extension in lower case. */
  format: string;
  /** Where the host writes the peaks. */
  peaksPath: string;
}

export interface ProbedSampleFile {
  channels: number;
  sampleRate: number;
  frameCount: number;
  durationSeconds: number;
  peakCount: number;
  /** The file ends before the sound that it announces, and was read as far as it goes. */
  isCutOff?: boolean;
}

/** The JSON file of a probe: one pair for each equal slice of time, all channels together. */
export interface SampleFilePeaks {
  min: number[];
  max: number[];
}

export interface PreviewLoadFileOptions {
  /** Names the file in a later "preview_start". */
  previewId: string;
  absolutePath: string;
  format: string;
  sizeBytes: number;
  modifiedMs: number;
}

export interface SidecarPreviewLoadedPayload {
  previewId: string;
  cached: boolean;
  channels: number;
  sampleRate: number;
  frameCount: number;
  durationSeconds: number;
}

export interface NormalizeSoundOptions {
  inputFilePath: string;
  outputFilePath: string;
  profileId: TrustedGeneratedNormalization["profileId"];
  profileVersion: "1";
  /** Of a loop, which gets exactly this length. */
  targetFrameCount?: number;
}

export interface DecodeListeningPcmOptions {
  inputFilePath: string;
  format: AudioFileFormat;
  maxSeconds: number;
  outputFilePath: string;
}

export interface DecodedListeningPcm {
  sampleRate: 48000;
  channels: 1;
  frames: number;
  sourceDurationSeconds: number;
}
