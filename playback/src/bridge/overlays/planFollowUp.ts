/*
 * Brings the engine back to what the user has set once a plan is installed, since the plan carries
 * values from the time it was built. Each install is compared with the desired runtime, read
 * afresh, and with the record of what was sent last in state.wiredTracks. Differences in mixer,
 * effects and instruments go out at once. A replaced effect, like a tempo that has moved on, also
 * leads to a request for another plan. The installed plan's automated targets are remembered until
 * the next install, which shows which automations have ended.
 */
import {
  type EffectDescriptor,
  type PlaybackAutomationTarget,
  type PlaybackPlan,
  type PlaybackPlanTrack,
  playbackAutomationTargetIdentityKey,
  resolveEffectInstanceAutomationLanes,
} from "@corvane/agent";
import { isFiniteNumber } from "@corvane/sound-catalog";
import { ENGINE_EFFECT_SLOTS, type SamplerParam } from "../../host/index.ts";
import {
  type DesiredPlaybackRuntime,
  type EngineTrackRouting,
  isSamePreset,
  type PlaybackProjectSnapshot,
  playedInstrumentSource,
} from "../../plans/index.ts";
import type { BridgeParts } from "../bridgeParts.ts";
import type { PlanInstallReport } from "../plan/planSender.ts";
import { effectIdentity, engineEffectDescriptors, isSameEffect } from "../tracks/engineEffects.ts";
import { volumeFaderToEngineGain } from "../tracks/trackSyncCommands.ts";

type Parts = Pick<
  BridgeParts,
  "commandBatch" | "controls" | "options" | "patches" | "planInstaller" | "state" | "trackSync"
>;

type TrackTarget = Exclude<PlaybackAutomationTarget, { kind: "master" }>;

/**
 * An absolute tolerance for gain, pan and tempo alike: 0.5 and 0.5000004 count as equal, 120 and
 * 120.01 don't. Tiny rounding errors so cause neither a command nor another plan.
 */
const SMALLEST_DIFFERENCE = 0.000001;
const differs = (one: number, other: number) => Math.abs(one - other) > SMALLEST_DIFFERENCE;

/**
 * A plan brings its own mixer, effects and instruments, as they were when it was built. What hands have changed since is
 * put back, and so is what an automation has moved that the plan no longer has. All of this is on its way before anybody
 * hears that the plan is installed.
 */
export class PlanFollowUp {
  readonly #parts: Parts;
  /** What the installed plan automates. */
  #automated: ReadonlyMap<string, PlaybackAutomationTarget> = new Map();

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  onPlaybackPlanInstalled({ plan, project, tempoFromProject }: PlanInstallReport): void {
    const { options, state, trackSync } = this.#parts;
    // Kept before the map is replaced, as the loop below compares old with new. A track that the
    // last plan didn't have gives undefined here and counts as changed.
    const before = state.plannedPresetIds;
    // Audio tracks have no preset and stay out. The map has to be in place before the steps below,
    // because SynthPatches reads it to decide whether a patch must wait for a plan.
    state.plannedPresetIds = new Map(
      plan.tracks.flatMap(({ trackId, instrument }) =>
        instrument.kind === "audio" ? [] : [[trackId, instrument.presetId]],
      ),
    );
    const desired = options.readDesiredRuntime();
    this.#reassertReleasedTargets(plan, desired);
    this.#reassertEffectKindsThePlanReplaced(plan, desired);
    // The rest compares hands' changes with the project that the plan was built from. Desired
    // values of another project say nothing about these tracks, so the work ends here when the two
    // don't match.
    if (!project || desired.projectId !== project.projectId) return;

    trackSync.removeDeletedTracks(plan);
    for (const [trackId, presetId] of state.plannedPresetIds) {
      if (before.get(trackId) !== presetId) this.#reassertInstrumentAfterProgramChange(trackId, project, desired);
    }
    // A plan built with a tempo override has tempoFromProject false and isn't compared, which
    // keeps one tempo request from leading to the next without end.
    if (tempoFromProject) this.#followTempo(plan, desired);
  }

