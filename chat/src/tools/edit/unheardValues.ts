/*
 * Turns a batch of edit operations and the project snapshot after it into sentences of advice
 * about values that make no audible difference. unheardValues runs each operation through a row of
 * independent checks, which return an empty list where they have nothing to say, and joins the
 * results in order. Most checks rest on valuesSetBy, which reduces an operation to pairs of an
 * automation target and a name: the target is looked up among the lanes, the name is matched
 * against the resolved synth patch or the effects. No state is kept between calls, and the text is
 * addressed to whoever made the edit.
 */
import { isLaneEnabled, isLaneHeard } from "@corvane/editors/automation";
import { trackDeviceKind } from "@corvane/page/project/read";
import { isNoteDivision } from "@corvane/playback/host";
import { resolveTrackSynthPatch } from "@corvane/playback/plans";
import {
  type AutomationLaneRecord,
  type EngineProjectSnapshot,
  findTrack,
  type OperationOf,
  type ProjectOperation,
} from "@corvane/project-ops";
import {
  type AutomationTarget,
  automationTargetIdentityKey,
  effectKindFromInstanceId,
  getEffectPresetParams,
  isRecord,
  migrateSlotEffectTargetToInstance,
  normalizeInsertOrder,
  normalizeTrackEffects,
  type SynthPatch,
} from "@corvane/sound-catalog";

/** Values that an edit has set and that nobody hears, each with what to do about it. */
export function unheardValues(operations: readonly ProjectOperation[], after: EngineProjectSnapshot): string[] {
  // Keyed by target identity, so a value just set can be matched to the lane that moves it. Should
  // two lanes share a key, the later one in the list is the one named.
  const laneIds = new Map(movingLanes(after).map((lane) => [laneKey(lane, after), lane.id]));
  const laneOf = (target: AutomationTarget) => laneIds.get(automationTargetIdentityKey(target));
  // Messages follow the order of the operations, then the order of the checks below. Nothing
  // removes duplicates, so two operations with the same problem yield the same sentence twice.
  return operations.flatMap((operation) => [
    ...valuesSetBy(operation).flatMap(([target, name]) => {
      const laneId = laneOf(target);
      return laneId ? `${name} is automated and stays as its lane has it: edit the points of lane "${laneId}".` : [];
    }),
    ...dryEffect(operation, after, laneOf),
    ...overruledValues(operation, after),
    ...switchedOff(operation, operations, after),
    ...patchOfNoSynth(operation, after),
    ...silentParts(operation, after),
    ...flatFade(operation, after),
    ...looseWheel(operation, after),
    ...levelAsPan(operation),
  ]);
}

/** Without points, a lane moves nothing. */
export const movingLanes = ({ automationLanes = [] }: EngineProjectSnapshot): readonly AutomationLaneRecord[] =>
  automationLanes.filter(isLaneHeard);

/** Lanes that change what is heard at one of the places that count. */
export const lanesWithPointsWhere = (
  project: EngineProjectSnapshot,
  counts: (timeBeats: number, trackId: string | null) => boolean,
): readonly AutomationLaneRecord[] =>
  movingLanes(project).filter(({ trackId, points }) =>
    points.some(({ timeBeats, value }, index) => {
      // Either neighbour is undefined at the ends of the list, which is why both are tested before
      // their values are compared.
      const [former, next] = [points[index - 1], points[index + 1]];
      // The first point mostly says only what holds until the next one, and one on a level line changes nothing.
      if (!former || ![former, next].some((other) => other && other.value !== value)) return false;
      // A rise or a fade often has its two points where its clip begins and ends.
      const isSlope = former.value !== value && former.curveToNext !== "step";
      // Take points at beat 0 with value 0 and at beat 8 with value -12. The second is tested at
      // beat 8 and, as the end of a slope, at beat 4 as well, so a fade that ends exactly on a
      // clip's edge still counts as inside it. After a "step" curve the value jumps, and only beat
      // 8 is tested.
      return counts(timeBeats, trackId) || (isSlope && counts((former.timeBeats + timeBeats) / 2, trackId));
    }),
  );

/** Lanes of older projects name an effect by its place. */
export function laneKey({ target }: AutomationLaneRecord, project: EngineProjectSnapshot): string {
  // Only the "effect" kind depends on the track's insert order, so other targets skip the lookup.
  const track = target.kind === "effect" ? findTrack(project, target.trackId) : undefined;
  const lasting = migrateSlotEffectTargetToInstance(target, normalizeInsertOrder(track?.effects?.insertOrder));
  // A target that the migration yields nothing for keeps its own identity. Old and new lanes thus
  // end up with comparable keys, which the lookup in unheardValues relies on.
  return automationTargetIdentityKey(lasting ?? target);
}

