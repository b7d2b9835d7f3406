// The changes panel beside the messages that it quotes. The test plays the agent, the user and the engine.
import { recordingStore } from "@corvane/editors/recording";
import { type ProjectSession, refreshWorkingProjection, requireLocalProjectBridge } from "@corvane/page/project/core";
import { redoLastChange, undoLastChange } from "@corvane/page/project/edit";
import { openSong, testClip, testId, testProject, testTrack } from "@corvane/page/testing/mount";
import { bindPlaybackControls, transportStore } from "@corvane/playback/host";
import type { ProjectOperation } from "@corvane/project-ops";
import { useChatContext } from "../../../../views/index.ts";
import { mountChatPage, openSongWithChats } from "../../../../views/provider/testing/mountChatPage.tsx";
import { ChangesPanel } from "../../ChangesPanel.tsx";

/**
 * testId makes the ids of the song from these numbers, and the tests write the ids for 11 and 12
 * out in full. Whoever changes a number here has to change it there.
 */
const [RHODES, BASS, DRUMS] = [1, 2, 3];
const [CHORDS, LINE, BEAT] = [11, 12, 13];

/** Four bars: in each, the given notes of the given length at the given beats. */
const bars = (pitches: readonly string[], beats: readonly number[], length: number) =>
  [1, 2, 3, 4]
    .flatMap((bar) => beats.flatMap((beat) => pitches.map((pitch) => `N: ${pitch} @${bar}:${beat} → ${length}`)))
    .join("\n");

/**
 * The colour also sets the place in the order, so Drums (1) come before Rhodes (2) and Bass (5).
 */
const track = (number: number, name: string, colorIndex: number) =>
  testTrack(number, { name, colorIndex, orderIndex: colorIndex });
/**
 * Four bars of four beats from beat 32, which is bar 32 / 4 + 1 = 9 of the song. The bars within a
 * script count from the start of the clip.
 */
const clip = (number: number, trackNumber: number, name: string, ravoscript: string) =>
  testClip(number, trackNumber, { name, ravoscript, startBeat: 32, lengthBeats: 16 });
const write = (clipId: string, ravoscript: string): ProjectOperation => ({
  type: "clip.update",
  clipId,
  patch: { ravoscript },
});

/**
 * Beat begins with an empty script, so the first turn adds its notes to a clip that had none.
 */
const clips = [
  clip(CHORDS, RHODES, "Verse chords 2", bars(["F3", "Ab3", "C4", "Eb4"], [1, 3, 4], 0.8)),
  clip(LINE, BASS, "Verse bass", bars(["F1"], [1], 1.5)),
  clip(BEAT, DRUMS, "Beat", ""),
];
const projectId = crypto.randomUUID();
const chatId = crypto.randomUUID();
/**
 * Set at the end of open(). The probes that refresh the page rely on it and can't be used earlier.
 */
let session: ProjectSession;

/** The agent's whole work on one message, with all that is written down about it. */
async function playTurn(run: string, changes: readonly (readonly [toolName: string, ...ops: ProjectOperation[]])[]) {
  // Follows the order of a real run: the run, then for each change a step, its operation, the
  // mutation itself and the closing states, and last the end of the run. The ids are made from the
  // run's name, so no two turns of a project may share one.
  const store = requireLocalProjectBridge();
  const runId = `${projectId}-${run}`;
  await store.createAgentRun({ runId, projectId, chatId, userMessageId: `${run}-question` });
  for (const [ordinal, [toolName, ...ops]] of changes.entries()) {
    // The first change of the third turn gets ids that end in "third-step-0", "third-operation-0"
    // and "third-change-0". The cast is needed because map returns an array of unknown length.
    const [stepId, operationId, clientOpId] = ["step", "operation", "change"].map(
      (kind) => `${runId}-${kind}-${ordinal}`,
    ) as [string, string, string];
    await store.createAgentRunStep({ stepId, runId, ordinal, attempt: 1, toolName });
    await store.updateAgentRunStep({ stepId, lifecycle: "running" });
    const operation = { operationId, runId, stepId, idempotencyKey: clientOpId, operations: ops };
    await store.createAgentRunOperation({ ...operation, confirmationRequired: false });
    await store.applyLocalMutation({ projectId, clientOpId, ops });
    // The receipt names the mutation by the same clientOpId under which it was applied. It is what
    // ties the agent's operation to the change in the song.
    await store.updateAgentRunOperation({ operationId, lifecycle: "committed", receiptReference: clientOpId });
    await store.updateAgentRunStep({ stepId, lifecycle: "succeeded", settlementState: "attached" });
  }
  // Together with userMessageId above this links the turn to the chat, so open() must have
  // messages named after the run, such as "third-question" and "third-answer".
  await store.updateAgentRun({ runId, lifecycle: "completed", assistantMessageId: `${run}-answer` });
}

