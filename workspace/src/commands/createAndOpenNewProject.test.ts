/*
 * Runs the creation and the import of projects against an opened test page, with real store slices
 * and replaced service calls. Each test supplies its own navigateToProject, and through it decides
 * whether the opening is cancelled, fails or completes, and what the user does before and after
 * the callback that fills the new project. The results are read from the stored project, the
 * notices or the shell's state. Pages, slices and the user id are given back as each test
 * finishes.
 */
import { chatSlice, chatStore } from "@corvane/chat/state";
import { recordingSlice, recordingStore } from "@corvane/editors/recording";
import { shellStore } from "@corvane/page/appState";
import { projectSlice, projectStore } from "@corvane/page/project/catalog";
import { getLocalProjectBridge, type HistoryNotice, onHistoryNotice } from "@corvane/page/project/core";
import { openProject, openStudioPage, testId, testProject, testTrack } from "@corvane/page/project/core/testing";
import { setAuthenticatedUserId } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { createAndOpenNewProject } from "./createAndOpenNewProject.ts";
import { importProjectBundle } from "./importProjectBundle.ts";

// Only the parts of a document that these tests touch, made afresh so that no attributes or
// listeners pass from one test to the next.
beforeEach(() => {
  const [documentElement, body] = [{ dataset: {} }, { setAttribute() {}, removeAttribute() {} }];
  vi.stubGlobal("document", Object.assign(new EventTarget(), { documentElement, body }));
});

it("gives a new project its first track also when the user stays in the one that is open", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  vi.stubGlobal("window", new EventTarget());
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  onTestFinished(composeStoreSlices(projectSlice, chatSlice).bind());
  const [created, open] = [820_001, 820_002].map(testId) as [string, string];
  // The new project is stored first, without tracks, and the other is opened after it, so that one
  // is the open project when the creation runs.
  await openProject(testProject(created, [], []));
  await openProject(testProject(open, [testTrack(1)], []));
  projectStore.setState({ createProject: (async () => ({ id: created, name: "New" })) as never });

  let openAgain: (() => void | Promise<void>) | undefined;
  await createAndOpenNewProject({
    // Keeps the callback without running it and reports a cancelled opening, so the contents must
    // be made without the project being open.
    async navigateToProject(_id, _name, afterOpen) {
      openAgain = afterOpen;
      return "cancelled";
    },
    promptForName: async () => ({ action: "create", name: "New" }),
  });
  const tracksOf = async (id: string) =>
    (await getLocalProjectBridge()!.getProjectState(id))!.workingSnapshot.tracks.map(({ name }) => name);
  // The new project has received its track, and the open one still has just its own, so the track
  // didn't land in the wrong project.
  expect([await tracksOf(created), await tracksOf(open)]).toEqual([["Track 1"], ["Track 1"]]);

  // As when it couldn't be opened, and the user tries that again.
  await openProject(testProject(created, [], []));
  // The cancelled opening has already made the contents, and the late callback reuses that result
  // instead of adding a second track. Only the tracks matter here, so a rejection of its other
  // steps is swallowed.
  await Promise.resolve(openAgain?.()).catch(() => {});
  expect(await tracksOf(created)).toEqual(["Track 1"]);
});

