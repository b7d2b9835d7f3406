/*
 * Drives a SidecarClient against the host inside the page and checks both what the client answers
 * and what it sends. WatchedTransport logs each request before it is answered, and a test can
 * replace the answer for a request type, hold it back, or speak up as the host unasked. Most tests
 * begin with startClient, whose configuration already leaves requests in the log. Time is faked,
 * so timeouts pass only when a test moves the clock.
 */
import {
  AUDIO_ENGINE_ABI_VERSION,
  type AudioEngineCommand,
  playbackPlanAutomationMixLanes,
  playbackPlanSimpleSynthClip,
  type SidecarVersionPayload,
} from "@corvane/agent";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { buildAudioEngineConfig } from "../commands/engineConfig.ts";
import { MockSidecarTransport } from "../inPageHost/mockSidecarTransport.ts";
import type { PageRequest, SidecarMessage } from "../sidecarTransport.ts";
import { SidecarClient } from "./sidecarClient.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Undefined leaves the request without an answer, so that it stays open until a timeout or an
 * abort ends it.
 */
type Answer = (request: PageRequest) => object | undefined;

/** The host inside the page, with a look at what it is sent, and with other answers where a test wants them. */
class WatchedTransport extends MockSidecarTransport {
  readonly sent: PageRequest[] = [];
  answers: Partial<Record<PageRequest["type"], Answer>> = {};

  /**
   * Logs the request first, so that one left unanswered can be seen, too. Without an answer set
   * for its type, the request goes on to the mock host.
   */
  override async send(request: PageRequest): Promise<void> {
    this.sent.push(request);
    const answer = this.answers[request.type];
    if (!answer) return super.send(request);
    const message = answer(request);
    // The answer takes over the id and type of its request, so a test only has to give the rest.
    if (message) this.say({ id: request.id, type: request.type, ...message } as SidecarMessage);
  }

  say(message: SidecarMessage): void {
    this.deliver(message);
  }

  /**
   * One entry for each batch that went out, so the length tells whether a call to commandBatch
   * reached the host at all.
   */
  batches(): AudioEngineCommand[][] {
    return this.sent.flatMap((request) => (request.type === "command_batch" ? [request.batch.commands] : []));
  }
}

async function startClient() {
  const transport = new WatchedTransport();
  const onHostRestarted = vi.fn();
  const client = new SidecarClient({ transport, onHostRestarted });
  // This also runs the version check, so the log holds requests before a test has asked for
  // anything. Tests that compare the whole log empty it first.
  await client.configure(buildAudioEngineConfig(48000));
  return { transport, client, onHostRestarted };
}

const mixer: AudioEngineCommand = {
  type: "upsert_track",
  track: { id: 1, gain: 0.8, pan: 0, mute: false, solo: false },
};
const batchOf = (sequence: number, ...commands: AudioEngineCommand[]) =>
  ({ version: AUDIO_ENGINE_ABI_VERSION, sequence, commands }) as const;
const skip = { skipUnchangedState: true };

test("what the host knows already isn't sent, until it may have been lost", async () => {
  const { transport, client, onHostRestarted } = await startClient();
  await client.commandBatch(batchOf(1, mixer), skip);
  // The only command is left out, so the client answers by itself, with the batch's own sequence
  // and zero counts, and the log stays at one batch.
  expect(await client.commandBatch(batchOf(2, mixer), skip)).toEqual({
    ok: true,
    payload: { sequence: 2, acceptedCommands: 0, executedCommands: 0, droppedCommands: 0 },
  });
  expect(transport.batches()).toHaveLength(1);

  // Neither preview_stop nor all_notes_off touches the remembered mixer, so in the first two cases
  // only the host's answer can make the client forget it. The other two clear the record directly,
  // by configuring and by the restart event.
  const losses: [string, () => unknown][] = [
    ["dropped commands", () => client.commandBatch(batchOf(10, { type: "preview_stop" }))],
    ["a refused batch", () => client.commandBatch(batchOf(1, { type: "all_notes_off" }))],
    ["a new configuration", () => client.configure(buildAudioEngineConfig(44100))],
    [
      "a new host",
      () => transport.say({ type: "event", event: "sidecar_restarted", payload: { generation: 2, replayed: {} } }),
    ],
  ];
  for (const [index, [name, lose]] of losses.entries()) {
    await lose();
    const before = transport.batches().length;
    // Sending the mixer again also records it again, so each loss starts from a host that is
    // believed to know it.
    await client.commandBatch(batchOf(20 + index, mixer), skip);
    expect(transport.batches().length, name).toBe(before + 1);
  }
  expect(onHostRestarted).toHaveBeenCalledOnce();
  // A restart of the host clears what was sent but doesn't undo the start of the client.
  expect(client.isStarted()).toBe(true);
});

