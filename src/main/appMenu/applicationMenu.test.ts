/*
 * Tests the application menu on two levels. The template builder is called directly, and its
 * result is compared as text or its items are clicked against mocked handlers. The installed menu
 * is driven through the messages in which a page reports the state of its commands, and is read
 * back from the last template that the mocked `menu.set` received.
 */
import type { MenuItem } from "@corvane/desktop";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { buildApplicationMenuTemplate } from "./menuTemplate.ts";

/**
 * These mocks serve the whole file and are cleared only in the second group's `beforeEach`, so the
 * counts in the first group rely on nothing having clicked the same items before.
 */
const handlers = { sendCommand: vi.fn(), checkForUpdates: vi.fn(), showWhatsNew: vi.fn(), openUrl: vi.fn() };
const siteUrl = "https://site.example";

/** A line for each menu, with a bar for each separator. */
const outline = (items: MenuItem[]): string[] =>
  items.map(({ label, submenu }) => {
    // An item without a label shows its role in angle brackets. Undo, a separator and Cut are
    // joined to "Undo, |, Cut", which the replacement turns into "Undo | Cut". `visible` isn't
    // looked at, so hidden items are listed too.
    const names = submenu!.map((item) => (item.type === "separator" ? "|" : (item.label ?? `<${item.role}>`)));
    return `${label}: ${names.join(", ").replaceAll(", |,", " |")}`;
  });

const EDIT = "Edit: Undo, Redo | Cut, Copy, Paste, Select All";
const VIEWS =
  "Arrangement, Detail Panel, Tracks, File Browser, Search Browser, Side Panel, Chat | Clip, Device, Mix | " +
  "Falling Notes | <resetZoom>, <zoomIn>, <zoomOut>, <togglefullscreen> | Developer";
const MEDIA = "Import Audio…, Export MIDI, Export Mix, Export Stems";

describe("the menus", () => {
  it.each([
    [
      "darwin",
      true,
      [
        "Corvane Studio: About Corvane Studio | Settings…, Check for Updates… | <services> | " +
          "<hide>, <hideOthers>, <unhide> | <quit>",
        `File: New Project, Import Project… | ${MEDIA} | <close>`,
        EDIT,
        `View: ${VIEWS}`,
        "Window: <minimize>, <zoom> | <front>",
        "Help: User Manual, Keyboard Shortcuts, What's New, Send Feedback",
      ],
    ],
    [
      "linux",
      false,
      [
        `File: New Project, Import Project… | ${MEDIA} | Settings… | <close> | Exit`,
        EDIT,
        `View: ${VIEWS}`,
        "Window: <minimize>, <zoom>",
        "Help: User Manual, Keyboard Shortcuts, What's New, Send Feedback | Check for Updates… | About Corvane Studio",
      ],
    ],
  ])("on %s", (platform, packaged, menus) => {
    expect(outline(buildApplicationMenuTemplate({ platform, packaged, siteUrl: () => siteUrl }, handlers))).toEqual(
      menus,
    );
  });

  it("do what they say", () => {
    const items = buildApplicationMenuTemplate(
      { platform: "linux", packaged: true, siteUrl: () => siteUrl },
      handlers,
    ).flatMap(({ submenu }) => submenu!);
    const choose = (label: string, viaAccelerator = false) =>
      items.find((item) => item.label === label)!.click!({ viaAccelerator });
    choose("Chat", true);
    expect(handlers.sendCommand).toHaveBeenCalledWith({ id: "view.toggle-chat", viaAccelerator: true });
    choose("User Manual");
    // Flattening the calls checks their number and arguments at once: a second opened address
    // would fail here too.
    expect(handlers.openUrl.mock.calls.flat()).toEqual([`${siteUrl}/docs`]);
    choose("Check for Updates…");
    expect(handlers.checkForUpdates).toHaveBeenCalledOnce();
    choose("What's New");
    expect(handlers.showWhatsNew).toHaveBeenCalledOnce();
  });
});

