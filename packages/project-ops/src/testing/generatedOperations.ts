/*
 * Turns a project snapshot and a stream of numbers into operations that have a fair chance of
 * being accepted. A maker for the wanted type finds a target in the snapshot and draws the other
 * fields from short lists, with shared helpers to find a clip, track, effect or lane. Nothing is
 * checked against the engine here, so a result can still be refused and the caller must cope with
 * that. The makers share one piece of state, the position in the choices: adding, dropping or
 * reordering draws changes what a given list of numbers yields.
 */
import { reencodeRavoscriptForTimeSignature } from "@corvane/midi-shared";
import {
  copySynthFactoryPresetPatch,
  EFFECT_PRESET_IDS_BY_KIND,
  lookupParamSpec,
  SYNTH_CONTINUOUS_PATHS,
  SYNTH_FACTORY_PRESET_CATALOG,
  SYNTH_OSCILLATOR_SAMPLE_IDS,
  TRACK_EFFECT_KINDS,
  type TrackEffectKind,
} from "@corvane/sound-catalog";
import { automationLaneParseContext } from "../automationTargets.ts";
import { effectiveTrackDeviceKind } from "../deviceIdentity.ts";
import { SAMPLER_MACRO_KEYS } from "../deviceParams.ts";
import { currentInsertOrder } from "../effectTrackProjection.ts";
import type { OperationOf, ProjectOperation, ProjectOperationType } from "../operationForms.ts";
import type {
  AutomationLaneRecord,
  ClipRecord,
  EngineProjectSnapshot,
  TrackInstrumentSettings,
  TrackRecord,
} from "../records.ts";
import { testAsset, testAudioState } from "./audioClips.ts";
import type { Choices } from "./choices.ts";

/** Few of each, so that the same name, place or value is often wanted twice. */
const NAMES = ["Clip", "Verse", "Chorus", "verse", "Clip 2", "Bass"];
/**
 * A zero draws the first item of a list, so the plainest value goes there for failures to shrink
 * to. Starts two beats apart let clips collide: one of four beats at 2 reaches 6 and covers a
 * start at 4.
 */
const STARTS = [0, 2, 4, 6, 8, 12, 16, 20, 24, 32];
const LENGTHS = [4, 2, 1, 6, 8, 0.5];
const TEXTS = ["", "N: C4 @1:1 → 1", "N: E4 @1:2 → 1\nN: G4 @2:1 → 2 ~80", "C: Am @1:3 → 2 [block]"];
const LEVELS = [0.5, 0, 1, 0.25, 0.85];

/**
 * The first element holds the operation's own fields without its type, which makeOperations adds.
 * Those after it are complete operations that belong in the same batch. Undefined means that the
 * snapshot has nothing to act on.
 */
type Maker<Type extends ProjectOperationType> = (
  snapshot: EngineProjectSnapshot,
  choices: Choices,
) => readonly [Omit<OperationOf<Type>, "type">, ...ProjectOperation[]] | undefined;

/** One operation of the kind that is likely to fit the project, and what always comes with it; none when nothing does. */
export function makeOperations(
  type: ProjectOperationType,
  snapshot: EngineProjectSnapshot,
  choices: Choices,
): ProjectOperation[] {
  // Indexed by a union of types, MAKERS gives a union of functions whose results TypeScript cannot
  // tie back to the type, hence the casts. The mapped type of MAKERS is what keeps type and fields
  // together.
  const made = (MAKERS[type] as Maker<ProjectOperationType>)(snapshot, choices);
  if (!made) return [];
  const [operation, ...others] = made;
  return [{ type, ...operation } as ProjectOperation, ...others];
}

/**
 * The mapped type demands a maker for every operation type, so a new form does not compile without
 * one. The on... helpers are called while this object is built and work from further down because
 * function declarations are hoisted; as constants they would throw on load. DEVICES may be a later
 * constant, since it is read when a maker runs.
 */
