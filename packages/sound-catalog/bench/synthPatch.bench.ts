// Every room normalises a stored synth patch whenever it reads one. The reference is a plain copy of the same patch.
import { SYNTH_MOD_DESTINATION_IDS } from "../src/synth/model/modDestinationTable.ts";
import { SYNTH_MOD_SOURCE_IDS } from "../src/synth/model/modRoute.ts";
import { normalizeSynthPatch } from "../src/synth/patch/normalizeSynthPatch.ts";

/**
 * The highest ratio of the two medians that still passes: exactly 3 is accepted, anything above it
 * makes the run fail.
 */
const MAX_RATIO = 3;

/**
 * The source varies slowest, so a slice from the front goes through the first source's
 * destinations before it reaches the second source.
 */
const everyRoute = SYNTH_MOD_SOURCE_IDS.flatMap((source) =>
  SYNTH_MOD_DESTINATION_IDS.map((target) => ({ source, target, depth: 0.25 })),
);
const sample = {
  mode: "sample",
  sampleRef: {
    kind: "projectAsset",
    asset: {
      assetId: "0b5a3c1e-6f0d-4e0b-9d5c-2f6f0e1a7b42",
      contentHash: "9f".repeat(32),
      byteLength: 480044,
      mediaType: "audio/wav",
    },
    displayName: "Soft Kick",
  },
  startMs: 12,
};
const patches = {
  "a patch of waveforms with 3 routes": { modMatrix: everyRoute.slice(0, 3) },
  "a patch with two samples and 12 routes": {
    oscA: { source: sample },
    oscB: { lastSampleSource: sample },
    modMatrix: everyRoute.slice(0, 12),
  },
  "a patch with every route there is": { modMatrix: everyRoute },
};

for (const [name, patch] of Object.entries(patches)) {
  // Normalised before it is serialised, so the timed runs read a patch already in its normal form.
  const stored = JSON.stringify(normalizeSynthPatch(patch));
  // Parsed 100 times over, so no two copies share an object.
  const copies = Array.from({ length: 100 }, () => JSON.parse(stored));
  const normalizing: number[] = [];
  const cloning: number[] = [];
  // Both kinds of work are timed in each round, so a slow spell of the machine weighs on both
  // medians.
  for (let round = 0; round < 50; round += 1) {
    normalizing.push(microsecondsEach(copies, normalizeSynthPatch));
    cloning.push(microsecondsEach(copies, (copy) => structuredClone(copy)));
  }
  const ratio = median(normalizing) / median(cloning);
  console.log(`normalise ${name}: ${median(normalizing).toFixed(1)} µs, ${ratio.toFixed(2)} × structuredClone`);
  // Setting the exit code instead of exiting lets the remaining patches be measured and printed.
  if (ratio > MAX_RATIO) process.exitCode = 1;
}

function microsecondsEach(values: readonly unknown[], work: (value: unknown) => unknown): number {
  const start = performance.now();
  for (const value of values) work(value);
  // Milliseconds to microseconds per value: 2 ms for 100 values gives 20.
  return ((performance.now() - start) * 1000) / values.length;
}

function median(values: readonly number[]): number {
  // The upper of the two middle values for an even count: index 25 of 50.
  return values.toSorted((a, b) => a - b)[values.length >> 1];
}
