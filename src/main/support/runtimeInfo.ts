import type { Desktop, PageRequest } from "@corvane/desktop";
import { getInstallationId } from "../launch/installationId.ts";
import { getCurrentUpdateChannel, resolveUpdateUrl, type UpdateChannel } from "../updates/index.ts";

export interface SupportRuntimeInfo {
  version: string;
  isPackaged: boolean;
  updateChannel: "dev" | UpdateChannel;
  /** Of what the studio's own process runs on. */
  shellVersion?: string;
  /** Of the browser that shows the page. */
  engineVersion?: string;
  installationId?: string;
  os?: string;
  arch?: string;
}

export interface SupportRuntimeFacts extends Omit<SupportRuntimeInfo, "updateChannel"> {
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
  requests.handle("support/runtime-info", async (request) => {
    assertTrustedSender(request);
    return collectSupportRuntimeInfo({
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
  });
}

/** What isn't known is left out. */
export function collectSupportRuntimeInfo(facts: SupportRuntimeFacts): SupportRuntimeInfo {
  const { updateUrl: _, chosenChannel: __, version, isPackaged, ...known } = facts;
  const optional = Object.fromEntries(Object.entries(known).filter(([, value]) => value));
  return { version, isPackaged, updateChannel: resolveSupportUpdateChannel(facts), ...optional };
}

export function resolveSupportUpdateChannel({
  version,
  updateUrl,
  isPackaged,
  chosenChannel,
}: SupportRuntimeFacts): SupportRuntimeInfo["updateChannel"] {
  if (!isPackaged) return "dev";
  const isNightly = chosenChannel === "nightly" || /nightly/i.test(`${version} ${updateUrl ?? ""}`);
  return isNightly ? "nightly" : "stable";
}
