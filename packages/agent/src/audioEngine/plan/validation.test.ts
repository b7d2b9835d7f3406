/*
 * Checks which plans validation accepts and the exact message with which it refuses the others.
 * Most cases start from one valid plan, break or stretch a single spot through `changed`, and run
 * the result through the checks. Where a case breaks two rules at once, its message also fixes
 * which rule is tested first. The limits on total events and on the size of the text need far
 * larger input and have tests of their own.
 */
import { describe, expect, it } from "vitest";
import { playbackPlanRestartRegression, playbackPlanSimpleSynthClip } from "./fixtures.ts";
import type { PlaybackPlan, PlaybackPlanEvent } from "./playbackPlan.ts";
import {
  tryValidatePlaybackPlan,
  validatePlaybackPlan,
  validatePlaybackPlanContent,
  validatePlaybackPlanPayloadSize,
} from "./validation.ts";

// biome-ignore lint/suspicious/noExplicitAny: the tests break the plan's types on purpose
type Loose = any;

/** The plan of two samplers with one change. */
function changed(change: (plan: Loose, track: Loose, lane: Loose, event: Loose) => unknown): PlaybackPlan {
  // The fixture is shared by all the cases, so each one changes its own deep copy; a change to the
  // fixture itself would leak into the cases after it.
  const plan = structuredClone(playbackPlanRestartRegression);
  const [track] = plan.tracks;
  // The change works on the copy in place, and what it returns is ignored. That is why the cases
  // can be bare assignments, `delete` or `push`. The track, lane and event handed over are the
  // first of each.
  change(plan, track, track.eventLanes[0], track.eventLanes[0].events[0]);
  return plan;
}

/**
 * A valid region at the edge of a rule: its fade out of 2 seconds is as long as the region itself.
 * A case below asks for 2.1 seconds of fade in and is refused.
 */
const region = {
  kind: "audioRegion",
  eventId: "region-1",
  key: "region-1",
  bufferId: 200001,
  voiceId: 99,
  timelineStartSeconds: 0,
  sourceStartSeconds: 0,
  durationSeconds: 2,
  gain: 1,
  reverse: false,
  fadeInSeconds: 0,
  fadeOutSeconds: 2,
  crossfadeInSeconds: 0,
  crossfadeOutSeconds: 0,
  allowDeclickIn: true,
  allowDeclickOut: true,
};

/**
 * A valid segment that cases spread and then spoil in one field.
 */
const segment = { startBeat: 0, bpm: 120, timeSignatureNumerator: 4, timeSignatureDenominator: 4 };
/**
 * These prefixes repeat what `formatPlanLocation` builds, so the ids must be those of the
 * fixture's first track, clip and event.
 */
const TRACK = 'track "strings"';
const LANE = `${TRACK} clip "clip-strings"`;
const EVENT = `${LANE} event "n60_b0_o0"`;

describe("a plan is accepted", () => {
  // These cases sit on the edge of a rule: equal start beats count as ordered, 256 tracks are
  // still allowed, only the engine's track numbers must differ and not the project's ids, and two
  // tracks may use the same voices because ids are compared within one track.
  it.each<[string, Parameters<typeof changed>[0]]>([
    ["without tracks", (plan) => (plan.tracks = [])],
    [
      "with tempo segments at one beat",
      (plan) => (plan.tempoMap = [0, 8, 8].map((startBeat) => ({ ...segment, startBeat }))),
    ],
    ["with 256 tracks", (plan, track) => (plan.tracks = copies(track, 256))],
    ["with one project track on two engine tracks", (plan) => (plan.tracks[1].trackId = "strings")],
    ["with the slowest rate and no gain", (_plan, _track, _lane, event) => (event.playbackRate = 1 / 64)],
    ["with the voices of one track on another", (plan, track) => (plan.tracks[1].eventLanes = track.eventLanes)],
    ["with an audio region", (_plan, _track, lane) => lane.events.push(region)],
  ])("%s", (_, change) => {
    const plan = changed(change);
    // `toBe` asks for the very same object: validation hands back what it was given and makes no
    // copy.
    expect(validatePlaybackPlan(plan)).toBe(plan);
  });
});