const MAKERS: { readonly [Type in ProjectOperationType]: Maker<Type> } = {
  "clip.create": ({ tracks }, choices) => {
    // A pick from an empty list gives undefined, and reading its id would throw, so makers that
    // need a target leave first.
    if (tracks.length === 0) return undefined;
    const track = choices.pick(tracks);
    const name = choices.once(3) ? undefined : choices.pick(NAMES);
    const clip = { id: choices.newId(), trackId: track.id, name, startBeat: choices.pick(STARTS) };
    // An audio clip is given an asset and a window into it, with no length or text. A clip on
    // another track gets both of those instead.
    if (track.trackKind === "audio") return [{ clip: { ...clip, asset: testAsset, audioState: audioState(choices) } }];
    return [{ clip: { ...clip, lengthBeats: choices.pick(LENGTHS), ravoscript: choices.pick(TEXTS) } }];
  },
  "clip.move": ({ clips, tracks }, choices) => {
    if (clips.length === 0) return undefined;
    // Half of the moves leave the track undefined. Picking from the tracks relies on a project
    // with clips having at least one track.
    const trackId = choices.once(2) ? choices.pick(tracks).id : undefined;
    return [{ clipId: choices.pick(clips).id, trackId, startBeat: choices.pick(STARTS) }];
  },
  "clip.resize": onClip((_, choices) => ({ lengthBeats: choices.pick(LENGTHS) })),
  "clip.update": ({ clips, tracks }, choices) => {
    if (clips.length === 0) return undefined;
    const clip = choices.pick(clips);
    // Every field gets a value first, and the last step keeps some of them. The draws used up
    // therefore do not depend on which fields survive.
    const patch = {
      name: choices.pick(NAMES),
      startBeat: choices.pick(STARTS),
      trackId: choices.pick(tracks).id,
      ...(clip.audioState
        ? { audioState: { ...audioState(choices), ...crossfadeInto(clips, choices) } }
        : {
            ravoscript: choices.pick(TEXTS),
            lengthBeats: choices.pick(LENGTHS),
            contentOffsetBeats: choices.pick([0, 1]),
          }),
    };
    // A mask of 5 has bits 0 and 2 set and keeps name and trackId; a mask of 0 keeps nothing and
    // leaves an empty patch.
    return [{ clipId: clip.id, patch: Object.fromEntries(choices.some(Object.entries(patch))) }];
  },
  "clip.transfer": ({ clips, tracks }, choices) => {
    if (clips.length === 0) return undefined;
    return [{ clipId: choices.pick(clips).id, trackId: choices.pick(tracks).id, startBeat: choices.pick(STARTS) }];
  },
  "clip.delete": onClip(() => ({})),
  "clip.split": onClip(({ startBeat, lengthBeats }, choices) => ({
    splitBeat: startBeat + lengthBeats * choices.pick([0.5, 0.25]),
    createdClipId: choices.newId(),
  })),
  "clip.content.replace": onClip((clip, choices) => ({
    ravoscript: clip.audioState ? "" : choices.pick(TEXTS),
    lengthBeats: choices.once(3) ? choices.pick(LENGTHS) : undefined,
  })),
  "clip.duplicate": ({ clips, tracks }, choices) => {
    if (clips.length === 0) return undefined;
    const trackId = choices.once(2) ? choices.pick(tracks).id : undefined;
    return [
      { sourceClipId: choices.pick(clips).id, newClipId: choices.newId(), trackId, startBeat: choices.pick(STARTS) },
    ];
  },

  "track.create": ({ tracks }, choices) => {
    // A zero gives a track with neither kind nor device. The index, where there is one, is the
    // front or the middle: with three tracks, 3 >> 1 is 1.
    const track = {
      id: choices.newId(),
      name: choices.pick(NAMES),
      ...choices.pick([{}, { trackKind: "audio" } as const, ...DEVICES]),
      orderIndex: choices.once(2) ? choices.pick([0, tracks.length >> 1]) : undefined,
      effects: choices.once(3) ? wholeEffects(choices) : undefined,
    };
    return [
      {
        track: choices.once(2) ? { ...track, initialClipId: choices.newId(), ravoscript: choices.pick(TEXTS) } : track,
      },
    ];
  },
  "track.delete": onTrack(() => ({})),
  "track.update": onTrack((track, choices) => {
    // Thirteen fields fit the sixteen bits that the mask in choices.some tells apart. A
    // seventeenth would share its bit with the first, and the two could no longer be chosen
    // separately.
    const updates = {
      name: choices.pick(NAMES),
      volume: choices.pick(LEVELS),
      pan: choices.pick([0, -1, 0.5]),
      muted: choices.once(2),
      solo: choices.once(2),
      recordArmed: choices.once(2),
      monitorEnabled: choices.once(2),
      colorIndex: choices.pick([1, 2, 0]),
      orderIndex: choices.pick([0, 1, 3, 9]),
      effects: wholeEffects(choices),
      instrumentSource: wholeSource(track, choices),
      presetId: choices.pick(["Saw Wave", null, "Tr808:default"]),
      automationMode: choices.pick(["read", "touch", "latch"] as const),
    };
    return { updates: Object.fromEntries(choices.some(Object.entries(updates))) };
  }),
  "track.reorder": onTrack((_, choices) => ({ toIndex: choices.pick([0, 1, 2, 9]) })),
  "track.duplicate": ({ tracks, clips, automationLanes = [] }, choices) => {
    if (tracks.length === 0) return undefined;
    const source = choices.pick(tracks);
    // Maps the id of each thing on the source track to a new id. Lanes without a track, such as
    // that of the master gain, have a null trackId and so are left out.
    const copies = (things: readonly { id: string; trackId: string | null }[]) =>
      Object.fromEntries(things.filter(({ trackId }) => trackId === source.id).map(({ id }) => [id, choices.newId()]));
    return [
      {
        sourceTrackId: source.id,
        newTrackId: choices.newId(),
        clipIds: copies(clips),
        automationLaneIds: copies(automationLanes),
      },
    ];
  },

  "preview.accept": onPreview,
  "preview.reject": onPreview,

  "project.update": ({ project, clips }, choices) => {
    // Drawn ahead of the other fields because the texts below need the same value that goes into
    // the updates.
    const timeSignature = choices.pick(["4/4", "3/4", "6/8"]);
    const updates = {
      name: choices.pick(["Song", "Demo"]),
      description: choices.pick(["Slow", null]),
      tags: choices.pick([["calm"], null]),
      tempo: choices.pick([60, 90, 120, 240]),
      key: choices.pick(["C", "Any", null]),
      loopEnd: choices.pick([8, 16]),
      masterVolumeDb: choices.pick([-6, 0]),
      timeSignature,
    };
    const chosen = Object.fromEntries(choices.some(Object.entries(updates)));
    // Whoever changes the meter writes every clip's text in it.
    const texts = clips.flatMap((clip): ProjectOperation[] => {
      // A text that reads the same in the new meter needs no operation, so a project of empty
      // clips does not fill the batch with updates that change nothing.
      const ravoscript = reencodeRavoscriptForTimeSignature(clip.ravoscript, project.timeSignature, timeSignature);
      return ravoscript === clip.ravoscript ? [] : [{ type: "clip.update", clipId: clip.id, patch: { ravoscript } }];
    });
    // The texts go along only if the mask kept the meter. Otherwise they would be written for a
    // meter that the project does not get.
    return [{ updates: chosen }, ...("timeSignature" in chosen ? texts : [])];
  },

  "automation.lane.create": (snapshot, choices) => {
    const target = laneTarget(snapshot, choices);
    if (!target) return undefined;
    const lane = { id: choices.newId(), trackId: target.kind === "master" ? null : target.trackId, target };
    // The beats keep their order, so the points come out sorted, and there may be none: a mask of
    // 5 gives points at 0 and 8.
    const points = choices
      .some([0, 4, 8])
      .map((timeBeats) => ({ timeBeats, value: laneValue(snapshot, lane, choices) }));
    // Spreading false adds nothing, so two lanes in three have no enabled field at all, and the
    // rest say true or false.
    return [{ lane: { ...lane, points, ...(choices.once(3) && { enabled: choices.once(2) }) } }];
  },
  "automation.lane.delete": onLane(() => ({})),
  "automation.lane.setEnabled": onLane((_, choices) => ({ enabled: choices.once(2) })),
  "automation.point.add": onLane((lane, choices, snapshot) => ({
    point: { timeBeats: choices.pick([0, 2, 4]), value: laneValue(snapshot, lane, choices) },
  })),
  "automation.point.move": onLane((lane, choices, snapshot) => ({
    timeBeats: choices.pick([...lane.points.map((point) => point.timeBeats), 0]),
    patch: { timeBeats: choices.pick([1, 6]), value: laneValue(snapshot, lane, choices) },
  })),
  "automation.point.delete": onLane((lane, choices) => ({
    timeBeats: choices.pick([...lane.points.map((point) => point.timeBeats), 0]),
  })),
  "automation.points.replace": onLane((lane, choices, snapshot) => ({
    points: choices.some([0, 1, 1, 5]).map((timeBeats) => ({ timeBeats, value: laneValue(snapshot, lane, choices) })),
  })),
  "automation.mode.set": onTrack((_, choices) => ({ mode: choices.pick(["touch", "read", "write"] as const) })),

  "device.assign": onTrack((_, choices) => choices.pick(DEVICES)),
  "device.setParam": onTrack((track, choices) => {
    const [path, value] = deviceParam(track, choices);
    return { path, value };
  }),
  "device.setParams": onTrack((track, choices) => ({
    params: Object.fromEntries([1, 2, 3].map(() => deviceParam(track, choices))),
  })),
  "device.applyPatch": onTrack((track, choices) => ({
    patch: effectiveTrackDeviceKind(track) === "synth" ? choices.pick(synthPatches()) : { tone: choices.pick(LEVELS) },
  })),
  "device.clearPatch": onTrack(() => ({})),

  "effect.add": onTrack((track, choices) => {
    const installed = currentInsertOrder(track);
    // The extra delay keeps the list from being empty when every kind is installed, and now and
    // then asks for a second delay on a track that has one.
    const kind = choices.pick(TRACK_EFFECT_KINDS.filter((other) => !installed.includes(other)).concat("delay"));
    const index = choices.once(2) ? choices.pick([0, installed.length]) : undefined;
    return { kind, index, params: choices.once(2) ? effectParams(kind, choices) : undefined };
  }),
  "effect.remove": onEffect(() => ({})),
  "effect.reorder": onTrack((track, choices) => {
    // With no effects the default stands in, and the operation then names an eq that the track
    // does not have.
    const [first = "eq", ...others] = currentInsertOrder(track);
    // For a, b, c the first form moves the head to the end, b, c, a, and the second turns the
    // chain round, c, b, a. Reversing in place is harmless, as others is a fresh array made by the
    // destructuring.
    return { effectInstanceIds: choices.once(2) ? [...others, first] : [...others.reverse(), first] };
  }),
  "effect.setBypass": onEffect((_, choices) => ({ bypassed: choices.once(2) })),
  "effect.setRoute": onEffect((_, choices) => ({ route: choices.pick(["send", "insert"] as const) })),
  "effect.applyPreset": onEffect((kind, choices) => ({
    presetId: choices.pick([...EFFECT_PRESET_IDS_BY_KIND[kind], "Warm"]),
  })),
  "effect.setParams": onEffect((kind, choices) => ({ params: effectParams(kind, choices) })),
};

