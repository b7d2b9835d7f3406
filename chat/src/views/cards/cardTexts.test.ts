/*
 * Pins down the exact wording that tool calls get in the chat. Calls are built as plain objects
 * and go straight to the functions that describe them; just the retired tools are rendered, to
 * static markup. The two tables cover current and retired tools, and the tests between and after
 * them cover names looked up by id, measured sound and export notices. An expected string here is
 * the specification: a change of wording has to be made in both places.
 */
import {
  getToolDefinition,
  isInspectAudioResultData,
  type RetiredToolName,
  type ToolName,
} from "@corvane/agent-contracts";
import {
  attachmentResult,
  clipResult,
  mixResult,
  mixTrack,
  trackResult,
} from "@corvane/agent-contracts/audioEvidence/testing/evidence.ts";
import { exportFileNotice } from "@corvane/editors/media/export";
import { testLane } from "@corvane/project-ops/testing/lane.ts";
import { testClip, testTrack } from "@corvane/project-ops/testing/project.ts";
import { createElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import { describeAudioEvidence } from "./audio/describeAudioEvidence.ts";
import { changedEntityName } from "./changedEntityName.ts";
import { describeInspectResult } from "./describeInspectResult.ts";
import { describeMutationResult } from "./describeMutationResult.ts";
import { describeTransportResult } from "./describeTransportResult.ts";
import { describeMediaResult } from "./media/describeMediaResult.ts";
import { RetiredReadToolLine } from "./RetiredReadToolLine.tsx";
import { getToolCallCardEntry } from "./toolCallCardRegistry.ts";
import type { ToolCallResult } from "./toolCardOutcome.ts";

/**
 * Data sits inside the output envelope; `more` adds its neighbours, such as warnings, affected or
 * revert, and not fields of the data.
 */
const success = (data?: unknown, more: object = {}): ToolCallResult => ({
  state: "output-available",
  output: { status: "success", data, ...more },
});

/**
 * Picks the describer by the kind of card in the tool's definition. Each custom card goes to the
 * transport describer, so a custom tool other than set_transport would get the wrong text here.
 * For the rest, the registry entry is spread last and wins over the label and progress.
 */
function outcomeOf(tool: ToolName, call: ToolCallResult) {
  const { card } = getToolDefinition(tool)!;
  if (card.kind === "hidden") throw new Error(`${tool} has no card`);
  const { label, progress } = card;
  if (card.kind === "mutation") return describeMutationResult({ tool, label, progress, summary: card.summary }, call);
  if (card.kind === "custom") return describeTransportResult(call);
  return describeInspectResult({ tool, label, progress, ...getToolCallCardEntry(tool) }, call);
}

/**
 * Loading and line outcomes are prefixed with their kind, so a row also proves which of them it
 * got. The pieces of a success are joined without a separator, because the warning and revert
 * texts bring their own " · ".
 */
function lineOf(tool: ToolName, call: ToolCallResult): string {
  const outcome = outcomeOf(tool, call);
  if (outcome.kind !== "success") return `${outcome.kind}: ${outcome.text}`;
  return `${outcome.summary}${outcome.warningText ?? ""}${outcome.revertText ?? ""}`;
}

/**
 * Without a displayName the id stands in: the table expects "2 tracks (Bass, b)" for tracks a and
 * b.
 */
const track = (id: string, displayName?: string) => ({ kind: "track", id, displayName });

// Rows run from unfinished and failed calls to successes. Some pairs show a boundary: missing data
// reads "no data" for tracks, but an empty object is "unavailable" for audio. Four affected tracks
// give just "4 tracks", while two are named. A duration of 125.39 must read 2:05.3, cut and not
// rounded.
test.each<[ToolName, ToolCallResult, string]>([
  ["inspect_tracks", { state: "input-available" }, "loading: Inspecting tracks"],
  ["inspect_tracks", { state: "output-available", output: "?" }, "line: Inspect tracks: unavailable"],
  ["inspect_project", { state: "output-error", errorText: "Cancelled" }, "line: Couldn't inspect the project"],
  ["edit_tracks", { state: "output-available", output: { status: "canceled" } }, "line: Canceled"],
  ["inspect_tracks", success({ tracks: [{}] }), "1 track"],
  ["inspect_tracks", success(), "no data"],
  ["inspect_audio", success({}), "line: Inspect audio: unavailable"],
  [
    "inspect_project",
    success({ arrangement: { trackCount: 2 }, sync: { projectRevision: 7 } }),
    "2 tracks, 0 clips, rev 7",
  ],
  ["inspect_clip", success({ trackName: "Bass", clipName: "A", ravoscript: "" }), "clip Bass/A (ravoscript)"],
  ["inspect_export_readiness", success({ ready: false, blockers: [1, 2] }), "not ready (2 blockers)"],
  [
    "read_attachment",
    success({ kind: "audio", fileName: "a.wav", durationSeconds: 125.39, sampleRate: 44100, channels: 2 }),
    "a.wav · 2:05.3 · 44.1 kHz stereo",
  ],
  [
    "read_attachment",
    success({
      kind: "midi",
      fileName: "a.mid",
      parts: [{ index: 2, name: "Piano" }],
      lengthBars: 20,
      selection: { part: 2, bars: { start: 5, end: 12 } },
      truncated: { throughBar: 9 },
    }),
    "a.mid · Piano · bars 5–12 · truncated at bar 9",
  ],
  [
    "edit_tracks",
    success({ locallyApplied: false, clientOpId: "op-1" }, { warnings: [1, 2], revert: { supported: true } }),
    "queued (op-1) · 2 warnings · revertable",
  ],
  ["edit_tracks", success({}, { affected: ["a", "b", "c", "d"].map((id) => track(id)) }), "4 tracks"],
  [
    "edit_tracks",
    success({ resultingRevision: 9 }, { affected: [track("a", "Bass"), track("b")], changes: [1] }),
    "2 tracks (Bass, b), 1 change, rev 9",
  ],
  [
    "edit_automation",
    success({ trackName: "Bass" }, { affected: [{ kind: "automationLane", id: "x" }] }),
    "1 lane (x)",
  ],
  ["transform_midi", success({ musicalSummary: " Up a third ", trackName: "Bass" }), "Up a third"],
  ["edit_project", success({ clientOpId: "op-2" }), "committed (op-2)"],
  [
    "set_transport",
    success({ requestedAction: "play", transport: { isPlaying: true, playbackReadiness: "ready" } }),
    "ok · play → playing, ready",
  ],
  // The command was accepted, and nothing plays.
  [
    "set_transport",
    success({ requestedAction: "play", transport: { error: { code: "ENGINE_WARMING", message: "Not yet" } } }),
    "line: Couldn't control playback",
  ],
])("%s %o reads %s", (tool, call, expected) => expect(lineOf(tool, call)).toBe(expected));

test("what a change says only by its id is called by its name", () => {
  // One lane belongs to a track and one to the master, as their names are made differently:
  // "Bass/Volume" against "Master Gain".
  const lane = testLane("l1", { kind: "track", trackId: "t1", param: "volume" }, 0);
  const master = testLane("l2", { kind: "master", param: "gain" }, 0);
  const clip = { ...testClip(1), id: "c1", name: "Verse" };
  const tracks = new Map([["t1", { ...testTrack(1), id: "t1", name: "Bass" }]]);
  const view = {
    tracks,
    clips: new Map([["c1", clip]]),
    automationLanes: new Map([lane, master].map((each) => [each.id, each])),
  };
  // Builds a call whose affected entries carry no displayName, so that any name in the summary
  // must come from the lookup in the view.
  const summaryOf = (summary: "lanes" | undefined, ...affected: [string, string][]) => {
    const call = success({}, { affected: affected.map(([kind, id]) => ({ kind, id })) });
    const presentation = { tool: "edit_automation", label: "Edit", progress: "Editing", summary };
    return describeMutationResult(presentation, call, (id) => changedEntityName(view, id));
  };
  expect(summaryOf(undefined, ["track", "t1"])).toMatchObject({ summary: "1 track (Bass)" });
  // Both clips are counted, but the one missing from the view is left out of the brackets.
  expect(summaryOf(undefined, ["clip", "c1"], ["clip", "gone"])).toMatchObject({ summary: "2 clips (Verse)" });
  expect(summaryOf("lanes", ["automationLane", "l1"])).toMatchObject({ summary: "1 lane (Bass/Volume)" });
  expect(summaryOf("lanes", ["automationLane", "l2"])).toMatchObject({ summary: "1 lane (Master Gain)" });
  // With no name found at all the brackets go too; the bare id is not shown once a lookup is
  // given.
  expect(summaryOf("lanes", ["automationLane", "gone"])).toMatchObject({ summary: "1 lane" });
});

// Retired tools must still read well in stored chats. The error row keeps just the first sentence:
// "Gone. Please retry." ends as "Gone."
test.each<[RetiredToolName, ToolCallResult, string]>([
  ["read_track", { state: "input-streaming" }, "Preparing to read track"],
  ["read_arrangement", success({ tracks: [1], clips: [] }), "Read arrangement: 1 tracks, 0 clips"],
  ["read_clip", success({ clip: { clipId: "c1", trackName: "Bass" } }), "Read clip: c1 on Bass"],
  ["read_clip", { state: "output-available", output: { error: "Gone. Please retry." } }, "Couldn't read clip: Gone."],
  ["read_track", { state: "output-error" }, "Couldn't read track"],
])("%s of an old chat: %o reads %s", (toolName, call, expected) => {
  const markup = renderToStaticMarkup(createElement(RetiredReadToolLine, { toolName, call: { callId: "1", ...call } }));
  // Tags are stripped and the escaped apostrophe is put back, so that rows can hold plain text.
  // The string replace handles one apostrophe, and no expected text has more.
  expect(markup.replace(/<[^>]*>/g, "").replace("&#x27;", "'")).toBe(expected);
});

test("measured sound is told in the order of its path", () => {
  const texts = [clipResult(), attachmentResult(), trackResult(), mixResult([mixTrack("Drums")])].map((result) => {
    // The fixtures must pass the same guard that real results meet, or the wording would be tested
    // on impossible data.
    expect(isInspectAudioResultData(result)).toBe(true);
    return describeAudioEvidence(result);
  });
  expect(texts.map(({ target, range }) => `${target}: ${range}`)).toEqual([
    "Clip Drums / Loop: Beats 0.00–4.00 · 0.00–2.00 s",
    "Attachment song.wav: File 2000.00–2600.00 s",
    "Track Drums: Beats 0.00–4.00 · 0.00–2.00 s",
    "Mix: Beats 0.00–4.00 · 0.00–2.00 s",
  ]);
  const [clip, , onTrack, mix] = texts as Required<typeof texts>;
  expect(clip!.measurements[1]).toBe(
    "Content: momentary max -14.00 LUFS, short-term max unavailable LUFS, LRA 4.00 LU, PLR 12.00 LU",
  );
  // Each full signal takes three lines, then fader and delta take one each. That makes eight,
  // which is why the delta is found at index 7 below.
  expect(onTrack!.measurements.map((line) => line.split(":")[0])).toEqual([
    ...["Pre-FX", "Pre-FX", "Pre-FX", "Post-FX", "Post-FX", "Post-FX", "Post-fader", "FX delta"],
  ]);
  expect(onTrack!.measurements[7]).toBe(
    "FX delta: peak -1.00 dB, true peak unavailable dB, RMS 2.00 dB, crest -3.00 dB, loudness 1.00 LU, activity -10.0 points, clipped samples -4",
  );
  // The master fills indexes 0 to 2, so the first track of the mix is at 3.
  expect(mix!.measurements[3]).toMatch(
    /^Track Drums: peak .* width unavailable · bands sub -30.0 dB, .*air unavailable dB$/,
  );
});

test("an export tells of clipping, of a cut tail and of silence", () => {
  const clipped = { fileName: "a.wav", byteLength: 1, levels: { peakDbfs: 1.24, clippedSamples: 1200 } };
  const cut = { fileName: "b.wav", byteLength: 1, levels: { peakDbfs: -3, clippedSamples: 0 }, tailWasCut: true };
  // The empty third entry names no file and must not be counted: the text says "1 of 2 files".
  const data = { action: "export_stems", export: { destination: { displayName: "Stems" }, files: [clipped, cut, {}] } };
  expect(describeMediaResult({ status: "success", data })).toEqual({
    summary: "Export stems complete · clipped · tail cut",
    details:
      "Export stems · ok · Stems · 2 files · Clipping in 1 of 2 files: a.wav. Effect tails were still ringing at the 60 second limit in 1 of 2 files: b.wav.",
  });
  // With a single file the notice says "It" and gives figures: a peak of 1.24 is shown as +1.2.
  expect(exportFileNotice([clipped])?.detail).toBe("It clipped: peaks reach +1.2 dB (1,200 samples).");
  // A peak above 0 dB without clipped samples is milder: information on later playback, not a
  // report of clipping.
  expect(exportFileNotice([{ fileName: "c", levels: { peakDbfs: 0.5, clippedSamples: 0 } }])).toEqual({
    type: "info",
    detail: "Peaks reach +0.5 dB, so it may clip when played back.",
  });
  expect(exportFileNotice([])).toBeUndefined();

  const silent = { fileName: "d.wav", byteLength: 1, isSilent: true } as const;
  expect(exportFileNotice([silent])).toEqual({
    type: "warn",
    detail: "It is silent: look at what is muted, soloed or turned down.",
  });
  // Only d.wav is marked silent, so e.wav adds to the total of 2 but not to the silent count.
  const stems = { action: "export_stems", export: { files: [silent, { fileName: "e.wav", byteLength: 1 }] } };
  expect(describeMediaResult({ status: "success", data: stems })).toEqual({
    summary: "Export stems complete · silent",
    details: "Export stems · ok · 2 files · Silence in 1 of 2 files: d.wav.",
  });
});
