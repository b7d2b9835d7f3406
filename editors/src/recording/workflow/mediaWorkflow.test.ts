/*
 * Drives the audio import, audio recording and MIDI recording workflows through fake hooks and
 * checks how each one ends. Most cases are about timing: a promise is held open, the workflow is
 * cancelled or called again meanwhile, and then the promise is resolved. The helper recordAudio
 * builds a recording whose hooks succeed unless a test replaces them, and it notes the phases in a
 * shared list that is emptied before each test.
 */
import type { AudioImportResult } from "@corvane/agent";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createImportAudioWorkflow, type PickedAudio } from "./importAudioWorkflow.ts";
import { mediaWorkflowErrorFromCode } from "./mediaWorkflowError.ts";
import { createRecordAudioWorkflow, type RecordAudioHooks } from "./recordAudioWorkflow.ts";
import { createRecordMidiWorkflow } from "./recordMidiWorkflow.ts";

/**
 * Has just the fields that may be public, so it also serves as the expected asset of a result.
 */
const importResult: AudioImportResult = {
  assetId: "asset",
  contentHash: "hash",
  byteLength: 4,
  mediaType: "audio/wav",
  durationSeconds: 2,
  channels: 1,
  sampleRate: 48_000,
  extension: "wav",
  clipName: "Take",
};
const target = { projectId: "p", trackId: "t" };
const phases: string[] = [];

beforeEach(() => {
  // The time limit of the teardown can then be passed without really waiting for it.
  vi.useFakeTimers();
  phases.length = 0;
});
afterEach(() => void vi.useRealTimers());

/**
 * The changes are spread last, so a test's hook replaces the default one. The hooks handed back
 * are the ones that the workflow uses.
 */
function recordAudio(changes: Partial<RecordAudioHooks> = {}, input = target) {
  const hooks = {
    requestPermission: vi.fn(() => ({ ok: true }) as const),
    startCapture: vi.fn(async () => ({ ok: true }) as const),
    abortCapture: vi.fn(),
    commitCapture: vi.fn(async () => ({
      importResult: { ...importResult, path: "/home/me/take.wav" },
      capture: { durationSeconds: 2, sampleRate: Number.NaN, outputFilePath: "/home/me/take.wav" },
    })),
    cleanup: vi.fn(),
    onPhaseChange: (phase: string) => void phases.push(phase),
    ...changes,
  };
  return { hooks, workflow: createRecordAudioWorkflow(input, hooks) };
}

test("a recording is saved once, and nothing of the disk shows in its result", async () => {
  const { hooks, workflow } = recordAudio();
  await workflow.userStartCapture();
  const result = await workflow.userStopAndAccept();
  // The commit hook also answered with paths and a sample rate of NaN, and toEqual would report
  // them if they came through. The clip id is the asset id because no hook gave another.
  expect(result).toEqual({
    status: "success",
    data: {
      kind: "record_audio",
      trackId: "t",
      clipId: "asset",
      startBeat: 0,
      asset: importResult,
      capture: { durationSeconds: 2 },
    },
  });
  // The first phase, awaiting_user, is missing because the workflow starts in it and reports only
  // changes.
  expect(phases).toEqual(["active", "committing", "success"]);
  // toBe checks that each later call answers the very same result object and doesn't build a new
  // one.
  expect(await workflow.cancel()).toBe(result);
  expect(await workflow.userStopAndAccept()).toBe(result);
  expect(await workflow.done).toBe(result);
  await workflow.cleanup();
  expect(hooks.commitCapture).toHaveBeenCalledTimes(1);
  // The finished commit marked the capture as ended, so the teardown of cleanup has nothing to
  // stop and only calls the cleanup hook.
  expect(hooks.abortCapture).not.toHaveBeenCalled();
  expect(hooks.cleanup).toHaveBeenCalledTimes(1);
});

test("cancelled before it began, a recording only cleans up", async () => {
  const { hooks, workflow } = recordAudio();
  // Both calls share one teardown, which is why the cleanup hook runs once.
  expect(await Promise.all([workflow.cancel(), workflow.userDiscard()])).toEqual([
    { status: "canceled" },
    { status: "canceled" },
  ]);
  expect(hooks.abortCapture).not.toHaveBeenCalled();
  expect(hooks.cleanup).toHaveBeenCalledTimes(1);
  // startCapture checks the transition outside its try block, so the caller gets a rejection and
  // the canceled result stays.
  await expect(workflow.userStartCapture()).rejects.toThrow("Invalid media workflow transition: canceled → active");
});

test("a permission that comes after the cancel starts nothing", async () => {
  const permission = Promise.withResolvers<{ ok: true }>();
  const { hooks, workflow } = recordAudio({ requestPermission: () => permission.promise });
  const starting = workflow.userStartCapture();
  // The start holds the transition while it waits for the permission. Accepting meanwhile rejects
  // and doesn't turn the workflow into a failure.
  await expect(workflow.userStopAndAccept()).rejects.toMatchObject({ code: "REENTRANT_TRANSITION" });
  expect(await workflow.cancel()).toEqual({ status: "canceled" });
  permission.resolve({ ok: true });
  // Resolves quietly, since startCapture swallows the symbol that a cancel throws.
  await starting;
  expect(hooks.startCapture).not.toHaveBeenCalled();
  expect(workflow.getSnapshot()).toMatchObject({ phase: "canceled", error: null, cancelRequested: true });
});