/**
 * Entries differ in which fields they give: some have all three, one lacks the instrument and one
 * has nothing else. Two share an instrument under different presets, so a change of preset alone
 * also occurs.
 */
const DEVICES = [
  { presetId: "Saw Wave", instrumentId: "Saw Wave", deviceKind: "synth" },
  { presetId: "Tr808:default", instrumentId: "Tr808", deviceKind: "drums" },
  { presetId: "Violin", instrumentId: "Violin", deviceKind: "sampler" },
  { presetId: "Violin:soft", instrumentId: "Violin", deviceKind: "sampler" },
  { presetId: SYNTH_FACTORY_PRESET_CATALOG[0]!.id, deviceKind: "synth" },
  { instrumentId: "Jazz Organ" },
] as const;

/** Two values of each parameter that the effects have in few places, one of them outside the range that is played. */
const EFFECT_PARAMS: { readonly [Kind in TrackEffectKind]?: readonly Readonly<Record<string, unknown>>[] } = {
  filter: [{ cutoffHz: 500 }, { q: 20 }, { mode: "notch", mix: 0.5 }],
  delay: [{ wet: 0.4 }, { syncDivision: "1/8" }, { route: "send", feedback: 0.5 }],
  reverb: [{ wet: 0.3 }, { route: "send" }],
  limiter: [{ thresholdDb: -6 }],
};

