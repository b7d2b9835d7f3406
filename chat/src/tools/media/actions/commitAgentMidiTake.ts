/*
 * Writes recorded MIDI notes into the project, either into a clip that the target names or into a
 * new one. Both ways end in a PlannedTake with one operation, so the commit, the receipt and the
 * warnings are the same for both. Notes are checked before the project is read, checked again once
 * they are placed, and read back from the written script, so bad ones stop the take before
 * anything is applied. Whatever the user may hear differently afterwards is returned as a warning
 * and doesn't undo the commit.
 */
import { addTakeToScript } from "@corvane/editors/recording";
import { errorMessageOf } from "@corvane/page/log";
import { findFreeClipStart, scriptTakeLengthBeats } from "@corvane/page/project/edit";
import {
  midiClipWindow,
  type NoteValues,
  projectRavoScriptToNotesWithId,
  resolveTakeClipLayout,
  timelineToClipBeat,
} from "@corvane/page/project/read";
import {
  type ClipRecord,
  firstAvailableDisplayName,
  isAudioTrack,
  isClipCropped,
  type ProjectOperation,
  resolveClipByName,
  type TrackRecord,
  unwrapNameResolution,
} from "@corvane/project-ops";
import { overfullTracks } from "../../edit/overfullTracks.ts";
import { silencedClips } from "../../edit/silencedClips.ts";
import { brokenOffNotes } from "../../midi/brokenOffNotes.ts";
import { readClipScript } from "../../midi/midiMutationError.ts";
import type { ProjectToolPort } from "../../ports/projectToolPort.ts";
import { stateAfterCommit } from "../../results/receiptNames.ts";
import { buildToolProjectState } from "../../toolProjectState.ts";
import type { MediaTarget } from "../requests/mediaTracks.ts";
import type { CommittedMediaClip } from "../results/mediaOutcome.ts";
import { describeCommittedClip } from "../results/mediaReceipts.ts";
import { findTakeTrack, tellNewPlace } from "./takeTrack.ts";

export interface AgentMidiTake {
  readonly port: ProjectToolPort;
  /** The clip is the one that the notes are added to; without it, they get a clip of their own. */
  readonly target: MediaTarget & { readonly clipName?: string; readonly clipId?: string };
  readonly clipNameHint?: string;
  /** Counted from the beginning of the take. */
  readonly notes: readonly NoteValues[];
  /**
   * A beat of the project's timeline, unlike the starts of the notes, which count from here.
   */
  readonly startBeat: number;
  readonly clientOpId: string;
}

/**
 * What either way of planning hands back: the operation to apply, and the name and place for the
 * receipt.
 */
interface PlannedTake {
  readonly operation: ProjectOperation;
  readonly clipName: string;
  readonly startBeat: number;
  /** Notes, old or new, that end before their time, aren't heard at all, or are heard again. */
  readonly changedNotes?: readonly string[];
}

const ACTION = "record_midi";
const SHORTEST_NEW_CLIP_BEATS = 4;

