/*
 * Drives the in-page host through its public transport and checks the messages that come back.
 * Each test opens a host of its own, which starts unconfigured and with no batch or plan accepted.
 * The helper turns the exchange of messages into a call that returns the payload or the error,
 * while events pile up in the same list and are picked out when a test asks for them.
 */
import {
  type AudioEngineCommand,
  isSidecarOfflineAnalysisResult,
  playbackPlanSimpleSynthClip,
  type SidecarAnalyzeOfflineRequest,
} from "@corvane/agent";
import { expect, test } from "vitest";
import { buildAudioEngineConfig } from "../commands/engineConfig.ts";
import { isSidecarDiagnosticsPayload } from "../diagnostics/diagnosticsCheck.ts";
import type { PageRequest, PageRequestMembers, PageRequestType, SidecarMessage } from "../sidecarTransport.ts";
import { MockSidecarTransport } from "./mockSidecarTransport.ts";

const config = buildAudioEngineConfig(48000);

/**
 * One list holds answers and events in the order of their arrival, and every helper here reads
 * from it.
 */
function openHost() {
  const transport = new MockSidecarTransport();
  const messages: SidecarMessage[] = [];
  const events = () => messages.flatMap((message) => (message.type === "event" && "event" in message ? [message] : []));
  transport.on("message", (message) => messages.push(message as SidecarMessage));
  // The answer can be looked up right after the send, because this host delivers it before the
  // promise resolves. The id is taken from the length of the list, which grows with each answer,
  // so calls must be awaited one by one: two at once would share an id.
  async function ask<Type extends PageRequestType>(type: Type, members: PageRequestMembers<Type>) {
    const id = `req-${messages.length}`;
    await transport.send({ id, type, ...members } as PageRequest);
    const answer = messages.find((message) => "id" in message && message.id === id);
    return answer && "payload" in answer ? answer.payload : (answer as { error: unknown }).error;
  }
  const send = (sequence: number, ...commands: AudioEngineCommand[]) =>
    ask("command_batch", { batch: { version: 4, sequence, commands } });
  return { transport, events, ask, send };
}

test("takes batches in order once it is configured, as a real host does", async () => {
  const { ask, send, events } = openHost();
  const stop: AudioEngineCommand = { type: "all_notes_off" };
  expect(await send(1, stop)).toMatchObject({
    message: "command_batch requires configure before playback commands",
  });
  await ask("configure", { config });
  // The refused batch above did not use up number 1. Of the two commands here, preview_stop is
  // dropped and all_notes_off is executed, yet both count as accepted.
  expect(await send(1, { type: "preview_stop" }, stop)).toEqual({
    sequence: 1,
    acceptedCommands: 2,
    executedCommands: 1,
    droppedCommands: 1,
  });
  expect(await send(1, stop)).toMatchObject({ message: "batch.sequence 1 must be greater than last accepted 1" });
  // A version mismatch refuses the whole batch before its number is stored, which is why the next
  // batch can be number 2 again.
  expect(await send(2, { type: "negotiate_version", version: 3 })).toMatchObject({
    code: "unsupported_version",
    recoverable: false,
  });
  await send(2, { type: "set_transport", playing: true, positionBeats: 4, positionSeconds: 2 });
  // A playing transport reports a position slightly past the one it was given: 4 beats become 4.5,
  // and 2 seconds become 2.25.
  expect(events().at(-1)?.payload).toMatchObject({ playing: true, transportBeats: 4.5, transportSeconds: 2.25 });
  for (const { payload } of events()) expect(isSidecarDiagnosticsPayload(payload)).toBe(true);
});

test("lets no older plan replace a newer one", async () => {
  const { ask, events } = openHost();
  await ask("configure", { config });
  const plan = playbackPlanSimpleSynthClip;
  const outcomes = [];
  // The letter is the epoch and the digit the generation. A repeated A1 is too late, B1 wins
  // because its epoch is new although its generation is no higher, and A5 then loses because its
  // epoch has been replaced.
  for (const fence of ["A1", "A1", "B1", "A5", "B2"]) {
    const envelope = { rendererEpoch: fence[0], audioGeneration: Number(fence[1]), sessionId: "s" };
    const { outcome } = (await ask("install_playback_plan", { plan, ...envelope })) as { outcome: string };
    outcomes.push(outcome);
  }
  expect(outcomes).toEqual(["prepared", "superseded", "prepared", "superseded", "prepared"]);
  await ask("clear_playback_plan", { rendererEpoch: "B", audioGeneration: 3, sessionId: "s" });
  const applied = events().filter(({ event }) => event === "playback_plan_applied");
  // Only the three prepared plans are announced, followed by the clearing, which has no revision.
  expect(applied.map(({ payload }) => (payload as { revisionId: unknown }).revisionId)).toEqual([
    ...Array(3).fill(plan.revisionId),
    null,
  ]);
  // Generation 4 would be accepted, so the refusal can only come from the empty tempo map.
  const envelope = { rendererEpoch: "B", audioGeneration: 4, sessionId: "s" };
  expect(await ask("replace_playback_plan", { plan: { ...plan, tempoMap: [] }, ...envelope })).toMatchObject({
    message: "playback plan is malformed",
  });
});

