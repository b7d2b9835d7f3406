import type { AudioEngineCommand } from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import type { CommandBatchQueue } from "../../host/index.ts";
import { type EngineTrackRouting, type RoutingBuilder, type RoutingRequest, trackRouting } from "../../plans/index.ts";
import type { TrackSyncRequest } from "../playbackBridge.ts";
import { type EngineEffectOptions, engineEffectDescriptors } from "./engineEffects.ts";
import { type EngineTrackIds, MOST_ENGINE_TRACKS_FOR_PROJECT } from "./engineTrackIds.ts";
import { buildTrackSyncCommands } from "./trackSyncCommands.ts";
import type { WiredTracks } from "./wiredTracks.ts";

interface ProjectTrackSyncOptions extends EngineEffectOptions {
  readonly wiredTracks: WiredTracks;
  readonly engineTrackIds: EngineTrackIds;
  readonly commandBatch: Pick<CommandBatchQueue, "sendAndAwait">;
  /** On which a live note is held. */
  readonly getHeldTrackIds: () => ReadonlySet<string>;
  /** A new sample session begins; the schedule's anchors and the last diagnostics belong to the past. */
  readonly onEngineReset: () => void;
  /** Their patches, and their samplers' knobs. */
  readonly syncTrackInstruments: (routings: readonly EngineTrackRouting[], tempoBpm: number | undefined) => void;
  readonly setCurrentMasterGain: (gain: number) => void;
}

const DEFAULT_MASTER_GAIN = 0.72;

/** Lets the engine have the project's tracks. */
export class ProjectTrackSync implements RoutingBuilder {
  readonly #options: ProjectTrackSyncOptions;
  readonly #leftOut = new Set<string>();

  constructor(options: ProjectTrackSyncOptions) {
    this.#options = options;
  }

  buildRoutings(request: RoutingRequest): readonly EngineTrackRouting[] {
    const trackIds = request.trackIds.toSorted();
    const wiredWith = new Set(trackIds);
    return trackIds.flatMap((trackId) => {
      const engineTrackId = this.#options.engineTrackIds.allocate(trackId, wiredWith);
      if (engineTrackId !== undefined) return trackRouting(trackId, engineTrackId, request);
      this.#warnOfLeftOut(trackId, request);
      return [];
    });
  }

  /** Ends with false when the engine has refused. */
  async syncProjectTracks({
    resetEngine = true,
    masterGain = DEFAULT_MASTER_GAIN,
    tempoBpm,
    muteOutput,
    ignoresSolo,
    ...request
  }: TrackSyncRequest): Promise<boolean> {
    const { wiredTracks, commandBatch, getHeldTrackIds } = this.#options;
    const { effectDescriptors } = wiredTracks;
    const held = getHeldTrackIds();
    const before = wiredTracks.routings;
    const routings = wiredTracks.withKept(request.routings, (trackId) => held.has(trackId));
    wiredTracks.routings = routings;
    effectDescriptors.clear();
    for (const { trackId, effects } of routings) {
      effectDescriptors.set(trackId, engineEffectDescriptors(effects, tempoBpm, this.#options));
    }

    const heardGain = muteOutput && held.size === 0 ? 0 : masterGain;
    const heard = ignoresSolo ? routings.map((routing) => ({ ...routing, solo: false })) : routings;
    const sync = { routings: heard, effectDescriptors, masterGain: heardGain, resetEngine };
    const commands = buildTrackSyncCommands(sync);
    if (resetEngine) this.#options.onEngineReset();
    else commands.push(...removalsOf(before, routings));
    if (!(await commandBatch.sendAndAwait(commands, "syncProjectTracks", { skipUnchangedState: true }))) return false;

    this.#options.syncTrackInstruments(routings, tempoBpm);
    this.#options.setCurrentMasterGain(masterGain);
    return true;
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

function removalsOf(
  before: readonly EngineTrackRouting[],
  after: readonly EngineTrackRouting[],
): readonly AudioEngineCommand[] {
  const present = new Set(after.map(({ engineTrackId }) => engineTrackId));
  const gone = before.filter(({ engineTrackId }) => !present.has(engineTrackId));
  return gone.map(({ engineTrackId }) => ({ type: "remove_track", trackId: engineTrackId }));
}