export async function commitAgentMidiTake(take: AgentMidiTake): Promise<CommittedMediaClip> {
  const { port, target, notes, clientOpId } = take;
  if (notes.length === 0) throw new Error("No MIDI notes to commit");
  validateRecordedNotes(notes);
  const snapshot = port.getSnapshot();
  // Belongs to the snapshot read just before. Taking it after the await below could pair an old
  // plan with a newer generation.
  const expectedWorkingGeneration = port.getWorkingGeneration();
  if (!snapshot.projectId) throw new Error("No active project");
  const state = buildToolProjectState(snapshot);
  const found = await findTakeTrack(state, target, "midi");
  const { track, creation } = found;
  if (isAudioTrack(track)) {
    throw new Error(`Track "${track.name}" is an audio track; MIDI recording requires a MIDI track`);
  }

  // The script is written and read with the same meter throughout, so a missing or blank one is
  // replaced once, here.
  const meter = snapshot.activeCompositionSettings?.timeSignature?.trim() || "4/4";
  const clips = state.clips.filter(({ trackId }) => trackId === track.id);
  // A track that this batch has yet to create can't hold the named clip, so the lookup is skipped
  // and the notes get a new clip.
  const clip = creation.length > 0 ? undefined : findTakeClip(target, track, clips);
  const {
    operation,
    clipName,
    startBeat,
    changedNotes = [],
  } = clip
    ? planAppending(take, { clip, script: readClipScript(snapshot, clip.id), clips, meter })
    : planNewClip(take, { track, clips, meter });
  // The track's creation comes first, because the clip operation refers to its id. Both are sent
  // in one call.
  const receipt = await port.applyProjectOperations({
    operations: [...creation, operation],
    expectedWorkingGeneration,
    clientOpId,
    originatingTool: "request_media_action",
    originatingAction: ACTION,
  });
  const committed = describeCommittedClip(ACTION, receipt, {
    trackName: track.name,
    clipName,
    startBeat,
    noteCount: notes.length,
  });
  const after = stateAfterCommit(port, state);
  // The second argument is true when the target had a clip id but the notes went into a new clip,
  // for instance because that clip is gone.
  const warnings = [
    ...tellNewPlace(found, Boolean(target.clipId && !clip)),
    ...overfullTracks(receipt, after).map((message) => ({ code: "TOO_MANY_NOTES", message })),
    ...silencedClips(receipt, after, state).map((message) => ({ code: "HEARD_OTHERWISE", message })),
    ...changedNotes.map((message) => ({ code: "NOTES_CHANGED", message })),
  ];
  return { ...committed, warnings };
}

/**
 * Returns undefined when the notes should get a clip of their own.
 */
function findTakeClip(
  { clipName, clipId }: AgentMidiTake["target"],
  track: TrackRecord,
  clips: readonly ClipRecord[],
): ClipRecord | undefined {
  if (!clipName?.trim()) return undefined;
  // The id wins over the name, so a clip that was renamed since is still found. An id that matches
  // nothing on this track gives undefined and doesn't fall back to the name.
  const clip = clipId
    ? clips.find(({ id }) => id === clipId)
    : unwrapNameResolution(resolveClipByName([track], clips, { trackName: track.name, clipName })).entity;
  // A clip with an asset holds sound, and its script isn't the place for notes.
  if (clip?.asset) throw new Error(`Clip "${track.name}" / "${clip.name}" is an audio clip.`);
  return clip;
}

interface Surroundings {
  readonly clips: readonly ClipRecord[];
  readonly meter: string;
}

/**
 * Adds the notes to a clip's script and works out its new length, up to where the next clip
 * begins. The clip keeps its start, also when the take began before it.
 */
function planAppending(
  { notes, startBeat }: AgentMidiTake,
  { clip, script, clips, meter }: Surroundings & { readonly clip: ClipRecord; readonly script: string },
): PlannedTake {
  const window = midiClipWindow(clip);
  // What lies before the window is never heard.
  const offset = Math.max(window.contentOffsetBeats, timelineToClipBeat(window, startBeat));
  // Turns take beats into clip beats: with an offset of 2, a note at 1.5 is written at 3.5. If the
  // window begins at clip beat 4 and the take's start falls on 2, the offset is 4, and the take
  // moves later as a whole.
  const placed = notes.map((note) => ({ ...note, startBeats: note.startBeats + offset }));
  const ravoscript = writeNotes(script, placed, meter);
  // Clips that start on the same beat, this one included, don't count. For a clip at 8 with others
  // at 0, 16 and 24, the next start is 16; with none behind it, there is no limit.
  const later = clips.map((each) => each.startBeat).filter((beat) => beat > clip.startBeat);
  const nextStart = later.length > 0 ? Math.min(...later) : null;
  const { lengthBeats } = resolveTakeClipLayout(clip, placed, meter, nextStart);
  // Decided by a note's start alone. With a content offset of 4 and a length of 8, a note at 11.9
  // is heard and one at 12 isn't.
  const isHeard = ({ startBeats }: NoteValues) => startBeats < window.contentOffsetBeats + lengthBeats;
  const unheard = placed.filter((note) => !isHeard(note)).length;
  // The old script's notes are filtered by the new length, so this holds former notes that the
  // grown clip reaches. Those cut off by the old window are what the next line looks for.
  const formerNotes = projectRavoScriptToNotesWithId(script, null, meter).filter(isHeard);
  // A clip that keeps its length can't uncover anything, so growth is required as well.
  const isHeardAgain = lengthBeats > window.lengthBeats && isClipCropped(window, formerNotes);
  return {
    operation: {
      type: "clip.content.replace",
      clipId: clip.id,
      expectedVersion: clip.version,
      ravoscript,
      lengthBeats,
    },
    clipName: clip.name,
    startBeat: clip.startBeat,
    changedNotes: [
      ...brokenOffNotes(script, ravoscript, meter),
      ...(unheard > 0 ? [behindClip(unheard)] : []),
      ...(isHeardAgain ? [HEARD_AGAIN] : []),
    ],
  };
}

