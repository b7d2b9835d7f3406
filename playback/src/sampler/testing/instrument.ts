import type { AudioEngineCommand } from "@corvane/agent";
import type { GmInstrumentCategory } from "@corvane/sound-catalog";
import { vi } from "vitest";
import * as library from "../../library/index.ts";
import { MultisampledInstrument, type SampleRegistration, type SampleRegistrationResult } from "../index.ts";

type Sample = Partial<library.InstrumentSampleEntry>;

/** An instrument of the library with these samples; each file is a second long. Its tests mock the library. */
export async function instrumentOf(samples: readonly Sample[], category: GmInstrumentCategory = "piano") {
  const entries = samples.map((sample, index) => ({ url: `${index}.wav`, midiNote: 60, ...sample }));
  vi.spyOn(library.instrumentLibrary, "loadInstrument").mockResolvedValue();
  vi.spyOn(library.instrumentLibrary, "getInstrument").mockReturnValue({ category, samples: entries } as never);
  vi.mocked(library.getPresetSampleEntries).mockResolvedValue([]);
  const instrument = new MultisampledInstrument("Test", "Test:default");
  await instrument.load();
  return instrument;
}

/** Plays the instrument on a host that takes everything, unless the test has it answer otherwise. */
export function routeToHost(instrument: MultisampledInstrument, engineTrackId = 1) {
  const commands: AudioEngineCommand[] = [];
  const registerSampleAsset = vi.fn(
    async (_: SampleRegistration): Promise<SampleRegistrationResult> => ({ ok: true, decoded: true }),
  );
  instrument.setSidecarRouting({
    engineTrackId,
    commandBatch: async (batch) => {
      commands.push(...batch);
      return { ok: true };
    },
    resolveSamplePath: async ({ sampleUrl }) => `/samples/${sampleUrl}`,
    registerSampleAsset,
  });
  return { commands, registerSampleAsset };
}