  /** A hand may have dragged the tempo on while the plan was built: it is built again with the new one. */
  #followTempo({ tempoMap }: PlaybackPlan, { tempoBpm }: DesiredPlaybackRuntime): void {
    // Only the first tempo of the map counts. With 120 in the plan and 124 desired, a plan at 124
    // is requested; an empty map or a tempo that isn't finite requests nothing.
    const planned = tempoMap[0]?.bpm;
    if (!isFiniteNumber(planned) || !isFiniteNumber(tempoBpm) || !differs(planned, tempoBpm)) return;
    const request = { reason: "tempo-drag", instrumentTrackIds: [], tempoOverrideBpm: tempoBpm };
    void this.#parts.planInstaller.request(request);
  }

  /** Forgets the plan, for an engine that has none any more. */
  clear(): void {
    // With no automated targets left, the next install finds nothing released. With no planned
    // presets, SynthPatches sends patches at once instead of holding them back.
    const { state } = this.#parts;
    this.#automated = new Map();
    state.plannedPresetIds = new Map();
    state.wiredTracks.planned = [];
  }

  #reassertReleasedTargets(plan: PlaybackPlan, desired: DesiredPlaybackRuntime): void {
    const { controls, state } = this.#parts;
    const automated = automatedTargetsOf(plan);
    // If the last plan automated a track's volume and pan and this one only its pan, the volume is
    // released and put back, while the pan stays with its automation.
    const released = [...this.#automated].filter(([key]) => !automated.has(key)).map(([, target]) => target);
    this.#automated = automated;
    const tracks = new Map(plan.tracks.map((track) => [track.trackId, track]));
    /** Several parameters of one effect or patch come back together. */
    const done = new Set<string>();
    for (const target of released) {
      if (target.kind === "master") {
        controls.setMasterGain(state.masterGain);
        continue;
      }
      const routing = state.wiredTracks.routingOf(target.trackId);
      if (routing) this.#reassertTrackTarget(target, routing, tracks.get(target.trackId), desired, done);
    }
  }

  /**
   * The order of the branches counts. The mod wheel and sampler parameters are restored without a
   * look at the plan, so a track that the plan lacks gets them too. Mixer, effects and synth
   * patches are compared with the planned track and can't do without it.
   */
  #reassertTrackTarget(
    target: TrackTarget,
    routing: EngineTrackRouting,
    planned: PlaybackPlanTrack | undefined,
    desired: DesiredPlaybackRuntime,
    done: Set<string>,
  ): void {
    const { controls, patches } = this.#parts;
    const { trackId } = routing;
    // Truthy the first time, as add returns the set, and false from then on. Two released
    // parameters in slot 2 of track t1 share the key t1:2, so that effect is handled once; a synth
    // patch uses the bare track ID.
    const isFirst = (what: string) => !done.has(what) && done.add(what);
    if (target.kind === "midi") {
      if (target.controller === MOD_WHEEL) controls.restoreModWheel(trackId);
    } else if (target.kind === "instrument" && !routing.isSynthetic) {
      if (!routing.isAudioTrack) controls.sendSamplerParams(routing, [target.param as SamplerParam]);
    } else if (!planned) {
      return;
    } else if (target.kind === "track") {
      this.#reassertMixer(routing, planned, target.param, desired);
    } else if (target.kind === "effect") {
      if (isFirst(`${trackId}:${target.slot}`)) this.#reassertEffect(routing, planned, target.slot);
    } else if (target.kind === "instrument" && isFirst(trackId)) {
      if (this.#synthPatchDiffersFromPlan(routing, planned)) patches.syncSynthPatch(trackId);
    }
  }

  #reassertMixer(
    { trackId, engineTrackId, gain: volume, pan }: EngineTrackRouting,
    planned: PlaybackPlanTrack,
    param: "volume" | "pan",
    desired: DesiredPlaybackRuntime,
  ): void {
    const { commandBatch, state } = this.#parts;
    // Without an open project, or when it doesn't know the track, the routing's own values are
    // used. Both volumes are fader values while the plan holds engine gain, hence the conversion
    // before they are compared.
    const live = (desired.projectId && desired.trackParams(trackId)) || { volume, pan };
    const gain = volumeFaderToEngineGain(live.volume);
    // Only the released parameter is compared and sent, as the new plan may still automate the
    // other one. No difference gives false, and no command follows.
    const change =
      param === "volume"
        ? differs(gain, planned.gain) && { gain }
        : differs(live.pan, planned.pan) && { pan: live.pan };
    if (!change) return;
    commandBatch.send([{ type: "set_track_params", trackId: engineTrackId, ...change, rampMs: state.rampMs }]);
  }

  /**
   * Deals with a slot that holds the same effect with other settings. A slot that got another
   * effect is left to the check of replaced kinds, and an empty one has nothing to put back.
   */
  #reassertEffect({ trackId, engineTrackId }: EngineTrackRouting, planned: PlaybackPlanTrack, slot: number): void {
    const effect = this.#parts.state.wiredTracks.effectDescriptors.get(trackId)?.[slot];
    const other = planned.effects[slot];
    if (!effect || effectIdentity(effect) !== effectIdentity(other) || isSameEffect(effect, other)) return;
    this.#parts.commandBatch.send([{ type: "set_effect", trackId: engineTrackId, slot, effect }]);
  }

  #reassertEffectKindsThePlanReplaced({ tracks }: PlaybackPlan, desired: DesiredPlaybackRuntime): void {
    const { commandBatch, options, planInstaller, state } = this.#parts;
    const { effectMode = "full" } = options;
    if (effectMode !== "full") return;
    const { effectDescriptors } = state.wiredTracks;
    let hasReplaced = false;
    for (const { trackId, effects } of tracks) {
      const routing = state.wiredTracks.routingOf(trackId);
      const sent = effectDescriptors.get(trackId);
      if (!routing || !sent || replacedSlots(effects, sent).length === 0) continue;
      // What was sent last may be older than the plan. To insist on it would ask for the same plan for ever.
      const wanted = desired.projectId && desired.trackParams(trackId)?.effects;
      const live = wanted ? engineEffectDescriptors(wanted, state.tempoBpm, options) : sent;
      // LiveEffects compares the next change with this record, so it has to be what is wanted now.
      effectDescriptors.set(trackId, live);
      const replaced = replacedSlots(effects, live);
      // Say the plan has effect B in slot 0 and A was sent last. If B is wanted by now, the plan
      // is right and nothing is sent; if A is still wanted, it goes out again and a new plan is
      // due.
      if (replaced.length === 0) continue;
      hasReplaced = true;
      const { engineTrackId } = routing;
      commandBatch.send(
        replaced.map((slot) => ({ type: "set_effect", trackId: engineTrackId, slot, effect: live[slot] ?? null })),
      );
    }
    // One request after the loop covers all tracks, and the commands above don't wait for it.
    if (hasReplaced) void planInstaller.request({ reason: "effect-change", instrumentTrackIds: [] });
  }

  /** The plan has brought the new instrument as the project has it, without what a hand has turned since. */
  #reassertInstrumentAfterProgramChange(
    trackId: string,
    { tracksById }: PlaybackProjectSnapshot,
    desired: DesiredPlaybackRuntime,
  ): void {
    const { controls, state } = this.#parts;
    const routing = state.wiredTracks.routingOf(trackId);
    const planned = tracksById[trackId]?.instrumentSource;
    if (!state.player || !planned || !routing || routing.isAudioTrack) return;
    const wanted = playedInstrumentSource(desired.trackParams(trackId)?.instrumentSource);
    // Compared as text: equal settings whose keys stand in another order count as different and
    // are simply sent again.
    if (JSON.stringify(planned) === JSON.stringify(wanted)) return;
    // The player tells the engine only of what is new to itself.
    const isTold = state.player.setTrackInstrumentSource(trackId, wanted, { markPlanStale: false });
    if (!isTold) controls.syncTrackInstrument(routing);
  }

  #synthPatchDiffersFromPlan(routing: EngineTrackRouting, { instrument }: PlaybackPlanTrack): boolean {
    // With another preset than the plan's there is no point in comparing: while the song plays,
    // syncSynthPatch would hold the patch back for the next plan.
    if (instrument.kind !== "synth" || !isSamePreset(instrument.presetId, routing.presetId)) return false;
    return JSON.stringify(this.#parts.patches.currentPatchWire(routing)) !== JSON.stringify(instrument.patch);
  }
}

const MOD_WHEEL = 1;

type Slots = readonly (EffectDescriptor | null | undefined)[];

/**
 * Goes by the engine's slots and not by the lists' lengths, so that a slot which only one side
 * fills is compared as well.
 */
const replacedSlots = (planned: Slots, live: Slots): readonly number[] =>
  Array.from({ length: ENGINE_EFFECT_SLOTS }, (_, slot) => slot).filter(
    (slot) => effectIdentity(planned[slot]) !== effectIdentity(live[slot]),
  );

/**
 * A lane without an enabled flag counts as enabled. Lanes with the same identity key become one
 * entry, and it is by this key that two plans are compared.
 */
function automatedTargetsOf(plan: PlaybackPlan): ReadonlyMap<string, PlaybackAutomationTarget> {
  const { automationLanes = [] } = resolveEffectInstanceAutomationLanes(plan);
  const targets = automationLanes.filter(({ enabled }) => enabled !== false).map(({ target }) => target);
  return new Map(targets.map((target) => [playbackAutomationTargetIdentityKey(target), target]));
}