const message = (messageId: string, role: string, text: string) => ({
  id: messageId,
  role,
  parts: [{ type: "text", text }],
});

async function open(): Promise<void> {
  const song = testProject(
    projectId,
    [track(RHODES, "Rhodes", 2), track(BASS, "Bass", 5), track(DRUMS, "Drums", 1)],
    clips,
  );
  // The third question is longer than the 90 characters that a quote may have, so the panel shows
  // it cut.
  const messages = [
    message("first-question", "user", "Add a beat."),
    message("first-answer", "assistant", "Done."),
    message("second-question", "user", "A bit slower, and softer strings"),
    message("second-answer", "assistant", "Done."),
    message(
      "third-question",
      "user",
      "Make the Rhodes breathe more in the second verse, and give the bass something to answer it with, please.",
    ),
    message("third-answer", "assistant", "The left hand plays on every beat, so there is no air."),
  ];
  // The song and its chat have to be in the store before turns can be written against them.
  await openSongWithChats(song, { title: "Second verse", chatId, messages });
  await playTurn("first", [["edit_ravoscript", write(testId(BEAT), bars(["C2"], [1, 2, 3, 4], 0.25))]]);
  await playTurn("second", [["edit_project", { type: "project.update", updates: { tempo: 96 } }]]);
  // Three changes in one turn: 20 notes for the chords, 12 for the bass, and the volume and pan of
  // the Rhodes. The tests count on these numbers.
  await playTurn("third", [
    ["edit_ravoscript", write(testId(CHORDS), `${bars(["F3", "Ab3", "C4", "Eb4"], [1], 2)}\n${bars(["G4"], [3], 1)}`)],
    [
      "edit_ravoscript",
      write(testId(LINE), `${bars(["F1"], [1], 1.5)}\n${bars(["C2"], [3], 0.5)}\n${bars(["Eb2"], [4], 0.5)}`),
    ],
    ["edit_tracks", { type: "track.update", trackId: testId(RHODES), updates: { volume: 0.7, pan: -0.5 } }],
  ]);
  // Opened after the three turns have been written to the store.
  session = await openSong(song);
}

/** What the panel asks of the engine. */
const heard: unknown[] = [];
const note =
  (name: string) =>
  async (...args: unknown[]) =>
    void heard.push([name, ...args]);
/**
 * Does nothing until something is played; each play puts its own onComplete here.
 */
let endPlayback = () => {};
bindPlaybackControls({
  setTrackInstrument: note("instrument"),
  prepareTrack: note("prepare"),
  // onComplete is taken out of the options before they are logged: it is a function, and the tests
  // compare the log as plain data.
  async play(notesByTrack: object, length: number, { onComplete, ...options }: { onComplete(): void }) {
    heard.push(["play", notesByTrack, length, options]);
    endPlayback = onComplete;
    // No engine runs here, so the transport has to be told by hand that it is playing.
    transportStore.setState({ isPlaying: true });
    return { error: null };
  },
  async stop() {
    heard.push(["stop"]);
    transportStore.setState({ isPlaying: false });
  },
} as never);

function Messages() {
  const { messages } = useChatContext();
  return (
    <div className="scroll" style={{ flex: "0 0 42%", padding: 16 }}>
      {messages.map(({ id, parts }) => (
        <p key={id} data-message-id={id}>
          {parts.map((part) => (part.type === "text" ? part.text : ""))}
        </p>
      ))}
    </div>
  );
}

/** In a large song the store needs a while for the list. */
const lists = { asked: 0, mayCome: Promise.withResolvers<void>() };

