/*
 * Drives the settings keeper against a local HTTP server for the account's settings and a mocked
 * desktop bridge for the machine's. The server holds each settings request open in `asked`; a test
 * takes it with `next` and decides when and how it is answered, which lets it put readings, writes
 * and sign-ins in an exact order. Every test starts with a new keeper, new mocks and freshly bound
 * stores. Signing out comes first in the cleanup, before those are taken away.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { MACHINE_PREFERENCES_DEFAULTS } from "@corvane/agent";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createAgentApiService } from "../api/agentApiServiceHolder.ts";
import { compositionSlice, compositionStore } from "../appState/compositionSlice.ts";
import { transportPort } from "../appState/ports.ts";
import { memoryStorage } from "../appState/testing/memoryStorage.ts";
import { isWindowHeld, whenChangesAreStored } from "../desktop/index.ts";
import { modelPresetsSlice } from "../models/modelPresetsSlice.ts";
import { setAuthenticatedUserId } from "../session/authenticatedUser.ts";
import { sessionSlice } from "../session/sessionSlice.ts";
import { composeStoreSlices } from "../store/composeStoreSlices.ts";
import { recordingPort } from "./liveSettings.ts";
import { createUserSettingsKeeper, type UserSettingsKeeper } from "./userSettingsKeeper.ts";

interface Asked {
  /** "GET" or what a "PATCH" carries. */
  readonly what: unknown;
  /**
   * The request stays open until this is called; the status is 200 unless given.
   */
  answer(body: object, status?: number): void;
}

/** A service that answers the user's settings when the test says so. */
let server: Server;
/**
 * Requests not yet taken, oldest first. Since `next` removes what it returns, an empty list proves
 * that nothing more was sent.
 */
let asked: Asked[];
beforeAll(async () => {
  server = createServer(async (request, response) => {
    // Other paths get a 404 at once and stay out of `asked`, so they can't upset the order a test
    // expects.
    if (request.url !== "/agent/user-settings") return void response.writeHead(404).end("{}");
    const body = await text(request);
    asked.push({
      what: body ? JSON.parse(body) : request.method,
      answer: (answer, status = 200) => void response.writeHead(status).end(JSON.stringify(answer)),
    });
  });
  // Port 0 lets the system pick a free one, which is why the address is read only after listening
  // has begun.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  createAgentApiService(url, () => "token", undefined, "installation", "1.0.0");
});
afterAll(() => {
  // `close` alone waits for open connections, including requests that a test left unanswered.
  server.closeAllConnections();
  server.close();
});

let machine: { get: ReturnType<typeof vi.fn>; set: ReturnType<typeof vi.fn> };
/**
 * Stands in for the running transport and recording: whatever the keeper applies through either
 * port lands in this one object.
 */
