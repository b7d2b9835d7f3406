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
  return { hasCore: (await import("./core.ts")).core !== null, left: listen(engine, SECONDS).left };
}

test("without WebAssembly the same is heard", async () => {
  expect(core).not.toBeNull();
  const fast = await heard();
  vi.stubGlobal("WebAssembly", undefined);
  const plain = await heard().finally(() => vi.unstubAllGlobals());
  expect([fast.hasCore, plain.hasCore]).toEqual([true, false]);
  const difference = fast.left.reduce((most, sample, frame) => Math.max(most, Math.abs(sample - plain.left[frame])), 0);
  expect(difference).toBeGreaterThan(0);
  expect(20 * Math.log10(difference)).toBeLessThan(-110);
});
