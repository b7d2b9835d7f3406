/*
 * Runs the command queue against a mocked client whose replies each test scripts, and checks what
 * reached the client, in which batches and under which numbers. One helper builds the queue and
 * hands back a state object that the queue's callbacks read at the moment they are called, so a
 * test can end the session, dispose of the bridge or start playback while a batch still waits. The
 * last test covers the beat and bar lengths instead.
 */
import type { AudioEngineCommand, SidecarReply } from "@corvane/agent";
import { expect, test, vi } from "vitest";
import type { SidecarClient } from "../client/sidecarClient.ts";
import type { SidecarRpcResult } from "../sidecarTransport.ts";
import { diagnosticsWith } from "../testing/diagnostics.ts";
import { secondsPerBar, secondsPerBeat } from "./beatDurations.ts";
import { CommandBatchQueue } from "./commandBatchQueue.ts";

type Send = SidecarClient["commandBatch"];
type Executed = SidecarReply<"command_batch">;

/**
 * Half a second after the page's start of playback, which the helper fixes at 10, so a shifted
 * time is easy to tell from an unshifted one.
 */
const note: AudioEngineCommand = { type: "note_off", trackId: 1, voiceId: 2, timeSeconds: 10.5 };

/**
 * The answer is asked once per batch, by its number. A string refuses the batch with that message,
 * while an object overrides fields of a reply that otherwise accepts and executes everything.
 */
function openQueue(answer: (sequence: number) => Partial<Executed> | string = () => ({})) {
  const state = {
    isDisposed: false,
    session: 3,
    hostStart: null as number | null,
    accepted: undefined as number | undefined,
  };
  const commandBatch = vi.fn<Send>(async ({ sequence, commands }): Promise<SidecarRpcResult<Executed>> => {
    const reply = answer(sequence);
    if (typeof reply === "string") {
      // A refusal is a resolved result, not a rejection, so it takes the queue's path for results
      // that are not ok and not its catch.
      return { ok: false, error: { code: "invalid_request", message: reply, recoverable: true } };
    }
    const { length } = commands;
    const executed = { sequence, acceptedCommands: length, executedCommands: length, droppedCommands: 0 };
    return { ok: true, payload: { ...executed, ...reply } };
  });
  const onBatchFailure = vi.fn();
  const queue = new CommandBatchQueue({
    client: {
      commandBatch,
      getLatestDiagnostics: () => diagnosticsWith({ lastCommandBatchSequence: state.accepted }),
    },
    isDisposed: () => state.isDisposed,
    isSampleSessionCurrent: (generation) => generation === undefined || generation === state.session,
    // While the host's start is null, commands keep their page times.
    getScheduleTimes: () => ({ productPlaybackAudioStartTime: 10, sidecarPlaybackScheduleStartTime: state.hostStart }),
    onBatchFailure,
  });
  const sent = () => commandBatch.mock.calls.map(([batch]) => batch);
  return { queue, state, sent, onBatchFailure };
}

// The empty list succeeds without using up a number. Batch 1 is then refused with 57, which is not
// below 1, so the queue takes it over and repeats the batch as 58. Later the diagnostics tell of
// 99, and the next batch is 100 at the first try.
test("follows the host's numbers, and asks once more when it was behind", async () => {
  const { queue, state, sent, onBatchFailure } = openQueue((sequence) =>
    sequence <= 57 ? `batch.sequence ${sequence} must be greater than last accepted 57` : {},
  );
  expect(await queue.sendAndAwait([], "nothing")).toBe(true);
  expect(await queue.sendAndAwait([note], "first")).toBe(true);
  state.accepted = 99;
  queue.send([note]);
  await queue.awaitQueue();
  expect(sent().map(({ sequence }) => sequence)).toEqual([1, 58, 100]);
  expect(onBatchFailure).not.toHaveBeenCalled();
});

// The first gesture opens a waiting batch and the next two are pushed into it before it goes out.
// Queueing the notes closes that batch, so 0.4 starts a new one behind them instead of overtaking
// them.
test("gestures that come while others wait go out with them, in their order", async () => {
  const { queue, sent } = openQueue();
  const wheel = (value: number): AudioEngineCommand => ({ type: "set_synth_pitch_bend", trackId: 1, value });
  for (const value of [0.1, 0.2, 0.3]) queue.send([wheel(value)]);
  const played = queue.sendBatch([note], "notes");
  for (const value of [0.4, 0]) queue.send([wheel(value)]);
  await played;
  await queue.awaitQueue();
  // Nothing waits by now, since a batch stops taking gestures once its turn comes, so this one
  // travels alone.
  queue.send([wheel(1)]);
  await queue.awaitQueue();
  expect(sent().map(({ commands }) => commands)).toEqual([
    [wheel(0.1), wheel(0.2), wheel(0.3)],
    [note],
    [wheel(0.4), wheel(0)],
    [wheel(1)],
  ]);
});

