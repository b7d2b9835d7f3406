import type { AudioSidecarIpcResult, SampleAssetUsage } from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";
import { projectAssetRegistration, type RegisterSampleAsset } from "../hostSamples/sampleRegistration.ts";
import { collectProjectAudioAssets, type ProjectAudioAsset } from "./projectAudioAssets.ts";

/** What a plan has to leave out: sounds that aren't on this computer, and those that the host has no room for. */
export interface LeftOutAssets {
  readonly omittedAssetIds: readonly string[];
  readonly overCapacityAssetIds: readonly string[];
}

export type ProjectAudioRegistration = LeftOutAssets &
  ({ readonly ok: true } | { readonly ok: false; readonly reason: string });

/** They tell of this one file, whatever becomes of others. */
export const FILE_FAILURES: readonly string[] = [
  "asset_unreadable",
  "decode_failed",
  "unsupported_format",
  "too_large",
];

/** Gives the host all that the project's audio clips play. */
export async function registerProjectAudioAssets({
  store,
  registerSampleAsset,
  isOmittable,
}: {
  readonly store: Parameters<typeof collectProjectAudioAssets>[0];
  readonly registerSampleAsset: RegisterSampleAsset;
  /** Whether the song can do without it. */
  readonly isOmittable: (assetId: string) => boolean | Promise<boolean>;
}): Promise<ProjectAudioRegistration> {
  const omittedAssetIds: string[] = [];
  const overCapacityAssetIds: string[] = [];
  const leftOut = { omittedAssetIds, overCapacityAssetIds };
  for (const entry of collectProjectAudioAssets(store)) {
    const register = () => registerSampleAsset(projectAssetRegistration(entry, "clip"));
    const { ok, error } = await register();
    if (ok) continue;
    const { code = "" } = error ?? {};
    if (code === "sample_buffer_capacity") overCapacityAssetIds.push(entry.assetId);
    else if (FILE_FAILURES.includes(code) || (await isOmittable(entry.assetId))) omittedAssetIds.push(entry.assetId);
    // Another person's take may have arrived in between.
    else if (!(await register()).ok) {
      const reason = `Failed to register project audio asset "${entry.assetId}" with the native host.`;
      return { ok: false, reason, ...leftOut };
    }
  }
  return { ok: true, ...leftOut };
}

/** Through the main process, which finds the file and checks it. */
export async function registerProjectSampleAssetWithHost(
  projectId: string,
  { asset: { assetId, contentHash, byteLength }, bufferId }: Pick<ProjectAudioAsset, "asset" | "bufferId">,
  usage: SampleAssetUsage,
  { nativeAssetId, analysisLeaseToken }: { nativeAssetId?: string; analysisLeaseToken?: string } = {},
): Promise<AudioSidecarIpcResult | { readonly ok: false; readonly error?: undefined }> {
  const host = desktopBridge()?.audioSidecar;
  if (!host) return { ok: false };
  return host.registerProjectSampleAsset({
    projectId,
    assetId,
    contentHash,
    byteLength,
    bufferId,
    usage,
    ...(nativeAssetId && { nativeAssetId }),
    ...(analysisLeaseToken && { analysisLeaseToken }),
  });
}
