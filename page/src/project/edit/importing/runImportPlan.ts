import { getAppView } from "../../../appState/appView.ts";
import { shellStore } from "../../../appState/shellSlice.ts";
import type { HistoryGesture } from "../../core/history/historyGesture.ts";
import { noteChosenAfter } from "../../core/history/undoHistory.ts";
import { requireAcceptedChange } from "../../core/mutations/mutationOutcome.ts";
import { submitPlannedProjectMutation } from "../../core/mutations/submitProjectMutation.ts";
import { openClip } from "../clips/openClip.ts";
import { requireOpenProjectId } from "../openEntities.ts";
import { showTrackWithClip } from "../tracks/trackFocus.ts";
import { noteUserPlace, type UserPlace } from "../userPlace.ts";
import { type DisplacedClips, ImportOpsBuilder, type NewTrackSpec } from "./ImportOpsBuilder.ts";
import { type ImportBasis, importBasisOf } from "./importBasis.ts";
import type { ImportContent } from "./importedContent.ts";
import type { ImportTiming } from "./importTiming.ts";
import { addTracksBelow, type MidiPartsImport, planMidiImport } from "./planImports.ts";

export interface ImportedClips extends DisplacedClips {
  /** Those of the first clip. */
  readonly trackId: string;
  readonly clipId: string;
  /** All that the import has filled, the first clip's track before the others. */
  readonly trackIds: readonly string[];
  readonly clipIds: readonly string[];
}

export interface ImportOptions {
  readonly isStillThere?: UserPlace;
  /** With what it is undone. */
  readonly gesture?: HistoryGesture;
}

/**
 * Imports everything or, with an error, nothing; one undo takes it back. If the project moves on meanwhile, the plan is
 * asked for a second time: it begins with a new builder, and does nothing else.
 * The first clip is opened for a user who is still where the import began.
 */
export async function runImportPlan(
  plan: (basis: ImportBasis) => ImportOpsBuilder,
  { isStillThere = noteUserPlace(), gesture }: ImportOptions = {},
): Promise<ImportedClips> {
  const projectId = requireOpenProjectId();
  const { outcome, plan: planned } = await submitPlannedProjectMutation(
    projectId,
    (session, accepted) => {
      const { ops, intent, primary, trackIds, clipIds, displaced } = plan(importBasisOf(session, accepted));
      if (!primary) throw new Error("Nothing to import");
      return { ops, intent, primary, trackIds, clipIds, displaced };
    },
    { label: "arrangement", gesture },
  );
  requireAcceptedChange(outcome);
  const { primary, trackIds, clipIds, displaced } = planned!;
  const { trackId, clipId } = primary;
  if (isStillThere()) {
    showTrackWithClip(trackId, clipId);
    // Or the next paste would go to where the cursor was before, and take what lies there.
    const clip = getAppView().entities.clips.get(clipId);
    if (clip) openClip(clip);
    // The clips are what has come, and not the notes of the first one: Delete would do nothing.
    const { setWorkspaceFocusTarget, setSelectedContextArea } = shellStore.getState();
    setWorkspaceFocusTarget("arrangement");
    setSelectedContextArea("arrangement");
    noteChosenAfter(outcome.requestKey);
  }
  return { trackId, clipId, trackIds: [trackId, ...trackIds.filter((id) => id !== trackId)], clipIds, ...displaced };
}

export interface TracksAndClipsPlan {
  /** The project takes it over. */
  readonly timing?: ImportTiming | null;
  readonly newTracks: readonly (NewTrackSpec & { readonly key: string })[];
  readonly insertAfterTrackId?: string | null;
  readonly clips: readonly {
    readonly track:
      | { readonly kind: "existing"; readonly trackId: string }
      | { readonly kind: "new"; readonly key: string };
    readonly startBeat: number;
    readonly content: ImportContent;
  }[];
}

export const importTracksAndClips = (
  plan: (basis: ImportBasis) => TracksAndClipsPlan,
  options?: ImportOptions,
): Promise<ImportedClips> =>
  runImportPlan((basis) => {
    const { timing, newTracks, insertAfterTrackId, clips } = plan(basis);
    const builder = new ImportOpsBuilder(basis, timing);
    const added = addTracksBelow(builder, newTracks, insertAfterTrackId);
    const trackIdsByKey = new Map(newTracks.map(({ key }, index) => [key, added[index]!.trackId]));
    for (const { track, startBeat, content } of clips) {
      const trackId = track.kind === "existing" ? track.trackId : trackIdsByKey.get(track.key);
      if (!trackId) throw new Error("An imported clip refers to a track that is not in the import");
      builder.place(trackId, startBeat, content);
    }
    return builder;
  }, options);

interface MidiPartsRequest extends MidiPartsImport {
  readonly timing: ImportTiming | null;
}

export async function importMidiParts(
  { timing, ...request }: MidiPartsRequest,
  options?: ImportOptions,
): Promise<ImportedClips> {
  if (request.parts.length === 0) throw new Error("No MIDI parts to import");
  return runImportPlan((basis) => {
    const builder = new ImportOpsBuilder(basis, timing);
    planMidiImport(builder, request);
    return builder;
  }, options);
}
