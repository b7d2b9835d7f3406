import type { HistoryRestoreRequest } from "@corvane/agent";
import {
  type AutomationLaneRecord,
  type EngineProjectSnapshot,
  findTrack,
  hasSameSound,
  indexById,
  isSameDevice,
  type TrackRecord,
} from "@corvane/project-ops";
import { afterCommit } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { type MetInstrument, orphanedLanes } from "./carriedInstruments.ts";

/** An instrument in whose place another one was chosen here while others worked on it. */
export interface ReplacedInstrument {
  /** As the undo step of that choice has it. */
  readonly known: TrackRecord;
  /** As the others have left it. */
  readonly theirs: TrackRecord;
  readonly lanes: readonly AutomationLaneRecord[];
}

const keyOf = (projectId: string, { id, version }: TrackRecord) => `${projectId} ${id} ${version}`;

/** Kept for as long as there is an undo: that ends with the studio, too. */
export function rememberReplacedInstruments(
  store: LocalProjectStore,
  confirmed: EngineProjectSnapshot,
  shown: EngineProjectSnapshot,
  met: ReadonlyMap<string, MetInstrument>,
): void {
  for (const { replaced } of met.values()) {
    const chosen = replaced && findTrack(shown, replaced.known.id);
    if (!chosen || isSameDevice(chosen, replaced.known)) continue;
    const lanes = orphanedLanes(confirmed, chosen);
    const key = keyOf(confirmed.projectId, replaced.known);
    afterCommit(store, () => store.replacedInstruments.set(key, { ...replaced, lanes }));
  }
}

/** The request with the instruments that it brings back as others have left them, and what they had automated of them. */
export function withInstrumentsOfOthers<Request extends HistoryRestoreRequest>(
  store: LocalProjectStore,
  projectId: string,
  request: Request,
): Request {
  const [side, other] = request.direction === "undo" ? (["before", "after"] as const) : (["after", "before"] as const);
  const bases = request.bases.map((basis) => {
    const { tracks, automationLanes } = basis[side];
    const replaced = Object.values(tracks).flatMap((track) => {
      const found = store.replacedInstruments.get(keyOf(projectId, track));
      const left = basis[other].tracks[track.id];
      const isBroughtBack = left && !isSameDevice(left, track);
      return found && isBroughtBack && hasSameSound(found.known, track) ? [{ ...found, track }] : [];
    });
    if (replaced.length === 0) return basis;
    const restored = replaced.map(({ track, theirs: { presetId, instrumentId, deviceKind, instrumentSource } }) => {
      return { ...track, presetId, instrumentId, deviceKind, instrumentSource };
    });
    const entities = {
      ...basis[side],
      tracks: { ...tracks, ...Object.fromEntries(indexById(restored)) },
      automationLanes: { ...automationLanes, ...Object.fromEntries(indexById(replaced.flatMap(({ lanes }) => lanes))) },
    };
    return { ...basis, [side]: entities };
  });
  return { ...request, bases };
}
