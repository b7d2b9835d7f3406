/*
 * Brings the samples a page names to the audio sidecar service, with a path that is settled here.
 * An instrument's sample comes with a path, which is confined to the allowed roots. A project's
 * sample comes with ids, a hash and a length, and its file is found through the repository. Both
 * ways end in the shared service, whose reply is the answer.
 */
import { join } from "node:path";
import type {
  ProjectAssetRequest,
  ProjectSampleRegistration,
  SampleAssetFormat,
  SampleAssetRegistration,
  SidecarReply,
} from "@corvane/agent";
import { PROJECTS_DIR_NAME } from "../localProject/assetFiles/assetPaths.ts";
import { getLocalProjectRepository } from "../localProject/localProjectRepository.ts";
import { getUserDataDirectory } from "../localProject/userDataDirectory.ts";
import { isPathContainedInRoot } from "../paths/isPathContainedInRoot.ts";
import { canonicalizeAllowedRoot } from "./paths/confinement.ts";
import { resolveSampleAssetAllowedPath } from "./paths/sampleAssetPath.ts";
import { getAudioSidecarService } from "./sharedService.ts";
import {
  inferProjectAssetExtension,
  resolveVerifiedProjectAsset,
  type VerifiedProjectAsset,
} from "./verifiedProjectAsset.ts";

type Registered = Promise<SidecarReply<"register_sample_asset">>;

/** An instrument's sample. Those of projects have to prove that they are what the project means. */
export async function registerPageSample(registration: SampleAssetRegistration): Registered {
  const userDataPath = getUserDataDirectory();
  const absolutePath = resolveSampleAssetAllowedPath(userDataPath, registration.absolutePath);
  // The projects folder is one of the allowed roots, so the line above lets its files through. The
  // path is a real one by now, and the folder has to be made canonical too, or the two wouldn't
  // match where the data is reached through a link.
  if (isPathContainedInRoot(canonicalizeAllowedRoot(join(userDataPath, PROJECTS_DIR_NAME)), absolutePath)) {
    throw new Error("Project sample assets must be registered through trusted catalog authority");
  }
  return getAudioSidecarService().registerSampleAsset({ ...registration, absolutePath });
}

export async function registerProjectSample(
  { bufferId, usage, ...asset }: ProjectSampleRegistration,
  assetId: string,
): Registered {
  const { absolutePath, contentHash, mediaType } = await resolveProjectSound(asset);
  // The host says which formats it can't read.
  const format = inferProjectAssetExtension(absolutePath, mediaType) as SampleAssetFormat;
  // There is no path in the request to take over: it comes from the resolved asset.
  const registration = { assetId, absolutePath, format, bufferId, usage };
  return getAudioSidecarService().registerVerifiedSampleAsset(registration, contentHash);
}

export function resolveProjectSound({
  projectId,
  assetId,
  contentHash,
  byteLength,
}: ProjectAssetRequest): Promise<VerifiedProjectAsset> {
  return resolveVerifiedProjectAsset({
    repo: getLocalProjectRepository(),
    userDataPath: getUserDataDirectory(),
    projectId,
    assetId,
    expectedContentHash: contentHash,
    expectedByteLength: byteLength,
    surface: "playback",
  });
}