let live: Record<string, unknown>;
let notify: ReturnType<typeof vi.fn<(level: string, message: string) => void>>;
let keeper: UserSettingsKeeper;
let unbind: (() => void)[];
beforeEach(() => {
  asked = [];
  live = {};
  // By default nothing is stored yet, and a write answers with the patch it was given.
  machine = { get: vi.fn(async () => undefined), set: vi.fn(async (patch) => patch) };
  notify = vi.fn();
  vi.stubGlobal("corvaneDesktop", { userPreferences: machine });
  // The only stored entry is the theme "paper", which the first tests expect to find again.
  vi.stubGlobal("localStorage", memoryStorage({ "ravo.agent.themePreference": "paper" }));
  // Keeps the output quiet and lets tests count the messages.
  for (const level of ["error", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  // Both functions read `live` when called, so they follow the object that each test starts with.
  const port = { read: () => live as never, apply: (change: object) => void Object.assign(live, change) };
  const root = composeStoreSlices(sessionSlice, compositionSlice, modelPresetsSlice);
  // Every `bind` gives back the function that undoes it, and the cleanup runs them all.
  unbind = [root.bind(), transportPort.bind(port), recordingPort.bind(port)];
  // Made last, when the stubbed globals and the bound ports are already in place.
  keeper = createUserSettingsKeeper(notify);
});
afterEach(() => {
  // Comes first, while the stubs and ports that the keeper may touch still exist.
  signIn(null);
  for (const remove of unbind) remove();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const settings = () => keeper.state.getState().settings;
const isLoaded = () => keeper.state.getState().accountSettingsLoaded;

/**
 * The user's id is kept in two places, and both have to change together.
 */
function signIn(userId: string | null) {
  setAuthenticatedUserId(userId);
  keeper.followAccount(userId);
}

async function next(): Promise<Asked> {
  // Requests come over a real socket, so this polls every 5 ms and fails if none arrives in time.
  await vi.waitFor(() => expect(asked).not.toHaveLength(0), { interval: 5 });
  return asked.shift()!;
}

/**
 * A null column stands for a setting that the account has not chosen; `values` replaces just the
 * columns a test cares about.
 */
const row = (values: object) => ({
  settings: {
    user_id: "ann",
    selected_model: null,
    byok_openai_enabled: null,
    byok_anthropic_enabled: null,
    byok_google_enabled: null,
    agent_can_download_instruments: null,
    updated_at: "2026-01-01T00:00:00Z",
    ...values,
  },
});

/**
 * Signs in, answers the reading that this sets off and waits until it has been taken in, so the
 * test begins with no request open.
 */
async function signInAs(userId: string, values: object = {}) {
  signIn(userId);
  (await next()).answer(row(values));
  await vi.waitFor(() => expect(isLoaded()).toBe(true), { interval: 5 });
}

test("the first start stores the defaults with the theme that the page knows", async () => {
  keeper.start();
  await vi.waitFor(() => expect(live.monitorEnabled).toBe(true));
  // The main process had nothing stored, so the full defaults go out in a single write, with
  // "paper" in place of their theme.
  expect(machine.set.mock.calls).toEqual([[{ ...MACHINE_PREFERENCES_DEFAULTS, theme: "paper" }]]);
  expect(live).toMatchObject({ countInEnabled: true, metronomeEnabled: false, typingEnabled: true });
});

test("a main process that can't be read keeps what it has, and one that can't be written gets it later", async () => {
  machine.get.mockRejectedValue(new Error("broken"));
  keeper.start();
  await vi.waitFor(() => expect(live.monitorEnabled).toBe(true));
  // Defaults are not written after a failed reading, because they could replace preferences that
  // merely couldn't be read.
  expect([settings().theme, machine.set.mock.calls]).toEqual(["paper", []]);

  // Two writes fail and the third goes through. The console count reaches 2 with the failed
  // reading and the first write, and 3 with the second write.
  machine.set.mockRejectedValueOnce(new Error("No room")).mockRejectedValueOnce(new Error("No room"));
  keeper.updateUserSettings({ chat_font_size_px: 14 });
  await vi.waitFor(() => expect(console.error).toHaveBeenCalledTimes(2));
  keeper.updateUserSettings({ chat_font_size_px: 15 });
  await vi.waitFor(() => expect(console.error).toHaveBeenCalledTimes(3));
  keeper.updateUserSettings({ show_hover_tooltips: false });
  // The unsaved size goes out again with the next change, as 15 and not as the older 14.
  expect(machine.set).toHaveBeenLastCalledWith({ chat_font_size_px: 15, show_hover_tooltips: false });
  // Two writes failed, yet the user is told once.
  expect(notify.mock.calls).toEqual([["error", "No room"]]);
});

test("what is changed before the main process answers holds over its answer", async () => {
  // Held open by hand, so the changes below are made while the reading is still under way.
  const answer = Promise.withResolvers<unknown>();
  machine.get.mockReturnValue(answer.promise);
  keeper.start();
  // "dark" is outside the type, hence the cast; it is stored as "studio".
  keeper.updateUserSettings({ theme: "dark" as never, default_empty_clip_bars: 8 });
  expect(machine.set).toHaveBeenLastCalledWith({ theme: "studio", default_empty_clip_bars: 8 });
  // Disagrees with the change on theme and clip length and adds two values of its own. Only the
  // added ones, 17 and "replace", are expected to be taken over.
  answer.resolve({ theme: "midnight", chat_font_size_px: 17, default_empty_clip_bars: 2, loop_record_mode: "replace" });
  await vi.waitFor(() => expect(settings().chat_font_size_px).toBe(17));
  expect(settings()).toMatchObject({ theme: "studio", default_empty_clip_bars: 8 });
  expect(live.loopRecordMode).toBe("replace");
  expect(compositionStore.getState().activeCompositionSettings.defaultEmptyClipBars).toBe(8);
  // For the next start, which paints before it can ask.
  expect(localStorage.getItem("ravo.agent.themePreference")).toBe("studio");
  expect(localStorage.getItem("ravo.agent.typographyPreference")).toContain("17");
});

test("a change reaches the monitor at once, but leaves the metronome to its command", () => {
  keeper.updateUserSettings({ metronome_enabled: true, monitor_enabled: false });
  // The exact comparison matters: a `metronomeEnabled` in here would mean that the setting had
  // switched the running metronome.
  expect(live).toEqual({ monitorEnabled: false });
  expect(settings().metronome_enabled).toBe(true);
});

test("one write at a time: what is changed meanwhile goes out as one more, and the studio waits for it", async () => {
  await signInAs("ann");
  // The first value is sent at once. The other three gather behind it and shrink to the last one,
  // false.
  for (const value of [true, false, true, false]) keeper.updateUserSettings({ byok_openai_enabled: value });
  const first = await next();
  // The empty list shows that no second request starts while the first is open.
  expect([first.what, asked]).toEqual([{ byok_openai_enabled: true }, []]);
  first.answer({ ok: true });
  const second = await next();
  expect(second.what).toEqual({ byok_openai_enabled: false });
  expect(isWindowHeld()).toBe(true);
  second.answer({ ok: true });
  // Resolves only when nothing is left to store, so the test would time out if a write were
  // forgotten.
  await whenChangesAreStored();
});

test("a reading never takes back what was chosen since it began, saved or not", async () => {
  signIn("ann");
  // Left unanswered until the change below is saved, so its row is older than what the user chose.
  const reading = await next();
  keeper.updateUserSettings({ selected_model: "openai/gpt-6-luna", agent_can_download_instruments: true });
  (await next()).answer({ ok: true });
  reading.answer(row({ selected_model: "old", agent_effort_level: "high", byok_google_enabled: true }));
  await vi.waitFor(() => expect(isLoaded()).toBe(true));
  // The late row's effort "high" is dropped along with its old model, while the Google flag, which
  // nobody touched, is taken from it.
  expect(settings()).toMatchObject({
    selected_model: "openai/gpt-6-luna",
    agent_effort_level: null,
    agent_can_download_instruments: true,
    byok_google_enabled: true,
  });
});

test("a reading that fails is tried again until it succeeds, and told once", async () => {
  // Only these two are faked, so the network goes on in real time.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    signIn("ann");
    for (let failures = 0; failures < 2; failures++) {
      (await next()).answer({ error: "no", code: "NO" }, 503);
      // Steps a second at a time until the retry arrives, so the test doesn't depend on the exact
      // delay.
      while (asked.length === 0) await vi.advanceTimersByTimeAsync(1000);
    }
    (await next()).answer(row({ byok_google_enabled: true }));
    await vi.waitFor(() => expect(isLoaded()).toBe(true));
    expect(settings().byok_google_enabled).toBe(true);
    // Two readings failed, with one message between them.
    expect(console.error).toHaveBeenCalledOnce();
  } finally {
    // In `finally`, so a failed expectation doesn't leave fake timers to the tests after it.
    vi.useRealTimers();
  }
});

test("a failed write shows the last saved values, says so and reads them again", async () => {
  await signInAs("ann", { byok_openai_enabled: true });
  keeper.updateUserSettings({ agent_can_download_instruments: true, byok_openai_enabled: false });
  const write = await next();
  // Made while the first write is open, so it waits as a change of its own and outlives that
  // write's failure.
  keeper.updateUserSettings({ byok_openai_enabled: false });
  write.answer({ error: "no", code: "NO" }, 400);
  await vi.waitFor(() => expect(notify).toHaveBeenCalled());
  expect(notify.mock.calls).toEqual([["error", "Couldn't save your settings. Showing the last saved values."]]);
  // The newer value of the other one still waits to be saved.
  expect(settings()).toMatchObject({ agent_can_download_instruments: false, byok_openai_enabled: false });
  // The new reading and the waiting write may arrive in either order, so neither the check nor the
  // answers rely on it.
  const rest = [await next(), await next()];
  expect(rest.map(({ what }) => what)).toEqual(expect.arrayContaining(["GET", { byok_openai_enabled: false }]));
  for (const { what, answer } of rest) answer(what === "GET" ? row({}) : { ok: true });
});

test("nothing of one user reaches the next", async () => {
  // The repeated model is kept once.
  await signInAs("ann", { default_models: ["openai/gpt-6-luna", "openai/gpt-6-luna"] });
  expect(settings().default_models).toEqual(["openai/gpt-6-luna"]);
  keeper.updateUserSettings({ byok_google_enabled: true });
  // Waits behind the open write, so signing out has to throw it away unsent.
  keeper.updateUserSettings({ byok_openai_enabled: true });
  const write = await next();
  signIn(null);
  expect(settings()).toMatchObject({ byok_google_enabled: false, default_models: null });
  expect(isLoaded()).toBe(false);

  signIn("bob");
  // Ann's write fails only after Bob has signed in, and this must neither warn him nor change his
  // settings.
  write.answer({ error: "no", code: "NO" }, 400);
  const reading = await next();
  reading.answer(row({ agent_can_download_instruments: true }));
  await vi.waitFor(() => expect(settings().agent_can_download_instruments).toBe(true));
  // Nothing else was sent, so Ann's waiting change was dropped, and her failed write set off no
  // further reading.
  expect([asked, notify.mock.calls]).toEqual([[], []]);
});

test("forgotten answers are asked for again", () => {
  const answers = {
    "ravo.historical-message-edit.action": "keep",
    "ravo:skip-instrument-download-confirm": "true",
    "ravo:skip-instrument-source-reset-confirm": "true",
  };
  // These answers live in the browser's storage, while others are machine preferences; the reset
  // has to reach both.
  for (const [key, answer] of Object.entries(answers)) localStorage.setItem(key, answer);
  keeper.resetWarnings();
  expect(Object.keys(answers).map((key) => localStorage.getItem(key))).toEqual([null, null, null]);
  // The stored keys are removed, but the preferences are written back to values that ask again.
  expect(machine.set).toHaveBeenCalledWith({
    suppress_force_revert_warning: false,
    midi_import_destination: "ask",
    midi_import_split: "ask",
  });
});
