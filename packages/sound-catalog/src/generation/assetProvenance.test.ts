/*
 * Checks the records that tell how a generated sound came about, in their full form with the
 * prompt and their redacted form without it. The fixtures are built from shared parts into one
 * valid record of version 1 and one for each kind of version 2. The tests then redact them, parse
 * both forms, and spoil one thing at a time to see it refused.
 */
import { expect, test } from "vitest";
import {
  type GeneratedAssetProvenance,
  generatedAssetProvenanceSchema,
  generatedLoopAssetProvenanceV2Schema,
  redactedGeneratedAssetProvenanceSchema,
  redactedGeneratedLoopAssetProvenanceV2Schema,
  redactGeneratedAssetProvenance,
} from "./assetProvenance.ts";

const generation = {
  origin: "generated",
  generatedAt: "2025-03-01T12:00:00.250Z",
  prompt: "a dusty kick",
  provider: "someone",
  model: "something",
} as const;

/**
 * Shared by all the fixtures. The profile id is left to each of them, and so is the frame count,
 * which the version 1 record goes without.
 */
const normalization = {
  profileVersion: "1",
  sourceMediaType: "audio/wav",
  sourceChannels: 2,
  sourceSampleRate: 44100,
  sourceDurationSeconds: 2,
  outputChannels: 2,
  outputSampleRate: 48000,
  outputDurationSeconds: 2,
  trimStartFrames: 0,
  trimEndFrames: 0,
  gainDb: -1.5,
  peakDbfs: -1,
} as const;

const context = { generationTempoBpm: 120, generationMeter: { numerator: 4, denominator: 4 } } as const;

/**
 * 96000 frames are the 2 seconds of output at 48000 Hz.
 */
const oneShot = {
  version: 2,
  generationKind: "one_shot",
  ...generation,
  rootMidiNote: 60,
  normalization: { profileId: "ravo.generated-one-shot.v1", outputFrameCount: 96000, ...normalization },
} as const;

const sample = {
  version: 2,
  generationKind: "sample",
  ...generation,
  requestedDurationSeconds: 2,
  ...context,
  normalization: { profileId: "ravo.generated-sample.v1", outputFrameCount: 96000, ...normalization },
} as const;

/**
 * The target follows from the tempo: one bar of 4/4 at 120 BPM is 4 beats of half a second, so 2
 * seconds, or 96000 frames at 48000 Hz.
 */
const loop = {
  version: 2,
  generationKind: "loop",
  ...generation,
  bars: 1,
  targetFrameCount: 96000,
  ...context,
  normalization: { profileId: "ravo.generated-loop.v1", outputFrameCount: 96000, ...normalization },
} as const;

/**
 * Has no `generationKind`, and its profile id is free text where those of version 2 belong to a
 * kind.
 */
const old = { version: 1, ...generation, normalization: { profileId: "any", ...normalization } } as const;

test.each<GeneratedAssetProvenance>([old, oneShot, sample, loop])(
  "version $version, $generationKind: with its prompt it is full, without it redacted",
  (provenance) => {
    const redacted = redactGeneratedAssetProvenance(provenance);
    expect(redacted).not.toHaveProperty("prompt");
    // Putting the prompt back restores the whole record, so redacting takes away nothing else.
    expect({ ...redacted, prompt: provenance.prompt }).toEqual(provenance);
    // Redacting twice is the same as redacting once, so a caller needn't know which form it holds.
    expect(redactGeneratedAssetProvenance(redacted)).toEqual(redacted);
    expect(generatedAssetProvenanceSchema.parse(provenance)).toEqual(provenance);
    expect(redactedGeneratedAssetProvenanceSchema.parse(redacted)).toEqual(redacted);
    // Neither schema accepts the other's form: the full one needs a prompt, and the redacted one
    // refuses it rather than dropping it.
    expect(generatedAssetProvenanceSchema.safeParse(redacted).success).toBe(false);
    expect(redactedGeneratedAssetProvenanceSchema.safeParse(provenance).success).toBe(false);
  },
);

test("a loop that isn't as long as its bars is refused, redacted or not", () => {
  // One frame short of the target, so the lengths must match exactly.
  const short = { ...loop, normalization: { ...loop.normalization, outputFrameCount: 95999 } };
  const issue = {
    path: ["normalization", "outputFrameCount"],
    message: "loop normalization outputFrameCount must match targetFrameCount",
  };
  // The prompt is taken out by hand, as the redacted schema would otherwise object to it as well.
  const { prompt, ...redacted } = short;
  // The list must match in length too, so this is the only issue reported.
  expect(generatedLoopAssetProvenanceV2Schema.safeParse(short).error?.issues).toMatchObject([issue]);
  expect(redactedGeneratedLoopAssetProvenanceV2Schema.safeParse(redacted).error?.issues).toMatchObject([issue]);
});

test("a key is trimmed", () => {
  expect(generatedAssetProvenanceSchema.parse({ ...sample, generationKey: " A minor " })).toHaveProperty(
    "generationKey",
    "A minor",
  );
});

// Each row takes a fixture that parses and changes a single field. The fixtures' own time ends in
// Z, so it is the offset that is refused, and a key of mere spaces is empty once trimmed.
test.each<[string, object]>([
  ["a version 1 record with a kind", { ...old, generationKind: "one_shot" }],
  ["a one-shot without a root note", { ...oneShot, rootMidiNote: undefined }],
  ["a one-shot normalised as a sample", { ...oneShot, normalization: sample.normalization }],
  ["a blank key", { ...sample, generationKey: "  " }],
  ["an empty prompt", { ...old, prompt: "" }],
  ["a time with an offset", { ...old, generatedAt: "2025-03-01T12:00:00+01:00" }],
])("refused: %s", (_, provenance) => {
  expect(generatedAssetProvenanceSchema.safeParse(provenance).success).toBe(false);
  expect(redactedGeneratedAssetProvenanceSchema.safeParse(provenance).success).toBe(false);
});
