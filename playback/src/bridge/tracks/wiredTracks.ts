import type { EffectDescriptor } from "@corvane/agent";
import type { EngineTrackRouting } from "../../plans/index.ts";

export type EngineTrack = Pick<EngineTrackRouting, "trackId" | "engineTrackId">;

/** What the engine has been told of its tracks. */
export class WiredTracks {
  routings: readonly EngineTrackRouting[] = [];
  /** Those that a plan has brought to the engine, wired or not. */
  planned: readonly EngineTrack[] = [];
  /** By track, the effects that were sent last, in the order of their slots. */
  readonly effectDescriptors = new Map<string, readonly EffectDescriptor[]>();

  routingOf(trackId: string): EngineTrackRouting | undefined {
    return this.routings.find((routing) => routing.trackId === trackId);
  }

  /** Whether the engine has been told of the track, and not yet to forget it. */
  isKnown(trackId: string): boolean {
    return [...this.routings, ...this.planned].some((each) => each.trackId === trackId);
  }

  /** Replaces the track's routing. Does nothing when the track isn't wired. */
  update(routing: EngineTrackRouting): void {
    this.routings = this.routings.map((each) => (each.trackId === routing.trackId ? routing : each));
  }

  upsert(routing: EngineTrackRouting): void {
    this.routings = [...this.routings.filter(({ trackId }) => trackId !== routing.trackId), routing];
  }

  /** The given routings, and those of other wired tracks that are to stay. */
  withKept(
    routings: readonly EngineTrackRouting[],
    isKept: (trackId: string) => boolean,
  ): readonly EngineTrackRouting[] {
    const given = new Set(routings.map(({ trackId }) => trackId));
    return [...routings, ...this.routings.filter(({ trackId }) => !given.has(trackId) && isKept(trackId))];
  }
}