it("leaves a take that runs when an imported project is there, and offers to open that", async () => {
  vi.stubGlobal("window", new EventTarget());
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  onTestFinished(composeStoreSlices(projectSlice, recordingSlice).bind());
  // The import asks for the signed-in user's id before it opens the chooser.
  setAuthenticatedUserId("user");
  onTestFinished(() => setAuthenticatedUserId(null));
  const imported = { id: testId(820_004), name: "Choir" };
  projectStore.setState({ projects: [imported], adoptImportedProject: () => imported });
  // The recording begins while the chooser is open, so the import succeeds in the middle of a
  // take.
  const importWithChooser = async () => {
    recordingStore.getState().setRecordingStatus("recording");
    return { status: "success" };
  };
  Object.assign(globalThis.corvaneDesktop!, { projectBundle: { importWithChooser } });
  const notice = vi.fn<(notice: HistoryNotice) => void>();
  onTestFinished(onHistoryNotice(notice));
  vi.spyOn(console, "error").mockReturnValue();
  // The first opening is rejected and the next completes, which takes the test through both the
  // offer and its retry.
  const navigateToProject = vi.fn(async () => "completed" as const).mockRejectedValueOnce(new Error("Busy"));
  await importProjectBundle({ navigateToProject });
  // The take goes on: the project is only offered, by a notice.
  expect(navigateToProject).not.toHaveBeenCalled();
  // Accepting the offer makes the first call, which fails with "Busy" and brings a second notice;
  // its action makes the second call.
  notice.mock.lastCall![0].action!.run();
  await vi.waitFor(() => expect(notice).toHaveBeenCalledTimes(2));
  expect(notice.mock.lastCall![0]).toMatchObject({ type: "error", action: { label: "Try again" } });
  notice.mock.lastCall![0].action!.run();
  expect(navigateToProject).toHaveBeenCalledTimes(2);
});

it("says where a MIDI file goes that was taken for a project", async () => {
  vi.stubGlobal("window", new EventTarget());
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  setAuthenticatedUserId("user");
  onTestFinished(() => setAuthenticatedUserId(null));
  const importWithChooser = async () => ({ status: "failure", code: "invalid_bundle", message: "No bundle." });
  Object.assign(globalThis.corvaneDesktop!, { projectBundle: { importWithChooser } });
  // The pattern is anchored, so the importer's own message has to come first and the advice after
  // it. The advice is added for the code invalid_bundle alone.
  await expect(importProjectBundle({ navigateToProject: vi.fn() })).rejects.toThrow(/^No bundle\. To bring in a MIDI/);
});

it("leaves the focus and the settings to who has gone on while the new project was opened", async () => {
  const hands = new EventTarget();
  vi.stubGlobal("window", hands);
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  onTestFinished(composeStoreSlices(projectSlice, chatSlice).bind());
  projectStore.setState({ createProject: (async () => ({ id: testId(820_003), name: "New" })) as never });
  chatStore.setState({ createChat: (async () => ({ id: "chat" })) as never, loadChatsForProject: async () => [] });
  const { setActiveDesktopPage, consumeComposerFocus } = shellStore.getState();
  // Plays one creation: doMeanwhile acts before the contents are made, doThen after the chat has
  // asked for the focus. It answers the page that is shown and whether that request still stood;
  // asking consumes it, so the next run starts without one.
  const create = async (doMeanwhile: () => void, doThen = () => {}) => {
    setActiveDesktopPage("instruments");
    await createAndOpenNewProject({
      async navigateToProject(_id, _name, afterOpen) {
        doMeanwhile();
        await afterOpen?.();
        doThen();
        return "completed";
      },
      promptForName: async () => ({ action: "skip" }),
    });
    return [shellStore.getState().activeDesktopPage, consumeComposerFocus("chat")];
  };
  // A plain Event has no repeat, which reads as undefined, so it counts as a fresh press and not
  // as a held key.
  const press = () => hands.dispatchEvent(new Event("keydown"));
  // An event that can't be cancelled makes dispatchEvent answer true, so the page is then set as
  // well.
  const openSettings = () => hands.dispatchEvent(new Event("pointerdown")) && setActiveDesktopPage("settings");
  shellStore.setState({ viewMode: "falling-notes", rightPanelOpen: false });
  expect(await create(() => {})).toEqual(["workspace", true]);
  // Whoever has hidden the editors wants to write to the agent alone.
  expect(shellStore.getState()).toMatchObject({ viewMode: "workspace", rightPanelOpen: false });
  // A key pressed once the new project is there ends the wait for a first press, and that takes
  // the focus request back.
  expect(await create(() => {}, press)).toEqual(["workspace", false]);
  // A letter that is typed before it is there begins the chat's message.
  expect(await create(press)).toEqual(["workspace", true]);
  // A pointer press counts even before the project is there: the focus is never requested, and the
  // settings stay in view.
  expect(await create(openSettings)).toEqual(["settings", false]);
});
