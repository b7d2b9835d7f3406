/*
 * Renders notes through the real page and the real host, so that tests can examine the sound
 * itself. Opening the studio builds the page's script, starts the service and a browser, and gives
 * the page functions that reach back into the test. Each listening has the page plan the notes,
 * turns the plan into events, renders them to a file and reads back two channels. Listenings must
 * follow one another, since they share the client variable and the output file.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import {
  type PlaybackAutomationLane,
  type PlaybackSamplerEvent,
  playbackPlanSimpleSynthClip,
  RAVO_AUDIO_HOST_ALLOWED_OFFLINE_OUTPUT_ROOTS_ENV,
  RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV,
  type SampleAssetRegistration,
} from "@corvane/agent";
import { startServiceProgram, stopServiceProgram } from "@corvane/page/api/service/testing";
import type { Page } from "playwright-core";
import { build } from "vite";
import { vi } from "vitest";
import { buildAudioEngineConfig, SidecarClient } from "../../host/index.ts";
import { NativeHostTransport } from "../../host/testing/nativeHostTransport.ts";
import { openLibraryBrowser } from "../../library/testing/openLibraryPage.ts";
import type { SamplerPlanLayer } from "../index.ts";

export const RATE = 48_000;
/**
 * Converts seconds to beats for the page as well as for the host: a note of 0.5 seconds is 1 beat
 * long.
 */
const BEATS_PER_SECOND = 2;

/** In seconds. */
interface PlayedNote {
  readonly pitch: number;
  readonly velocity?: number;
  readonly start: number;
  readonly length: number;
  readonly dynamics?: "automated";
}

export interface Listening {
  readonly seconds: number;
  readonly source?: object;
  readonly automationLanes?: PlaybackAutomationLane[];
}

/** A real page with the service's instruments, and the real host that plays them. */
export async function openSamplerStudio(editManifest: (manifest: never) => void) {
  const folder = mkdtempSync(join(tmpdir(), "sampler-"));
  mkdirSync(join(folder, "samples"));
  // One folder serves as both roots: the host reads samples from it and writes its sound there.
  // Both are set before a listening starts a host.
  vi.stubEnv(RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV, folder);
  vi.stubEnv(RAVO_AUDIO_HOST_ALLOWED_OFFLINE_OUTPUT_ROOTS_ENV, folder);
  // The script's build has no result to keep, but it must be done before the page loads the file
  // below.
  const [service, browser] = await Promise.all([startServiceProgram(), openLibraryBrowser(), buildPageScript(folder)]);
  const page = await browser.open(`${service.url}/instruments/`);
  await page.route("**/manifest.json?*", async (route) => {
    const response = await route.fetch({ timeout: 60_000 });
    const manifest = await response.json();
    // The manifest is changed in place; what the callback returns is ignored.
    editManifest(manifest as never);
    await route.fulfill({ response, json: manifest });
  });
  /** A host ends with its test. */
  let client: SidecarClient;
  await page.addScriptTag({ path: join(folder, "sampler.js") });
  await page.exposeFunction("writeSample", async (url: string) => {
    const path = join(folder, "samples", basename(url));
    writeFileSync(path, await (await fetch(url)).bytes());
    return path;
  });
  // The client is looked up when the page calls, so samples go to the host of the current
  // listening.
  await page.exposeFunction("registerSample", async (registration: SampleAssetRegistration) => {
    const answer = await client.registerSampleAsset(registration);
    // On a busy machine it may still be loading.
    return answer.ok ? { ok: true, decoded: true } : answer;
  });

  return {
    /** Both sides of what the instrument plays. */
    async listen(instrumentId: string, notes: readonly PlayedNote[], { seconds, source, automationLanes }: Listening) {
      // Must come before the planning, during which the page already registers samples. The page
      // forgets its earlier registrations each time, as this host has none of them.
      client = new SidecarClient({ transport: new NativeHostTransport() });
      const events = await planEvents(page, instrumentId, notes, source);
      const outputFilePath = join(folder, "sound.f32");
      const instrument = { kind: "sampler" as const, presetId: instrumentId, sampleHandles: [] };
      const lane = { clipId: "clip", startBeat: 0, contentOffsetBeats: 0, lengthBeats: 1000, events };
      const track = { trackId: "track", engineTrackId: 1, gain: 1, pan: 0, mute: false, solo: false, effects: [] };
      const answer = await client.renderOffline({
        config: buildAudioEngineConfig(RATE),
        setupBatch: {
          version: 4,
          sequence: 1,
          commands: [{ type: "set_transport", playing: true, positionSeconds: 0 }],
        },
        playbackPlan: {
          ...playbackPlanSimpleSynthClip,
          tracks: [{ ...track, instrument, eventLanes: [lane] }],
          automationLanes,
        },
        durationSeconds: seconds,
        tailPolicy: { mode: "hard_cut" },
        outputFormat: "pcm_f32le",
        outputFilePath,
      });
      if (!answer.ok) throw new Error(answer.error.message);
      // The copy gives the floats a buffer of their own that starts at 0. Node may keep a file's
      // bytes somewhere inside a larger shared buffer.
      const sound = new Float32Array(new Uint8Array(readFileSync(outputFilePath)).buffer);
      // The two channels alternate in the file: even places are the left one, odd places the
      // right.
      return [sound.filter((_, index) => index % 2 === 0), sound.filter((_, index) => index % 2 === 1)] as const;
    },
    async close() {
      await browser.close();
      await stopServiceProgram(service);
      vi.unstubAllEnvs();
      rmSync(folder, { recursive: true });
    },
  };
}

