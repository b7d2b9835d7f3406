/*
 * Turns a track's notes into synth events, one for each note, and leaves a lane without notes in
 * place with no events.
 */
import type { PlaybackEventLane } from "@corvane/agent";
import { midiToFrequencyHz, planNoteVelocity } from "../../sampler/noteValues.ts";
import { rememberPerOwner } from "../rememberPerOwner.ts";
import { eventDurationBeats, type LaneNotes, noteEventId } from "./laneNotes.ts";
import { createVoiceGroupAllocator } from "./voiceGroups.ts";

export const synthLanes = rememberPerOwner(
  (lanes: readonly LaneNotes[], engineTrackId: number): PlaybackEventLane[] => {
    // One allocator serves all lanes of the track, so notes in different clips never share a voice
    // id. It starts again with each build, so the same lanes get the same ids.
    const nextVoiceGroup = createVoiceGroupAllocator(engineTrackId);
    return lanes.map(({ clip: _, notes, ...lane }) => ({
      ...lane,
      events: notes.map((note) => ({
        kind: "synth",
        eventId: noteEventId(note),
        key: note.playbackKey,
        pitch: note.pitch,
        startBeats: note.startBeats,
        durationBeats: eventDurationBeats(note),
        velocity: planNoteVelocity(note),
        voiceId: nextVoiceGroup(),
        frequencyHz: midiToFrequencyHz(note.pitch),
      })),
    }));
  },
);