function effectParams(kind: TrackEffectKind, choices: Choices): Readonly<Record<string, unknown>> {
  // A kind without an entry above still gets the enabled switch, so there is something to pick for
  // each kind.
  return choices.pick([...(EFFECT_PARAMS[kind] ?? []), { enabled: false }, { enabled: true }]);
}

function wholeEffects(choices: Choices): NonNullable<TrackRecord["effects"]> {
  const insertOrder = choices.some(TRACK_EFFECT_KINDS);
  // The settings are built from the same list as the order, so an effect in the order has settings
  // and the reverse: filter and delay in the order give exactly a filter and a delay object.
  return { insertOrder, ...Object.fromEntries(insertOrder.map((kind) => [kind, effectParams(kind, choices)])) };
}

function deviceParam(track: TrackRecord, choices: Choices): [string, number] {
  const kind = effectiveTrackDeviceKind(track);
  // The value is drawn without regard to the path, so 200 can land on a parameter whose range is
  // far smaller.
  if (kind === "synth") return [choices.pick(SYNTH_CONTINUOUS_PATHS), choices.pick([0.5, 1, 0, 200])];
  // Drums and samplers draw from the same macro keys and differ in the prefix, instrument.drums or
  // instrument.sampler. A track without a device kind is addressed as a sampler.
  return [`instrument.${kind ?? "sampler"}.${choices.pick(SAMPLER_MACRO_KEYS)}`, choices.pick(LEVELS)];
}

