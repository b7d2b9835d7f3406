import type { ProjectAsset } from "@corvane/agent";
import { discoverTrackInstrumentAssets, ZERO_WORKING_GENERATION } from "@corvane/project-ops";
import { stampProjectionChange } from "../../../appState/audioProjection.ts";
import { createEventChannel } from "../../../store/eventChannel.ts";
import type { AcceptedWorkingState } from "../../core/projection/acceptedWorkingState.ts";
import { acceptedSessionState, type ProjectSession } from "../../core/projectSession.ts";

/** "pending": its file is on its way to this device. An asset that nobody has said anything of is playable. */
export type AssetPlayability = "playable" | "pending" | "unavailable";

type Playabilities = ReadonlyMap<string, AssetPlayability>;

export interface UnavailableAsset {
  readonly projectId: string;
  readonly assetId: string;
  readonly reason: "missing" | "engine-capacity";
}

const unavailable = createEventChannel<UnavailableAsset>("assetUnavailable");
export const onAssetUnavailable = unavailable.on;

let record: { readonly session: ProjectSession; readonly assets: Playabilities } | null = null;

/** What is known of the session's assets. What was known of another session is forgotten. */
export function playabilitiesOf(session: ProjectSession): Playabilities {
  if (record?.session.sessionId !== session.sessionId) record = { session, assets: new Map() };
  return record.assets;
}

export function forgetAssetPlayability(): void {
  record = null;
}

/** Whether the file is here, as the store has it. */
export function assetPlayability(
  asset: Pick<ProjectAsset, "localState" | "remoteState" | "isGivenUp"> | null | undefined,
): "present" | "pending" | "unavailable" {
  if (asset?.localState === "present") return "present";
  const canCome = !asset?.isGivenUp && ["available", "uploading", "upload_pending"].includes(asset?.remoteState ?? "");
  return asset?.localState === "missing" && canCome ? "pending" : "unavailable";
}

/** Tells of assets that went, and lets those that came be played. */
export function updateAssetPlayability(
  session: ProjectSession,
  updates: Playabilities,
  overCapacity: ReadonlySet<string> = new Set(),
): void {
  const before = playabilitiesOf(session);
  const after: Playabilities = Object.freeze(new Map([...before, ...updates]));
  record = { session, assets: after };
  for (const [assetId, state] of updates) {
    if (state !== "unavailable" || before.get(assetId) === "unavailable") continue;
    const reason = overCapacity.has(assetId) ? "engine-capacity" : "missing";
    unavailable.emit({ projectId: session.projectId, assetId, reason });
  }
  const hasArrived = Array.from(updates).some(
    ([assetId, state]) => state === "playable" && playabilityOf(before, assetId) !== "playable",
  );
  const accepted = hasArrived && acceptedSessionState(session);
  if (accepted) dispatchPlayabilityChange(session, accepted, { before, after });
}

const playabilityOf = (assets: Playabilities, assetId: string): AssetPlayability => assets.get(assetId) ?? "playable";

/** Track by track. The samples of a track's instrument are heard in all of its clips. */
export function clipsWithChangedPlayability(
  { trackOrder, tracks, clips, clipsByTrack }: AcceptedWorkingState,
  before: Playabilities,
  after: Playabilities,
): readonly string[] {
  const hasChanged = (asset: { readonly assetId: string } | null | undefined) =>
    Boolean(asset?.assetId) && playabilityOf(before, asset!.assetId) !== playabilityOf(after, asset!.assetId);
  return trackOrder.flatMap((trackId) => {
    const clipIds = clipsByTrack.get(trackId) ?? [];
    const samples = discoverTrackInstrumentAssets(trackId, tracks.get(trackId)?.instrumentSource);
    const instrumentChanged = samples.some(({ asset }) => hasChanged(asset));
    return instrumentChanged ? clipIds : clipIds.filter((clipId) => hasChanged(clips.get(clipId)?.asset));
  });
}

/** Has the clips planned anew, as if they had been moved. */
export function dispatchPlayabilityChange(
  session: ProjectSession,
  accepted: AcceptedWorkingState,
  { before, after }: { readonly before: Playabilities; readonly after: Playabilities },
): void {
  const clipIds = clipsWithChangedPlayability(accepted, before, after);
  if (clipIds.length === 0) return;
  stampProjectionChange({
    stamp: { ...session, workingGeneration: accepted.workingGeneration ?? ZERO_WORKING_GENERATION },
    geometry: { clipIds, trackListChanged: false },
    instrument: [],
    params: [],
    effects: [],
    automation: false,
    transport: { tempo: false, meter: false, loop: false },
  });
}
