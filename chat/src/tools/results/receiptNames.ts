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
  { affected }: ProjectMutationReceipt,
  after: NamedState,
  before: NamedState = after,
): ReceiptEntityNames {
  const tracks = new Map([...before.tracks, ...after.tracks].map((track) => [track.id, track]));
  const clips = new Map([...before.clips, ...after.clips].map((clip) => [clip.id, clip]));
  const trackIds = new Set([...affected.trackIds, ...affected.deletedTrackIds]);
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