/**
 * The name is more than display text: overruledValues, idleParts and unsyncedLfos match on its
 * ending or on a part within it, so rewording one such as "delay timeSeconds" silently turns off a
 * check.
 */
type NamedTarget = readonly [AutomationTarget, string];

/**
 * Operations without a case here count as setting no value, and the checks built on this list then
 * stay quiet about them. A new operation that sets values needs its own case.
 */
function valuesSetBy(operation: ProjectOperation): readonly NamedTarget[] {
  switch (operation.type) {
    case "track.update": {
      const { trackId, updates } = operation;
      // Compared with undefined rather than tested for truth, since 0 is a real value for both
      // volume and pan.
      return (["volume", "pan"] as const)
        .filter((param) => updates[param] !== undefined)
        .map((param) => [{ kind: "track", trackId, param }, `The track's ${param}`]);
    }
    case "project.update":
      return operation.updates.masterVolumeDb === undefined
        ? []
        : [[{ kind: "master", param: "gain" }, "The master's level"]];
    case "effect.setParams": {
      const { trackId, effectInstanceId, params } = operation;
      return Object.keys(params).map((param) => [
        { kind: "effectInstance", trackId, effectInstanceId, param },
        `${effectInstanceId} ${param}`,
      ]);
    }
    case "effect.applyPreset": {
      const { trackId, effectInstanceId, presetId } = operation;
      const kind = effectKindFromInstanceId(effectInstanceId);
      // An unknown effect kind or preset gives an empty object and so no values, instead of an
      // error.
      return Object.keys((kind && getEffectPresetParams(kind, presetId)) ?? {}).map((param) => [
        { kind: "effectInstance", trackId, effectInstanceId, param },
        `${effectInstanceId} ${param}`,
      ]);
    }
    case "device.applyPatch":
      // A patch { amp: { envelope: { attackMs: 5 } } } becomes the single path
      // "amp.envelope.attackMs", the form in which lanes name their parameter. An empty record
      // yields no path.
      return patchParts(operation.patch)
        .flatMap(([part, settings]) => pathsWithin(part, settings))
        .map((path) => instrumentValue(operation.trackId, path));
    case "device.setParam":
      return [instrumentValue(operation.trackId, operation.path)];
    case "device.setParams":
      return Object.keys(operation.params).map((path) => instrumentValue(operation.trackId, path));
    default:
      return [];
  }
}

function patchParts({ synthPatch, ...parts }: OperationOf<"device.applyPatch">["patch"]) {
  // Spreading false adds nothing, so a synthPatch that isn't a record is dropped. Where a part
  // stands both inside synthPatch and beside it, the one beside it replaces the other whole; the
  // two aren't merged.
  return Object.entries({ ...(isRecord(synthPatch) && synthPatch), ...parts });
}

/** Lanes name a single value, such as "amp.envelope.attackMs". */
const pathsWithin = (path: string, value: unknown): string[] =>
  isRecord(value) ? Object.entries(value).flatMap(([name, inner]) => pathsWithin(`${path}.${name}`, inner)) : [path];

/**
 * The target loses a leading "instrument." and the one segment after it, while the name keeps the
 * full path: "instrument.synth.oscA.level" is looked up as "oscA.level". This is why later checks
 * compare the ends of names and not whole names.
 */
const instrumentValue = (trackId: string, path: string): NamedTarget => [
  { kind: "instrument", trackId, param: path.replace(/^instrument\.\w+\./, "") },
  path,
];

function dryEffect(
  operation: ProjectOperation,
  after: EngineProjectSnapshot,
  laneOf: (target: AutomationTarget) => string | undefined,
): string[] {
  if (operation.type !== "effect.add" && operation.type !== "effect.setParams") return [];
  const { trackId } = operation;
  const kind = "kind" in operation ? operation.kind : effectKindFromInstanceId(operation.effectInstanceId);
  // A lane on wet decides how much of the effect is heard, so a stored 0 says nothing then.
  if (!kind || laneOf({ kind: "effectInstance", trackId, effectInstanceId: kind, param: "wet" })) return [];
  const effect: unknown = findTrack(after, trackId)?.effects?.[kind];
  // Only an exact 0 counts. A missing effect or a missing wet gives no warning.
  return isRecord(effect) && effect.wet === 0 ? [`${kind} makes no difference while its wet is 0.`] : [];
}