/**
 * Some patches put parts such as filter or oscA at the top and others nest them under synthPatch,
 * with null among the values, so that both shapes and their mixtures get applied one after
 * another.
 */
function synthPatches(): Readonly<Record<string, unknown>>[] {
  const curated = (index: number) => ({ kind: "curated", sourceId: SYNTH_OSCILLATOR_SAMPLE_IDS[index] });
  return [
    { filter: { mode: "highpass", q: 2 } },
    { synthPatch: { oscA: { source: { mode: "sample", sampleRef: curated(0) } } } },
    { synthPatch: { oscA: { source: { mode: "sample", sampleRef: curated(1) }, octave: 1 } } },
    { oscA: { source: { mode: "synth" } }, oscB: { enabled: true } },
    { modMatrix: [{ source: "lfo1", target: "filterCutoff", depth: 0.5 }] },
    { modMatrix: [{ source: "env2", target: "filterCutoff", depth: 0.2 }], lfo1: { enabled: true } },
    { synthVoice: { waveform: "square" } },
    { synthVoice: null },
    { synthPatch: null },
    { synthPatch: copySynthFactoryPresetPatch(SYNTH_FACTORY_PRESET_CATALOG[3]!.id) },
  ];
}

/**
 * Gives settings that suit the device the track effectively has, since a synth patch, drum pads
 * and a sampler sample are separate fields. The default branch also takes tracks with no device
 * kind.
 */
function wholeSource(track: TrackRecord, choices: Choices): TrackInstrumentSettings {
  const sample = { asset: testAsset, label: choices.pick(["Kick", "Snare"]) };
  const patch = copySynthFactoryPresetPatch(SYNTH_FACTORY_PRESET_CATALOG[1]!.id)!;
  // Spread over the oscillator's existing source further down, so that its other fields stay and
  // just the mode and the sample reference change.
  const source = { mode: "sample", sampleRef: { kind: "projectAsset", asset: testAsset } };
  switch (effectiveTrackDeviceKind(track)) {
    case "synth":
      return choices.pick<TrackInstrumentSettings>([
        {},
        { synthPatch: { filter: { cutoffHz: 900 } } },
        { synthPatch: patch },
        {
          synthPatch: {
            ...patch,
            oscA: { ...patch.oscA, source: { ...patch.oscA.source, ...source } },
          } as typeof patch,
        },
      ]);
    case "drums":
      return choices.pick<TrackInstrumentSettings>([
        { drumPads: { 36: sample } },
        { tone: 0.2, drumPads: { 38: sample } },
        {},
      ]);
    default:
      return choices.pick<TrackInstrumentSettings>([{ samplerSample: { ...sample, rootMidiNote: 60 } }, { tone: 0.2 }]);
  }
}

/**
 * Each combination stays inside the ten seconds of the test asset: the latest window starts at 4
 * and lasts 3, ending at 7. The fade of 0.5 fits even the shortest window of one second.
 */
function audioState(choices: Choices) {
  return testAudioState({
    sourceStartSeconds: choices.pick([4, 0]),
    sourceDurationSeconds: choices.pick([2, 1, 3]),
    gainDb: choices.pick([0, -6]),
    reversed: choices.once(4),
    fadeInSeconds: choices.pick([0, 0.5]),
  });
}

function crossfadeInto(clips: readonly ClipRecord[], choices: Choices) {
  // The next clip is any clip, even the same one or one without audio, so many of these are likely
  // misfits. When once says no, the result is false and spreading it adds no field.
  return choices.once(2) && { crossfadeToNext: { nextClipId: choices.pick(clips).id, durationSeconds: 0.5 } };
}

