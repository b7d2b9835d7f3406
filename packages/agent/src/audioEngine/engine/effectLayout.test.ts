/*
 * Pins the layout numbers for two sample rates, then takes the host comparison through its
 * failures until it agrees. The passed flag lives as long as the module, so the order in the
 * second test matters: tables that must fail have to come before the one that matches.
 */
import { expect, it } from "vitest";
import { buildEffectLayoutTable, effectDelayFrames, effectStateSize } from "./effectLayout.ts";
import { assertEffectLayoutTables, checkHostEffectLayout } from "./effectLayoutCheck.ts";

it("lays out the effects for a sample rate", () => {
  expect(buildEffectLayoutTable()).toEqual({
    sampleRate: 48000,
    stateSizes: [24, 19, 18, 276, 24, 20, 26, 75],
    delayFrames: [0, 0, 0, 248, 96000, 2656, 48000, 0],
  });
  // The limiter's 44100 * 0.005 = 220.5 is cut to 220, plus 8 gives 228; the chorus gets 2205 +
  // 256 = 2461.
  expect(buildEffectLayoutTable(44100).delayFrames).toEqual([0, 0, 0, 228, 88200, 2461, 44100, 0]);
  expect([effectStateSize(9), effectDelayFrames(9, 48000), effectDelayFrames(5, Number.NaN)]).toEqual([16, 0, 0]);
});

it("compares the host's table until it has agreed once", () => {
  assertEffectLayoutTables(48000);
  const host = buildEffectLayoutTable(48000);
  const check = (fields: Partial<typeof host>) => () => checkHostEffectLayout({ ...host, ...fields }, 48000);

  expect(check({ stateSizes: host.stateSizes.slice(1) })).toThrow(
    "sidecar effect layout tables must include kinds 1-8",
  );
  expect(check(buildEffectLayoutTable(44100))).toThrow(
    "sidecar effect layout sample rate 44100 does not match device rate 48000",
  );
  expect(check({ stateSizes: host.stateSizes.with(2, 17) })).toThrow(
    /^effect state size mismatch for kind 3: .*18.*sidecar=17$/,
  );
  expect(check({ delayFrames: host.delayFrames.with(3, 249) })).toThrow(
    /^effect delay frames mismatch for kind 4 @ 48000Hz: .*248.*sidecar=249$/,
  );
  expect(check({})).not.toThrow();
  // Empty lists pass only because the call above has set the flag.
  expect(check({ stateSizes: [] })).not.toThrow();
});
