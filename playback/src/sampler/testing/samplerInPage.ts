// What a page needs to play instruments, for tests in the real browser.

import { normalizeTrackInstrumentSource } from "@corvane/sound-catalog";
import { instrumentInstallService } from "../../library/index.ts";
import {
  MultisampledInstrument,
  type SampleRegistration,
  type SamplerPlanNote,
  sampleBufferRegistry,
} from "../index.ts";

declare global {
  /** Both lead to the test. */
  var writeSample: (url: string) => Promise<string>;
  var registerSample: (registration: SampleRegistration) => Promise<{ ok: true; decoded: boolean }>;
  var planNotes: typeof plan;
}

/** Downloads the instrument, gives a new host its samples, and answers what each of the notes plays. */
async function plan(instrumentId: string, notes: readonly SamplerPlanNote[], source: object) {
  sampleBufferRegistry.invalidate();
  await instrumentInstallService.install(instrumentId);
  const instrument = new MultisampledInstrument(instrumentId, `${instrumentId}:default`);
  instrument.setInstrumentSource(normalizeTrackInstrumentSource(source));
  await instrument.load();
  instrument.setSidecarRouting({
    engineTrackId: 1,
    commandBatch: async () => ({ ok: true }),
    resolveSamplePath: ({ sampleUrl }) => writeSample(sampleUrl),
    registerSampleAsset: registerSample,
  });
  return Promise.all(
    notes.map(async (note) => {
      const release = instrument.samplerPlanReleaseNote(note);
      const oneShot = instrument.samplerPlanOneShot(note);
      return {
        layers: await instrument.ensureSamplerPlanLayersForNote(note),
        releaseLayers: release ? await instrument.ensureSamplerPlanLayersForNote(release) : [],
        oneShotSeconds: oneShot?.seconds,
        exclusiveClasses: [...(oneShot?.exclusiveClasses ?? [])],
      };
    }),
  );
}

globalThis.planNotes = plan;
