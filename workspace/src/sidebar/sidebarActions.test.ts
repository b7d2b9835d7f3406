/*
 * Runs the sidebar's actions against the real stores, with some of their methods replaced by ones
 * that note a name and arguments in one log, "calls". Comparing that log shows what was done and
 * in which order. Questions, navigation and notices go to fakes too, so a test can refuse a
 * deletion, or press a notice's button by running the action that "notify" was given. The stores,
 * the log and the fakes are shared between tests: what beforeEach doesn't set back, a test has to
 * reset itself.
 */
import { type ChatSessionRegistry, chatActivitySlice, chatSlice, chatStore } from "@corvane/chat/state";
import { recordingSlice, recordingStore } from "@corvane/editors/recording";
import { selectionSlice, shellSlice, shellStore } from "@corvane/page/appState";
import { projectSlice, projectStore } from "@corvane/page/project/catalog";
import { onHistoryNotice } from "@corvane/page/project/core";
import {
  catalogSlice,
  initializationSlice,
  type PlatformAdapter,
  sessionSlice,
  sessionStore,
} from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { confirmPromptHost } from "@corvane/page/ui";
import { beforeAll, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { projectNavigation } from "../commands/projectNavigation.ts";
import { createSidebarActions } from "./sidebarActions.ts";

const calls: string[] = [];
let answer = true;
const noted =
  (name: string, answer: unknown = undefined) =>
  async (...args: unknown[]) => {
    // Strings are noted as they are and all else as JSON, so loading chats with "b" and { force:
    // true } becomes: load b {"force":true}.
    calls.push([name, ...args.map((arg) => (typeof arg === "string" ? arg : JSON.stringify(arg)))].join(" "));
    return answer;
  };
const registry = {
  activeGenerationsForProject: () => [],
  suppressFollowUpDrain: noted("hold"),
  resumeFollowUpDrain: noted("resume"),
  prepareProjectLeave: noted("leave"),
  // Notes the end of the chat before it runs the removal it was handed, so the log shows that the
  // deletion went through the registry.
  async deleteChat(chatId: string, remove: () => Promise<void>) {
    calls.push(`end ${chatId}`);
    await remove();
  },
} as unknown as ChatSessionRegistry;
const notify = vi.fn<PlatformAdapter["notify"]>();
/**
 * Can be made before the stores are bound below, since the actions read them only when they are
 * called.
 */
const actions = createSidebarActions({ registry, notify });

beforeAll(() => {
  composeStoreSlices(
    ...[sessionSlice, initializationSlice, catalogSlice, selectionSlice, shellSlice],
    ...[projectSlice, chatSlice, chatActivitySlice, recordingSlice],
  ).bind();
  // Only a question about "A" is ever agreed to, and only while "answer" is true.
  confirmPromptHost.bind({ request: async ({ subject }) => subject === "A" && answer });
  projectNavigation.bind(async (projectId, _name, afterOpen) => {
    calls.push(`open ${projectId}`);
    // Set before the step runs, so that the step finds its project open.
    sessionStore.setState({ projectId });
    await afterOpen?.();
    return "completed";
  });
});

beforeEach(() => {
  calls.length = 0;
  answer = true;
  vi.spyOn(console, "error").mockImplementation(() => {});
  sessionStore.setState({ projectId: "a" });
  const projects = ["a", "b"].map((id) => ({ id, name: id.toUpperCase() }));
  const deleteProject = async (id: string) => {
    calls.push(`delete ${id}`);
    projectStore.setState({ projects: projects.filter((project) => project.id !== id) });
    // An empty id means that no project is open. The action looks for that before it opens the
    // next one.
    sessionStore.setState({ projectId: "" });
  };
  projectStore.setState({ projects, deleteProject });
  const chatActions = {
    updateChat: noted("update"),
    deleteChat: noted("delete"),
    loadChatsForProject: noted("load", []),
  };
  chatStore.setState(chatActions as object);
});

// A refusal returns before the registry is touched, hence the empty log. After consent, "hold"
// comes from finalizing the running messages, and "b" is opened as the first project left.
it("deletes a project once its agents rest, and opens the next one", async () => {
  answer = false;
  await actions.deleteProject("a");
  expect(calls).toEqual([]);
  answer = true;
  await actions.deleteProject("a");
  expect(calls).toEqual(["hold a", "leave a", "delete a", "open b"]);
});

it("goes on sending in a project that couldn't be deleted, says so, and tries again when asked to", async () => {
  const { deleteProject } = projectStore.getState();
  projectStore.setState({ deleteProject: () => Promise.reject(new Error("The disk is full.")) });
  await actions.deleteProject("a");
  expect(calls).toEqual(["hold a", "leave a", "resume a"]);
  // Takes the last notice, since beforeEach doesn't clear those of earlier tests.
  const [, message, action] = notify.mock.lastCall!;
  expect([message, action?.label]).toEqual(["“A” couldn’t be deleted. The disk is full.", "Try again"]);
  projectStore.setState({ deleteProject });
  // Returns before the work is done, so the log is polled until the next project is open.
  action!.run();
  await vi.waitFor(() => expect(calls.at(-1)).toBe("open b"));
});

it("tries only to open a copy again that was made and couldn't be opened", async () => {
  const duplicateProject = vi.fn(async () => ({ id: "copy", name: "A Copy" }));
  projectStore.setState({ duplicateProject: duplicateProject as never });
  // Throws once only. The second call reaches the real method, so trying again can succeed.
  const showWorkspace = vi.spyOn(shellStore.getState(), "setActiveDesktopPage").mockImplementationOnce(() => {
    throw new Error("The disk is full.");
  });
  await actions.duplicateProject("b");
  const [, message, action] = notify.mock.lastCall!;
  expect(message).toBe("The copy couldn’t be opened. The disk is full.");
  action!.run();
  await vi.waitFor(() => expect(showWorkspace).toHaveBeenCalledTimes(2));
  expect([calls, duplicateProject.mock.calls.length]).toEqual([["open copy", "open copy"], 1]);
});

// The copy stays pending until the test resolves it. One notice comes as time passes and the same
// one again at the second request, which must not start a second copy. The empty log shows that
// nobody was taken to the copy.
it("says that a copy waits for its sounds, makes one only, and leaves the user at work", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { promise, resolve } = Promise.withResolvers<object>();
  const duplicateProject = vi.fn(() => promise);
  projectStore.setState({ duplicateProject: duplicateProject as never });
  notify.mockClear();
  const copying = actions.duplicateProject("b");
  await vi.advanceTimersByTimeAsync(5000);
  await actions.duplicateProject("b");
  expect(notify.mock.calls.map(([level, message]) => [level, message])).toEqual(
    Array(2).fill(["info", "“B” is being copied with all its sounds. You can go on working."]),
  );
  resolve({ id: "copy", name: "B Copy" });
  await copying;
  const [, message, action] = notify.mock.lastCall!;
  expect([message, action?.label, calls, duplicateProject.mock.calls.length]).toEqual([
    ...["“B Copy” is ready.", "Open", []],
    1,
  ]);
  // It was deleted while the notice stood.
  const said: string[] = [];
  onTestFinished(onHistoryNotice(({ message }) => said.push(message)));
  // The fake never puts the copy into the project list, so at first the button finds it gone. Once
  // it is listed below, the same button opens it.
  action!.run();
  expect([said, calls]).toEqual([["“B Copy” was deleted."], []]);
  projectStore.setState(({ projects }) => ({ projects: [...projects, { id: "copy", name: "B Copy" }] }));
  action!.run();
  expect(calls).toEqual(["open copy"]);
});

