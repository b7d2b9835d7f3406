/*
 * Runs the library's real modules together: naming and resolving instruments, the browser's lists
 * and selection, and the user's presets. Only the outermost edges are replaced, namely fetch for
 * the catalogue and the corvaneDesktop global for stored presets, so an expectation covers the
 * whole path between them and the returned value. The stubs are set before each test and taken
 * away after it. The user's preset library is module state that these tests share, so a test has
 * to queue the answer to a list read before it calls what triggers that read.
 */
import type { UserPresetEnvelope } from "@corvane/sound-catalog";
import { DEFAULT_SYNTH_PATCH, SAMPLE_TOO_LARGE_MESSAGE } from "@corvane/sound-catalog";
import { afterEach, beforeEach, describe, expect, it, test, vi } from "vitest";
import { canAuditionOption } from "./audition/auditionRules.ts";
import {
  BASIC_SYNTH_OPTIONS,
  groupByDeviceKind,
  groupByFamily,
  toInstrumentOption,
} from "./catalog/instrumentOptions.ts";
import { keepInstrumentNames } from "./catalog/knownNames.ts";
import { formatPresetLabel, isPresetAllowed } from "./resolve/presetNames.ts";
import { listInstrumentPresets, resolveInstrumentPreset } from "./resolve/resolveInstrumentPreset.ts";
import { unknownInstrumentMessage } from "./resolve/suggestPresets.ts";
import { browserView, findActiveOption } from "./selector/browserPlace.ts";
import { goneWithSoundText } from "./selector/goneWithSound.ts";
import { orderSynthOptions, stepOptionIndex } from "./selector/optionLists.ts";
import {
  instrumentOptionElementId,
  reconcilePendingSelection,
  type SelectionOwner,
  selectedInstrumentLabel,
} from "./selector/shownSelection.ts";
import { applyUserPresetToTrack } from "./userPresets/applyUserPresetToTrack.ts";
import { overwriteUserPreset, renameUserPreset, saveUserPreset } from "./userPresets/userPresetClient.ts";
import {
  readUserPresetLibrary,
  refreshUserPresetLibrary,
  subscribeUserPresetLibrary,
} from "./userPresets/userPresetLibrary.ts";
import { userPresetLineage } from "./userPresets/userPresetSaving.ts";
import { userPresetOption, userPresetOptions } from "./userPresets/useUserPresetLibrary.ts";

/**
 * Relies on the order of the catalogue: the plain sound stands first and a factory preset second.
 * Several expectations below need exactly these two kinds.
 */
const [INIT, BASS] = BASIC_SYNTH_OPTIONS;
/**
 * Takes one digit only, since the last group has eleven zeros and needs twelve characters to keep
 * the form of a UUID.
 */
const presetId = (number: number) => `00000000-0000-4000-8000-00000000000${number}`;

/**
 * The given fields are spread last and so replace the defaults. Without a name, number 3 becomes
 * "Mine 3", which keeps presets with different numbers from sharing a name.
 */
const envelope = (number: number, fields: Partial<UserPresetEnvelope> = {}): UserPresetEnvelope => ({
  id: presetId(number),
  revision: "1",
  deviceKind: "synth",
  schemaVersion: 1,
  name: `Mine ${number}`,
  createdAt: "2026-01-01T00:00:00.000Z",
  updatedAt: "2026-01-01T00:00:00.000Z",
  payload: { patch: DEFAULT_SYNTH_PATCH },
  ...fields,
});

it("says when presets of the same name were saved", () => {
  // Built from local time, with months counted from 0, so that 5 is June. The expected text is
  // local too, and thus holds in every time zone.
  const updatedAt = new Date(2026, 5, 3, 14, 2).toISOString();
  const options = userPresetOptions([
    envelope(1, { name: "Bass", updatedAt }),
    envelope(2, { name: "Bass" }),
    envelope(3),
  ]);
  // The second time is left open because its fixed UTC moment reads differently in each time zone.
  // "Mine 3" shares its name with no other preset and gets no time.
  expect(options.map(({ savedAt }) => savedAt)).toEqual(["Jun 3, 2:02:00 PM", expect.any(String), undefined]);
});