describe("the page's state of the menu", () => {
  const menu = { set: vi.fn(), setAboutPanel: vi.fn() };
  const edit = vi.fn();
  let ask: (channel: string, ...args: unknown[]) => Promise<unknown>;
  // A function, so that each test can choose whether the menu is installed before or after the
  // page's first report.
  let install: () => void;

  beforeEach(async () => {
    // The module keeps the reported state between calls. Without a fresh import, one test's state
    // would carry over into the next.
    vi.resetModules();
    vi.clearAllMocks();
    const { installApplicationMenu, registerAppMenuIpc } = await import("./index.ts");
    install = () =>
      installApplicationMenu({ app: { version: "1.2.3" }, menu } as never, handlers, { siteUrl: () => siteUrl });
    const registered = new Map<string, (...args: unknown[]) => Promise<unknown>>();
    registerAppMenuIpc({
      requests: { handle: (channel, handler) => void registered.set(channel, handler as never) },
      assertTrustedSender({ sender }) {
        if (!sender) throw new Error("not the studio");
      },
    });
    ask = (channel, ...args) => registered.get(channel)!({ sender: { edit } }, ...args);
    // Checked before each test: a refused sender makes the call reject, unlike a malformed state,
    // which is answered with `ok: false`.
    await expect(registered.get("appmenu/state")!({ sender: null }, {})).rejects.toThrow("not the studio");
  });

  // Reads the newest template at each call, so an item must be fetched again after a report. It
  // throws while no menu has been set.
  const item = (id: string): MenuItem =>
    (menu.set.mock.lastCall![0] as MenuItem[]).flatMap(({ submenu }) => submenu!).find((one) => one.id === id)!;

  it("decides what can be used and what is checked", async () => {
    install();
    expect(menu.setAboutPanel).toHaveBeenCalledWith({ name: "Corvane Studio", version: "1.2.3", build: "1.2.3" });
    for (const id of ["edit.undo", "audio.import", "view.toggle-chat"]) expect(item(id).enabled, id).toBe(false);
    for (const id of ["edit.cut", "project.new", "view.show-clip"]) expect(item(id).enabled, id).toBe(true);

    const state = {
      "edit.undo": { enabled: true },
      "edit.redo": { enabled: false },
      "view.toggle-chat": { checked: true },
      "edit.cut": { enabled: false },
    };
    expect(await ask("appmenu/state", state)).toMatchObject({ ok: true });
    expect(item("edit.undo").enabled).toBe(true);
    expect(item("edit.redo").enabled).toBe(false);
    expect(item("view.toggle-chat")).toMatchObject({ enabled: true, checked: true });
    // Cut stays usable although the page has reported it as disabled, unlike Redo.
    expect(item("edit.cut").enabled).toBe(true);
    await ask("appmenu/state", { ...state, "edit.cut": { enabled: true }, nothing: {} });
    // One call came from installing and one from the first report. The second report differs only
    // in Cut and in an unknown command, so the menu isn't set again.
    expect(menu.set).toHaveBeenCalledTimes(2);

    // While nobody is signed in.
    await ask("appmenu/state", { "project.new": { enabled: false } });
    expect([item("project.new").enabled, item("app.settings").enabled]).toEqual([false, true]);
  });

  it("may come before there is a menu", async () => {
    // An entry without `enabled` counts as enabled, as the end of this test shows. The report has
    // to be kept until the menu is installed.
    await ask("appmenu/state", { "edit.undo": {} });
    expect(menu.set).not.toHaveBeenCalled();
    install();
    expect(item("edit.undo").enabled).toBe(true);
  });

  it("is refused when it is none", async () => {
    install();
    // In turn: a value of the wrong type, a field that isn't allowed, and something that is no
    // object at all.
    for (const state of [{ "edit.undo": { enabled: 1 } }, { "edit.undo": { label: "Undo" } }, "edit.undo"]) {
      expect(await ask("appmenu/state", state)).toMatchObject({ ok: false, error: { code: "INVALID_REQUEST" } });
    }
    expect(await ask("appmenu/native-edit", "delete")).toMatchObject({ ok: false });
    // The one call is that of `install`, so no refused report has changed the menu.
    expect(menu.set).toHaveBeenCalledOnce();
    expect(await ask("appmenu/native-edit", "paste")).toMatchObject({ ok: true });
    expect(edit.mock.calls).toEqual([["paste"]]);
  });
});

it("offers nothing that would do nothing", () => {
  // Relies on Help being the last menu on Linux, and `about` relies on its last item being the
  // About entry.
  const helpFor = (siteUrl: string, state = {}) =>
    buildApplicationMenuTemplate(
      { platform: "linux", packaged: true, siteUrl: () => siteUrl },
      handlers,
      () => state,
    ).at(-1)!.submenu!;
  const manual = (siteUrl: string) => helpFor(siteUrl).find(({ id }) => id === "help-user-manual")?.visible;
  // Without a site address the manual's item is still in the template, but hidden.
  expect([manual(""), manual("https://site.example")]).toEqual([false, true]);
  // A page that has said nothing of its commands doesn't run them either, so the desktop shows its own panel.
  const about = (state: object) => helpFor("", state).at(-1)?.role;
  expect([about({}), about({ "edit.undo": { enabled: true } })]).toEqual(["about", undefined]);
});