it("leaves the user at work also when the copy is ready soon after they were told that they can go on", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { promise, resolve } = Promise.withResolvers<object>();
  projectStore.setState({ duplicateProject: (() => promise) as never });
  notify.mockClear();
  const copying = actions.duplicateProject("b");
  // No time passes here, so the notice comes from this second request alone. Having been told to
  // go on working, the user isn't moved, however soon the copy is ready.
  await actions.duplicateProject("b");
  resolve({ id: "copy", name: "B Copy" });
  await copying;
  expect([notify.mock.calls.map(([, message]) => message), calls]).toEqual([
    ["“B” is being copied with all its sounds. You can go on working.", "“B Copy” is ready."],
    [],
  ]);
});

it("lets a take go on that was begun before the copy was ready", async () => {
  const { setRecordingStatus } = recordingStore.getState();
  // The recording store outlives the test, and a take left running would keep later tests from
  // opening projects as usual.
  onTestFinished(() => setRecordingStatus("idle"));
  const duplicateProject = async () => {
    setRecordingStatus("recording");
    return { id: "copy", name: "B Copy" };
  };
  projectStore.setState({ duplicateProject: duplicateProject as never });
  await actions.duplicateProject("b");
  expect([notify.mock.lastCall?.[1], calls]).toEqual(["“B Copy” is ready.", []]);
});

// Project "a" is open and the chat belongs to "b". No "open b" may appear for pinning and
// deleting, and pinning has to keep the chat's other metadata, here its colour.
it("changes chats where they are, and opens their project only to show them", async () => {
  const metadata = { pinned: false, colour: "red" };
  const chat = { id: "c", projectId: "b", title: "Bass", metadata, userId: "me", createdAt: "", updatedAt: "" };
  await actions.togglePin("b", chat);
  await actions.deleteChat("b", chat);
  expect(calls).toEqual([
    'update c {"metadata":{"pinned":true,"colour":"red"}} b',
    'load b {"force":true}',
    "end c",
    "delete c b",
    'load b {"force":true}',
  ]);
  // Starts from another page and view with the chat hidden, so that each value expected below has
  // to be set by the action.
  shellStore.setState({ activeDesktopPage: "settings", viewMode: "falling-notes", chatPanelVisible: false });
  await actions.openAgent("b", "c");
  expect([calls.at(-1), chatStore.getState().currentChatId]).toEqual(["open b", "c"]);
  expect(shellStore.getState()).toMatchObject({
    activeDesktopPage: "workspace",
    viewMode: "workspace",
    chatPanelVisible: true,
  });
});
