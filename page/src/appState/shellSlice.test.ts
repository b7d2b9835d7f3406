/*
 * Drives the shell slice through its public actions and checks the resulting state and, for the
 * panel layout, the JSON that reaches storage. Each test gets its store from openShell, which
 * swaps localStorage for an in-memory one and leaves its undo function in the shared close
 * variable. After each test that store is closed first, and then the real globals return.
 */
import { afterEach, expect, it, vi } from "vitest";
import { composeStoreSlices } from "../store/composeStoreSlices.ts";
import { readPanelLayout } from "./panelLayout.ts";
import { shellSlice, shellStore } from "./shellSlice.ts";
import { memoryStorage } from "./testing/memoryStorage.ts";

const KEY = "ravo.agent.panelLayout";
let close = () => {};
afterEach(() => {
  close();
  vi.unstubAllGlobals();
});

/**
 * The storage stub has to be in place before the slice is composed, because the slice's initial
 * state spreads readPanelLayout(). Without an argument the storage starts empty, and readStored
 * gives null until something is written.
 */
function openShell(stored?: object) {
  const storage = memoryStorage(stored && { [KEY]: JSON.stringify(stored) });
  vi.stubGlobal("localStorage", storage);
  close = composeStoreSlices(shellSlice).bind();
  return { shell: shellStore.getState, readStored: () => JSON.parse(storage.getItem(KEY) ?? "null") };
}

it("starts with the file browser, the chat and the widths that were left, and keeps nothing else", () => {
  const panelSizes = { sidebarWidth: 200, rightPanelWidth: 300, fileBrowserWidth: "wide" };
  const { shell, readStored } = openShell({ fileBrowserOpen: "yes", panelSizes });
  expect(shell()).toMatchObject({ fileBrowserOpen: false, panelSizes: { sidebarWidth: 200 } });
  // This size isn't one of the persisted ones, so nothing is written and even the unusable stored
  // values stay as they were.
  shell().setPanelSize("workspaceTopHeight", 400);
  expect(readStored()).toEqual({ fileBrowserOpen: "yes", panelSizes });
  shell().toggleFileBrowser();
  shell().setPanelSize("fileBrowserWidth", 250);
  shell().toggleChatPanel();
  const kept = { fileBrowserOpen: true, chatPanelVisible: false };
  expect(readStored()).toEqual({ ...kept, panelSizes: { sidebarWidth: 200, fileBrowserWidth: 250 } });
  expect(readPanelLayout()).toMatchObject(kept);
  shell().setRightPanelOpen(false);
  shell().setRightPanelTab("diffs");
  // With the side panel closed, an open file browser can't be seen, so the toggle opens it again,
  // along with the panel and its workspace tab, rather than closing it.
  shell().toggleFileBrowser();
  expect(shell()).toMatchObject({ fileBrowserOpen: true, rightPanelOpen: true, rightPanelTab: "workspace" });
  shell().toggleFileBrowser();
  expect(shell()).toMatchObject({ fileBrowserOpen: false, rightPanelOpen: true });
});

it("hides the chat that is seen, also where it stood alone, and shows it when it is wanted", () => {
  const { shell } = openShell();
  shell().setRightPanelOpen(false);
  shell().toggleChatPanel();
  expect(shell()).toMatchObject({ chatPanelVisible: false, rightPanelOpen: true });
  shell().toggleRightPanel();
  shell().showChat();
  shell().toggleRightPanel();
  expect(shell()).toMatchObject({ chatPanelVisible: true, rightPanelOpen: true });
});

it("gives a request to the one view that it is for", () => {
  const { shell } = openShell();
  shell().requestComposerFocus("chat");
  shell().clearEmptyComposerFocus();
  // Null stands for a new chat, whose request is stored as an empty string; passing the empty
  // string itself never matches. The second "chat" fails because the first one used up the
  // request.
  expect([null, "", "other", "chat", "chat"].map(shell().consumeComposerFocus)).toEqual([
    false,
    false,
    false,
    true,
    false,
  ]);
  shell().requestEmptyComposerFocus();
  expect(["", null, null].map(shell().consumeComposerFocus)).toEqual([false, true, false]);
  shell().requestPianoRollFocus("track");
  // Ids come from Date.now(), so 1 matches no current request and the request stays.
  shell().clearPianoRollFocus(1);
  expect(shell().pianoRollFocusRequest).toMatchObject({ trackId: "track", reason: "preview" });
  shell().clearPianoRollFocus();
  expect(shell().pianoRollFocusRequest).toBeNull();
});

it("shows the detail views that were chosen, and settings from the start unless a section is asked for", () => {
  const { shell } = openShell();
  shell().showDetailView("device");
  shell().setDetailPanelViewMode("stacked");
  expect(shell()).toMatchObject({ clipViewVisible: true, deviceViewVisible: true, detailPanelFocusView: "device" });
  shell().toggleDetailPanel();
  // Ignored, since the toggle before it has hidden the detail panel.
  shell().setDetailPanelViewMode("mix");
  expect(shell().mixViewVisible).toBe(false);
  shell().showMixView();
  expect(shell()).toMatchObject({ detailPanelVisible: true, mixViewVisible: true, clipViewVisible: false });
  shell().openSettingsPage("models");
  shell().setSidebarCollapsed(true);
  expect(shell()).toMatchObject({ pendingSettingsSectionId: "models", sidebarCollapsed: false });
  shell().setActiveDesktopPage("settings");
  expect(shell().pendingSettingsSectionId).toBeNull();
});