function laneTarget(snapshot: EngineProjectSnapshot, choices: Choices): AutomationLaneRecord["target"] | undefined {
  // The master is the one target that needs no track, so an empty project still gets a lane. The
  // length is tested first, which also keeps the pick below from an empty list.
  if (snapshot.tracks.length === 0 || choices.once(6)) return { kind: "master", param: "gain" };
  const track = choices.pick(snapshot.tracks);
  const trackId = track.id;
  const effects = currentInsertOrder(track)
    .slice(0, 8)
    .flatMap((kind, slot) => {
      const param = kind === "filter" ? "cutoffHz" : kind === "eq" ? "lowDb" : "wet";
      // Each effect is offered twice, by instance and by slot, so that two lanes can aim at the
      // same parameter in different ways. A chain of filter and delay gives four such targets
      // beside the four fixed ones.
      return [
        { kind: "effectInstance", trackId, effectInstanceId: kind, param, slot } as const,
        { kind: "effect", trackId, slot, param } as const,
      ];
    });
  return choices.pick([
    { kind: "track", trackId, param: "volume" },
    ...effects,
    { kind: "midi", trackId, controller: 1 },
    { kind: "instrument", trackId, param: track.deviceKind === "synth" ? "filter.cutoffHz" : "tone" },
    { kind: "track", trackId, param: "pan" },
  ]);
}

function laneValue(
  snapshot: EngineProjectSnapshot,
  lane: Pick<AutomationLaneRecord, "trackId" | "target">,
  choices: Choices,
): number {
  // Takes just the track and the target, so it also serves a lane that is still being made. Values
  // are the ends of the parameter's range, the maximum first, or 0 where no spec is found.
  const spec = lookupParamSpec(lane.target, automationLaneParseContext(snapshot, lane));
  return choices.pick(spec ? [spec.max, spec.min] : [0]);
}

/**
 * Makes a maker: it picks the clip first, then lets make draw the rest, and puts the clip's id in
 * front. A project without clips gives undefined before anything is drawn.
 */
function onClip<Fields>(make: (clip: ClipRecord, choices: Choices) => Fields) {
  return ({ clips }: EngineProjectSnapshot, choices: Choices): readonly [{ clipId: string } & Fields] | undefined => {
    if (clips.length === 0) return undefined;
    const clip = choices.pick(clips);
    return [{ clipId: clip.id, ...make(clip, choices) }];
  };
}

function onTrack<Fields>(make: (track: TrackRecord, choices: Choices) => Fields) {
  return ({ tracks }: EngineProjectSnapshot, choices: Choices): readonly [{ trackId: string } & Fields] | undefined => {
    if (tracks.length === 0) return undefined;
    const track = choices.pick(tracks);
    return [{ trackId: track.id, ...make(track, choices) }];
  };
}

function onEffect<Fields>(make: (kind: TrackEffectKind, choices: Choices) => Fields) {
  return onTrack((track, choices) => {
    // The added delay keeps the list from being empty and sometimes aims at an effect that the
    // track lacks. The kind itself serves as the instance id.
    const kind = choices.pick([...currentInsertOrder(track), "delay"] as const);
    return { effectInstanceId: kind as string, ...make(kind, choices) };
  });
}

function onLane<Fields>(
  make: (lane: AutomationLaneRecord, choices: Choices, snapshot: EngineProjectSnapshot) => Fields,
) {
  return (snapshot: EngineProjectSnapshot, choices: Choices): readonly [{ laneId: string } & Fields] | undefined => {
    // The list of lanes is optional in a snapshot; a missing one counts as empty.
    const lanes = snapshot.automationLanes ?? [];
    if (lanes.length === 0) return undefined;
    const lane = choices.pick(lanes);
    return [{ laneId: lane.id, ...make(lane, choices, snapshot) }];
  };
}

/**
 * A proposal on a clip is named by track and clip, one on a track by the track alone. The test
 * against null lets an empty text count as a proposal. With one on clip 1 and one on track 2, a
 * zero picks the clip's, since clips come first.
 */
function onPreview({ clips, tracks }: EngineProjectSnapshot, choices: Choices) {
  const proposals = [
    ...clips.filter((clip) => clip.provisionalRavoscript != null).map(({ id, trackId }) => ({ trackId, clipId: id })),
    ...tracks.filter((track) => track.provisionalRavoscript != null).map(({ id }) => ({ trackId: id })),
  ];
  return proposals.length > 0 ? ([choices.pick(proposals)] as const) : undefined;
}