const LFOS = ["lfo1", "lfo2"] as const;

/** Values in whose place another one counts, as where the person has chosen "Sync" or "Auto". */
function overruledValues(operation: ProjectOperation, after: EngineProjectSnapshot): string[] {
  // valuesSetBy lists a preset's values too, so without this exit the checks below would judge
  // settings that came along with the preset and weren't chosen singly.
  if (operation.type === "effect.applyPreset") return [];
  const lane = operation.type === "automation.lane.create" ? operation.lane : undefined;
  // A lane may have null as its track and some operations have none; both end in an undefined
  // track and no warnings.
  const trackId = lane ? lane.trackId : "trackId" in operation && operation.trackId;
  const track = trackId ? findTrack(after, trackId) : undefined;
  const names = lane
    ? ["param" in lane.target ? lane.target.param : ""]
    : valuesSetBy(operation).map(([, name]) => name);
  const isSet = (name: string) => names.some((set) => set.endsWith(name));
  if (!track || names.length === 0) return [];
  const warnings: string[] = [];
  const { delay, compressor } = normalizeTrackEffects(track.effects);
  // With syncDivision "1/8" on the track, setting only timeSeconds to 0.3 is warned about. Setting
  // syncDivision in the same operation isn't, since the tempo was then chosen knowingly.
  if (isSet("delay timeSeconds") && !isSet("delay syncDivision") && delay.syncDivision) {
    warnings.push(
      `delay timeSeconds isn't heard, since syncDivision "${delay.syncDivision}" has the echo follow the tempo: set that ` +
        "instead, or remove the delay and add it again without.",
    );
  }
  if (isSet("compressor makeupDb") && compressor.autoMakeup) {
    warnings.push("compressor makeupDb isn't heard while autoMakeup is on: set that to false, too.");
  }
  if (trackDeviceKind(track) === "drums" && isSet("release")) {
    warnings.push("A drum kit's release changes nothing: each hit sounds to its end.");
  }
  if (track.deviceKind !== "synth") return warnings;
  // With || an empty presetId also falls back to the instrument's id, which ?? would not do.
  const patch = resolveTrackSynthPatch(track.presetId || track.instrumentId, track.instrumentSource);
  // The parameters of lanes are handed over because a lane on "oscB.level" can raise a level that
  // the patch itself has at 0.
  return [...warnings, ...idleParts(names, patch, laneParams(after, track.id)), ...unsyncedLfos(names, patch)];
}

const laneParams = (project: EngineProjectSnapshot, trackId: string): readonly string[] =>
  movingLanes(project).flatMap(({ target }) =>
    target.kind === "instrument" && target.trackId === trackId ? target.param : [],
  );

/** In a plain synthesizer, the second oscillator and the noise have no level, and the LFOs move nothing. */
function idleParts(names: readonly string[], patch: SynthPatch, automated: readonly string[]): string[] {
  const isTouched = (part: string) => names.some((name) => name.includes(`${part}.`));
  // Five conditions must meet: the part is touched, on, at level 0, and neither this operation, a
  // lane nor a modulation route acts on its level. Setting only a waveform under "oscB." on a
  // silent oscB warns; adding "oscB.level" to the same patch doesn't.
  const mute = (["oscA", "oscB", "sub", "noise"] as const).filter(
    (part) =>
      isTouched(part) &&
      patch[part].enabled &&
      patch[part].level === 0 &&
      ![...names, ...automated].some((name) => name.endsWith(`${part}.level`)) &&
      !patch.modMatrix.some(({ target }) => target === `${part}Level`),
  );
  const loose = ([...LFOS, "env2", "env3"] as const).filter((source) => {
    const part = patch[source];
    // A source without an enabled field has no switch and counts as on. One that is switched off
    // is left to silentParts, so it isn't reported twice.
    const isOn = !("enabled" in part) || part.enabled;
    return isTouched(source) && isOn && !patch.modMatrix.some((route) => route.source === source);
  });
  // Spread and detune are reported only when this operation set them and they came out above 0.
  // Bringing detuneCents back to 0 on a single voice is harmless and stays unmentioned.
  const narrow = (["oscA", "oscB"] as const).filter(
    (part) =>
      patch[part].unison.voices === 1 &&
      !names.some((name) => name.endsWith(`${part}.unison.voices`)) &&
      (["spread", "detuneCents"] as const).some(
        (field) => patch[part].unison[field] > 0 && names.some((name) => name.endsWith(`${part}.unison.${field}`)),
      ),
  );
  return [
    ...mute.map((part) => `${part} isn't heard while its level is 0: in edit_device, apply_patch sets that, too.`),
    ...loose.map(
      (source) =>
        `${source} moves nothing yet: in edit_device, apply_patch { modMatrix: [{ source: "${source}", target: "ampLevel", depth: 0.3 }] } connects it.`,
    ),
    ...narrow.map(
      (part) => `${part} has a single voice, which no unison makes wider or fatter: set unison.voices, too.`,
    ),
  ];
}