it("names an instrument while the catalogue is still being read", () => {
  keepInstrumentNames([{ id: "Tr808", displayName: "Analog Kit" }]);
  // With no options to look in, the label can only come from the names kept before. An id without
  // a kept name is shown as it is.
  const labels = ["Tr808:default", "Unknown:default"].map((selectedId) =>
    selectedInstrumentLabel({ selectedId, options: [] }),
  );
  expect(labels).toEqual(["Analog Kit", "Unknown:default"]);
});

describe("what a name means", () => {
  beforeEach(() => {
    // The double space and the trailing "default" are there on purpose: names have to match after
    // both have been evened out.
    const instruments = [
      { id: "Piano", displayName: "Warm Piano", samples: [] },
      { id: "WarmRhodes", displayName: "Warm  Rhodes default", samples: [] },
      { id: "Strings", displayName: "String Section", samples: [] },
    ];
    // Makes a new Response for each call, because a body can be read only once.
    vi.stubGlobal("fetch", async () => Response.json({ version: 1, instruments }));
  });
  afterEach(() => vi.unstubAllGlobals());

  // The rows follow the order in which the resolver tries things. An empty request stands for
  // "Sine Wave" and "warm bass" is found among the synthesizer's names. "kazoo" fits nothing, so
  // it only gets the form of an id, "kazoo:default".
  it.each([
    ["", "Sine Wave", "synthetic"],
    [BASS.id, BASS.id, "synthetic"],
    ["Piano:default", "Piano:default", "preset-id"],
    [" warm   PIANO ", "Piano:default", "name"],
    ["strings", "Strings:default", "name"],
    ["Rhodes", "WarmRhodes:default", "name"],
    ["warm bass", "ravo.synth.factory.bass.02", "name"],
    ["kazoo", "kazoo:default", "fallback"],
  ])("finds %j", async (request, id, matchedBy) => {
    expect(await resolveInstrumentPreset(request)).toMatchObject({ presetId: id, matchedBy });
  });

  it("keeps to what is installed, and says what comes closest", async () => {
    // Written in lower case, unlike the manifest's "Strings", since the restriction is compared
    // without regard to case.
    const allowedPresetIds = ["strings:default", "Sine Wave"];
    const { matchedBy, suggestions } = await resolveInstrumentPreset("warm piano", { allowedPresetIds });
    // Neither name shares a word with "warm piano", so both start at 100 and the length decides:
    // 14 letters against 10 give 100.04, 4 against 10 give 100.06.
    expect([matchedBy, suggestions]).toEqual(["fallback", ["String Section", "Init"]]);
    // A forbidden synthesizer id is answered from the allowed ids themselves, which is why the
    // suggestion reads "Sine Wave" here and not "Init".
    expect(await resolveInstrumentPreset(BASS.id, { allowedPresetIds })).toMatchObject({
      matchedBy: "fallback",
      suggestions: ["Sine Wave"],
    });
    const names = (await listInstrumentPresets({ allowedPresetIds })).map(({ presetName }) => presetName);
    expect(names).toEqual(["Init", "String Section"]);
    // The blank suggestion is dropped before the names are joined, so it leaves no empty place
    // between the commas.
    expect(unknownInstrumentMessage("warm pianos", ["Warm Piano", " ", "Piano"])).toBe(
      "Unknown instrument: warm pianos. Try one of: Warm Piano, Piano. Please retry.",
    );
  });

  it("takes variants of a name for the same", () => {
    // The word "default" goes only after a colon or white space. Standing alone it is the whole
    // name and stays.
    expect(["Grand Piano Default", "grandpiano:DEFAULT", "default"].map(formatPresetLabel)).toEqual([
      "Grand Piano",
      "grandpiano",
      "default",
    ]);
    // "Piano:bright" passes because allowing an instrument's default variant allows its other
    // variants as well.
    expect(["piano", "Piano:bright", "Strings"].map((id) => isPresetAllowed(id, ["Piano:default"]))).toEqual([
      true,
      true,
      false,
    ]);
  });
});

