import type { ProjectMutationReceipt } from "@corvane/page/project/core";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import { buildToolProjectState } from "../toolProjectState.ts";

/** The names of what a change touched: the agent knows tracks and clips by nothing else. */
export interface ReceiptEntityNames {
  readonly trackNames: readonly string[];
  readonly clipNames: readonly string[];
  readonly clipSelectors: readonly { readonly trackName: string; readonly clipName: string }[];
}

/** What a tool that edits hands over to its result. */
export interface ReceiptOutcome {
  readonly receipt: ProjectMutationReceipt;
  readonly extras?: object;
}

type NamedState = Pick<EngineProjectSnapshot, "tracks" | "clips">;

/** What was deleted has its name in the state before. */
export function receiptEntityNames(
  receipt: ProjectMutationReceipt,
  after: NamedState,
  before: NamedState = after,
): ReceiptEntityNames {
  const tracks = new Map([...before.tracks, ...after.tracks].map((track) => [track.id, track]));
  const clips = new Map([...before.clips, ...after.clips].map((clip) => [clip.id, clip]));
  const { affected } = receipt;
  const moved = tracksThatMadeRoom(receipt);
  const trackIds = new Set([...affected.trackIds.filter((id) => !moved.has(id)), ...affected.deletedTrackIds]);
  const clipIds = new Set([...affected.clipIds, ...affected.deletedClipIds]);
  const clipSelectors = [...clipIds].flatMap((id) => {
    const clip = clips.get(id);
    const track = clip && tracks.get(clip.trackId);
    return track ? [{ trackName: track.name, clipName: clip.name }] : [];
  });
  return {
    trackNames: unique([...trackIds].flatMap((id) => tracks.get(id)?.name ?? [])),
    clipNames: unique(clipSelectors.map(({ clipName }) => clipName)),
    clipSelectors,
  };
}

/** Tracks that only went up or down a row, since another one came, went or changed its place. */
function tracksThatMadeRoom({ ops, changes }: ProjectMutationReceipt): ReadonlySet<string> {
  const fieldsOf = (id: string) => changes.flatMap(({ path }) => (path.startsWith(`tracks.${id}`) ? path : []));
  const moved = changes.flatMap(({ path }) => path.match(/^tracks\.([^.]+)\.orderIndex$/)?.[1] ?? []);
  return new Set(
    moved.filter(
      (id) =>
        !ops.some((op) => "trackId" in op && op.trackId === id) &&
        fieldsOf(id).every((path) => /\.(orderIndex|version)$/.test(path)),
    ),
  );
}

const unique = (names: readonly string[]): string[] => [...new Set(names)];

/**
 * What the same call has changed already, if it comes a second time. To be asked before anything is checked: by then the
 * project is no longer the one that the input was made for.
 */
export async function replayCommittedToolMutation(
  port: ProjectToolPort,
  clientOpId: string | undefined,
): Promise<ReceiptOutcome | undefined> {
  const receipt = clientOpId && (await port.replayProjectMutation?.(clientOpId));
  if (!receipt) return undefined;
  return { receipt, extras: receiptEntityNames(receipt, buildToolProjectState(port.getSnapshot())) };
}

/** The change stands by then, so nothing may end as a failure: not even when the project has just been left. */
export function stateAfterCommit(port: ProjectToolPort, before: EngineProjectSnapshot): EngineProjectSnapshot {
  try {
    return buildToolProjectState(port.getSnapshot());
  } catch {
    return before;
  }
}
