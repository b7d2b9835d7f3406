/*
 * Checks the assembled registry by running its commands against real store slices and a stubbed
 * window and document. The cases cover that menu entries have a handler, that showing an editor
 * changes all of the shell's state it depends on, that undo and redo refuse at the right moments,
 * and that a failed opening can be repeated without creating a second project. Each test binds the
 * slices it needs and releases them when it finishes.
 */
import type { CommandContext } from "@corvane/agent";
import { chatSlice } from "@corvane/chat/state";
import { automationRecorder } from "@corvane/editors/automation";
import { recordingSlice, recordingStore } from "@corvane/editors/recording";
import { shellSlice, shellStore } from "@corvane/page/appState";
import { isWindowHeld } from "@corvane/page/desktop";
import { pushEscapeHandler } from "@corvane/page/keyboard";
import { newProjectNameHost, projectSlice, projectStore } from "@corvane/page/project/catalog";
import { sessionSlice } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { expect, it, onTestFinished, vi } from "vitest";
import { commandRegistry } from "./commandRegistry.ts";
import { projectNavigation } from "./projectNavigation.ts";

it("has an answer to everything that the main menu offers", () => {
  onTestFinished(composeStoreSlices(sessionSlice).bind());
  // An entry stays in the list if it is in the menu, isn't native, and isn't a stateful one that
  // is disabled at the moment.
  const offered = Object.values(commandRegistry).filter(
    // The menu greys out only what tells it of its state. What is native, the browser does as well.
    ({ menu, native, stateful, enabled }) => menu && !native && !(stateful && enabled?.() === false),
  );
  // Without this, a filter that lets nothing through would make the next check pass on an empty
  // list.
  expect(offered.length).toBeGreaterThan(0);
  expect(offered.filter(({ run }) => !run).map(({ id }) => id)).toEqual([]);
});

it("brings the editors into view for what is to be shown of them", () => {
  onTestFinished(composeStoreSlices(shellSlice).bind());
  // All four values differ from the expected ones, so a command that leaves one of them alone
  // fails.
  const elsewhere = { activeDesktopPage: "settings", viewMode: "falling-notes", rightPanelTab: "diffs" } as const;
  for (const id of ["view.show-device", "view.show-mix"] as const) {
    shellStore.setState({ ...elsewhere, rightPanelOpen: false });
    commandRegistry[id].run!({ source: "ui" } as CommandContext);
    const { activeDesktopPage, viewMode, rightPanelTab, rightPanelOpen } = shellStore.getState();
    expect([activeDesktopPage, viewMode, rightPanelTab, rightPanelOpen], id).toEqual([
      "workspace",
      "workspace",
      "workspace",
      true,
    ]);
  }
});

it("takes nothing back while something is still dragged or recorded, and gives no keys to the notes meanwhile", () => {
  // Events are dispatched on this object, which makes it their target too, so it also answers
  // closest.
  const window = Object.assign(new EventTarget(), { closest: () => null });
  vi.stubGlobal("window", window);
  vi.stubGlobal("document", Object.assign(new EventTarget(), { documentElement: { dataset: {} } }));
  onTestFinished(pushEscapeHandler(() => {}));
  onTestFinished(composeStoreSlices(recordingSlice).bind());
  const point = (type: string, buttons: number) => window.dispatchEvent(Object.assign(new Event(type), { buttons }));
  // Answers a function, so that expect makes the call itself. The result is discarded, so only an
  // error thrown synchronously is seen, not a rejected promise.
  const press = (id: "edit.undo" | "edit.redo" | "edit.select-all") => () =>
    void commandRegistry[id].run!({ source: "key" } as CommandContext);
  // The value of buttons is 1 while the primary button is down and 0 once none is.
  point("pointerdown", 1);
  expect(press("edit.undo")).toThrow("Let go of the mouse button first.");
  expect(press("edit.redo")).toThrow("Let go of the mouse button first.");
  expect(press("edit.select-all")).toThrow("Let go of the mouse button first.");
  point("pointerup", 0);
  recordingStore.setState({ recordingStatus: "recording" });
  expect(press("edit.undo")).toThrow("Stop the recording first.");
  // A running recording holds back undo alone; redo goes through, unlike during the drag above.
  expect(press("edit.redo")).not.toThrow();
  recordingStore.setState({ recordingStatus: "idle" });
  vi.spyOn(automationRecorder, "isNextToUndo").mockReturnValue(true);
  expect(press("edit.undo")).toThrow("Stop the song first,");
  expect(press("edit.redo")).not.toThrow();
});

it("tries only to open a new project again that was made and couldn't be opened", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  vi.stubGlobal("window", new EventTarget());
  vi.stubGlobal("document", { body: { setAttribute() {}, removeAttribute() {} } });
  onTestFinished(composeStoreSlices(sessionSlice, projectSlice, shellSlice, chatSlice).bind());
  const createProject = vi.fn(async () => {
    await Promise.resolve();
    // Checked after a tick, so the hold must outlast the synchronous part of the command.
    expect(isWindowHeld()).toBe(true);
    return { id: "new", name: "New" };
  });
  projectStore.setState({ createProject: createProject as never });
  onTestFinished(newProjectNameHost.bind({ request: async () => ({ action: "create", name: "New" }) }));
  // The first opening fails and later ones succeed, which gives the offered action something to
  // repeat.
  const navigate = vi.fn(async () => "opened" as never).mockRejectedValueOnce(new Error("The disk is full."));
  onTestFinished(projectNavigation.bind(navigate));
  const notify = vi.fn<CommandContext["notify"]>();
  await commandRegistry["project.new"].run!({ notify } as unknown as CommandContext);
  const [, message, action] = notify.mock.lastCall!;
  expect(message).toBe("The project couldn’t be opened. The disk is full.");
  action!.run();
  // The action's run isn't awaited, so the second opening is waited for here.
  await vi.waitFor(() => expect(navigate).toHaveBeenCalledTimes(2));
  // Two openings but one creation: the retry goes on with the project that was made.
  expect(createProject).toHaveBeenCalledOnce();
  expect(isWindowHeld()).toBe(false);
});