describe("the lists of the browser", () => {
  const install = { displayName: "", category: "misc", installedAt: null, sampleCount: 1 } as const;
  const row = (id: string, category?: string) =>
    ({ id, displayName: id, category, deviceKind: "sampler", sampleCount: 1 }) as const;
  // Viola comes before Cello so that sorting shows, and "harps" is a category without a family of
  // its own, so Kora has to land in misc.
  const library = [
    row("Viola", "strings"),
    row("Kora", "harps"),
    row("Cello", "strings"),
    row("Kit", "percussion"),
  ].map((each) => toInstrumentOption(each, null, false));

  it("sorts the library's instruments by device and family", () => {
    const families = groupByFamily(library);
    expect([families.strings, families.misc].map((list) => list.map(({ id }) => id))).toEqual([
      ["Cello:default", "Viola:default"],
      ["Kora:default"],
    ]);
    expect(groupByDeviceKind(library).drums.map(({ id }) => id)).toEqual(["Kit:default"]);
  });

  it.each([
    ["installing", true, false],
    ["installed", false, true],
    ["failed", true, true],
  ] as const)("offers what fits an instrument that is %s", (status, canDownload, canRemoveDownload) => {
    const record = { ...install, instrumentId: "Kora", source: "downloaded", status, downloadProgress: 40 } as const;
    // The argument is the id of the instrument that is being installed at the moment, or null when
    // there is none.
    const option = (installing: string | null) =>
      toInstrumentOption({ ...row("Kora"), install: record }, installing, false);
    expect(option(null)).toMatchObject({ canDownload, canRemoveDownload });
    expect(option(null).downloadProgress).toBe(status === "installing" ? 40 : undefined);
    // The running installation outweighs the record: even with the status "installed", removal
    // isn't offered while Kora is being installed.
    expect(option("Kora")).toMatchObject({ canDownload: true, canRemoveDownload: false });
  });

  it("lets everything be heard that has a sound of its own", () => {
    const user = userPresetOption(envelope(1));
    // The second argument answers false for whatever it is asked. The factory and the user's
    // preset can be heard all the same, the library's instrument can't.
    const heard = [INIT, BASS, user, library[0]].map((option) => canAuditionOption(option, () => false));
    expect(heard).toEqual([false, true, true, false]);
  });

  it("shows a category, the user's own, or all that match a query", () => {
    const synth = [...BASIC_SYNTH_OPTIONS, userPresetOption(envelope(1, { name: "Deep bass", category: "bass" }))];
    // The arguments are the query, the category and whether only the user's own presets are
    // wanted. A category left out counts as null.
    const names = (...args: [string, ("bass" | null)?, boolean?]) =>
      orderSynthOptions(synth, args[0], args[1] ?? null, args[2]).map(({ label }) => label);
    expect(names("", "bass")).toEqual(["Deep bass", "Sub Bass", expect.any(String)]);
    expect(names("", "bass", true)).toEqual(["Deep bass"]);
    // The count includes the user's one preset, so it has to change with the number of basic
    // sounds.
    expect(names("")).toHaveLength(14);
    expect(names("").slice(0, 3)).toEqual(["Init", "Deep bass", "Sub Bass"]);
    // A query searches everything: the category and the limit to the user's own presets no longer
    // count.
    expect(names("bass", "bass", true)).toEqual(names("bass"));

    // No instrument in this library belongs to the guitar family, so the view has to show another
    // one, the strings. The order runs on through the families that follow, which is why Kora is
    // in it.
    const place = { tab: "sampler", family: "guitar", synthCategory: "bass", isUserList: false } as const;
    const view = browserView({ synth, sampler: groupByFamily(library), drums: [] }, place, "");
    expect([view.shown, view.order].map((list) => list.map(({ label }) => label))).toEqual([
      ["Cello", "Viola"],
      ["Cello", "Viola", "Kora"],
    ]);
  });

  it("goes round and round, and keeps to the row that the user went to", () => {
    // An index of -1 means that no row is active yet: going back starts at the last row, 2, and
    // going on starts at 0. From the last row, the next is 0 again.
    expect([stepOptionIndex(3, -1, "previous"), stepOptionIndex(3, 2, "next"), stepOptionIndex(3, -1, "next")]).toEqual(
      [2, 0, 0],
    );
    const [first, second, third] = library;
    const now = { query: "", selectedId: second.id };
    // The remembered row counts only while query and selection are what they were when the user
    // went there. After a change the selected row is active, and without one in the list, the
    // first.
    expect(findActiveOption(library, { ...now, id: third.id }, now)).toBe(third);
    expect(findActiveOption(library, { ...now, id: third.id }, { ...now, query: "o" })).toBe(second);
    expect(findActiveOption(library, null, { query: "", selectedId: "none" })).toBe(first);
    // A run of characters that don't fit becomes a single hyphen, so " ♯ " gives one and not
    // three. A name with nothing usable still needs an id.
    expect(["Sine Wave", "a ♯ b", "♯"].map(instrumentOptionElementId)).toEqual([
      "instrument-option-Sine-Wave",
      "instrument-option-a-b",
      "instrument-option-unknown",
    ]);
  });

  it("shows a chosen sound no longer than it is on its way", () => {
    const owner = { trackId: "a", ownerId: "Old", selectionEpoch: 0, forcedPresetId: null };
    // "New" has been chosen while the track still has "Old". Each case changes only part of the
    // owner to show which change ends the waiting.
    const pendingAfter = (change: Partial<SelectionOwner>) =>
      reconcilePendingSelection("New", owner, { ...owner, ...change });
    // Another id on the way doesn't end it. Arrival does, and so does a different track.
    expect(pendingAfter({ ownerId: "Between" })).toBe("New");
    expect(pendingAfter({ ownerId: "New" })).toBeNull();
    expect(pendingAfter({ trackId: "b" })).toBeNull();
    // A new epoch replaces the pending choice with the forced preset, unless the track already has
    // that one and there is nothing to wait for.
    expect(pendingAfter({ selectionEpoch: 1, forcedPresetId: "Init" })).toBe("Init");
    expect(pendingAfter({ selectionEpoch: 1, forcedPresetId: "Old" })).toBeNull();
  });
});