test("an answer is taken for what it is, and only in time", async () => {
  const { transport, client } = await startClient();
  // An answer that is ok but has no payload is turned into an error.
  transport.answers.diagnostics = () => ({ ok: true });
  expect(await client.diagnostics()).toMatchObject({ error: { code: "invalid_response" } });

  const latest = client.getLatestDiagnostics();
  transport.answers.request_diagnostics = ({ id }) => {
    // The answer comes at 100 ms, 20 ms after the request has given up at 80 ms.
    setTimeout(() => transport.say({ id, ok: true, type: "request_diagnostics", payload: "late" }), 100);
    return undefined;
  };
  // Not awaited yet: the faked clock has to move before this can settle.
  const asking = client.requestDiagnostics(80);
  await vi.advanceTimersByTimeAsync(100);
  expect(await asking).toEqual({
    ok: false,
    error: {
      code: "timeout",
      message: "sidecar rpc timed out after 80ms (request_diagnostics)",
      recoverable: true,
    },
  });
  // The late payload must not replace the diagnostics that were kept before.
  expect(client.getLatestDiagnostics()).toBe(latest);
});

const analysis = {
  config: buildAudioEngineConfig(48000),
  setupBatch: batchOf(1),
  playbackPlan: playbackPlanSimpleSynthClip,
  target: { kind: "mix" },
  rangeStartSeconds: 0,
  rangeEndSeconds: 1,
} as const;

test("a cancelled analysis is cancelled in the host", async () => {
  const { transport, client } = await startClient();
  const canceled = { code: "AUDIO_ANALYSIS_CANCELED", message: "Offline audio analysis was canceled" };

  // With the host silent, only the abort can end the analysis.
  transport.answers.analyze_offline = () => undefined;
  const canceling = new AbortController();
  const running = client.analyzeOffline(analysis, { signal: canceling.signal });
  // The request goes out after the client has awaited its start check, so the test waits for it.
  // An earlier abort would be the other case, tested below.
  await vi.waitFor(() => expect(transport.sent.at(-1)?.type).toBe("analyze_offline"));
  const { id } = transport.sent.at(-1)!;
  canceling.abort();
  expect(await running).toMatchObject({ error: canceled });
  // The cancel request has an id of its own and names the analysis in requestId.
  expect(transport.sent.at(-1)).toMatchObject({ type: "cancel_analyze_offline", requestId: id });

  transport.sent.length = 0;
  // With a signal that is aborted beforehand, the analysis itself isn't sent, but its cancel
  // request still is.
  expect(await client.analyzeOffline(analysis, { signal: AbortSignal.abort() })).toMatchObject({ error: canceled });
  expect(transport.sent.map(({ type }) => type)).toEqual(["cancel_analyze_offline"]);
});

