// Reading a script is what costs: each text is read once, for as long as its clip keeps it and the meter stays.

import type { ClipRecord, TrackRecord } from "@corvane/project-ops";
import type { AppView } from "../../../appState/appView.ts";
import { listedEntities } from "../listedEntities.ts";
import type { ProjectedNote } from "../projectedNote.ts";
import { midiClipWindow } from "./clipWindow.ts";
import { performedClipNotes, toTimelineNotes } from "./noteView.ts";
import { projectRavoScriptToNotesWithId } from "./projectScript.ts";
import { getActiveTimeSignature } from "./viewMeter.ts";

type Notes = readonly ProjectedNote[];

export const CLIP_NOTES_CACHE_LIMIT = 4096;
const NO_NOTES: Notes = Object.freeze([]);

interface ReadScript {
  readonly script: string;
  readonly timeSignature: string;
  readonly notes: Notes;
}

const scriptsByClip = new Map<string, ReadScript>();

/** By the clip's text, so that a clip which is only moved isn't read again. */
export function getClipProjectedNotes(clipId: string, script: string | null | undefined, timeSignature: string): Notes {
  const text = script ?? "";
  const known = scriptsByClip.get(clipId);
  if (known?.script === text && known.timeSignature === timeSignature) return known.notes;
  const notes = text.trim() ? projectRavoScriptToNotesWithId(text, clipId, timeSignature) : NO_NOTES;
  scriptsByClip.delete(clipId);
  const [oldest] = scriptsByClip.size >= CLIP_NOTES_CACHE_LIMIT ? scriptsByClip.keys() : [];
  if (oldest !== undefined) scriptsByClip.delete(oldest);
  scriptsByClip.set(clipId, { script: text, timeSignature, notes });
  return notes;
}

/** Whatever holds the text: a changed entity is another object, and its notes are kept with it. */
const entityNotes = rememberByMeter((entity: ClipRecord | TrackRecord, timeSignature) =>
  "startBeat" in entity
    ? getClipProjectedNotes(entity.id, entity.ravoscript, timeSignature)
    : projectRavoScriptToNotesWithId(entity.ravoscript, entity.id, timeSignature),
);

const performedNotes = rememberByMeter((clip: ClipRecord, timeSignature) =>
  toTimelineNotes(performedClipNotes(midiClipWindow(clip), entityNotes(clip, timeSignature))),
);

const performedNotesOfClips = rememberByMeter((clips: readonly ClipRecord[], timeSignature) =>
  clips.flatMap((clip) => performedNotes(clip, timeSignature)),
);

/** What a track plays, on the timeline; the same list for as long as it is the same. Without clips, its own text plays. */
export function trackProjectedNotes(view: TrackNotesView, trackId: string): Notes {
  const { entities, lists } = view;
  const timeSignature = getActiveTimeSignature(view);
  const clipIds = lists.clipsByTrack.get(trackId);
  if (clipIds?.length) return performedNotesOfClips(listedEntities(entities.clips, clipIds), timeSignature);
  const track = entities.tracks.get(trackId);
  return track ? entityNotes(track, timeSignature) : NO_NOTES;
}

export type TrackNotesView = Pick<AppView, "entities" | "lists" | "activeCompositionSettings">;

/** All notes of the clip's text, whether its window shows them or not. */
export function clipSourceNotes(view: TrackNotesView, clipId: string): Notes {
  const clip = view.entities.clips.get(clipId);
  return clip ? entityNotes(clip, getActiveTimeSignature(view)) : NO_NOTES;
}

/** Each owner's notes in the meter in which they were asked for last. */
function rememberByMeter<Owner extends object>(read: (owner: Owner, timeSignature: string) => Notes) {
  const known = new WeakMap<Owner, { readonly timeSignature: string; readonly notes: Notes }>();
  return (owner: Owner, timeSignature: string): Notes => {
    const last = known.get(owner);
    if (last?.timeSignature === timeSignature) return last.notes;
    const notes = read(owner, timeSignature);
    known.set(owner, { timeSignature, notes });
    return notes;
  };
}