describe("a plan is refused", () => {
  // Several cases fix the order of the rules. Lists filled with too many nulls must fail by their
  // count, before a member is read. Segments at beats 8 and 0 break both tempo rules and are
  // reported as out of order. An event of kind "drum" with pitch 1.5 fails by its note fields,
  // before its kind. An event repeated whole in a second lane has both ids twice, and the voice is
  // named.
  it.each<[string, Parameters<typeof changed>[0]]>([
    ["schemaVersion 2 does not match playback plan schema 3", (plan) => (plan.schemaVersion = 2)],
    ["engineAbiVersion undefined does not match engine ABI 4", (plan) => delete plan.engineAbiVersion],
    ["revisionId is missing or invalid", (plan) => (plan.revisionId = "a b")],
    ["tempoMap must contain at least one segment", (plan) => (plan.tempoMap = [])],
    ["tempoMap exceeds 256 segments", (plan) => (plan.tempoMap = Array(257).fill(segment))],
    ["tempoMap segment is invalid", (plan) => (plan.tempoMap = [{ ...segment, bpm: 1000 }])],
    ["tempoMap must begin at beat 0", (plan) => (plan.tempoMap[0].startBeat = 1)],
    [
      "tempoMap segments must be ordered by non-decreasing startBeat",
      (plan) => (plan.tempoMap = [{ ...segment, startBeat: 8 }, segment]),
    ],
    ["tracks must be an array", (plan) => (plan.tracks = {})],
    ["tracks exceeds 256", (plan) => (plan.tracks = Array(257).fill(null))],
    ["automationLanes must be an array", (plan) => (plan.automationLanes = null)],
    ["automationLanes exceeds 256 lanes (257)", (plan) => (plan.automationLanes = Array(257).fill(null))],
    ["automationLanes contain an invalid lane", (plan) => (plan.automationLanes = [{}])],
    ["Duplicate engineTrackId 2", (plan) => (plan.tracks[1].engineTrackId = 2)],

    ["track is malformed", (plan) => (plan.tracks = [null])],
    ["trackId is missing or empty", (_plan, track) => (track.trackId = "")],
    [`${TRACK} engineTrackId is invalid`, (_plan, track) => (track.engineTrackId = 0)],
    [`${TRACK} gain or pan is invalid`, (_plan, track) => (track.pan = null)],
    [`${TRACK} mute or solo is invalid`, (_plan, track) => (track.solo = 1)],
    [`${TRACK} effects must be an array`, (_plan, track) => (track.effects = null)],
    [`${TRACK} exceeds 32 effects`, (_plan, track) => (track.effects = Array(33).fill(null))],
    [`${TRACK} effects are invalid`, (_plan, track) => (track.effects = [{ kind: "eq" }])],
    [`${TRACK} instrument is invalid`, (_plan, track) => (track.instrument.kind = "drums")],
    [`${TRACK} instrument is invalid`, (_plan, track) => (track.instrument.sampleHandles[0].bufferId = 0)],
    [`${TRACK} eventLanes must be an array`, (_plan, track) => delete track.eventLanes],
    [`${TRACK} exceeds 512 event lanes`, (_plan, track) => (track.eventLanes = Array(513).fill(null))],
    [`${TRACK} latencySamples is invalid`, (_plan, track) => (track.latencySamples = -1)],
    [`${TRACK} pdcDelaySeconds is invalid`, (_plan, track) => (track.pdcDelaySeconds = null)],

    [`${TRACK} event lane is malformed`, (_plan, track) => (track.eventLanes = [[]])],
    [`${TRACK} clipId is invalid`, (_plan, _track, lane) => (lane.clipId = "a b")],
    [`${LANE} contentOffsetBeats is invalid`, (_plan, _track, lane) => (lane.contentOffsetBeats = -1)],
    [`${LANE} startBeat is invalid`, (_plan, _track, lane) => (lane.startBeat = 1_048_577)],
    [`${LANE} lengthBeats is invalid`, (_plan, _track, lane) => (lane.lengthBeats = 0)],
    [`${LANE} events must be an array`, (_plan, _track, lane) => (lane.events = undefined)],
    [`${LANE} has 65537 events (max 65536)`, (_plan, _track, lane) => (lane.events = Array(65537).fill(null))],

    [`${LANE} event is malformed`, (_plan, _track, lane) => (lane.events = [{ kind: 1 }])],
    [`${EVENT} key is invalid`, (_plan, _track, _lane, event) => (event.key = "")],
    [`${LANE} note fields are invalid`, (_plan, _track, _lane, event) => (event.eventId = "")],
    [
      `${EVENT} note fields are invalid`,
      (_plan, _track, _lane, event) => Object.assign(event, { kind: "drum", pitch: 1.5 }),
    ],
    [`${EVENT} has unknown kind drum`, (_plan, _track, _lane, event) => (event.kind = "drum")],
    [`${EVENT} bufferId is invalid`, (_plan, _track, _lane, event) => (event.bufferId = 0)],
    [`${EVENT} releaseOf is invalid`, (_plan, _track, _lane, event) => (event.releaseOf = "")],
    [`${EVENT} playbackRate must be a finite number`, (_plan, _track, _lane, event) => delete event.playbackRate],
    [`${EVENT} playbackRate 0.01 is outside 0.015625–64`, (_plan, _track, _lane, event) => (event.playbackRate = 0.01)],
    [`${EVENT} gain 16 is outside 0–15.848931924611133`, (_plan, _track, _lane, event) => (event.gain = 16)],
    [`${EVENT} frequencyHz is invalid`, (_plan, _track, _lane, event) => (event.kind = "synth")],
    [
      `${LANE} event "region-1" audioRegion fields are invalid`,
      (_plan, _track, lane) => lane.events.push({ ...region, voiceId: 0 }),
    ],
    [
      `${LANE} event "region-1" audioRegion fields are invalid`,
      (_plan, _track, lane) => lane.events.push({ ...region, fadeInSeconds: 2.1 }),
    ],

    [
      'Playback plan track "strings" has duplicate voiceId 21',
      (_plan, track, lane, event) => track.eventLanes.push({ ...lane, events: [event] }),
    ],
    [
      'Playback plan track "strings" has duplicate eventId n60_b0_o0',
      (_plan, _track, lane, event) => lane.events.push({ ...event, voiceId: 23 }),
    ],
  ])("with: %s", (message, change) => {
    const plan = changed(change);
    // An Error as the expectation compares the whole message, where a plain string would accept
    // any message that contains it.
    expect(() => validatePlaybackPlanContent(plan)).toThrow(new Error(message));
    // The guard has to agree with the throwing check, and must answer false instead of letting the
    // error through.
    expect(tryValidatePlaybackPlan(plan)).toBe(false);
  });

  it("when its lanes together hold too many events", () => {
    const plan = structuredClone(playbackPlanSimpleSynthClip);
    const [lane] = plan.tracks[0].eventLanes;
    const [note] = lane.events;
    // Every event gets an event id and a voice of its own, counted from `first`, so that the total
    // is the only rule the two lanes can break together.
    const events = (first: number): PlaybackPlanEvent[] =>
      Array.from({ length: 40_000 }, (_, index) => ({ ...note, eventId: `e${first + index}`, voiceId: first + index }));
    plan.tracks[0].eventLanes = [{ ...lane, events: events(0) }];
    // 40,000 events fit both the limit of one lane and that of the plan, which are 65,536 each.
    expect(tryValidatePlaybackPlan(plan)).toBe(true);
    // Now each lane is still within its own limit, but together they hold 80,000 events.
    plan.tracks[0].eventLanes.push({ ...lane, events: events(40_000) });
    expect(() => validatePlaybackPlan(plan)).toThrow("PlaybackPlan exceeds max total events (65536)");
  });

  it("when its text is longer than 64 MiB", () => {
    // "é" is one UTF-16 unit but two bytes in UTF-8, so half the limit in characters fills it
    // exactly: 33,554,432 × 2 = 67,108,864. One more "x" makes 67,108,865. A check that counted
    // `text.length` would let both pass.
    const limit = 67_108_864;
    expect(() => validatePlaybackPlanPayloadSize("é".repeat(limit / 2))).not.toThrow();
    expect(() => validatePlaybackPlanPayloadSize(`${"é".repeat(limit / 2)}x`)).toThrow(
      "PlaybackPlan payload exceeds 67108864 bytes (67108865)",
    );
  });
});

/**
 * Numbers the copies from 1, since 0 isn't a valid engine track and no two may be the same. The
 * copies are shallow and share their lanes, which is fine as nothing changes them afterwards.
 */
function copies(track: Loose, count: number) {
  return Array.from({ length: count }, (_, index) => ({ ...track, engineTrackId: index + 1 }));
}