test("a capture that begins only after the cancel is stopped again", async () => {
  const capture = Promise.withResolvers<{ ok: true }>();
  const { hooks, workflow } = recordAudio({ startCapture: () => capture.promise });
  const starting = workflow.userStartCapture();
  // Lets the permission step finish, so that the capture hook has been called before the cancel.
  await vi.advanceTimersByTimeAsync(0);
  await workflow.cancel();
  // The first stop comes from the teardown, which treats a starting capture as one to stop. The
  // second comes after the late start, which finds its signal aborted.
  expect(hooks.abortCapture).toHaveBeenCalledTimes(1);
  capture.resolve({ ok: true });
  await starting;
  expect(hooks.abortCapture).toHaveBeenCalledTimes(2);
});

test("a cleanup that never ends doesn't hold up the cancel", async () => {
  const { workflow } = recordAudio({ cleanup: () => new Promise(() => {}) });
  const cancelled = workflow.cancel();
  // Nothing was captured, so cleanup is the only step with a time limit, and 2000 ms is enough to
  // end the wait.
  await vi.advanceTimersByTimeAsync(2000);
  expect(await cancelled).toEqual({
    status: "canceled",
    error: mediaWorkflowErrorFromCode("CLEANUP_ERROR", true),
  });
});

test("while a recording is being saved, the saving decides", async () => {
  const saved = Promise.withResolvers<{ importResult: AudioImportResult }>();
  const { workflow } = recordAudio({ commitCapture: () => saved.promise });
  await workflow.userStartCapture();
  const accepted = workflow.userStopAndAccept();
  // The phase is already committing here, so the cancel tears nothing down and waits for the
  // result of the save.
  const cancelled = workflow.cancel();
  saved.resolve({ importResult });
  expect((await cancelled).status).toBe("success");
  expect(await cancelled).toBe(await accepted);
});

// The third column tells whether the capture is started first. The refused permission and the
// missing sound already fail there; the other two fail on accepting. The path in the last error
// must give way to the fixed message of COMMIT_ERROR.
test.each([
  ["never began", {}, false, mediaWorkflowErrorFromCode("INVALID_TRANSITION")],
  [
    "may not use the input",
    { requestPermission: () => ({ ok: false, code: "PERMISSION_DENIED" }) as const },
    true,
    mediaWorkflowErrorFromCode("PERMISSION_DENIED"),
  ],
  [
    "gets no sound",
    { startCapture: async () => ({ ok: false, error: "Audio capture needs an input." }) as const },
    true,
    { code: "CAPTURE_ERROR", message: "Audio capture needs an input.", retryable: true },
  ],
  [
    "can't be saved",
    { commitCapture: () => Promise.reject(new Error("/home/me is full")) },
    true,
    mediaWorkflowErrorFromCode("COMMIT_ERROR"),
  ],
])("a recording that %s fails with a text that can be shown", async (_, hooks, isStarted, error) => {
  const { workflow } = recordAudio(hooks);
  if (isStarted) await workflow.userStartCapture();
  expect(await workflow.userStopAndAccept()).toEqual({ status: "failure", error });
});

test("a recording that can't be saved is stopped", async () => {
  const { hooks, workflow } = recordAudio({ commitCapture: () => Promise.reject(new Error("full")) });
  await workflow.userStartCapture();
  await workflow.userStopAndAccept();
  // The rejected save never got as far as marking the capture as ended, so the teardown still
  // stops it.
  expect(hooks.abortCapture).toHaveBeenCalledTimes(1);
});

test.each<[string, PickedAudio, object]>([
  ["a file", { ok: true, importResult }, { status: "success", data: { kind: "import_audio", clipId: "clip" } }],
  ["nothing", { ok: true, cancelled: true }, { status: "canceled" }],
  [
    "what can't be read",
    { ok: false, error: "That file is damaged." },
    { status: "failure", error: { code: "PICKER_ERROR", message: "That file is damaged.", retryable: true } },
  ],
])("an import of %s", async (_, picked, result) => {
  const workflow = createImportAudioWorkflow(target, {
    pickAndImport: async () => picked,
    commitImport: async ({ trackId }) => ({ trackId, clipId: "clip" }),
  });
  const importing = workflow.userOpenPicker();
  // The second call is made while the first interaction runs. It rejects and leaves the first to
  // reach its own result.
  await expect(workflow.userOpenPicker()).rejects.toMatchObject({ code: "REENTRANT_TRANSITION" });
  expect(await importing).toMatchObject(result);
});

test("notes that were played are saved; without a track nothing begins", async () => {
  const hooks = {
    requestPermission: () => ({ ok: true }) as const,
    startCapture: vi.fn(),
    stopCapture: () => [{ pitch: 60, startBeats: 0, durationBeats: 1, velocity: 90, channel: 3 }],
    discardCapture: vi.fn(),
    commitNotes: async ({ notes }: { notes: readonly unknown[] }) => ({ trackId: "t", noteCount: notes.length }),
  };
  const workflow = createRecordMidiWorkflow({ trackId: "t", clipId: "c", startBeat: 8 }, hooks);
  await workflow.userStartRecording();
  expect(await workflow.userStopAndAccept()).toMatchObject({
    status: "success",
    data: { clipId: "c", noteCount: 1, startBeat: 8, notes: [{ pitch: 60 }] },
  });
  // An empty trackId ends the workflow as a failure, which done hands out.
  const astray = createRecordMidiWorkflow({ trackId: "" }, hooks);
  await astray.userStartRecording();
  expect(await astray.done).toMatchObject({ error: { code: "INVALID_INPUT", message: "trackId is required" } });
});
