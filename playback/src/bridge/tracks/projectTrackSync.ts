/*
 * Turns the project's tracks into engine tracks and keeps the two in step. Routings are built
 * first, each with an engine number; a sync then records them as the current wiring, sends the
 * commands and, once the engine accepts, lets the instruments follow. A plan that arrives without
 * deleted tracks leads to a separate cleanup of the wired and planned lists. Both paths find what
 * to remove by comparing engine numbers before and after.
 */
import type { AudioEngineCommand } from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import { type EngineTrackRouting, type RoutingBuilder, type RoutingRequest, trackRouting } from "../../plans/index.ts";
import type { BridgeParts } from "../bridgeParts.ts";
import type { TrackSyncRequest } from "../playbackBridge.ts";
import { engineEffectDescriptors } from "./engineEffects.ts";
import { MOST_ENGINE_TRACKS_FOR_PROJECT } from "./engineTrackIds.ts";
import { withLiveParameters } from "./liveParameters.ts";
import { buildTrackSyncCommands } from "./trackSyncCommands.ts";
import type { EngineTrack } from "./wiredTracks.ts";

type Parts = Pick<
  BridgeParts,
  | "anchors"
  | "client"
  | "commandBatch"
  | "controls"
  | "engineTrackIds"
  | "monitorInput"
  | "options"
  | "planFollowUp"
  | "planInstaller"
  | "sampleSession"
  | "state"
>;

/**
 * Applies when neither the request nor the live project controls give a gain.
 */
const DEFAULT_MASTER_GAIN = 0.72;

/** Lets the engine have the project's tracks. */
export class ProjectTrackSync implements RoutingBuilder {
  readonly #parts: Parts;
  /**
   * Tracks already warned about, so that repeated builds log each of them once.
   */
  readonly #leftOut = new Set<string>();

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  buildRoutings(request: RoutingRequest): readonly EngineTrackRouting[] {
    // Sorted, so that new numbers don't depend on the request's order: with none taken, "b" and
    // "a" get 2 and 1.
    const trackIds = request.trackIds.toSorted();
    // The whole group is passed to each allocation, so that one track can't take the number that
    // another of them holds.
    const wiredWith = new Set(trackIds);
    return trackIds.flatMap((trackId) => {
      const engineTrackId = this.#parts.engineTrackIds.allocate(trackId, wiredWith);
      if (engineTrackId !== undefined) return trackRouting(trackId, engineTrackId, request);
      this.#warnOfLeftOut(trackId, request);
      return [];
    });
  }

  /** Ends with false when the engine has refused. */
  async syncProjectTracks(given: TrackSyncRequest): Promise<boolean> {
    const { commandBatch, controls, monitorInput, options, planFollowUp, planInstaller, state } = this.#parts;
    const request = withLiveParameters(given, options.readDesiredRuntime());
    const { resetEngine = true, masterGain = DEFAULT_MASTER_GAIN, tempoBpm, muteOutput, ignoresSolo } = request;
    const { wiredTracks } = state;
    const { effectDescriptors } = wiredTracks;
    const held = monitorInput.heldTrackIds;
    // Read before the wiring is replaced, since the removals come from comparing the two.
    const before = wiredTracks.routings;
    const routings = wiredTracks.withKept(request.routings, (trackId) => held.has(trackId));
    wiredTracks.routings = routings;
    // The map is shared and refilled in place; without clearing, tracks that are no longer wired
    // would keep their effects in it.
    effectDescriptors.clear();
    for (const { trackId, effects } of routings) {
      effectDescriptors.set(trackId, engineEffectDescriptors(effects, tempoBpm, options));
    }

    // Muting yields to monitoring: with a gain of 0.72, the engine gets 0 while no track is held,
    // but 0.72 as soon as one is.
    const heardGain = muteOutput && held.size === 0 ? 0 : masterGain;
    // Solo is lifted only in the copies that are sent; the recorded wiring keeps it.
    const heard = ignoresSolo ? routings.map((routing) => ({ ...routing, solo: false })) : routings;
    const sync = { routings: heard, effectDescriptors, masterGain: heardGain, resetEngine };
    const commands = buildTrackSyncCommands(sync);
    // A reset takes the old tracks with it. Without one, those that dropped out must be removed by
    // command.
    if (resetEngine) this.#forgetSession();
    else commands.push(...removalsOf(before, routings));
    // After a refusal no instruments are sent, and the recorded master gain stays as it was.
    if (!(await commandBatch.sendAndAwait(commands, "syncProjectTracks", { skipUnchangedState: true }))) return false;

    commandBatch.sendTogether(() => {
      for (const routing of routings) controls.syncTrackInstrument(routing, tempoBpm);
    });
    // Stores the gain before muting, so the intended level isn't lost when 0 was sent.
    state.masterGain = masterGain;
    if (resetEngine) {
      // The engine has lost its plan with all else.
      planInstaller.clearFingerprint();
      planFollowUp.clear();
    }
    return true;
  }

  /** For a plan that has come without them. One that had the solo would go on silencing all others. */
  removeDeletedTracks({ tracks }: { readonly tracks: readonly EngineTrack[] }): void {
    const { commandBatch, engineTrackIds, monitorInput, state } = this.#parts;
    const { wiredTracks } = state;
    // A track held for monitoring stays even if it is missing from both the plan and the project.
    const used = new Set([...tracks.map(({ trackId }) => trackId), ...monitorInput.heldTrackIds]);
    const isKept = ({ trackId }: EngineTrack) => used.has(trackId) || engineTrackIds.isInUse(trackId);
    const before = [...wiredTracks.routings, ...wiredTracks.planned];
    wiredTracks.routings = wiredTracks.routings.filter(isKept);
    const planned = new Set(tracks.map(({ trackId }) => trackId));
    // Entries that the new plan repeats are dropped here, so that its engine numbers replace the
    // earlier ones.
    const earlier = wiredTracks.planned.filter((track) => !planned.has(track.trackId) && isKept(track));
    wiredTracks.planned = [...earlier, ...tracks.map(({ trackId, engineTrackId }) => ({ trackId, engineTrackId }))];
    commandBatch.send(removalsOf(before, [...wiredTracks.routings, ...wiredTracks.planned]));
  }

  /** An engine that begins anew has neither the samples nor the schedule that it had. */
  #forgetSession(): void {
    const { anchors, client, sampleSession } = this.#parts;
    sampleSession.beginNewSession();
    anchors.clear();
    client.clearCachedDiagnostics();
  }

  #warnOfLeftOut(trackId: string, { tracksById }: RoutingRequest): void {
    if (this.#leftOut.has(trackId)) return;
    this.#leftOut.add(trackId);
    pageLogger.warn(
      `[SidecarPlaybackBridge] Track "${tracksById[trackId]?.name ?? trackId}" is left out: ` +
        `the engine plays ${MOST_ENGINE_TRACKS_FOR_PROJECT} tracks`,
    );
  }
}

/**
 * Compares engine numbers, not track ids: a number that has passed from a deleted track to a new
 * one must not be removed. With 1, 2, 2 and 3 before and 1 and 3 after, a single removal of 2
 * results.
 */
function removalsOf(before: readonly EngineTrack[], after: readonly EngineTrack[]): readonly AudioEngineCommand[] {
  const present = new Set(after.map(({ engineTrackId }) => engineTrackId));
  const gone = new Set(before.map(({ engineTrackId }) => engineTrackId)).difference(present);
  return [...gone].map((trackId) => ({ type: "remove_track", trackId }));
}
