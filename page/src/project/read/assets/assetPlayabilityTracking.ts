// Follows which sounds can't be played here, from what the playback plan left out to when their files have arrived.

import type { AssetTransferProgress } from "@corvane/agent";
import { type AudioProjectionSink, bindAudioProjectionSink } from "../../../appState/audioProjection.ts";
import { type AssetSyncReport, onPlaybackAssetsReported } from "../../../appState/playbackAssetReport.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import {
  isCurrentProjectSession,
  onProjectSessionChange,
  type ProjectSession,
  sessionForProject,
} from "../../core/projectSession.ts";
import { getLocalProjectBridge } from "../../core/store/localProjectBridge.ts";
import {
  type AssetPlayability,
  assetPlayability,
  forgetAssetPlayability,
  playabilitiesOf,
  updateAssetPlayability,
} from "./assetPlayability.ts";

/** A file that is here and is left out of the plan however often that is built can't be played. */
const MAX_PLANS_FOR_A_FILE = 3;

let unbindConsumer: (() => void) | null = null;

/** Lets the receiver follow the project, and the files that its sounds need. Takes the place of an earlier one. */
export function bindProjectionChangeConsumer(consumer: AudioProjectionSink): () => void {
  unbindConsumer?.();
  const unbinds = [bindAudioProjectionSink(consumer), startAssetPlayabilityTracking()];
  function unbind(): void {
    for (const each of unbinds.splice(0)) each();
    if (unbindConsumer === unbind) unbindConsumer = null;
  }
  unbindConsumer = unbind;
  return unbind;
}

let stopRunning: (() => void) | null = null;

/** Answers the operation that ends it. There is one for the whole page. */
export function startAssetPlayabilityTracking(): () => void {
  if (stopRunning) return stopRunning;
  let isActive = true;
  let transfers: { readonly sessionId: string; readonly unsubscribe: () => void } | null = null;
  /** How often a file that is here was missing in the plan, one time after the other. */
  let plansWithout = new Map<string, number>();

  function forget(): void {
    transfers?.unsubscribe();
    transfers = null;
    plansWithout = new Map();
    forgetAssetPlayability();
  }

  function followTransfers(session: ProjectSession): void {
    if (transfers?.sessionId === session.sessionId) return;
    transfers?.unsubscribe();
    const unsubscribe = getLocalProjectBridge()?.onAssetTransferProgress((event) => hearTransfer(session, event));
    transfers = unsubscribe ? { sessionId: session.sessionId, unsubscribe } : null;
  }

  /** Null as soon as nobody wants to know any more. */
  async function readAsset(session: ProjectSession, assetId: string) {
    const asset = await getLocalProjectBridge()?.getProjectAsset(session.projectId, assetId);
    return isWanted(session) ? assetPlayability(asset) : null;
  }

  const isWanted = (session: ProjectSession): boolean => isActive && isCurrentProjectSession(session);

  function hearReport({ projectId, omittedAssetIds, overCapacityAssetIds }: AssetSyncReport): void {
    const session = sessionForProject(projectId);
    if (!session) return;
    if (omittedAssetIds.length > 0) followTransfers(session);
    enqueue(async () => {
      if (!isWanted(session)) return;
      const [omitted, overCapacity] = [new Set(omittedAssetIds), new Set(overCapacityAssetIds)];
      plansWithout = new Map(Array.from(plansWithout).filter(([assetId]) => omitted.has(assetId)));
      const updates = new Map<string, AssetPlayability>();
      for (const [assetId, state] of playabilitiesOf(session)) {
        if (state !== "playable" && !omitted.has(assetId) && !overCapacity.has(assetId)) {
          updates.set(assetId, "playable");
        }
      }
      for (const assetId of overCapacity) updates.set(assetId, "unavailable");
      for (const assetId of omitted) {
        const found = await readAsset(session, assetId);
        if (!found) return;
        updates.set(assetId, found === "present" ? countPlanWithout(assetId) : found);
      }
      if (updates.size > 0) updateAssetPlayability(session, updates, overCapacity);

      const arrived = new Map<string, AssetPlayability>();
      for (const assetId of omitted) {
        if (updates.get(assetId) !== "pending") continue;
        const found = await readAsset(session, assetId);
        if (!found) return;
        if (found === "present") arrived.set(assetId, "playable");
      }
      if (arrived.size > 0) updateAssetPlayability(session, arrived);
    });
  }

  function countPlanWithout(assetId: string): AssetPlayability {
    const count = (plansWithout.get(assetId) ?? 0) + 1;
    plansWithout.set(assetId, count);
    return count > MAX_PLANS_FOR_A_FILE ? "unavailable" : "pending";
  }

  function hearTransfer(session: ProjectSession, event: AssetTransferProgress): void {
    const { projectId, assetId, direction, transferState } = event;
    if (projectId !== session.projectId || direction !== "download") return;
    if (transferState !== "completed" && transferState !== "failed") return;
    enqueue(async () => {
      if (!isWanted(session)) return;
      const known = playabilitiesOf(session).get(assetId) ?? "playable";
      if (transferState === "failed") {
        if (known === "pending") updateAssetPlayability(session, new Map([[assetId, "unavailable"]]));
        return;
      }
      if (known === "playable") return;
      const found = await readAsset(session, assetId);
      if (!found || found === "pending") return;
      updateAssetPlayability(session, new Map([[assetId, found === "present" ? "playable" : "unavailable"]]));
    });
  }

  const unsubscribes = [onPlaybackAssetsReported(hearReport), onProjectSessionChange(forget)];
  stopRunning = () => {
    if (!isActive) return;
    isActive = false;
    stopRunning = null;
    for (const unsubscribe of unsubscribes) unsubscribe();
    forget();
  };
  return stopRunning;
}

let queue: Promise<void> = Promise.resolve();

/** One after the other: reports and transfers come at any time, and each looks at what the one before has found. */
function enqueue(update: () => Promise<void>): void {
  queue = queue.then(update).catch((error) => pageLogger.error("[assetPlayability] playability update failed", error));
}
