import type { MidiExportInput, MidiExportNote } from "@corvane/agent";
import {
  midiClipWindow,
  type NoteValues,
  performedClipNotes,
  projectRavoScriptToNotesWithId,
  toTimelineNotes,
} from "@corvane/page/project/read";
import { effectiveTrackDeviceKind } from "@corvane/project-ops";
import type { ProjectToolPort } from "../../ports/projectToolPort.ts";
import { buildToolProjectState } from "../../toolProjectState.ts";

const LOUDEST = 127;

/** The notes as they are played, by track. Tracks without any are left out. */
export function collectMidiExportTracks(port: Pick<ProjectToolPort, "getSnapshot">): Required<MidiExportInput> {
  const { project, tracks, clips } = buildToolProjectState(port.getSnapshot());
  const meter = project.timeSignature ?? "4/4";
  const read = (script: string) => projectRavoScriptToNotesWithId(script, null, meter);
  const notesOf = (trackId: string, ownScript: string): readonly NoteValues[] => {
    const ownClips = clips.filter((clip) => clip.trackId === trackId);
    if (ownClips.length === 0) return read(ownScript);
    return ownClips.flatMap((clip) => toTimelineNotes(performedClipNotes(midiClipWindow(clip), read(clip.ravoscript))));
  };
  const written = tracks.map((track) => ({
    trackId: track.id,
    ...(track.name && { name: track.name }),
    ...(effectiveTrackDeviceKind(track) === "drums" && { percussion: true }),
    notes: notesOf(track.id, track.ravoscript ?? "")
      .map(toExportNote)
      .sort((a, b) => a.startBeats - b.startBeats || a.pitch - b.pitch || a.durationBeats - b.durationBeats),
  }));
  return {
    tracks: written.filter(({ notes }) => notes.length > 0),
    trackOrder: tracks.map(({ id }) => id),
    tempo: project.tempo ?? 120,
    timeSignature: meter,
  };
}

/** A file can't hold a note without force: it would be the end of one. */
const toExportNote = ({ pitch, startBeats, durationBeats, velocity }: NoteValues): MidiExportNote => ({
  pitch,
  startBeats,
  durationBeats,
  velocity: Number.isFinite(velocity) ? Math.min(LOUDEST, Math.max(1, Math.round(velocity))) : 100,
});