function unsyncedLfos(names: readonly string[], patch: SynthPatch): string[] {
  return LFOS.flatMap((lfo) => {
    const { rateMode, syncDivision } = patch[lfo];
    if (rateMode !== "sync" || !names.some((name) => name.includes(`${lfo}.`))) return [];
    // This comes before the rateHz check because without a usable division there is no tempo to
    // follow, and the first advice must be to choose one. flatMap adds a returned string as one
    // element, not letter by letter.
    if (!syncDivision || !isNoteDivision(syncDivision)) {
      return (
        `${lfo} doesn't follow the tempo yet: in apply_patch, set its syncDivision to a length such as "1/4", "1/8." ` +
        '(dotted), "1/8T" (a triplet) or "2/1" (two bars of 4/4).'
      );
    }
    const isSet = (field: string) => names.some((name) => name.endsWith(`${lfo}.${field}`));
    // Setting rateHz alone on a synced LFO warns. With syncDivision in the same operation, the
    // value that counts has been set as well.
    if (!isSet("rateHz") || isSet("syncDivision")) return [];
    return `${lfo} rateHz isn't heard, since it follows the tempo: in apply_patch, set its syncDivision, or its rateMode to "free".`;
  });
}

/** Effects and lanes that the person has switched off stay off. Whoever uses their switch knows whether they are on. */
function switchedOff(
  operation: ProjectOperation,
  batch: readonly ProjectOperation[],
  after: EngineProjectSnapshot,
): string[] {
  const lane = laneChangedBy(operation, after);
  // The whole batch is searched, before and after this operation, and either direction of the
  // switch silences the advice.
  const isLaneOff =
    lane &&
    !isLaneEnabled(lane) &&
    !batch.some((op) => op.type === "automation.lane.setEnabled" && op.laneId === lane.id);
  const kind = effectTurnedBy(operation, lane);
  const trackId = lane?.trackId ?? ("trackId" in operation ? operation.trackId : undefined);
  const effect: unknown = kind && trackId && findTrack(after, trackId)?.effects?.[kind];
  // Compared with false exactly, so an effect that has no enabled field counts as on.
  const isEffectOff =
    isRecord(effect) &&
    effect.enabled === false &&
    !batch.some((op) => op.type === "effect.setBypass" && effectKindFromInstanceId(op.effectInstanceId) === kind);
  return [
    ...(isLaneOff ? [`Lane "${lane.id}" is off and moves nothing: set_enabled switches it on.`] : []),
    ...(isEffectOff
      ? [`${kind} is bypassed and isn't heard: in edit_effect_chain, set_bypass with bypassed false switches it on.`]
      : []),
  ];
}

function effectTurnedBy(operation: ProjectOperation, lane: AutomationLaneRecord | undefined) {
  // A lane decides by its own target: one on a volume or an instrument value gives null, and no
  // effect is then looked up.
  if (lane)
    return lane.target.kind === "effectInstance" ? effectKindFromInstanceId(lane.target.effectInstanceId) : null;
  // Parameters that include enabled use the switch themselves, so they don't count as turning a
  // knob on a bypassed effect.
  const isTurned =
    operation.type === "effect.applyPreset" ||
    (operation.type === "effect.setParams" && operation.params.enabled === undefined);
  return isTurned ? effectKindFromInstanceId(operation.effectInstanceId) : null;
}

function patchOfNoSynth(operation: ProjectOperation, after: EngineProjectSnapshot): string[] {
  if (operation.type !== "device.clearPatch") return [];
  const track = findTrack(after, operation.trackId);
  return !track || trackDeviceKind(track) === "synth"
    ? []
    : ["clear_patch takes back the changes of a synth alone, so nothing has changed: use set_params here."];
}

