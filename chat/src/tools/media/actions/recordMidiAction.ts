import type { RequestMediaActionInput } from "@corvane/agent-contracts";
import {
  agentTakeTrack,
  createMidiInputRecorder,
  createRecordMidiWorkflow,
  finalizeTakeNotes,
  forgetMidiTake,
  getLiveNoteSourceHub,
  getMidiInputAccess,
  hasMidiInputs,
  hearMidiInput,
  isBelowClips,
  keepMidiTake,
  type MidiEvent,
  type MidiInputRecorder,
  mediaWorkflowError,
  mediaWorkflowErrorFromCode,
  RAISED_NOTES,
  requestMidiInputPermission,
  type TakeLoop,
  unsavedTakeError,
} from "@corvane/editors/recording";
import { getAppView } from "@corvane/page/appState";
import { errorMessageOf, pageLogger } from "@corvane/page/log";
import { postHistoryNotice } from "@corvane/page/project/core";
import { type AgentProjectSnapshot, type NoteValues, selectTrack } from "@corvane/page/project/read";
import { resolveClipByName } from "@corvane/project-ops";
import { pickDefined } from "@corvane/sound-catalog";
import type { ProjectToolPort } from "../../ports/projectToolPort.ts";
import { buildToolProjectState } from "../../toolProjectState.ts";
import type { MediaActionContext, MediaActionHandler } from "../requests/mediaAction.ts";
import { findMediaTarget, findOpenPlace } from "../requests/mediaTracks.ts";
import type { CommittedMediaClip } from "../results/mediaOutcome.ts";
import { type AgentMidiTake, commitAgentMidiTake } from "./commitAgentMidiTake.ts";
import { commitTake } from "./commitTake.ts";
import { createWorkflowAction } from "./workflowAction.ts";

type RecordMidiInput = Extract<RequestMediaActionInput, { action: "record_midi" }>;

const KEEP_INTERVAL_MS = 1000;
const SHORTEST_HELD_BEATS = 0.01;

