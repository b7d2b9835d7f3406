/*
 * Checks that the TypeScript loops and the WebAssembly loops agree, once for a rendered song and
 * once for the figures of the signal meter. Whether the loops exist is decided when `core.ts` is
 * loaded, so each run resets the modules and imports them again. The second run of a test does so
 * while the global `WebAssembly` is stubbed away, which makes `core` null.
 */
import { expect, test, vi } from "vitest";
import { songOf } from "../engine/testing/song.ts";
import { core } from "./core.ts";

const SECONDS = 3;

/** The song as it sounds from modules that are loaded anew. */
async function heard(): Promise<{ hasCore: boolean; left: Float32Array }> {
  vi.resetModules();
  const { engineWith, listen, start } = await import("../engine/testing/playing.ts");
  const { plan, samples } = songOf(6, SECONDS);
  const engine = engineWith(plan);
  for (const sample of samples) engine.addSample(sample);
  engine.apply(start());
  // No reset lies between the imports, so this is the same `core.ts` that the engine has just
  // used.
  return { hasCore: (await import("./core.ts")).core !== null, left: listen(engine, SECONDS).left };
}

test("without WebAssembly the same is heard", async () => {
  expect(core).not.toBeNull();
  const fast = await heard();
  vi.stubGlobal("WebAssembly", undefined);
  // The stub is removed even if the run fails, so that it can't reach the next test.
  const plain = await heard().finally(() => vi.unstubAllGlobals());
  expect([fast.hasCore, plain.hasCore]).toEqual([true, false]);
  const difference = fast.left.reduce((most, sample, frame) => Math.max(most, Math.abs(sample - plain.left[frame])), 0);
  // Two runs through the same loops could be identical. Some difference shows that different
  // arithmetic was at work.
  expect(difference).toBeGreaterThan(0);
  // At -110 dB, the largest difference of a sample is about 0.000003.
  expect(20 * Math.log10(difference)).toBeLessThan(-110);
});

/** What is measured of a chord with a beat, by modules that are loaded anew. */
async function measured() {
  vi.resetModules();
  const { createSignalMeter } = await import("../measure/signalMeter.ts");
  const { newStereoBlock } = await import("../engine/stereoBlock.ts");
  const { left, right } = newStereoBlock();
  // At 96 kHz, the windows have lengths that are no power of four.
  return [48000, 96000].map((sampleRate) => {
    const meter = createSignalMeter(sampleRate);
    for (let start = 0; start < SECONDS * sampleRate; start += left.length) {
      for (let frame = 0; frame < left.length; frame++) {
        const time = (start + frame) / sampleRate;
        const chord = [110, 277.2, 659.3].reduce((sum, hz) => sum + Math.sin(2 * Math.PI * hz * time), 0);
        // The left side starts anew every half second and falls to exp(-4), about 0.018, while the
        // right side stays steady at its own level.
        left[frame] = 0.2 * chord * Math.exp(-8 * (time % 0.5));
        right[frame] = 0.1 * chord;
      }
      meter.write(left, right, 0, left.length);
    }
    return meter.read();
  });
}

test("without WebAssembly the same is measured", async () => {
  const fast = await measured();
  vi.stubGlobal("WebAssembly", undefined);
  const plain = await measured().finally(() => vi.unstubAllGlobals());
  // Each figure is rounded to a thousandth.
  const figures = (reading: object) =>
    JSON.stringify(reading)
      .match(/-?\d+(\.\d+)?/g)!
      .map(Number);
  const differences = figures(fast).map((figure, index) => Math.abs(figure - figures(plain)[index]));
  // Figures are compared by their position, so a surplus one in the plain reading would otherwise
  // go unnoticed.
  expect(figures(plain)).toHaveLength(figures(fast).length);
  expect(Math.max(...differences)).toBeLessThan(0.01);
});