async function planEvents(
  page: Page,
  instrumentId: string,
  notes: readonly PlayedNote[],
  source: object = {},
): Promise<PlaybackSamplerEvent[]> {
  const asked = notes.map(({ pitch, velocity, length, dynamics }) => ({
    pitch,
    velocity,
    dynamics,
    durationBeats: length * BEATS_PER_SECOND,
  }));
  const planned = await page.evaluate(([id, asked, source]) => planNotes(id, asked, source), [
    instrumentId,
    asked,
    source,
  ] as const);
  return notes.flatMap((note, index) => {
    const { layers, releaseLayers, oneShotSeconds, exclusiveClasses } = planned[index];
    // The first later note that shares an exclusive class cuts this one off. The search goes by
    // the order of the list, so notes should be listed by their start.
    const next = notes.find(
      ({ start }, other) =>
        start > note.start && planned[other].exclusiveClasses.some((each) => exclusiveClasses.includes(each)),
    );
    const end = next ? next.start - note.start : Number.POSITIVE_INFINITY;
    // Only one-shots ignore the written length. One of 3 seconds whose class sounds again after
    // 0.5 is cut to 0.5.
    const length = oneShotSeconds === undefined ? note.length : Math.min(oneShotSeconds, end);
    // Voice ids stay distinct while a note has at most 32 voices, release layers included: voice 3
    // of note 2 is 67. The layer is spread last, so its own fields win.
    const eventOf = (layer: SamplerPlanLayer, start: number, seconds: number, voice: number): PlaybackSamplerEvent => ({
      kind: "sampler",
      eventId: `note-${index}-${voice}`,
      key: `note-${index}-${voice}`,
      voiceId: 32 * index + voice,
      pitch: note.pitch,
      velocity: note.velocity ?? 100,
      startBeats: start * BEATS_PER_SECOND,
      durationBeats: seconds * BEATS_PER_SECOND,
      ...layer,
    });
    // Release layers begin where the note ends. Their voices are numbered on from the note's
    // layers, so no id is used twice, and they name the note's first voice as the one they follow.
    return [
      ...layers.map((layer, voice) => eventOf(layer, note.start, length, voice)),
      ...releaseLayers.map((layer, voice) => ({
        ...eventOf(layer, note.start + length, 0.12, layers.length + voice),
        releaseOf: `note-${index}-0`,
      })),
    ];
  });
}

/**
 * Emptying the folder would delete the samples directory made before the build. The format is one
 * that a plain script tag can run, and the page has no `process`, hence the replaced variable.
 */
const buildPageScript = (outDir: string) =>
  build({
    configFile: false,
    logLevel: "error",
    define: { "process.env.NODE_ENV": '"production"' },
    build: {
      outDir,
      emptyOutDir: false,
      minify: false,
      lib: {
        entry: join(import.meta.dirname, "samplerInPage.ts"),
        formats: ["iife"],
        name: "samplerInPage",
        fileName: () => "sampler.js",
      },
    },
  });
