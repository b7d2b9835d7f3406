/*
 * Turns a project id from the page into a project file of limited size for a support report. The
 * collector reads the project's state, then the assets are loaded, chosen by projected size and
 * only at the end built into a file. Reading, measuring and building come in through the sources,
 * so this code decides just order, limits and what a failure costs. Without a project or a file
 * there is no bundle, but without assets there still is one.
 */
import { type ProjectState, registerPlainEdge, type SupportProjectBundle, supportProjectEdge } from "@corvane/agent";
import type { PageRequest, PageRequests } from "@corvane/desktop";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import { assertSafeProjectId } from "../localProject/assetFiles/assetPaths.ts";
import { FORBIDDEN_CHARACTERS } from "../midiDrag/fileNames.ts";
import { type BundleAsset, selectAssetsWithinBudget } from "./bundleAssets.ts";

/**
 * Holds for the built file, before Base64 makes it a third longer.
 */
export const MAX_SUPPORT_PROJECT_BUNDLE_BYTES = 8 * 1024 * 1024;

type BundleContent = [snapshot: EngineProjectSnapshot, assets: readonly BundleAsset[], projectName: string];

export interface ProjectBundleSources {
  readProjectState: (projectId: string) => Promise<ProjectState | null>;
  loadAssets: (projectId: string, snapshot: EngineProjectSnapshot) => Promise<BundleAsset[]>;
  /** How large the bundle would be. Reads no file; fails for what can't be bundled. */
  projectedByteLength: (...content: BundleContent) => number;
  buildBundle: (...content: BundleContent) => Promise<Uint8Array>;
  maxBytes?: number;
}

export function registerSupportProjectBundleIpc({
  requests,
  assertTrustedSender,
  ...sources
}: ProjectBundleSources & {
  requests: Pick<PageRequests, "handle">;
  assertTrustedSender: (request: PageRequest) => void;
}): void {
  const getProjectBundle = async (_: PageRequest, input: unknown) => {
    // Input of another shape becomes an empty id, which is answered with undefined before a source
    // is asked.
    const projectId = isRecord(input) && typeof input.projectId === "string" ? input.projectId.trim() : "";
    return projectId ? collectSupportProjectBundle(projectId, sources) : undefined;
  };
  registerPlainEdge(requests, supportProjectEdge, { getProjectBundle }, { assertTrustedSender });
}

/** The project as its user sees it, to look for a fault in. A report goes out without it rather than not at all. */
export async function collectSupportProjectBundle(
  projectId: string,
  sources: ProjectBundleSources,
): Promise<SupportProjectBundle | undefined> {
  try {
    // Stands before the first use of the id, and inside the try, so that a refused id ends like
    // other failures.
    assertSafeProjectId(projectId);
    const state = await sources.readProjectState(projectId);
    // The await keeps a failed build inside this try; a bare return would let the rejection past
    // the catch.
    return state ? await buildWithinBudget(state.workingSnapshot, sources) : undefined;
  } catch (error) {
    console.debug("[support] There is no project bundle for this report:", error);
    return undefined;
  }
}

async function buildWithinBudget(
  snapshot: EngineProjectSnapshot,
  { loadAssets, projectedByteLength, buildBundle, maxBytes = MAX_SUPPORT_PROJECT_BUNDLE_BYTES }: ProjectBundleSources,
): Promise<SupportProjectBundle | undefined> {
  const name = snapshot.project.name || "Corvane Project";
  const assets = await loadAssets(snapshot.projectId, snapshot).catch(() => []);
  const { included, omitted } = selectAssetsWithinBudget(assets, (candidates) => {
    try {
      return projectedByteLength(snapshot, candidates, name) <= maxBytes;
    } catch {
      // An asset that can't be measured is omitted by itself, and the choice goes on with the
      // next.
      return false;
    }
  });
  const content = await buildBundle(snapshot, included, name);
  // The projection only guides the choice, so the real size is checked too. With a limit of 999
  // and a bare project of 1000 bytes, all assets are omitted and there is still no bundle.
  if (content.length === 0 || content.length > maxBytes) return undefined;
  return {
    fileName: bundleFileName(name),
    contentBase64: Buffer.from(content).toString("base64"),
    byteLength: content.length,
    omittedAssetCount: omitted.length,
  };
}

function bundleFileName(projectName: string): string {
  // Dots go last, once trimming has brought them to the end: "a/b:  c..." becomes "ab  c...", then
  // "ab c...", then "ab c".
  const name = projectName.replace(FORBIDDEN_CHARACTERS, "").replace(/\s+/g, " ").trim().replace(/\.+$/, "");
  return /\.(corbundle|ravobundle)$/i.test(name) ? name : `${name || "project"}.corbundle`;
}
