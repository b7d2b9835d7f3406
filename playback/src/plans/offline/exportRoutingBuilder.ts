import {
  type EngineTrackRouting,
  type RoutingBuilder,
  type RoutingRequest,
  trackRouting,
} from "../build/planRouting.ts";

/** The tracks of an engine that plays one render, whatever numbers the live engine gives them. */
export class ExportRoutingBuilder implements RoutingBuilder {
  readonly engineKind = "sidecar";
  readonly #engineTrackIds = new Map<string, number>();

  buildRoutings(request: RoutingRequest): readonly EngineTrackRouting[] {
    return request.trackIds.toSorted().map((trackId) => trackRouting(trackId, this.#engineTrackIdOf(trackId), request));
  }

  #engineTrackIdOf(trackId: string): number {
    const id = this.#engineTrackIds.get(trackId) ?? this.#engineTrackIds.size + 1;
    this.#engineTrackIds.set(trackId, id);
    return id;
  }
}