const HEARD_AGAIN =
  "The clip grew for the new notes, so those that had been cut off at its end sound again among them. Tell the user, or delete them.";

const behindClip = (count: number): string =>
  `${count} of the notes can't be heard: they are kept in the clip, but lie behind its end, where the track's next clip begins. Tell the user, or move that one and resize this one.`;

/**
 * Plans a clip that holds just this take. The script comes first, since the length is read from
 * it, and the length comes before the start, since the search needs to know how large a gap to
 * find.
 */
function planNewClip(
  { notes, startBeat: preferredStartBeat, clipNameHint }: AgentMidiTake,
  { track, clips, meter }: Surroundings & { readonly track: TrackRecord },
): PlannedTake {
  const ravoscript = writeNotes("", notes, meter);
  const lengthBeats = scriptTakeLengthBeats(ravoscript, SHORTEST_NEW_CLIP_BEATS, meter);
  const startBeat = findFreeClipStart({ preferredStartBeat, lengthBeats, existingClips: clips });
  const name = firstAvailableDisplayName(
    clipNameHint?.trim() || "Recording",
    clips.map((clip) => clip.name),
  );
  // The notes count from the take's beginning and the content offset is 0, so the clip's start
  // stands for beat 0 of the take, even when the search moved it.
  const place = { startBeat, lengthBeats, contentOffsetBeats: 0 };
  return {
    operation: {
      type: "clip.create",
      clip: { id: crypto.randomUUID(), trackId: track.id, name, ravoscript, ...place },
    },
    clipName: name,
    startBeat,
  };
}

/**
 * Adds notes to a script and proves the result by reading it back. An empty script gives one with
 * these notes alone.
 */
function writeNotes(script: string, notes: readonly NoteValues[], meter: string): string {
  validateRecordedNotes(notes);
  const written = addTakeToScript(script, notes, meter);
  // Reads back the whole script, former notes included, so an unusable old note also stops the
  // take.
  const heard = readWritten(written, meter);
  if (heard.length === 0) throw new Error("RavoScript projection produced no notes");
  const isSound = ({ startBeats, durationBeats }: NoteValues) =>
    Number.isFinite(startBeats) && Number.isFinite(durationBeats) && durationBeats > 0;
  if (!heard.every(isSound)) throw new Error("RavoScript projection produced invalid note times");
  return written;
}

/**
 * Rewords a parser's error, so that it says at which step the script turned out unreadable.
 */
function readWritten(script: string, meter: string): readonly NoteValues[] {
  try {
    return projectRavoScriptToNotesWithId(script, null, meter);
  } catch (error) {
    throw new Error(`Invalid RavoScript after MIDI commit preparation: ${errorMessageOf(error, "unknown")}`);
  }
}

const isMidiValue = (value: number): boolean => Number.isInteger(value) && value >= 0 && value <= 127;

/**
 * Throws at the first bad note and names its index. Pitch 128 or 60.5, a negative start and a
 * duration of 0 are refused, while velocity 0 passes.
 */
export function validateRecordedNotes(notes: readonly NoteValues[]): void {
  for (const [index, { pitch, velocity, startBeats, durationBeats }] of notes.entries()) {
    if (!isMidiValue(pitch)) throw new Error(`Invalid MIDI pitch at index ${index}: expected integer 0..127`);
    if (!isMidiValue(velocity)) throw new Error(`Invalid MIDI velocity at index ${index}: expected integer 0..127`);
    if (!Number.isFinite(startBeats) || startBeats < 0) throw new Error(`Invalid MIDI note start at index ${index}`);
    if (!Number.isFinite(durationBeats) || durationBeats <= 0) {
      throw new Error(`Invalid MIDI note duration at index ${index}: expected finite positive duration`);
    }
  }
}
