import { SYNTH_CURATED_SOURCE_CATALOG } from "@corvane/sound-catalog";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type ServiceProgram, startServiceProgram, stopServiceProgram } from "./testing/index.ts";

interface Sample {
  path: string;
  presetId: string;
  keyLow: number;
  keyHigh: number;
  velocityLow: number;
  velocityHigh: number;
  filterCutoffHz?: number;
}

/** What a new studio downloads, besides the two drum kits. */
const STARTERS = [
  ...["AcousticGuitar", "BassGuitar", "ElectricGuitar", "ElectricPiano", "FeltPiano", "GrandPiano", "Lofi"],
  ...["SquareSaw", "StringEnsemble2", "WidePad", "WidePluck"],
];

let service: ServiceProgram;
let instruments: { id: string; category: string; samples: Sample[] }[];
const get = (path: string) =>
  fetch(`${service.url}/instruments/${path}`, { headers: { Origin: "http://app.corvaneapp.localhost" } });

beforeAll(async () => {
  service = await startServiceProgram();
  const answer = await get(`manifest.json?v=${Date.now()}`);
  expect(answer.headers.get("access-control-allow-origin")).toBe("http://app.corvaneapp.localhost");
  const manifest = await answer.json();
  expect(manifest).toMatchObject({ version: 4, generatorUnits: { filterCutoffHz: "hz" } });
  expect(manifest.presets).toHaveLength(manifest.instruments.length);
  instruments = manifest.instruments;
});
afterAll(() => stopServiceProgram(service));

it("offers every starter instrument for every key and velocity", () => {
  for (const id of STARTERS) {
    const { samples } = instruments.find((each) => each.id === id)!;
    for (const [key, velocity] of [0, 21, 60, 73, 108, 127].flatMap((key) => [3, 64, 127].map((v) => [key, v]))) {
      const layers = samples.filter(
        (sample) =>
          sample.keyLow <= key &&
          sample.keyHigh >= key &&
          sample.velocityLow <= velocity &&
          sample.velocityHigh >= velocity,
      );
      expect(layers.length, `${id} at ${key}, ${velocity}`).toBeLessThanOrEqual(8);
      if (key === 60) expect(layers.length, `${id} at ${velocity}`).toBeGreaterThan(0);
    }
  }
  expect(new Set(instruments.map(({ id }) => id)).size).toBe(instruments.length);
});

it("opens a piano's filter the harder it is played", () => {
  const { samples } = instruments.find(({ id }) => id === "GrandPiano")!;
  const brightest = [20, 64, 100, 127].map((velocity) =>
    Math.max(
      ...samples
        .filter(({ keyLow, keyHigh }) => keyLow <= 60 && keyHigh >= 60)
        .filter(({ velocityLow, velocityHigh }) => velocityLow <= velocity && velocityHigh >= velocity)
        .map(({ filterCutoffHz }) => filterCutoffHz ?? 20_000),
    ),
  );
  expect(brightest).toEqual(brightest.toSorted((one, other) => one - other));
  expect(brightest[3]).toBeGreaterThan(5000);
});

// The engine plays as many seconds as the files are long, on a machine that may have other things to do.
it("serves the recordings, and what the studio's own engine plays, with the recordings' licence", {
  timeout: 120_000,
}, async () => {
  const { samples } = instruments.find(({ id }) => id === "BassGuitar")!;
  for (const path of new Set(samples.map((sample) => sample.path))) {
    const answer = await get(path);
    expect(answer.headers.get("content-type")).toBe("audio/ogg");
    expect(Buffer.from(await answer.arrayBuffer()).toString("latin1", 0, 4)).toBe("OggS");
  }
  const played = ["kick-transient", "synth_oneshot_pluck_c4"];
  const curated = SYNTH_CURATED_SOURCE_CATALOG.filter(({ id }) => played.includes(id)).map(({ asset }) => asset);
  const files = await Promise.all(curated.map(async ({ relativePath }) => (await get(relativePath)).arrayBuffer()));
  for (const [index, file] of files.entries()) {
    const start = Buffer.from(file).toString("latin1", 0, 4);
    expect([start, file.byteLength > 20_000]).toEqual([
      curated[index].mediaType === "audio/wav" ? "RIFF" : "fLaC",
      true,
    ]);
  }
  expect(await (await get("LICENCE.txt")).text()).toContain("MuseScore_General SoundFont (MIT");
  expect((await get("samples/unknown.ogg")).status).toBe(404);
  expect((await get("constructor")).status).toBe(404);
  expect((await get("..%2f..%2fowner-key")).status).toBe(404);
});
