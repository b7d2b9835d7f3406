// What of each track one part of the studio needs: the sound, the mixer, the effects.

import { isAudioTrack, type TrackKind, type TrackRecord } from "@corvane/project-ops";
import {
  type DeviceKind,
  type InstalledTrackEffects,
  inferDeviceKindFromAssignment,
  mergeTrackEffects,
} from "@corvane/sound-catalog";
import type { AppView } from "../../../appState/appView.ts";
import {
  assignedInstrumentDisplayId,
  type InstrumentOfTrack,
  trackInstrumentDisplayId,
} from "../../../appState/instrumentDisplayId.ts";
import { hasSameItems } from "../listedEntities.ts";
import { type TrackNotesView, trackProjectedNotes } from "../notes/clipNotes.ts";
import type { ProjectedNote } from "../projectedNote.ts";
import { FADER_UNITY_POSITION } from "../settings/faderTaper.ts";
import type { TracksView } from "./projectMembership.ts";

export const DEFAULT_TRACK_VOLUME = FADER_UNITY_POSITION;

type ByTrack<Value> = Readonly<Record<string, Value>>;
type NotesByTrack = ByTrack<readonly ProjectedNote[]>;

const NO_NOTES_BY_TRACK: NotesByTrack = Object.freeze({});

/**
 * What the last record was built from, kept to decide whether it can be given out again.
 */
interface RememberedNotes {
  readonly projectId: string;
  readonly trackIds: readonly string[];
  readonly notes: readonly (readonly ProjectedNote[])[];
  readonly byTrack: NotesByTrack;
}

/**
 * There is one slot for the whole page, so asking for another project replaces it. A project
 * without tracks leaves it as it is.
 */
let remembered: RememberedNotes | null = null;

/** What every track plays, on the timeline. The same object for as long as no note has changed. */
export function selectNotesByTrack(view: TrackNotesView & Pick<AppView, "projectId">): NotesByTrack {
  const { projectId, entities } = view;
  // A listed id without a record is left out here, whereas the other selectors keep it and give it
  // their defaults.
  const trackIds = trackIdsOf(view).filter((id) => entities.tracks.has(id));
  if (trackIds.length === 0) return NO_NOTES_BY_TRACK;
  const notes = trackIds.map((id) => trackProjectedNotes(view, id));
  // All three have to match: a project switch, a changed set of tracks or a changed list of notes
  // each lead to a new record.
  const isSame =
    remembered?.projectId === projectId &&
    hasSameItems(remembered.trackIds, trackIds) &&
    hasSameItems(remembered.notes, notes);
  if (!remembered || !isSame) {
    // The notes were mapped from these very ids, so each index has its list.
    const byTrack = Object.fromEntries(trackIds.map((id, index) => [id, notes[index]!]));
    remembered = { projectId, trackIds, notes, byTrack };
  }
  return remembered.byTrack;
}

/** How a track stands in the mixer. */
export interface TrackMix {
  /** The fader's position from 0 to 1. */
  readonly volume: number;
  readonly pan: number;
  readonly muted: boolean;
  readonly solo: boolean;
}

/**
 * Only an absent value takes the default. A stored volume of 0 stays 0, a fader at the bottom,
 * while a track without one stands at 0.85.
 */
export const trackMixOf = (track: TrackRecord | undefined): TrackMix => ({
  volume: track?.volume ?? DEFAULT_TRACK_VOLUME,
  pan: track?.pan ?? 0,
  muted: track?.muted === true,
  solo: track?.solo === true,
});

/**
 * Builds a new record on each call, unlike the notes above, so its identity says nothing about a
 * change.
 */
export const selectMixByTrack = (view: TracksView): ByTrack<TrackMix> => recordOf(view, trackMixOf);

export const selectEffectChainsByTrack = (view: TracksView): ByTrack<InstalledTrackEffects> =>
  recordOf(view, (track) => mergeTrackEffects(track?.effects));

export const selectInstrumentsByTrack = (view: TracksView): ByTrack<InstrumentOfTrack> =>
  recordOf(view, trackInstrumentOf);

/**
 * Copies just the four fields that settle the instrument, so a full track record passed in doesn't
 * carry its name or mix along.
 */
export function trackInstrumentOf(track: InstrumentOfTrack | undefined): InstrumentOfTrack {
  const { presetId, instrumentId, deviceKind, instrumentSource } = track ?? NO_INSTRUMENT;
  return { presetId, instrumentId, deviceKind, instrumentSource };
}

export const selectInstrumentIdsByTrack = (view: TracksView): ByTrack<string> =>
  recordOf(view, (track) => trackInstrumentDisplayId(track ?? NO_INSTRUMENT));

/**
 * Declared below its users, which is fine because they read it only when called, after the module
 * has loaded.
 */
const NO_INSTRUMENT: InstrumentOfTrack = {};

/**
 * An empty project id stops before the lookup, and a project without a list gives an empty one, so
 * callers can map without a check.
 */
const trackIdsOf = ({ projectId, lists }: Pick<TracksView, "projectId" | "lists">): readonly string[] =>
  (projectId && lists.tracksByProject.get(projectId)) || [];

/**
 * The lists can be ahead of the entities. An id whose record isn't there yet still gets an entry,
 * made from undefined, so each reader passed in must cope with that.
 */
const recordOf = <Value>(view: TracksView, read: (track: TrackRecord | undefined) => Value): ByTrack<Value> =>
  Object.fromEntries(trackIdsOf(view).map((id) => [id, read(view.entities.tracks.get(id))]));

/**
 * The track's own kind wins, then what its instrument id suggests, then "sampler".
 */
export const trackDeviceKind = (track: InstrumentOfTrack): DeviceKind =>
  track.deviceKind ?? inferDeviceKindFromAssignment({ presetId: assignedInstrumentDisplayId(track) }) ?? "sampler";

/**
 * A track that doesn't exist counts as "synth", not as the "sampler" that an existing track of
 * unknown kind gets.
 */
export const selectTrackDeviceKind =
  (trackId: string) =>
  ({ entities }: Pick<TracksView, "entities">): DeviceKind => {
    const track = entities.tracks.get(trackId);
    return track ? trackDeviceKind(track) : "synth";
  };

export const trackKindOf = ({ entities }: Pick<TracksView, "entities">, trackId: string): TrackKind =>
  entities.tracks.get(trackId)?.trackKind ?? "midi";

/**
 * A clip with an asset is audio whatever its track is. Without one the track decides, and an
 * unknown clip or track gives false.
 */
export function isAudioClip({ entities }: Pick<AppView, "entities">, clipId: string): boolean {
  const clip = entities.clips.get(clipId);
  const track = clip && entities.tracks.get(clip.trackId);
  return Boolean(clip?.asset || (track && isAudioTrack(track)));
}