/** The user plays on a MIDI instrument or on the computer's keyboard, and it becomes the notes of a clip. */
export function createRecordMidiAction(context: MediaActionContext, input: RecordMidiInput): MediaActionHandler {
  const { port, clientOpId } = context;
  const { trackName, clipName, newClipName, startBeat = 0, quantize, quantization } = input;
  let target: TakeTarget = findTakeTarget(port, { trackName, ...pickDefined({ clipName }) });
  let recorder: MidiInputRecorder | undefined;
  let openBeat = startBeat;
  let grid = quantization;
  let committed: CommittedMediaClip | undefined;
  let hasRaisedNotes = false;
  const subscriptions: (() => void)[] = [];

  function releaseInputs(): void {
    for (const unsubscribe of subscriptions.splice(0)) unsubscribe();
  }

  /** Until the notes are in the project: this page may not live to place them. */
  function keep(notes: readonly NoteValues[]): void {
    if (notes.length === 0) return;
    keepMidiTake({
      version: 1,
      id: clientOpId,
      projectId: context.projectId,
      trackId: target.trackId,
      clipId: null,
      startBeat: openBeat,
      notes: notes.map((note) => ({ ...note, startBeats: openBeat + note.startBeats })),
    });
  }

  function keepWhilePlaying(recorder: MidiInputRecorder): void {
    const keepSoFar = () => keep([...recorder.notes, ...recorder.heldNotesAt(performance.now(), SHORTEST_HELD_BEATS)]);
    const timer = setInterval(keepSoFar, KEEP_INTERVAL_MS);
    window.addEventListener("pagehide", keepSoFar);
    subscriptions.push(
      () => clearInterval(timer),
      () => window.removeEventListener("pagehide", keepSoFar),
    );
  }

  async function listen(recorder: MidiInputRecorder, signal: AbortSignal): Promise<void> {
    const keyboard = getLiveNoteSourceHub();
    const instruments = getMidiInputAccess();
    if (keyboard.available) {
      const unsubscribe = keyboard.subscribe((event) => {
        if (event.type === "note_on") recorder.noteOn(event.pitch, event.velocity, event.timeStampMs);
        else recorder.noteOff(event.pitch, event.timeStampMs);
      });
      subscriptions.push(unsubscribe);
    }
    if (!keyboard.available || instruments.access) {
      const hear = ({ data, timeStamp }: MidiEvent) => recorder.handleMidiMessage(data, timeStamp);
      subscriptions.push(await hearMidiInput(instruments, hear));
      if (signal.aborted) throw mediaWorkflowErrorFromCode("CAPTURE_ERROR", true);
    }
    if (!keyboard.available && !hasMidiInputs(instruments)) throw mediaWorkflowErrorFromCode("DEVICE_UNAVAILABLE");
  }

  const workflow = createRecordMidiWorkflow(
    { trackId: target.trackId, startBeat },
    {
      onPhaseChange: context.notify,
      requestPermission: (signal) =>
        getLiveNoteSourceHub().available ? { ok: true } : requestMidiInputPermission(signal),
      async startCapture({ signal }) {
        const snapshot = port.getSnapshot();
        // Read now: the project may be closed by the time that the take ends.
        grid ??= snapshot.quantization;
        // A silent song has no passes: what is played to it would pile up in the loop's few bars.
        const { isPlaying } = await port.getTransportSnapshot();
        const loop = isPlaying ? recordingLoopWindow(snapshot) : null;
        const tempo = snapshot.activeCompositionSettings?.tempo ?? 120;
        recorder = createMidiInputRecorder({ tempo, startMs: performance.now(), startBeat: 0, loop });
        openBeat = findOpenPlace(port, target.trackId, startBeat);
        keepWhilePlaying(recorder);
        if (target.trackId) subscriptions.push(agentTakeTrack.bind(target.trackId));
        try {
          await listen(recorder, signal);
        } catch (error) {
          releaseInputs();
          throw error;
        }
      },
      stopCapture() {
        releaseInputs();
        const played = recorder!.stop(performance.now());
        hasRaisedNotes = played.some(isBelowClips);
        return finalizeTakeNotes(played, pickDefined({ quantize, quantization: grid }));
      },
      discardCapture() {
        releaseInputs();
        forgetMidiTake(clientOpId);
      },
      async commitNotes({ notes }) {
        if (notes.length === 0) throw NO_NOTES;
        keep(notes);
        const names = pickDefined({ clipNameHint: newClipName });
        try {
          committed = await commitTake(context, () =>
            commitAgentMidiTake({ port, target, ...names, notes, startBeat, clientOpId }),
          );
        } catch (error) {
          pageLogger.error("[request_media_action] MIDI recording commit failed", {
            trackName,
            clipName,
            newClipName,
            capturedNoteCount: notes.length,
            error: errorMessageOf(error, "unknown"),
          });
          throw mediaWorkflowError("COMMIT_ERROR", unsavedTakeError(error, clientOpId).message);
        }
        forgetMidiTake(clientOpId);
        if (hasRaisedNotes) {
          committed = { ...committed, warnings: [...(committed.warnings ?? []), RAISED_WARNING] };
          postHistoryNotice({ type: "info", message: RAISED_NOTES });
        }
        return { trackId: target.trackId, noteCount: committed.noteCount ?? notes.length };
      },
    },
  );

  return createWorkflowAction({
    input: { ...input, ...pickDefined({ clipName: clipName ?? newClipName }) },
    session: workflow,
    canceledText: "MIDI recording discarded",
    committedClip: () => committed,
    steps: {
      start() {
        target = findTakeTarget(port, target);
        // The user sees what they are about to play.
        if (target.trackId && target.trackId !== getAppView().trackId) selectTrack(target.trackId);
        return workflow.userStartRecording();
      },
      stop_accept: workflow.userStopAndAccept,
    },
  });
}

const RAISED_WARNING = { code: "NOTES_RAISED", message: RAISED_NOTES };
const NO_NOTES = mediaWorkflowError(
  "CAPTURE_ERROR",
  "No MIDI notes were captured. Keep focus in Corvane while playing typing-mode keys, then try again.",
  true,
);

type TakeTarget = AgentMidiTake["target"];

/** Like the track, the clip may get another name before the user plays or while they do. */
function findTakeTarget(port: ProjectToolPort, wanted: Omit<TakeTarget, "trackId"> & Partial<TakeTarget>): TakeTarget {
  const target = findMediaTarget(port, wanted);
  const { trackName, clipName, clipId } = wanted;
  if (!clipName || !target.trackId) return { ...target, ...pickDefined({ clipName }) };
  const { tracks, clips } = buildToolProjectState(port.getSnapshot());
  if (clipId && clips.some(({ id }) => id === clipId)) return { ...target, clipName, clipId };
  const found = resolveClipByName(tracks, clips, { trackName, clipName });
  return { ...target, clipName, ...(found.ok && { clipId: found.entity.id }) };
}

const LOOP_BEATS = 16;

/** While the song loops, so does the take. */
export function recordingLoopWindow({
  loopEnabled,
  loopStart = 0,
  loopEnd = loopStart + LOOP_BEATS,
}: Pick<AgentProjectSnapshot, "loopEnabled" | "loopStart" | "loopEnd">): TakeLoop | null {
  const endBeats = loopEnd - loopStart;
  return loopEnabled && endBeats > 0 ? { enabled: true, startBeats: 0, endBeats } : null;
}
