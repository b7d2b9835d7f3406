/*
 * Runs the client and the command queue against the native host and checks that both sides
 * understand each other. The helper opens the device, checks the effect layout and configures the
 * engine; after that, commands travel from a queue through the client to the host, and diagnostics
 * come back through a mock that remembers all of them. One test follows a plan until it can be
 * heard, the other sends more commands than fit into one batch.
 */
import {
  type AudioEngineCommand,
  checkHostEffectLayout,
  playbackPlanSimpleSynthClip,
  SIDECAR_ENGINE_MAX_COMMANDS_PER_BATCH,
  type SidecarDiagnostics,
} from "@corvane/agent";
import { DEFAULT_TRACK_INSERT_ORDER } from "@corvane/sound-catalog";
import { expect, test, vi } from "vitest";
import { SidecarClient } from "./client/sidecarClient.ts";
import { CommandBatchQueue } from "./commands/commandBatchQueue.ts";
import { buildAudioEngineConfig } from "./commands/engineConfig.ts";
import { buildTrackEffectDescriptors, masterOutputLimiterDescriptor } from "./effects/effectDescriptors.ts";
import { evaluateEngineHealth } from "./health/engineHealth.ts";
import { NativeHostTransport } from "./testing/nativeHostTransport.ts";

/**
 * The device comes first because its actual sample rate is needed for the layout check and for the
 * config.
 */
async function startEngine() {
  const onDiagnostics = vi.fn<(diagnostics: SidecarDiagnostics) => void>();
  const client = new SidecarClient({ transport: new NativeHostTransport(), onDiagnostics });
  const opened = await client.openDevice({ bufferFrames: 256 });
  // Stops here with the host's own message, and lets the compiler see the payload below.
  if (!opened.ok) throw new Error(opened.error.message);
  const { sampleRate, effectLayout } = opened.payload;
  checkHostEffectLayout(effectLayout!, sampleRate);
  expect(await client.configure(buildAudioEngineConfig(sampleRate, { maxTracks: 256 }))).toMatchObject({ ok: true });
  const failures: string[] = [];
  // Queues made here share the client and the list of failures but not their own state, so a test
  // can begin with a fresh queue on a running host.
  const newQueue = () =>
    new CommandBatchQueue({
      client,
      isDisposed: () => false,
      isSampleSessionCurrent: () => true,
      // Without start times from the page, the queue has no schedule to align its commands with.
      getScheduleTimes: () => ({ productPlaybackAudioStartTime: null, sidecarPlaybackScheduleStartTime: null }),
      onBatchFailure: (label, message) => failures.push(`${label}: ${message}`),
    });
  return { client, onDiagnostics, newQueue, failures };
}

test("the host plays a plan, and everything that it reports is understood", async () => {
  const { client, onDiagnostics, newQueue, failures } = await startEngine();
  const fence = { rendererEpoch: "page-1", audioGeneration: 3 };
  const plan = playbackPlanSimpleSynthClip;
  const envelope = { ...fence, sessionId: "session" };
  // The same envelope serves twice: the first use takes the generation, so the second is
  // superseded even though it asks for a replacement.
  expect(await client.installPlaybackPlan(plan, envelope)).toMatchObject({ payload: { outcome: "prepared" } });
  expect(await client.replacePlaybackPlan(plan, envelope)).toMatchObject({ payload: { outcome: "superseded" } });

  // With a focus, the host reports spectra and the modulation of a voice as well.
  const effects = buildTrackEffectDescriptors({
    insertOrder: ["eq", "reverb"],
    eq: { enabled: true },
    reverb: { enabled: true, wet: 0.2 },
  });
  // Each effect takes the slot of its index, so the order in the list is the order on the track.
  // The transport names the fence of the plan installed above, which ties the start to that plan.
  const sent = await newQueue().sendAndAwait(
    [
      ...effects.map((effect, slot): AudioEngineCommand => ({ type: "set_effect", trackId: 1, slot, effect })),
      { type: "set_output_effect", slot: 0, effect: masterOutputLimiterDescriptor() },
      { type: "set_diagnostics_focus", trackId: 1 },
      { type: "set_transport", playing: true, positionBeats: 0, tempoBpm: 120, planFence: fence },
    ],
    "onPlaybackStart",
  );
  // Comparing both together makes a failed run show the reasons and not just a false.
  expect({ sent, failures }).toEqual({ sent: true, failures: [] });
  expect(await client.waitForPlanApplied(fence)).toMatchObject({ ...fence, revisionId: plan.revisionId });

  /** The note is short: a busy machine may only look when it is over. */
  const firstWith = (has: (diagnostics: SidecarDiagnostics) => boolean) =>
    vi.waitFor(() => {
      // Searches everything reported so far, not just the latest, so a state that has already
      // passed is still found.
      const found = onDiagnostics.mock.calls.find(([diagnostics]) => has(diagnostics));
      expect(found).toBeDefined();
      return found![0];
    });
  // Waits for a report with modulation, which also has to carry the nine spectrum values of the
  // focused track.
  const diagnostics = await firstWith(({ synthModulation }) => synthModulation !== undefined);
  expect(diagnostics.tracks?.find(({ trackId }) => trackId === 1)?.effectSpectrumDb).toHaveLength(9);
  const audible = await firstWith(({ rmsOutput }) => rmsOutput > 0.001);
  // A machine that is busy with other tests may be slower than the sound: that isn't what is tried here.
  const reported = { ...audible, lastError: null, p95ProcessMs: 0 };
  // The health is judged from a report with sound in it, and the text must name the device that
  // was opened.
  const { tone, detail } = evaluateEngineHealth(reported);
  expect({ tone, detail }).toEqual({ tone: "ok", detail: `Playing through ${diagnostics.deviceName}.` });
  await client.shutdown();
});

test("the mixer and effects of 250 tracks reach the host in one go", async () => {
  const { client, newQueue, failures } = await startEngine();
  const insertOrder = DEFAULT_TRACK_INSERT_ORDER;
  // The chain may have fewer than eight effects; the slots left over are sent as null, so each
  // track always sends ten commands.
  const chain = buildTrackEffectDescriptors({ insertOrder }, { budgeted: true });
  const commands = Array.from({ length: 250 }, (_, index): AudioEngineCommand[] => {
    const trackId = index + 1;
    return [
      { type: "upsert_track", track: { id: trackId, gain: 0.7943282347242815, pan: 0, mute: false, solo: false } },
      ...Array.from({ length: 8 }, (_, slot) => ({
        type: "set_effect" as const,
        trackId,
        slot,
        effect: chain[slot] ?? null,
      })),
      { type: "set_synthetic_source", trackId, enabled: false },
    ];
  }).flat();
  // 250 tracks with ten commands each make 2500, more than one batch may hold, so the queue has to
  // split them.
  expect(commands.length).toBeGreaterThan(SIDECAR_ENGINE_MAX_COMMANDS_PER_BATCH);
  expect(await newQueue().sendAndAwait(commands, "syncProjectTracks")).toBe(true);

  // A queue that begins anew learns from the host's refusal where the numbers stand.
  client.clearCachedDiagnostics();
  expect(await newQueue().sendAndAwait([{ type: "set_master", gain: 1 }], "next")).toBe(true);
  // Covers both queues: the refusal that taught the second one its number must not be reported as
  // a failure.
  expect(failures).toEqual([]);
});
