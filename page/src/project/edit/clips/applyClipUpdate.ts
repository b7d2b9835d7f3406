/*
 * Changes one clip of the open project. The whole clip is first worked out as it would be, then
 * compared with the present one, and only the differing fields are submitted, with a patch that
 * previews them. The cursor moves before the outcome is known and goes back if the change isn't
 * accepted. When the clip moves or changes length, the operations also deal with the place where
 * it is to lie.
 */
import { type ClipRecord, type EntityVersion, finiteOr, nextCopyDisplayName, valuesEqual } from "@corvane/project-ops";
import { getAppView } from "../../../appState/appView.ts";
import { clipUpdateOp } from "../../core/commands/clipCommands.ts";
import { previewClipPatchFromOps } from "../../core/commands/previewClipPatch.ts";
import type { HistoryGesture } from "../../core/history/historyGesture.ts";
import { requireAcceptedChange } from "../../core/mutations/mutationOutcome.ts";
import { submitProjectOps } from "../../core/mutations/submitProjectMutation.ts";
import { lengthAfterScriptEdit } from "../../read/notes/clipLength.ts";
import { getActiveMeter } from "../../read/notes/viewMeter.ts";
import { requireClip, requireOpenProjectId } from "../openEntities.ts";
import { clipNamesOf, finiteBeat, inActiveMeter, SHORTEST_MIDI_CLIP_BEATS } from "./clipEditContext.ts";
import { tellOfCoveredClips } from "./cutFades.ts";
import { isCursorAt, placeCursorAt } from "./openClip.ts";
import { placeClipOps } from "./overlappingSounds.ts";

/**
 * Both the type of an update and the comparison are drawn from this list. A field added here must
 * also be taken over in updatedClip, or its new value is silently dropped.
 */
const EDITED_FIELDS = [
  ...(["trackId", "name", "ravoscript"] as const),
  ...(["startBeat", "lengthBeats", "contentOffsetBeats", "audioState"] as const),
] as const satisfies readonly (keyof ClipRecord)[];

interface ClipUpdate extends Partial<Pick<ClipRecord, (typeof EDITED_FIELDS)[number]>> {
  /** The clip's, when the update was worked out from an older state of it. */
  readonly version?: EntityVersion;
}

/**
 * The lower bound for clips with an audio state; the others have the MIDI one.
 */
const SHORTEST_AUDIO_CLIP_BEATS = 0.000001;

/** Changes a clip, and makes room for it where it is to lie, if asked to. Writes only what differs. */
export async function applyClipUpdate(
  clipId: string,
  { version, ...update }: ClipUpdate,
  { overwrite = false, gesture }: { readonly overwrite?: boolean; readonly gesture?: HistoryGesture } = {},
): Promise<ClipRecord> {
  const projectId = requireOpenProjectId();
  const clip = requireClip(clipId);
  const next = updatedClip(clip, update);
  // Null and undefined count as the same, so clearing what was never set is no change. If nothing
  // differs, nothing is submitted.
  const fields = EDITED_FIELDS.filter((field) => !valuesEqual(next[field] ?? null, clip[field] ?? null));
  if (fields.length === 0) return clip;

  const isMoved = next.trackId !== clip.trackId || next.startBeat !== clip.startBeat;
  // A new name, script or content offset alone needs no room, unless the script also changes the
  // length.
  const isPlacedAnew = isMoved || next.lengthBeats !== clip.lengthBeats;
  const changes = Object.fromEntries(fields.map((field) => [field, next[field] ?? null]));
  // An update worked out from an older state passes that state's version, not the present one.
  const change = clipUpdateOp(clipId, version ?? clip.version, changes);
  const ops = isPlacedAnew ? placeClipOps(next, change, { former: clip, overwrite }) : [change];
  // The clip's own changes come last, so they win over what the preview has for the same clip.
  const clips = { ...previewClipPatchFromOps(ops), [clipId]: changes };
  // Read before submitting, as the covered clips have to be told from how they were.
  const { clips: clipsBefore } = getAppView().entities;
  // Awaited only further down, so that the cursor moves at once.
  const submission = submitProjectOps(projectId, ops, { clips }, { history: { label: "arrangement", gesture } });
  placeCursorAt(next);
  const outcome = await submission;
  // If the cursor has gone elsewhere while waiting, it is left there. This must come before the
  // outcome is checked, since a throw there would skip it.
  if (outcome.status !== "accepted" && isCursorAt(next)) placeCursorAt(clip);
  requireAcceptedChange(outcome);
  tellOfCoveredClips(ops, [clipId], clipsBefore);
  return getAppView().entities.clips.get(clipId) ?? next;
}

function updatedClip(clip: ClipRecord, update: Omit<ClipUpdate, "version">): ClipRecord {
  const ravoscript = update.ravoscript === undefined ? clip.ravoscript : inActiveMeter(update.ravoscript);
  const startBeat = finiteBeat(update.startBeat, clip.startBeat);
  const contentOffsetBeats = finiteBeat(update.contentOffsetBeats, clip.contentOffsetBeats);
  const { lengthBeats } = clip;
  // Only a new script can suggest another length. It is judged with the new start and offset, but
  // with the old length and script.
  const fittingLength =
    update.ravoscript === undefined
      ? lengthBeats
      : lengthAfterScriptEdit(
          { startBeat, lengthBeats, contentOffsetBeats },
          clip.ravoscript,
          ravoscript,
          getActiveMeter(getAppView()),
        );
  // A length in the update goes before the one that fits the script.
  const wantedLength = finiteOr(update.lengthBeats, fittingLength);
  // An audio state on either side is enough, so a clip that loses its own in this update still has
  // the audio bound.
  const shortest = update.audioState || clip.audioState ? SHORTEST_AUDIO_CLIP_BEATS : SHORTEST_MIDI_CLIP_BEATS;
  const { trackId = clip.trackId } = update;
  // The first clip of every track has the same name, and the store refuses a second one of it on a track.
  const ownName = trackId === clip.trackId ? clip.name : nextCopyDisplayName(clip.name, clipNamesOf(trackId));
  // A given name is taken as it is. For the audio state, undefined keeps the present one and null
  // clears it.
  return {
    ...clip,
    trackId,
    name: update.name ?? ownName,
    ravoscript,
    startBeat,
    // One that was cut shorter stays so: growing by a rename, it would run into the next clip.
    lengthBeats: wantedLength === lengthBeats ? lengthBeats : Math.max(shortest, wantedLength),
    contentOffsetBeats,
    audioState: update.audioState === undefined ? clip.audioState : update.audioState,
  };
}