/** The lane that the operation has made, or whose points it has changed. */
function laneChangedBy(operation: ProjectOperation, after: EngineProjectSnapshot): AutomationLaneRecord | undefined {
  // An operation without a lane leaves false here, which matches no id. A lane that the batch has
  // deleted isn't found either, so both give undefined.
  const changed =
    operation.type === "automation.lane.create" ? operation.lane.id : "laneId" in operation && operation.laneId;
  return after.automationLanes?.find((lane) => lane.id === changed);
}

/** A fade from 1 to 0 is meant as one to silence, and is one of a single dB. */
function flatFade(operation: ProjectOperation, after: EngineProjectSnapshot): string[] {
  const { id, target, points } = laneChangedBy(operation, after) ?? {};
  const isLevel = target?.kind === "master" || (target?.kind === "track" && target.param === "volume");
  // Points of 1 and 0 are warned about, while 0 and -70 are plainly in dB and pass. At least one
  // value must be above 0, because a lane resting at 0 throughout is a valid full level; a lane
  // without points passes for the same reason.
  const isAsFactors = points?.every(({ value }) => value >= 0 && value <= 1) && points.some(({ value }) => value > 0);
  return isLevel && isAsFactors ? [`Lane "${id}" is in dB: 0 is the full level, and only -70 is silence.`] : [];
}

/** The modulation wheel moves only what a synthesizer has connected to it. */
function looseWheel(operation: ProjectOperation, after: EngineProjectSnapshot): string[] {
  const target = operation.type === "automation.lane.create" ? operation.lane.target : undefined;
  if (target?.kind !== "midi" || target.controller !== 1) return [];
  const track = findTrack(after, target.trackId);
  if (track?.deviceKind !== "synth") return ["Only a synth answers to the mod wheel, controller 1."];
  const { modMatrix } = resolveTrackSynthPatch(track.presetId || track.instrumentId, track.instrumentSource);
  // One route from the wheel is enough, whatever its target or depth.
  if (modMatrix.some(({ source }) => source === "modWheel")) return [];
  return [
    'The mod wheel, controller 1, moves nothing yet: in edit_device, apply_patch { modMatrix: [{ source: "modWheel", target: "filterCutoff", depth: 0.3 }] } connects it.',
  ];
}

/** Elsewhere controller 10 is the pan position. */
function levelAsPan(operation: ProjectOperation): string[] {
  const target = operation.type === "automation.lane.create" ? operation.lane.target : undefined;
  if (target?.kind !== "midi" || target.controller !== 10) return [];
  return [
    'Controller 10 is the expression here, a level: 0 is silence, and 127 full. To pan, delete this lane, and create one with the target {kind: "track", trackId, param: "pan"}.',
  ];
}

/** The parts of a synthesizer that can be off. A plain one has its filter off, and all but one of its oscillators. */
const SWITCHED = ["oscA", "oscB", "sub", "noise", "filter", "lfo1", "lfo2"] as const;

function silentParts(operation: ProjectOperation, after: EngineProjectSnapshot): string[] {
  const trackId =
    operation.type === "automation.lane.create" ? operation.lane.trackId : "trackId" in operation && operation.trackId;
  const track = trackId ? findTrack(after, trackId) : undefined;
  if (track?.deviceKind !== "synth") return [];
  const turned = partsTurnedBy(operation);
  const patch = resolveTrackSynthPatch(track.presetId || track.instrumentId, track.instrumentSource);
  // Setting oscB's level while oscB is off warns. Parts missing from SWITCHED, such as "amp", are
  // never reported, as the filter runs over that list and not over what was turned.
  return SWITCHED.filter((part) => turned.includes(part) && !patch[part].enabled).map(
    (part) =>
      `${part} is off and isn't heard: in edit_device, apply_patch { ${part}: { enabled: true } } switches it on.`,
  );
}

/** Whoever uses a part's switch knows whether it is on. */
function partsTurnedBy(operation: ProjectOperation): string[] {
  if (operation.type === "device.applyPatch") {
    // A part given with its own enabled is left out, even when that is false: { oscB: { enabled:
    // false } } gets no advice to switch it on.
    return patchParts(operation.patch).flatMap(([part, settings]) =>
      isRecord(settings) && "enabled" in settings ? [] : [part],
    );
  }
  const isLane = operation.type === "automation.lane.create";
  const targets = isLane ? [operation.lane.target] : valuesSetBy(operation).map(([target]) => target);
  // The first segment names the part, so "lfo1.rateHz" gives "lfo1". split returns at least one
  // element here, which the non-null assertion relies on.
  return targets.flatMap((target) => (target.kind === "instrument" ? [target.param.split(".", 1)[0]!] : []));
}
