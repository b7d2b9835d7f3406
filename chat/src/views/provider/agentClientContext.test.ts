/*
 * Checks the context built for the agent service against a small project with a drum track, a bass
 * track and one clip. The first case compares the whole object, so an unexpected field with a
 * value fails it. The second opens the bass track and names another chat, to show the fields that
 * the first leaves out.
 */
import type { AppView } from "@corvane/page/appState";
import { testClip, testTrack } from "@corvane/project-ops/testing/project.ts";
import { expect, it } from "vitest";
import { buildAgentClientContext } from "./agentClientContext.ts";

/**
 * The expected result has a pad map of length 47 even for this instrument ID.
 */
const drums = testTrack(1, { deviceKind: "drums", instrumentId: "NoSuchKit" });
const bass = testTrack(2, { deviceKind: "synth", instrumentId: "Bass" });
const clip = testClip(1, { trackId: bass.id, startBeat: 4, lengthBeats: 8 });
/**
 * The empty `trackId` stands for no open track, so no `currentTrackId` is expected and the clip
 * count is 0, although a clip is active.
 */
const view = {
  projectId: "song",
  projectName: "Song",
  confirmedRevision: 7,
  trackId: "",
  activeClipId: clip.id,
  projects: [{ id: "song", name: "Song", lifecycle: "local_only" }],
  activeCompositionSettings: { tempo: 96, selectedKey: "D", selectedScale: "Minor", timeSignature: "3/4" },
  entities: {
    tracks: new Map([drums, bass].map((track) => [track.id, track])),
    clips: new Map([[clip.id, clip]]),
  },
  lists: { tracksByProject: new Map([["song", [drums.id, bass.id]]]), clipsByTrack: new Map([[bass.id, [clip.id]]]) },
} as unknown as AppView;
const taskList = (tasks: object[]) => ({ version: 1, tasks, updatedAt: "2026-01-01T00:00:00.000Z" });
const chat = (id: string, tasks: object[]) => ({ id, metadata: { agentTaskList: taskList(tasks) } });
const task = { content: "Write a bass", status: "pending" };
/**
 * The open chat has a task list without tasks, which must be left out. The chat "busy" is found
 * only under its project, not among the available chats.
 */
const chats = {
  currentChatId: "empty",
  availableChats: [chat("empty", [])],
  chatsByProjectId: new Map([["song", [chat("busy", [task])]]]),
} as never;

it("tells the service what the user has before them, and leaves out what isn't there", async () => {
  const settings = { agent_can_download_instruments: true };
  const context = await buildAgentClientContext({ view, chats, settings });
  // The clip starts at beat 4 and is 8 long, hence `endBeat` 12. The drum track has no clips but
  // still gets an empty list.
  expect(context).toEqual({
    project: {
      id: "song",
      name: "Song",
      tempo: 96,
      key: "D",
      scale: "Minor",
      timeSignature: "3/4",
      revision: 7,
      lifecycle: "local_only",
    },
    availableTracks: [
      { id: drums.id, name: drums.name, instrumentId: "NoSuchKit", deviceKind: "drums", trackKind: "midi" },
      { id: bass.id, name: bass.name, instrumentId: "Bass", deviceKind: "synth", trackKind: "midi" },
    ],
    drumTrackMaps: [
      expect.objectContaining({
        trackId: drums.id,
        trackName: drums.name,
        pads: expect.objectContaining({ length: 47 }),
      }),
    ],
    availableClipsByTrack: {
      [drums.id]: [],
      [bass.id]: [{ id: clip.id, name: clip.name, startBeat: 4, lengthBeats: 8, endBeat: 12, isSelected: true }],
    },
    currentClipId: clip.id,
    currentTrackClipCount: 0,
    agentCanDownloadInstruments: true,
  });

  // There is no place for instruments here, so nobody knows which are installed.
  const other = { view: { ...view, trackId: bass.id }, chats, settings: { agent_can_download_instruments: false } };
  // The explicit `chatId` takes precedence over "empty", the open chat, and so brings in the task.
  const inOtherChat = await buildAgentClientContext({ ...other, chatId: "busy" });
  expect(inOtherChat).toMatchObject({ currentTrackClipCount: 1, agentTaskList: { tasks: [task] } });
  expect(inOtherChat).not.toHaveProperty("installedPresetIds");
});
