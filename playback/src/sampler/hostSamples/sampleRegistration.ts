import {
  buildProjectAudioContentAssetId,
  isSampleAssetFormat,
  type ProjectMixSampleRegistration,
  type SampleAssetRegistration,
  type SampleAssetUsage,
} from "@corvane/agent";
import type { ProjectAssetReference } from "@corvane/sound-catalog";
import type { LoopFrames } from "../instrument/loopFrames.ts";
import type { SampleShape } from "../instrument/sampleShape.ts";

/** A sound of the project. The main process finds its file, and checks it. */
export type ProjectAssetRegistration = ProjectMixSampleRegistration;

export type SampleRegistration = SampleAssetRegistration | ProjectAssetRegistration;

/** What became of it at the host. */
export interface SampleRegistrationResult {
  readonly ok: boolean;
  readonly decoded?: boolean;
  readonly pendingInstall?: boolean;
  readonly error?: { readonly code?: string; readonly message: string };
}

export type RegisterSampleAsset = (registration: SampleRegistration) => Promise<SampleRegistrationResult>;

export const isProjectAssetRegistration = (
  registration: SampleRegistration,
): registration is ProjectAssetRegistration => "kind" in registration && registration.kind === "projectAsset";

/** Nothing for a file that the host can't read. */
export function buildSampleAssetRegistration({
  shape,
  loop,
  ...registration
}: Omit<SampleAssetRegistration, "format" | keyof LoopFrames | "sampleRate" | "frameCount"> & {
  readonly shape?: SampleShape;
  readonly loop?: LoopFrames;
}): SampleAssetRegistration | undefined {
  const [, extension] = /\.([^./\\]+)$/.exec(registration.absolutePath) ?? [];
  const format = extension?.toLowerCase();
  if (!isSampleAssetFormat(format)) return undefined;
  return {
    ...registration,
    format,
    ...(shape && { sampleRate: shape.sampleRate, frameCount: shape.length }),
    loopStartFrame: loop?.loopStartFrame ?? null,
    loopEndFrame: loop?.loopEndFrame ?? null,
  };
}

interface RegisteredProjectAsset {
  readonly asset: ProjectAssetReference;
  readonly bufferId: number;
}

export const projectAssetRegistration = (
  { asset, bufferId }: RegisteredProjectAsset,
  usage: SampleAssetUsage,
): ProjectAssetRegistration => ({
  kind: "projectAsset",
  assetId: `project-audio-${asset.assetId}`,
  projectAssetId: asset.assetId,
  contentHash: asset.contentHash,
  byteLength: asset.byteLength,
  bufferId,
  usage,
});

/** For a sampler, which may play a sound that is a clip as well: each of the two has its own place in the host. */
export const userSampleRegistration = (registered: RegisteredProjectAsset): ProjectAssetRegistration => ({
  ...projectAssetRegistration(registered, "instrument"),
  assetId: buildProjectAudioContentAssetId(registered.asset.contentHash, registered.bufferId),
});
