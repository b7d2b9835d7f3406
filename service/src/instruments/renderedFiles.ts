import { createHash } from "node:crypto";
import { mkdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { open, rename } from "node:fs/promises";
import { dirname, join } from "node:path";
import { whenFree } from "@corvane/sound-catalog";
import { encodeFlac } from "../sounds/encodeFlac.ts";
import { type OfflineRenderer, openOfflineRenderer } from "../sounds/offlineRenderer.ts";
import { synthPart } from "../sounds/synthPart.ts";
import { normalized, wavFile } from "../sounds/wavFile.ts";
import { DRUM_FILE_SOURCES } from "./drumSources.ts";
import type { BankLibrary } from "./readSoundBank.ts";
import { samplerPart } from "./samplerPart.ts";
import { LOOP, SAMPLE_RATE, SYNTH_INSTRUMENTS, type SynthInstrument } from "./synthInstruments.ts";

const DRUM_SECONDS = 2;
const IDLE_MS = 10_000;

/** Sound files that don't exist until somebody asks for them, and are kept then. */
export interface RenderedFiles {
  /** Where the file lies; nothing for a path that isn't known. */
  find(path: string): Promise<string> | undefined;
  /** One at a time, so that one that is asked for meanwhile comes next. Ends early when they are closed. */
  makeAll(paths: readonly string[]): Promise<void>;
  pathOf(instrument: SynthInstrument, key: number): string;
  close(): void;
}

type Recipe = (renderer: OfflineRenderer) => Promise<Float32Array>;

export function openRenderedFiles(
  folder: string,
  library: () => Promise<BankLibrary>,
  readBankSample: (path: string) => Promise<Buffer>,
): RenderedFiles {
  const recipes = new Map<string, Recipe>();
  const running = new Map<string, Promise<string>>();
  const bankSamples = join(folder, "bank");
  let renderer: OfflineRenderer | undefined;
  let idle: ReturnType<typeof setTimeout> | undefined;
  let last: Promise<unknown> = Promise.resolve();
  let isClosed = false;

  for (const instrument of SYNTH_INSTRUMENTS) {
    const render =
      (key: number): Recipe =>
      async (engine) =>
        playSynth(engine, instrument, key);
    for (let key = 0; key < 128; key += 12) recipes.set(pathOf(instrument, key), render(key));
    // The samples that oscillators can play have names of their own.
    recipes.set(`og-multisampled/${instrument.id}/${instrument.id}-C4.flac`, render(60));
    recipes.set(`og-multisampled/${instrument.id}/${instrument.id}-A4.flac`, render(69));
  }
  for (const [kitId, files] of Object.entries(DRUM_FILE_SOURCES)) {
    for (const [file, [bankKit, key]] of Object.entries(files)) {
      recipes.set(`og-multisampled/${kitId}/${file}`, (engine) => playDrum(engine, bankKit, key));
    }
  }

  async function playDrum(engine: OfflineRenderer, kitId: string, key: number): Promise<Float32Array> {
    const { instruments } = await library();
    const samples = instruments
      .find(({ id }) => id === kitId)!
      .samples.filter(({ keyLow, keyHigh, velocityHigh }) => keyLow <= key && key <= keyHigh && velocityHigh === 127);
    const loaded = [];
    for (const sample of samples) {
      const path = join(bankSamples, sample.path.replace("/", "-"));
      mkdirSync(bankSamples, { recursive: true });
      writeFileSync(path, await readBankSample(sample.path));
      loaded.push({ sample, bufferId: await engine.addSample(path, "ogg") });
    }
    return engine.render([samplerPart(loaded, key, DRUM_SECONDS)], DRUM_SECONDS);
  }

  /** One after the other, in one engine, which ends when nobody asks any more. */
  function render(path: string, recipe: Recipe): Promise<string> {
    const target = join(folder, path);
    const made = last.then(async () => {
      clearTimeout(idle);
      mkdirSync(bankSamples, { recursive: true });
      renderer ??= openOfflineRenderer(SAMPLE_RATE, bankSamples);
      try {
        const sound = fadedOut(normalized(await recipe(renderer)));
        mkdirSync(dirname(target), { recursive: true });
        const unfinished = `${target}.part`;
        if (path.endsWith(".flac")) await encodeFlac(sound, unfinished);
        else writeFileSync(unfinished, wavFile(sound, { channels: 2, sampleRate: SAMPLE_RATE }));
        await flushed(unfinished);
        await whenFree(() => rename(unfinished, target));
        return target;
      } catch (error) {
        closeRenderer();
        throw error;
      } finally {
        idle = setTimeout(closeRenderer, IDLE_MS).unref();
      }
    });
    last = made.catch(() => {});
    return made;
  }

  function closeRenderer(): void {
    renderer?.close();
    renderer = undefined;
    rmSync(bankSamples, { recursive: true, force: true });
  }

  function find(path: string): Promise<string> | undefined {
    const recipe = recipes.get(path);
    if (!recipe) return undefined;
    const target = join(folder, path);
    // A power cut may have left it empty.
    if (statSync(target, { throwIfNoEntry: false })?.size) return Promise.resolve(target);
    const making = running.get(path) ?? render(path, recipe).finally(() => running.delete(path));
    running.set(path, making);
    return making;
  }

  return {
    pathOf,
    find,
    async makeAll(paths) {
      for (const path of paths) {
        if (isClosed) return;
        await find(path);
      }
    },
    close() {
      isClosed = true;
      clearTimeout(idle);
      closeRenderer();
    },
  };
}

/** Half a file would be taken for a whole one after a power cut. */
async function flushed(path: string): Promise<void> {
  const file = await open(path, "r+");
  await file.sync().finally(() => file.close());
}

/** A changed recipe gives a new file, as a changed recording does. */
function pathOf(instrument: SynthInstrument, key: number): string {
  const recipe = createHash("sha256")
    .update(JSON.stringify([instrument, LOOP]))
    .digest("hex")
    .slice(0, 12);
  return `rendered/${instrument.id}-${key}-${recipe}.wav`;
}

async function playSynth(engine: OfflineRenderer, instrument: SynthInstrument, key: number): Promise<Float32Array> {
  const { patch, heldSeconds, seconds, isLooped } = instrument;
  const note = { pitch: key, startSeconds: 0, seconds: heldSeconds };
  const sound = await engine.render([synthPart(patch, [note])], seconds);
  return isLooped ? withSeam(sound) : sound;
}

/** What comes before the loop's end turns into what comes before its beginning. */
function withSeam(sound: Float32Array): Float32Array {
  const frame = (seconds: number) => Math.round(seconds * SAMPLE_RATE) * 2;
  const [start, end, length] = [LOOP.startSeconds, LOOP.endSeconds, LOOP.seamSeconds].map(frame);
  const joined = sound.slice();
  for (let index = 0; index < length; index++) {
    const share = index / length;
    joined[end - length + index] =
      sound[end - length + index] * Math.cos((share * Math.PI) / 2) +
      sound[start - length + index] * Math.sin((share * Math.PI) / 2);
  }
  return joined;
}

/** Cut off where it still sounds, a file would end with a click. */
function fadedOut(sound: Float32Array): Float32Array {
  const length = Math.min(sound.length, 0.02 * SAMPLE_RATE * 2);
  return sound.map((sample, index) => sample * Math.min(1, (sound.length - index) / length));
}