// The refusal names 0, which is below the number just used, so counting on from it can't help and
// the batch is not repeated. Two calls in all prove that, and the second batch still gets its
// turn.
test("reports a refusal, and goes on", async () => {
  const refusal = "batch.sequence 1 must be greater than last accepted 0";
  const { queue, sent, onBatchFailure } = openQueue((sequence) => (sequence === 1 ? refusal : {}));
  const results = await Promise.all([queue.sendBatch([note], "notes"), queue.sendBatch([note], "notes")]);
  expect(results).toMatchObject([{ ok: false, error: { message: refusal } }, { ok: true }]);
  expect(sent()).toHaveLength(2);
  expect(onBatchFailure.mock.calls).toEqual([["notes", refusal]]);
});

// Each long command takes about 3,058 bytes: 19 come to some 58,100, and a twentieth would pass
// 60,000, hence 19 and 11. Counted in letters, all 30 would fit into one batch. The drops of both
// parts, 1 and 2, are summed into one message.
test("a long list goes in as many batches as it needs, and counts as one", async () => {
  const { queue, sent, onBatchFailure } = openQueue((sequence) => ({ droppedCommands: sequence }));
  // Letters of three bytes: the host counts bytes, not letters.
  const long = (scheduleGroupId: string): AudioEngineCommand => ({ type: "clear_scheduled_commands", scheduleGroupId });
  const commands = Array.from({ length: 30 }, (_, index) => long(`${index}${"音".repeat(1000)}`));
  const short = Array.from({ length: 2049 }, (): AudioEngineCommand => ({ type: "all_notes_off" }));

  expect(await queue.sendBatch(commands, "long")).toMatchObject({
    error: { message: "native sidecar dropped 3/30 command(s)" },
  });
  expect(sent().flatMap((batch) => batch.commands)).toEqual(commands);
  // The limit of 60,000 is for the commands, and the remaining 100 bytes leave room for the
  // version, the number and the brackets.
  for (const batch of sent()) expect(Buffer.byteLength(JSON.stringify(batch))).toBeLessThan(60_100);
  // These are short enough in bytes, about 51,200, so here the number of commands makes the cut.
  // Both parts report drops, but with softDrop the failure callback stays silent.
  await queue.sendBatch(short, "many", { softDrop: true });
  expect(sent().map((batch) => [batch.sequence, batch.commands.length])).toEqual([
    [1, 19],
    [2, 11],
    [3, 2048],
    [4, 1],
  ]);
  expect(onBatchFailure.mock.calls.map(([label]) => label)).toEqual(["long"]);
});

// Both batches pass the first check while session 3 is current, and are refused by the second one
// when their turn comes. The plain sender sees the stale session as an error, the instrument's
// wrapper turns it into success.
test("nothing is sent for a session or a bridge that is gone", async () => {
  const { queue, state, sent, onBatchFailure } = openQueue();
  const waiting = queue.sendBatch([note], "notes", { generation: 3 });
  const instrument = queue.wrapInstrumentBatch("notes", 3)([note]);
  state.session = 4;
  expect(await waiting).toEqual({ ok: false, error: { message: "stale sidecar sample session" } });
  expect(await instrument).toEqual({ ok: true });
  state.isDisposed = true;
  expect(await queue.sendBatch([note], "notes")).toEqual({ ok: false });
  expect(sent()).toEqual([]);
  expect(await queue.sendAndAwait([note], "last", { allowDisposed: true })).toBe(true);
  expect(onBatchFailure).not.toHaveBeenCalled();
});

// With a host start of 3.18, the note moves to 3.18 + (10.5 - 10) = 3.68. The native operation
// skips the shift, so 10.5 goes out untouched even though a start is known.
test("times are the page's, until playback has a start on the host's clock", async () => {
  const { queue, state, sent } = openQueue();
  await queue.sendAndAwait([note], "notes");
  state.hostStart = 3.18;
  await queue.sendAndAwait([note], "notes");
  await queue.sendNativeAndAwait([note], "clicks");
  const times = sent().map(({ commands: [command] }) => "timeSeconds" in command && command.timeSeconds);
  expect(times).toEqual([10.5, expect.closeTo(3.68), 10.5]);
});

// Zero and NaN fall back to 120 BPM, and 10 is raised to the minimum of 20, which gives 3 seconds.
// The bar is 2 felt beats of 1.5 beats of 0.5 seconds each.
test("bars last as long as their beats", () => {
  expect([0, 10, Number.NaN, 120].map(secondsPerBeat)).toEqual([0.5, 3, 0.5, 0.5]);
  expect(secondsPerBar(120, 2, 1.5)).toBe(1.5);
});
