/*
 * Lists the project's media files, each with the places that play it. `usagesByAsset` collects
 * those places from clips and from the instruments of tracks; the local store then supplies the
 * files and their facts. Without a store, the files are derived from the usages, and their facts
 * from the clips. Both ways end sorted by asset id, and the usages within a file have a fixed
 * order too.
 */
import type { ListedProjectAsset } from "@corvane/agent";
import { collator, discoverTrackInstrumentAssets, type ProjectAssetUsage } from "@corvane/project-ops";
import { type ProjectAssetReference, pickDefined } from "@corvane/sound-catalog";
import { getWorkingAppView } from "../../core/projection/workingAppView.ts";
import { getLocalProjectBridge } from "../../core/store/localProjectBridge.ts";
import { type ClipsView, listClipAssetReferences, listProjectClips } from "./projectMembership.ts";

type AssetFacts = Pick<
  ListedProjectAsset,
  | "assetId"
  | "projectId"
  | "contentHash"
  | "mediaType"
  | "durationSeconds"
  | "channels"
  | "sampleRate"
  | "byteLength"
  | "generatedProvenance"
>;

/** One of the project's media files, and everywhere that it is played. */
export interface ProjectAssetReferences
  extends AssetFacts,
    Partial<Pick<ListedProjectAsset, "storageMode" | "localState" | "remoteState">> {
  /**
   * Empty for a file that the store has but nothing plays.
   */
  readonly references: readonly ProjectAssetUsage[];
}

/** As the store has the project. Files that are only attached to a chat don't count. */
export async function listProjectAssetReferences(): Promise<readonly ProjectAssetReferences[]> {
  const view = getWorkingAppView();
  const { projectId } = view;
  if (!projectId) return [];
  // Collected before the store is asked, so the references describe the project as it was at the
  // call, even if it changes during the await.
  const usages = usagesByAsset(view);
  const bridge = getLocalProjectBridge();
  if (!bridge) return referencesWithoutStore(view, usages);
  // The store's list decides which files appear: a usage whose file isn't listed is dropped. A
  // chat attachment stays if something in the project also plays it.
  return (await bridge.listProjectAssets(projectId))
    .filter(({ assetId, chatAttachment }) => !chatAttachment || usages.has(assetId))
    .map((asset) => ({ ...storedFacts(asset), references: usages.get(asset.assetId) ?? [] }))
    .sort((a, b) => collator.compare(a.assetId, b.assetId));
}

function storedFacts(asset: ListedProjectAsset): Omit<ProjectAssetReferences, "references"> {
  const { assetId, projectId, contentHash, mediaType, durationSeconds, channels, sampleRate, byteLength } = asset;
  const { storageMode, localState, remoteState, generatedProvenance } = asset;
  // Named one by one rather than spread, so that other members of the stored asset, such as
  // `chatAttachment`, don't get out.
  return {
    assetId,
    projectId,
    byteLength,
    storageMode,
    localState,
    remoteState,
    ...pickDefined({ contentHash, mediaType, durationSeconds, channels, sampleRate }),
    ...(generatedProvenance && { generatedProvenance: withoutPrompt(generatedProvenance) }),
  };
}

/** What the user asked for in words is theirs alone. */
function withoutPrompt(
  provenance: NonNullable<ListedProjectAsset["generatedProvenance"]>,
): NonNullable<ListedProjectAsset["generatedProvenance"]> {
  if (!("prompt" in provenance)) return provenance;
  // Leaves the prompt out of a copy; the stored provenance isn't changed. The cast is needed
  // because the rest no longer has the declared type.
  const { prompt, ...rest } = provenance;
  return rest as typeof provenance;
}

type Usages = ReadonlyMap<string, readonly ProjectAssetUsage[]>;

function usagesByAsset(view: ClipsView): Usages {
  const usages = new Map<string, ProjectAssetUsage[]>();
  // Makes a new array for each addition, so the lists in this map belong to it alone and can be
  // sorted in place below.
  const add = (assetId: string, usage: ProjectAssetUsage) =>
    void usages.set(assetId, [...(usages.get(assetId) ?? []), usage]);
  for (const [assetId, clips] of listClipAssetReferences(listProjectClips(view))) {
    for (const usage of clips) add(assetId, usage);
  }
  for (const { id, instrumentSource } of view.entities.tracks.values()) {
    for (const { asset, usage } of discoverTrackInstrumentAssets(id, instrumentSource)) add(asset.assetId, usage);
  }
  // Makes the order independent of how tracks and clips were walked.
  for (const list of usages.values()) {
    list.sort((a, b) => collator.compare(assetUsageSortKey(a), assetUsageSortKey(b)));
  }
  return usages;
}

/** `"drumPad:<track>:036"` */
export function assetUsageSortKey(usage: ProjectAssetUsage): string {
  const place = `${usage.kind}:${usage.trackId}`;
  // There is no default: in strict mode, a new kind of usage without a case is a compile error
  // here.
  switch (usage.kind) {
    case "clip":
      return `${place}:${usage.clipId}`;
    case "synthOscillator":
      return `${place}:${usage.oscillator}`;
    case "drumPad":
      // Padded so that order as text is order by number: 36 becomes "036" and comes before "100",
      // while a bare "36" would come after it character by character.
      return `${place}:${String(usage.midiNote).padStart(3, "0")}`;
    case "samplerSample":
      return place;
  }
}

/** Then only the clips tell of the files. */
function referencesWithoutStore(view: ClipsView, usages: Usages): readonly ProjectAssetReferences[] {
  const assets = new Map<string, ProjectAssetReference>();
  for (const { asset } of listProjectClips(view)) {
    // Several clips may play one file; the facts of the first are used.
    if (asset && !assets.has(asset.assetId)) assets.set(asset.assetId, asset);
  }
  // Starts from the usages, so a file that nothing plays can't appear here.
  return Array.from(usages, ([assetId, references]) => {
    // A file played only by an instrument has no entry in `assets`: it gets a `byteLength` of 0
    // and no other facts.
    const { contentHash, mediaType, durationSeconds, channels, sampleRate, byteLength } = assets.get(assetId) ?? {};
    return {
      assetId,
      projectId: view.projectId,
      references,
      byteLength: byteLength ?? 0,
      ...pickDefined({ contentHash, mediaType, durationSeconds, channels, sampleRate }),
    };
  }).sort((a, b) => collator.compare(a.assetId, b.assetId));
}