describe("the user's presets", () => {
  const bridge = {
    list: vi.fn(),
    get: vi.fn(),
    save: vi.fn(),
    rename: vi.fn(),
    overwrite: vi.fn(),
    materializeForProject: vi.fn(),
  };
  beforeEach(() => {
    // Also drops answers queued for one call that a test didn't use up, which would otherwise
    // reach the next test.
    vi.resetAllMocks();
    vi.stubGlobal("corvaneDesktop", { userPresets: bridge });
  });
  afterEach(() => vi.unstubAllGlobals());
  const names = () => readUserPresetLibrary().envelopes.map(({ name }) => name);
  // Answers one read only. A second read in the same test needs a list of its own.
  const lists = (...envelopes: UserPresetEnvelope[]) =>
    bridge.list.mockResolvedValueOnce({ ok: true, value: envelopes });
  const notFound = { ok: false, code: "NOT_FOUND", message: "Unknown user preset" };

  it("shows at once what anybody changes, and what somebody finds gone", async () => {
    // The reply still carries the name "Mine 1", so "Renamed" can only come from the list that is
    // read again after the change.
    bridge.rename.mockResolvedValue({ ok: true, value: envelope(1) });
    lists(envelope(1, { name: "Renamed" }));
    await renameUserPreset(presetId(1), "Renamed");
    expect(names()).toEqual(["Renamed"]);

    const listener = vi.fn();
    const unsubscribe = subscribeUserPresetLibrary(listener);
    // An equal list in new objects must not wake the listeners, so the comparison has to go by
    // content and not by identity.
    lists(envelope(1, { name: "Renamed" }));
    await refreshUserPresetLibrary();
    expect(listener).not.toHaveBeenCalled();
    unsubscribe();

    // The failure is handed on unchanged, but it also shows that the list is out of date, so the
    // list is read again and comes back empty.
    bridge.overwrite.mockResolvedValue(notFound);
    lists();
    expect(await overwriteUserPreset(presetId(1), { name: "Renamed", patch: {} })).toEqual(notFound);
    expect(names()).toEqual([]);
  });

  it("takes the newest list, whichever comes last", async () => {
    const late = Promise.withResolvers<unknown>();
    bridge.list.mockReturnValueOnce(late.promise);
    // Deliberately not awaited: this read has to be still open when the second starts and ends.
    // Its answer then arrives last and must be dropped, or preset 1 would replace preset 2.
    const older = refreshUserPresetLibrary();
    lists(envelope(2));
    await refreshUserPresetLibrary();
    late.resolve({ ok: true, value: [envelope(1)] });
    await older;
    expect(names()).toEqual(["Mine 2"]);
  });

  it("reports a saved preset as saved, although the list can't be read", async () => {
    vi.spyOn(console, "error").mockReturnValue();
    bridge.save.mockResolvedValue({ ok: true, value: envelope(3) });
    // The call itself rejects here, unlike an answer with ok false. Saving has succeeded by then,
    // so this must not turn the result into a failure.
    bridge.list.mockRejectedValueOnce(new Error("gone"));
    expect(await saveUserPreset({ name: "Mine 3", patch: {} })).toMatchObject({ ok: true });
  });

  it("says in words for people that a sample is too large", async () => {
    bridge.save.mockResolvedValue({ ok: false, code: "INVALID_PATCH", message: SAMPLE_TOO_LARGE_MESSAGE });
    // The code stays as the bridge gave it, and only the message is put into other words.
    const message = expect.stringMatching(/^This sound's sample is too large .* 2 MB/);
    expect(await saveUserPreset({ name: "Mine 3", patch: {} })).toMatchObject({ code: "INVALID_PATCH", message });
  });

  it("gives a track no sample that only the library has", async () => {
    // Works on a deep copy, since the default patch is shared and is compared against further
    // down.
    const embedded = structuredClone(DEFAULT_SYNTH_PATCH) as never as { oscA: { source: unknown } };
    const sampleRef = { kind: "embedded", contentHash: "a".repeat(64), byteLength: 4, mediaType: "audio/wav" };
    embedded.oscA.source = { mode: "sample", sampleRef, rootMidiNote: 60 };
    bridge.get.mockResolvedValue({ ok: true, value: envelope(1, { payload: { patch: embedded as never } }) });
    expect(await applyUserPresetToTrack(presetId(1))).toMatchObject({ ok: false, code: "EMBEDDED_REF_ON_TRACK" });
    // With "project", the patch that the bridge returns here is the one that reaches the track,
    // not the one with the embedded sample.
    bridge.materializeForProject.mockResolvedValue({ ok: true, value: DEFAULT_SYNTH_PATCH });
    expect(await applyUserPresetToTrack(presetId(1), "project")).toMatchObject({
      ok: true,
      value: {
        presetId: presetId(1),
        deviceKind: "synth",
        instrumentSource: { synthPatch: DEFAULT_SYNTH_PATCH, synthVoice: null },
      },
    });
  });

  it("says so where there are none", async () => {
    // Without the bridge a refresh doesn't throw. It empties the list and leaves the reason in the
    // error.
    vi.stubGlobal("corvaneDesktop", undefined);
    await refreshUserPresetLibrary();
    expect(readUserPresetLibrary()).toEqual({ envelopes: [], error: "User presets require the desktop app." });
  });
});

test("what goes with a track's former sound is named", () => {
  // The text is made from the difference between the counts before and after: 3 lanes before and 1
  // after make "2 controls". A part that lost nothing isn't mentioned.
  const none = { samples: 0, automationLanes: 0 };
  expect(goneWithSoundText({ samples: 2, automationLanes: 1 }, none)).toBe(
    "With the former sound went your 2 samples and the automation of one control. Undo brings it back.",
  );
  expect(goneWithSoundText({ samples: 0, automationLanes: 3 }, { samples: 0, automationLanes: 1 })).toBe(
    "With the former sound went the automation of 2 controls. Undo brings it back.",
  );
  expect(goneWithSoundText(none, none)).toBeNull();
  // The track has been deleted meanwhile.
  expect(goneWithSoundText({ samples: 2, automationLanes: 1 }, null)).toBeNull();
});

test("a saved sound remembers what it was made from", () => {
  const made = envelope(1, { lineage: { factoryPresetId: BASS.id } });
  // A copy of a copy keeps the factory preset at its root and adds the user preset that it was
  // made from directly.
  expect(userPresetLineage(made.id, made)).toEqual({ factoryPresetId: BASS.id, copiedFromUserPresetId: made.id });
  expect(userPresetLineage(BASS.id)).toEqual({ factoryPresetId: BASS.id });
  expect(userPresetLineage("Sine Wave")).toBeUndefined();
});
