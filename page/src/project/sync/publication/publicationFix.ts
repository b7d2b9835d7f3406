/*
 * Turns a blocked publication into a link the user can follow, and follows it. The block's issues,
 * or failing those its error text, give the id of one sound; the project's snapshot then gives the
 * first clip that uses it, or else the track whose instrument does. The resulting target is plain
 * data, so it can be kept and handed to the navigation later, which writes it into the shell and
 * selection stores.
 */
import { discoverTrackInstrumentAssets, type EngineProjectSnapshot } from "@corvane/project-ops";
import { selectionStore } from "../../../appState/selectionSlice.ts";
import { shellStore } from "../../../appState/shellSlice.ts";
import { singleTrackSelection } from "../../../appState/trackSelection.ts";
import type { PublicationIssueCode } from "./publicationAssets.ts";
import type { PublicationBlock } from "./publicationGuidance.ts";
import { isLocalIssue, localIssueCodeOfText, primaryPublicationIssueCode } from "./publicationIssueTexts.ts";

/** Where the user can do something about the sound that holds a publication up. */
export type PublicationFixTarget =
  | {
      readonly kind: "clip";
      readonly assetId: string;
      readonly clipId: string;
      readonly trackId: string;
      readonly startBeat: number;
    }
  /** The track whose instrument plays the sound, where one does. */
  | { readonly kind: "workspace"; readonly assetId: string; readonly trackId?: string };

export interface PublicationFixLink {
  readonly label: string;
  readonly tooltip: string;
  readonly target: PublicationFixTarget;
}

/** Without the project's snapshot, the link leads to the workspace only. */
export function publicationFixLink({
  snapshot,
  ...block
}: PublicationBlock & { readonly snapshot?: EngineProjectSnapshot | null }): PublicationFixLink | null {
  const blocking = blockingAsset(block);
  if (!blocking) return null;
  const { assetId, code } = blocking;
  // Clips without an asset are passed over, and of several clips with the sound the first in the
  // snapshot's order wins.
  const clip = snapshot?.clips.find(({ asset }) => asset?.assetId === assetId);
  if (!clip) {
    const tooltip = "Open the project workspace to fix the affected audio";
    const track = snapshot?.tracks.find(({ id, instrumentSource }) =>
      discoverTrackInstrumentAssets(id, instrumentSource).some(({ asset }) => asset.assetId === assetId),
    );
    // Where no track was found the spread adds no key, so the target has no trackId and the
    // navigation goes no further than the arrangement.
    const target: PublicationFixTarget = { kind: "workspace", assetId, ...(track && { trackId: track.id }) };
    return { label: "Open workspace", tooltip, target };
  }
  const { id: clipId, trackId, startBeat } = clip;
  const target: PublicationFixTarget = { kind: "clip", assetId, clipId, trackId, startBeat };
  return code === "referenced_only"
    ? { label: "Open audio clip", tooltip: "Select the audio clip that still needs collecting", target }
    : { label: "Open clip", tooltip: "Select the audio clip that references this file", target };
}

/**
 * Takes an id only in the 8-4-4-4-12 form of a UUID right after the word "asset", so "Asset one
 * was deleted locally" names no sound.
 */
const NAMED_ASSET = /\basset\s+([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})/i;

function blockingAsset({
  assetIssues = [],
  publicationError,
}: PublicationBlock): { readonly assetId: string; readonly code: PublicationIssueCode } | null {
  // Issues of the upload are left out, so a list with nothing but upload_failed gives no link
  // unless the error text has both an id and a local phrase.
  const local = assetIssues.filter(isLocalIssue);
  const primary = primaryPublicationIssueCode(local);
  // An empty list has null as its primary code, which no issue carries, and so falls through to
  // the error text.
  const issue = local.find(({ code }) => code === primary);
  if (issue) return issue;
  const error = publicationError ?? "";
  const assetId = NAMED_ASSET.exec(error)?.[1];
  const code = localIssueCodeOfText(error);
  return assetId && code ? { assetId, code } : null;
}

export function navigateToPublicationFix(target: PublicationFixTarget): void {
  const { showEditors, showDetailView, setWorkspaceFocusTarget, setSelectedContextArea } = shellStore.getState();
  showEditors();
  setWorkspaceFocusTarget("arrangement");
  const { trackId } = target;
  if (!trackId) return;
  const { setTrackListSelection, switchTrack, switchClip, setArrangementCursor } = selectionStore.getState();
  setTrackListSelection(singleTrackSelection(trackId));
  switchTrack(trackId);
  if (target.kind === "workspace") {
    // Its samples are there, to be imported again.
    showDetailView("device");
    return;
  }
  // A track may have been chosen last, and Delete would do nothing.
  setSelectedContextArea("arrangement");
  const { clipId, startBeat } = target;
  switchClip(clipId);
  setArrangementCursor({ trackId, beat: startBeat, broughtToClipId: clipId });
  // It is meant alone, whatever was picked with it.
  selectionStore.setState({ pickedClipIds: new Set() });
}