test("renders and measures a sound of the right length", async () => {
  const { ask } = openHost();
  const render = { config, durationSeconds: 1, channels: 1, tailPolicy: { mode: "hard_cut" } } as const;
  const raw = (await ask("render_offline", { ...render, outputFormat: "pcm_f32le" })) as { outputBytes: string };
  const wav = (await ask("render_offline", render)) as { outputBytes: string };
  const [samples, file] = [raw, wav].map(({ outputBytes }) => Buffer.from(outputBytes, "base64"));
  expect(raw).toMatchObject({ frameCount: 48000 });
  // One second at 48000 frames, one channel and four bytes per sample makes 192000 bytes; the WAV
  // header adds 44.
  expect([samples.length, file.length]).toEqual([192_000, 192_044]);
  expect(file.subarray(44).equals(samples)).toBe(true);
  // The last sample starts four bytes before the end.
  expect(samples.readFloatLE(191_996)).toBeCloseTo(0.2);
  // In a WAV header, byte 20 holds the format, where 3 means floating point, and byte 24 the
  // sample rate.
  expect([file.toString("latin1", 0, 4), file.readUInt16LE(20), file.readUInt32LE(24)]).toEqual(["RIFF", 3, 48000]);

  const playbackPlan = playbackPlanSimpleSynthClip;
  const [{ trackId, eventLanes }] = playbackPlan.tracks;
  const targets: SidecarAnalyzeOfflineRequest["target"][] = [
    { kind: "clip", trackId, clipId: eventLanes[0].clipId },
    { kind: "track", trackId },
    { kind: "mix" },
  ];
  // The constant assertion keeps the version a literal but makes the list readonly, hence the
  // fresh array in each request below.
  const setupBatch = { version: 4, sequence: 1, commands: [] } as const;
  for (const target of targets) {
    const range = { rangeStartSeconds: 1, rangeEndSeconds: 3 };
    const result = await ask("analyze_offline", {
      config,
      playbackPlan,
      target,
      ...range,
      setupBatch: { ...setupBatch, commands: [] },
    });
    expect(isSidecarOfflineAnalysisResult(result), target.kind).toBe(true);
    expect(result).toMatchObject({ ...target, warmupFrameCount: 48000, measuredFrameCount: 96000 });
  }
});

test("has a device, and the length limit of a real host's line", async () => {
  const { transport, ask } = openHost();
  await ask("open_device", { sampleRate: 44100, bufferFrames: 256, deviceId: " Desk " });
  // The name is trimmed, and 256 frames at 44100 per second last about 5.805 ms. The effect layout
  // keeps its own rate of 48000, whatever the device runs at.
  expect(await ask("diagnostics", {})).toMatchObject({
    deviceOpen: true,
    deviceId: "Desk",
    estimatedOutputLatencyMs: expect.closeTo(5.805, 3),
    effectLayout: { sampleRate: 48000 },
  });
  expect(await ask("start_calibration", { frequencyHz: 5 })).toEqual({ frequencyHz: 20, gain: 0.15 });

  const empty = { id: "long", type: "unregister_sample_asset", assetId: "" } as const;
  // The text is plain ASCII, so its length equals its bytes. Filling up the rest reaches exactly
  // 65536, which still passes; one more letter is refused.
  const longest = 65_536 - JSON.stringify(empty).length;
  await transport.send({ ...empty, assetId: "x".repeat(longest) });
  await expect(transport.send({ ...empty, assetId: "x".repeat(longest + 1) })).rejects.toThrow(
    "NDJSON line exceeds 65536 bytes (65537)",
  );
  expect(await ask("probe_sample_file" as never, {} as never)).toMatchObject({
    message: "Unknown command probe_sample_file",
  });
  // The answer to the shutdown still arrives, and only then does the transport close.
  await ask("shutdown", {});
  await expect(transport.send(empty)).rejects.toThrow("Mock sidecar is closed");
});
