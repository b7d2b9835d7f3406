/*
 * Turns command line arguments into a checked request, or throws an invalid_arguments error that
 * says what is wrong. The lists of allowed values serve the checks at run time, and the types of
 * bit depth, bitrate and channels are taken from them. The format is settled first, because it
 * decides which sample rates are allowed and whether a bit depth or a bitrate is needed.
 */
import { parseArgs } from "node:util";
import type { RavoEncodeEncoding } from "@corvane/agent/audioEngine";
import { EncodeError } from "./encodeError.ts";

type Format = RavoEncodeEncoding["format"];
type SampleRate = RavoEncodeEncoding["sampleRate"];

const ALL_SAMPLE_RATES: readonly SampleRate[] = [44100, 48000, 88200, 96000];
const SAMPLE_RATES: Readonly<Record<Format, readonly SampleRate[]>> = {
  wav: ALL_SAMPLE_RATES,
  flac: ALL_SAMPLE_RATES,
  mp3: [44100, 48000],
};
/**
 * Taken from the keys, so each accepted format has its sample rates.
 */
const FORMATS = Object.keys(SAMPLE_RATES) as Format[];
const BIT_DEPTHS = { wav: [16, 24, "32f"], flac: [16, 24] } as const;
const MP3_BITRATES_KBPS = [64, 128, 192, 256, 320] as const;
const CHANNELS = [1, 2] as const;

export type Encoding =
  | { format: "wav"; bitDepth: (typeof BIT_DEPTHS.wav)[number] }
  | { format: "flac"; bitDepth: (typeof BIT_DEPTHS.flac)[number] }
  | { format: "mp3"; bitrateKbps: (typeof MP3_BITRATES_KBPS)[number] };

/** What the sound is like, in the input as in the output. */
export interface SoundShape {
  sampleRate: SampleRate;
  channels: (typeof CHANNELS)[number];
}

export interface EncodeRequest {
  inputPath: string;
  outputPath: string;
  shape: SoundShape;
  encoding: Encoding;
}

const OPTIONS = {
  input: { type: "string" },
  output: { type: "string" },
  "sample-rate": { type: "string" },
  channels: { type: "string" },
  format: { type: "string" },
  "bit-depth": { type: "string" },
  bitrate: { type: "string" },
} as const;

/**
 * Values are still text here, and an option that wasn't given is undefined.
 */
type Given = { [Option in keyof typeof OPTIONS]?: string };

export function parseEncodeRequest(args: string[]): EncodeRequest {
  const given = parseOptions(args);
  const format = oneOf(given, "format", FORMATS);
  return {
    inputPath: path(given, "input"),
    outputPath: path(given, "output"),
    shape: {
      sampleRate: oneOf(given, "sample-rate", SAMPLE_RATES[format]),
      channels: oneOf(given, "channels", CHANNELS),
    },
    encoding: parseEncoding(given, format),
  };
}

function parseEncoding(given: Given, format: Format): Encoding {
  // Only the option that belongs to the format is looked at: a --bitrate given with wav is passed
  // over without an error.
  switch (format) {
    case "wav":
      return { format, bitDepth: oneOf(given, "bit-depth", BIT_DEPTHS.wav) };
    case "flac":
      return { format, bitDepth: oneOf(given, "bit-depth", BIT_DEPTHS.flac) };
    case "mp3":
      return { format, bitrateKbps: oneOf(given, "bitrate", MP3_BITRATES_KBPS) };
  }
}

function parseOptions(args: string[]): Given {
  try {
    // parseArgs is strict unless told otherwise, so unknown options, missing values and stray
    // words throw here.
    return parseArgs({ args, options: OPTIONS }).values;
  } catch (error) {
    throw new EncodeError("invalid_arguments", (error as Error).message, error);
  }
}

function path(given: Given, option: keyof Given): string {
  const value = given[option];
  // An empty path is refused like a missing one.
  if (!value) throw new EncodeError("invalid_arguments", `--${option} needs a path.`);
  return value;
}

function oneOf<Value extends string | number>(given: Given, option: keyof Given, values: readonly Value[]): Value {
  // Compared as text, so only the exact spelling counts: "16" finds 16, but "16.0" finds nothing.
  // The answer comes from the list, and is a number where the list has one.
  const value = values.find((each) => String(each) === given[option]);
  if (value === undefined) {
    // For FLAC with 32f the message reads "--bit-depth must be 16 or 24, not 32f."
    const reason = given[option] === undefined ? "but is missing" : `not ${given[option]}`;
    throw new EncodeError("invalid_arguments", `--${option} must be ${values.join(" or ")}, ${reason}.`);
  }
  return value;
}
