import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { type BasicSample, SoundBankLoader } from "spessasynth_core";
import { type BankInstrument, instrumentOfPreset } from "./instrumentList.ts";
import { type ManifestSample, presetSamples } from "./manifestSamples.ts";

export interface BankLibrary {
  readonly instruments: readonly (BankInstrument & { readonly samples: readonly ManifestSample[] })[];
  /** Where in the bank's file each sample's own Ogg data lie, by the sample's path. */
  readonly files: Readonly<Record<string, readonly [start: number, length: number]>>;
}

/** Takes a second or two: not on a thread that has to answer meanwhile. */
export function readSoundBank(bankPath: string): BankLibrary {
  const bytes = readFileSync(bankPath);
  const bank = SoundBankLoader.fromArrayBuffer(new Uint8Array(bytes).buffer);
  const files: Record<string, [number, number]> = {};
  const paths = new Map<BasicSample, string>();
  let place = 0;
  for (const sample of bank.samples) {
    const data = sample.getRawData(true);
    // They lie one behind the other.
    const start = bytes.indexOf(data, place);
    if (start < 0) throw new Error(`The sample "${sample.name}" can't be found in the bank's file.`);
    place = start + data.length;
    // A changed file is a new one, so that no studio plays an old sample with new loop points.
    const path = `samples/${createHash("sha256").update(data).digest("hex").slice(0, 32)}.ogg`;
    files[path] = [start, data.length];
    paths.set(sample, path);
  }
  const instruments = bank.presets.flatMap((preset) => {
    const instrument = / Expr\.?$/.test(preset.name) ? undefined : instrumentOfPreset(preset);
    if (!instrument) return [];
    return [
      { ...instrument, samples: presetSamples(preset, `${instrument.id}:default`, (sample) => paths.get(sample)!) },
    ];
  });
  return { instruments, files };
}