test("requests that can't be right never leave the page", async () => {
  const { transport, client } = await startClient();
  transport.sent.length = 0;
  const asset = { assetId: "a", absolutePath: "relative.wav", format: "wav", bufferId: 1, usage: "clip" } as const;
  await expect(client.registerSampleAsset(asset)).rejects.toThrow("Invalid sample asset registration payload");
  // The range starts at 0, so an end of 0 leaves it empty.
  await expect(client.analyzeOffline({ ...analysis, rangeEndSeconds: 0 })).rejects.toThrow("analysis range");
  await expect(client.renderOffline({ config: analysis.config, durationSeconds: 0 })).rejects.toThrow(
    "durationSeconds",
  );
  expect(transport.sent).toEqual([]);
});

test("waits for a plan until it, or a later one of the same page load, is heard", async () => {
  const { client } = await startClient();
  const install = (rendererEpoch: string, audioGeneration: number) =>
    client.installPlaybackPlan(playbackPlanSimpleSynthClip, { rendererEpoch, audioGeneration, sessionId: "s" });

  // Both wait before any plan is installed. Generation 9 of "old" doesn't count for "new" although
  // it is higher than 5, while generation 7 of "new" does.
  const waiting = client.waitForPlanApplied({ rendererEpoch: "new", audioGeneration: 5 });
  const inVain = client.waitForPlanApplied({ rendererEpoch: "other", audioGeneration: 1 });
  await install("old", 9);
  await install("new", 7);
  expect(await waiting).toMatchObject({ rendererEpoch: "new", audioGeneration: 7 });
  // Generation 7 has been heard already, so this needs no further event.
  expect(await client.waitForPlanApplied({ rendererEpoch: "new", audioGeneration: 7 })).not.toBeNull();
  // As long as the default timeout, after which the wait for an epoch that never came ends with
  // null.
  await vi.advanceTimersByTimeAsync(2000);
  expect(await inVain).toBeNull();
});

test("what a plan automates is always sent", async () => {
  const { transport, client } = await startClient();
  const envelope = { rendererEpoch: "page", audioGeneration: 1, sessionId: "s" };
  // The plan has lanes for the master and the track's mix, so both commands go out twice in spite
  // of the skip option.
  await client.installPlaybackPlan(playbackPlanAutomationMixLanes, envelope);
  const master: AudioEngineCommand = { type: "set_master", gain: 1 };
  for (const sequence of [1, 2]) await client.commandBatch(batchOf(sequence, mixer, master), skip);
  expect(transport.batches()).toEqual([
    [mixer, master],
    [mixer, master],
  ]);
  await client.clearPlaybackPlan({ ...envelope, audioGeneration: 2 });
  // Nothing was remembered while the plan automated them, so sequence 3 is sent and recorded.
  // Sequence 4 then has nothing left to send, which makes three batches in all.
  for (const sequence of [3, 4]) await client.commandBatch(batchOf(sequence, mixer, master), skip);
  expect(transport.batches()).toHaveLength(3);
});

test("speaks only with a host of its own kind", async () => {
  const transport = new WatchedTransport();
  const client = new SidecarClient({ transport });
  // The expected engine version, so that the last two cases get past that check and fail on the
  // protocol range. The first case overrides it with 3.
  const version: Partial<SidecarVersionPayload> = { engineAbiVersion: 4 };
  const cases: [Partial<SidecarVersionPayload>, string][] = [
    [{ engineAbiVersion: 3 }, "Unsupported engine ABI version 3; expected 4"],
    [{ minimumProtocolVersion: 1, maximumProtocolVersion: 1 }, "older than Studio"],
    [{ minimumProtocolVersion: 3, maximumProtocolVersion: 3 }, "newer than Studio"],
  ];
  for (const [payload, message] of cases) {
    transport.answers.version = () => ({ ok: true, payload: { ...version, ...payload } });
    // A failed check doesn't count as a start, so each round asks for the version again.
    await expect(client.diagnostics()).rejects.toThrow(message);
  }
  transport.answers = {};
  await client.ensureStarted();
  await client.shutdown();
  expect(client.getVersionPayload()).toBeNull();
  // After the shutdown the client counts as not started, so this tries to start again and fails on
  // the closed transport.
  await expect(client.diagnostics()).rejects.toThrow("Mock sidecar is closed");
});
