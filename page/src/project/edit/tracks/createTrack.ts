import type { ProjectOperation, TrackKind, TrackRecord } from "@corvane/project-ops";
import { getAppView } from "../../../appState/appView.ts";
import { readChosen } from "../../../appState/chosen.ts";
import { pickTrackColorIndex } from "../../../theme/trackColors.ts";
import type { IntentPatch } from "../../core/changeIntent.ts";
import type { HistoryGesture } from "../../core/history/historyGesture.ts";
import { requireAcceptedChange } from "../../core/mutations/mutationOutcome.ts";
import { submitProjectOps } from "../../core/mutations/submitProjectMutation.ts";
import { projectTrackWithInstrument } from "../../core/projection/projectedTrack.ts";
import { allocateTrackName, type NameFamily } from "../../read/selectors/newTrack.ts";
import { listProjectTracks } from "../../read/selectors/projectMembership.ts";
import { isStillOpen, requireOpenProjectId } from "../openEntities.ts";
import { planTrackCreation } from "./planTrackCreation.ts";
import { moveTrackFocus, showTrackWithClip, whileProjectLoads } from "./trackFocus.ts";

// No two names may differ only in their case, so "track 3" counts too.
const MIDI_TRACKS: NameFamily = { base: "Track", pattern: /^track(?:\s+(\d+))?$/i };
const AUDIO_TRACKS: NameFamily = { base: "Audio", pattern: /^audio(?:\s+(\d+))?$/i };

interface TrackCreationOptions {
  readonly isUndoable?: boolean;
  /** With what it is undone. */
  readonly gesture?: HistoryGesture;
  /** Leaves selected what is selected. */
  readonly inBackground?: boolean;
}

/** Selects the new track at once, unless it is asked not to. Fails when the store refuses it. */
export const createMidiTrack = (
  requestedName = MIDI_TRACKS.base,
  options?: TrackCreationOptions,
): Promise<TrackRecord> => createTrack("midi", requestedName, MIDI_TRACKS, options);

/** What a new project begins with. Its user hasn't done anything yet that an undo could take back. */
export const createFirstTrack = (): Promise<TrackRecord> =>
  createTrack("midi", `${MIDI_TRACKS.base} 1`, MIDI_TRACKS, { isUndoable: false });

/** The same for a new project that hasn't been opened yet. */
export async function addFirstTrack(projectId: string): Promise<void> {
  const { operation } = planTrackCreation(projectId, {
    name: `${MIDI_TRACKS.base} 1`,
    trackKind: "midi",
    colorIndex: pickTrackColorIndex(0, []),
  });
  requireAcceptedChange(await submitProjectOps(projectId, [operation], undefined));
}

export const createAudioTrack = (options?: TrackCreationOptions): Promise<TrackRecord> =>
  createTrack("audio", AUDIO_TRACKS.base, AUDIO_TRACKS, options);

/** For a track that comes with its content. */
export const nextAudioTrackName = (): string =>
  allocateTrackName(getAppView(), requireOpenProjectId(), AUDIO_TRACKS.base, AUDIO_TRACKS);

async function createTrack(
  trackKind: TrackKind,
  requestedName: string,
  family: NameFamily,
  options: TrackCreationOptions = {},
): Promise<TrackRecord> {
  const projectId = requireOpenProjectId();
  const view = getAppView();
  const colors = listProjectTracks(view).map(({ colorIndex = 0 }) => colorIndex);
  const { operation, track } = planTrackCreation(projectId, {
    name: allocateTrackName(view, projectId, requestedName, family),
    trackKind,
    colorIndex: pickTrackColorIndex(colors.length, colors),
  });
  return commitNewTrack({
    ops: [operation],
    intent: { tracks: { [track.id]: track } },
    track,
    initialClipId: null,
    ...options,
  });
}

interface NewTrack extends TrackCreationOptions {
  readonly ops: readonly ProjectOperation[];
  readonly intent: IntentPatch;
  readonly track: TrackRecord;
  readonly initialClipId: string | null;
}

/** Creates a track and selects it at once, unless it is asked not to. */
export async function commitNewTrack({
  ops,
  intent,
  track,
  initialClipId,
  isUndoable = true,
  gesture,
  inBackground = false,
}: NewTrack): Promise<TrackRecord> {
  const projectId = requireOpenProjectId();
  const before = readChosen();
  const history = isUndoable ? ({ label: "arrangement", gesture } as const) : undefined;
  await whileProjectLoads(projectId, async () => {
    const submission = submitProjectOps(projectId, ops, intent, { history });
    const goBack = inBackground ? () => {} : moveTrackFocus(before, () => showTrackWithClip(track.id, initialClipId));
    try {
      requireAcceptedChange(await submission);
    } catch (error) {
      goBack();
      throw error;
    }
  });
  const { entities, lists, trackId } = getAppView();
  // While a new project is still being opened, its first track can't be selected before it is stored.
  const isWaitedFor = !inBackground && isStillOpen(projectId) && ["", track.id].includes(trackId);
  if (isWaitedFor) showTrackWithClip(track.id, lists.clipsByTrack.get(track.id)?.[0] ?? initialClipId);
  return entities.tracks.get(track.id) ?? projectTrackWithInstrument(projectId, track);
}
