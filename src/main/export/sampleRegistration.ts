/*
 * Turns a sample from the page's plan into a registration with a checked path and hands it to the
 * audio host. A project's sample is looked up in the catalog by id, hash and size; another sample
 * brings its own path and must have an id of the local kind. Both then go through the same
 * confinement to the allowed folders. What doesn't fit throws before the host hears of it.
 */
import {
  buildProjectAudioContentAssetId,
  type ExportRenderPlan,
  isCount,
  isExportLocalSampleAssetId,
  isExportSampleBufferId,
  isSampleAssetFormat,
  isSampleAssetRegistration,
  isSampleAssetUsage,
  isStableId,
  type MixSampleRegistration,
  type ProjectMixSampleRegistration,
  type SampleAssetRegistration,
} from "@corvane/agent";
import { isRecord } from "@corvane/sound-catalog";
import {
  type AssetCatalog,
  type AudioSidecarService,
  inferProjectAssetExtension,
  resolveSampleAssetAllowedPath,
  resolveVerifiedProjectAsset,
  SampleAssetPathError,
} from "../audioSidecar/index.ts";

type SampleRegistration = ExportRenderPlan["sampleRegistrations"][number];

interface SampleSource {
  repo: AssetCatalog;
  userDataPath: string;
  projectId: string;
}

/**
 * Lets the audio host know a sample that the page's plan plays. The page names a project's sound by its content, never by a
 * path, and other samples only where the studio keeps samples.
 */
export async function registerMixSample(
  registration: SampleRegistration,
  source: SampleSource,
  audioHost: Pick<AudioSidecarService, "registerSampleAsset">,
): Promise<{ decoded: boolean; pendingInstall: boolean }> {
  const local = isProjectSample(registration)
    ? await projectSample(registration, source)
    : assertLocalSample(registration);
  const answer: unknown = await audioHost.registerSampleAsset(confineMixSampleRegistration(source.userDataPath, local));
  // An answer that says nothing counts as decoded, and only an explicit false denies it; a pending
  // installation must be exactly true. So {} gives true and false, while { decoded: false } gives
  // false twice, which the export refuses as not installed.
  const { decoded = true, pendingInstall = false } = isRecord(answer) ? answer : {};
  return { decoded: decoded !== false, pendingInstall: pendingInstall === true };
}

/**
 * The value comes from the page and may be no object at all, on which "in" would throw.
 */
const isProjectSample = (registration: SampleRegistration): registration is ProjectMixSampleRegistration =>
  isRecord(registration) && "kind" in registration && registration.kind === "projectAsset";

async function projectSample(
  registration: ProjectMixSampleRegistration,
  { repo, userDataPath, projectId }: SampleSource,
): Promise<MixSampleRegistration> {
  const { assetId, projectAssetId, contentHash, byteLength, bufferId, usage } = registration;
  // All fields are checked before the catalog is asked. The asset id must be the one built from
  // this hash and buffer id, so that it can't name one sound and bring another.
  if (
    !/^[0-9a-f]{64}$/.test(contentHash) ||
    !isExportSampleBufferId(bufferId) ||
    assetId !== buildProjectAudioContentAssetId(contentHash, bufferId) ||
    !isStableId(projectAssetId) ||
    !isSampleAssetUsage(usage) ||
    !isCount(byteLength)
  ) {
    throw new Error("Invalid project sample asset registration");
  }
  const file = await resolveVerifiedProjectAsset({
    repo,
    userDataPath,
    projectId,
    assetId: projectAssetId,
    expectedContentHash: contentHash,
    expectedByteLength: byteLength,
    surface: "export",
  });
  // The format follows from the file that was found, as the page's word for it isn't used. An
  // extension that is no sample format is refused.
  const format = inferProjectAssetExtension(file.absolutePath, file.mediaType);
  if (!isSampleAssetFormat(format)) throw new Error("Invalid sample asset registration");
  return { assetId, bufferId, usage, absolutePath: file.absolutePath, format };
}

function assertLocalSample(registration: MixSampleRegistration): MixSampleRegistration {
  // String() gives the check a text even when the id is missing or of another type. The path is
  // judged later, in confineMixSampleRegistration.
  if (isRecord(registration) && isExportLocalSampleAssetId(String(registration.assetId))) return registration;
  throw new Error("Invalid sample asset registration");
}

export function confineMixSampleRegistration(
  userDataPath: string,
  registration: MixSampleRegistration,
): SampleAssetRegistration {
  if (!isSampleAssetRegistration(registration) || !isExportSampleBufferId(registration.bufferId)) {
    throw new Error("Invalid sample asset registration");
  }
  try {
    // The resolved path replaces the given one, so the host gets the path that passed and not the
    // one that was asked for.
    const absolutePath = resolveSampleAssetAllowedPath(userDataPath, registration.absolutePath);
    return { ...registration, absolutePath };
  } catch (error) {
    // Only a refused path is reworded. Other errors go on as they are, so a different trouble
    // isn't taken for a forbidden folder.
    if (!(error instanceof SampleAssetPathError)) throw error;
    throw new Error("Sample asset path is outside approved cache roots", { cause: error });
  }
}
