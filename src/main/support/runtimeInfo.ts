/*
 * Tells the page which build of the studio runs on what system. The handler gathers the facts anew
 * at each request, and a function without side effects then drops the unknown ones and boils feed
 * address, version and chosen channel down to one channel name.
 */
import { registerPlainEdge, runtimeInfoEdge, type SupportRuntimeInfo, type UpdateChannel } from "@corvane/agent";
import type { Desktop, PageRequest } from "@corvane/desktop";
import { getInstallationId } from "../launch/installationId.ts";
import { getCurrentUpdateChannel, resolveUpdateUrl } from "../updates/index.ts";

interface SupportRuntimeFacts extends Omit<SupportRuntimeInfo, "updateChannel"> {
  updateUrl: string | null;
  chosenChannel: UpdateChannel;
}

export function registerSupportRuntimeInfoIpc({
  desktop: { app, requests, engineVersion },
  assertTrustedSender,
}: {
  desktop: Pick<Desktop, "app" | "requests" | "engineVersion">;
  assertTrustedSender: (request: PageRequest) => void;
}): void {
  // An engine version that can't be had becomes undefined and is dropped later, so it doesn't fail
  // the request.
  const getRuntimeInfo = async () =>
    collectSupportRuntimeInfo({
      version: app.version,
      isPackaged: app.isPackaged,
      updateUrl: resolveUpdateUrl(app),
      chosenChannel: getCurrentUpdateChannel(),
      shellVersion: process.versions.node,
      engineVersion: (await engineVersion().catch(() => null)) ?? undefined,
      installationId: await getInstallationId(),
      os: process.platform,
      arch: process.arch,
    });
  registerPlainEdge(requests, runtimeInfoEdge, { getRuntimeInfo }, { assertTrustedSender });
}

/** What isn't known is left out. */
export function collectSupportRuntimeInfo(facts: SupportRuntimeFacts): SupportRuntimeInfo {
  // The first two serve only to find the channel and must not slip into the answer through
  // `known`.
  const { updateUrl: _, chosenChannel: __, version, isPackaged, ...known } = facts;
  // Drops empty strings as well as undefined. `isPackaged` is kept apart because its false would
  // be dropped too.
  const optional = Object.fromEntries(Object.entries(known).filter(([, value]) => value));
  return { version, isPackaged, updateChannel: resolveSupportUpdateChannel(facts), ...optional };
}

export function resolveSupportUpdateChannel({
  version,
  updateUrl,
  isPackaged,
  chosenChannel,
}: SupportRuntimeFacts): SupportRuntimeInfo["updateChannel"] {
  // Comes first, so a development run stays "dev" even with nightly chosen.
  if (!isPackaged) return "dev";
  // One sign is enough: version "1.3.0-Nightly.1" counts as nightly although the chosen channel is
  // stable.
  const isNightly = chosenChannel === "nightly" || /nightly/i.test(`${version} ${updateUrl ?? ""}`);
  return isNightly ? "nightly" : "stable";
}