mountChatPage({
  open,
  probe: {
    lists,
    holdLists() {
      const store = requireLocalProjectBridge();
      // The method is kept and later called without its store, which works as long as it doesn't
      // rely on "this".
      const list = store.listAgentMutationTurns;
      const listAgentMutationTurns = async (id: string) => {
        lists.asked += 1;
        // Once resolved, the promise stays so: requests after that are still counted but no longer
        // wait.
        await lists.mayCome.promise;
        return list(id);
      };
      Object.assign(store, { listAgentMutationTurns });
    },
    /** Also when it is asked again. "isSaved": the store has done it, and only its answers are lost. */
    loseRevert(isSaved = false) {
      const store = requireLocalProjectBridge();
      // Kept so that it can be put back after two failures, and called in between when isSaved is
      // set.
      const { revertAgentMutations } = store;
      let lost = 0;
      const lose = async (...call: Parameters<typeof revertAgentMutations>) => {
        lost += 1;
        // The second call restores the real method before it fails, so a third one gets through.
        // The lookup below isn't restored and goes on failing.
        if (lost === 2) Object.assign(store, { revertAgentMutations });
        // With isSaved both calls reach the store, so the second one asks for a revert that has
        // already been made.
        if (isSaved) await revertAgentMutations(...call);
        throw new Error("The answer was lost");
      };
      // Otherwise it would tell whether it has done it.
      const getLocalMutationByClientOpId = () => Promise.reject(new Error("The answer was lost"));
      Object.assign(store, { revertAgentMutations: lose, getLocalMutationByClientOpId });
    },
    heard,
    // Read from the constants above, not from the store, so it gives the scripts from before any
    // turn at any time.
    original: () => Object.fromEntries(clips.map(({ name, ravoscript }) => [name, ravoscript])),
    // Wrapped in a function because play() replaces endPlayback; a direct reference would keep the
    // first one, which does nothing.
    end: () => endPlayback(),
    play: () => transportStore.setState({ isPlaying: true }),
    record: (recordingStatus: "committing" | "recording") => recordingStore.setState({ recordingStatus }),
    /** The user's own edit. */
    async write(clipId: string, ravoscript: string) {
      // Goes straight to the store with a new clientOpId each time, so writing the same text twice
      // makes two separate changes.
      await requireLocalProjectBridge().applyLocalMutation({
        projectId,
        clientOpId: crypto.randomUUID(),
        ops: [write(clipId, ravoscript)],
      });
      // The store was written to behind the session's back, so the page has to be brought up to
      // date by hand.
      await refreshWorkingProjection(session, "boot");
    },
    /** The agent changes two tracks, of which the user deletes one. */
    async reviseAndDelete() {
      // Two steps on two tracks, so that the undo can turn out differently for each of them.
      await playTurn("fourth", [
        ["edit_ravoscript", write(testId(LINE), bars(["G1"], [1], 1))],
        ["edit_ravoscript", write(testId(BEAT), bars(["D2"], [1], 1))],
      ]);
      // Deleted by a mutation outside the agent's run, so it counts as a later change and not as
      // part of the turn.
      const ops: ProjectOperation[] = [{ type: "track.delete", trackId: testId(DRUMS) }];
      await requireLocalProjectBridge().applyLocalMutation({ projectId, clientOpId: crypto.randomUUID(), ops });
      await refreshWorkingProjection(session, "boot");
    },
    undo: () => undoLastChange(),
    redo: () => redoLastChange(),
    /** The agent's next turn. */
    async goOn() {
      await playTurn("fifth", [["edit_project", { type: "project.update", updates: { tempo: 100 } }]]);
      await refreshWorkingProjection(session, "boot");
    },
    /** The agent begins another turn, by a clock that was set back meanwhile. */
    async begin() {
      // The run is created and never completed, which is how the agent appears to be still at
      // work.
      const store = requireLocalProjectBridge();
      const { workingGeneration: startingWorkingGeneration } = (await store.getProjectState(projectId))!;
      const run = { runId: crypto.randomUUID(), projectId, chatId, userMessageId: "sixth-question" };
      // With a creation time of 1 this run is older by the clock than the finished ones, so the
      // panel can't find the running turn by looking for the latest time.
      await store.createAgentRun({ ...run, startingWorkingGeneration, createdAt: 1 });
    },
    async scripts() {
      const state = await requireLocalProjectBridge().getProjectState(projectId);
      // Keyed by name, so the clips of the test song must have different names or one would hide
      // another.
      return Object.fromEntries(state!.workingSnapshot.clips.map((each) => [each.name, each.ravoscript]));
    },
  },
  view: (
    <div style={{ display: "flex", height: "100%" }}>
      <Messages />
      <ChangesPanel />
    </div>
  ),
});
