// What an edit of a clip's notes tells the agent. The change stands by then, so a part that can't be told is left out,
// and the agent is sent to look at the clip.
import type { MidiMutationResultData } from "@corvane/agent-contracts";
import { beatsToBarBeat, parseRavoScript } from "@corvane/midi-shared";
import type { ProjectMutationReceipt } from "@corvane/page/project/core";
import {
  type AutomationLaneRecord,
  type ClipRecord,
  decodeEntityVersion,
  type EntityVersion,
  type TrackRecord,
} from "@corvane/project-ops";
import { pickDefined } from "@corvane/sound-catalog";
import { hasSilence, isSilentIn } from "../edit/silencedClips.ts";
import { mintBaseSnapshot } from "./baseSnapshots.ts";
import { changedSongBars, isHeardIn, notesByText } from "./changedBars.ts";
import { MUTATION_ALREADY_COMMITTED_MESSAGE } from "./midiMutationError.ts";
import { diffClipSource, type SourceDiff } from "./sourceDiff.ts";

export type MidiEditTool = MidiMutationResultData["tool"];

/** The receipt itself tells the revisions, and whether the change was repeated. */
export type MidiMutationExtras = Omit<
  MidiMutationResultData,
  "projectRevision" | "resultingRevision" | "baseRevision" | "idempotent" | "locallyApplied"
>;

interface CommittedClipEdit {
  readonly projectId: string;
  /** As it was before. */
  readonly clip: ClipRecord;
  readonly meter: string;
  readonly track: Pick<TrackRecord, "name" | "muted">;
  /** Others are soloed, and this track isn't. */
  readonly isOutsideSolo: boolean;
  readonly isFaderDown: boolean;
  readonly lanes: readonly AutomationLaneRecord[];
  readonly after: string;
  readonly lengthBeats: number;
  /** Notes that the clip can't hold beside others of their pitch. */
  readonly leftOutCount: number;
  /** What is said of notes that others of their pitch, or the clip's edges, cut short. */
  readonly brokenOff: readonly string[];
  /** What is said of notes whose grid isn't the song's. */
  readonly besideBeats: readonly string[];
  /** What is said of a track that has got more notes than can be played. */
  readonly overfull: readonly string[];
  readonly version: EntityVersion;
  /** The next edit can't know more of the clip than this one. */
  readonly isPartlyRead: boolean;
}

export const SILENT_CHORDS = "Chord lines (C:) make no sound. Write each chord as notes.";
const REINSPECT = ". Re-inspect before further MIDI edits.";

/** With the token for the next edit. */
export async function committedMidiResult(tool: MidiEditTool, edit: CommittedClipEdit): Promise<MidiMutationExtras> {
  const { projectId, clip, track, meter, after, lengthBeats, leftOutCount, version, isPartlyRead } = edit;
  const names = { trackName: track.name, clipName: clip.name };
  const sourceDiff = diffClipSource(clip.ravoscript, after);
  const summary = summarizeClipEdit(tool, names, sourceDiff);
  const edited = { ...clip, ravoscript: after, lengthBeats };
  const changedBars = changedSongBars(edited, clip.ravoscript, after, meter);
  const warnings = [
    ...edit.overfull,
    ...(lengthBeats > clip.lengthBeats ? [`The clip has grown to ${lengthBeats} beats, to hold its notes.`] : []),
    ...(leftOutCount > 0 ? [leftOutText(leftOutCount)] : []),
    ...edit.brokenOff,
    ...edit.besideBeats,
    ...(track.muted ? ["The track is muted."] : []),
    ...(edit.isFaderDown ? ["The track's fader is all the way down, so it isn't heard."] : []),
    ...(edit.isOutsideSolo ? ["Another track is soloed, so this one isn't heard."] : []),
    ...(changedBars === "none"
      ? ["The changed notes lie outside the clip's edges and make no sound."]
      : unheardText(edited, clip.ravoscript, meter)),
    ...silencedText(edit.lanes, clip, edited, meter),
    ...(parseRavoScript(after, meter).chords.length > 0 ? [SILENT_CHORDS] : []),
  ];
  const result = {
    ...namesOf(names),
    version,
    sourceDiff,
    musicalSummary: summary,
    tool,
    ...pickDefined({ changedBars }),
  };
  try {
    const baseSnapshot = await mintBaseSnapshot(projectId, clip.id, version, after, meter, isPartlyRead);
    return { ...result, baseSnapshot, ...(warnings.length > 0 && { warnings }) };
  } catch (error) {
    const reason = `Fresh baseSnapshot could not be minted after commit (${messageOf(error, "unknown mint failure")}).`;
    warnings.push(`${reason} ${MUTATION_ALREADY_COMMITTED_MESSAGE}`);
    return { ...result, musicalSummary: summary + REINSPECT, reinspectRequired: true, warnings };
  }
}

/**
 * A clip that was cut keeps its whole text: bars may have been counted from the clip's own start, or pushed over its end. Whether
 * they were meant for the part that was cut off can't be known here, so it is told in a way that also holds for those.
 */
function unheardText(edited: ClipRecord, before: string, meter: string): readonly string[] {
  const [was, is] = [notesByText(before, meter), notesByText(edited.ravoscript, meter)];
  const written = [...is].flatMap(([text, note]) => (was.has(text) ? [] : note));
  const unheardCount = written.filter((note) => !isHeardIn(edited, note)).length;
  const startsOf = (notes: typeof is) => [...notes.values()].map(({ startBeats }) => startBeats).join();
  // As when a whole text is transposed.
  const isEachInPlace = written.length === is.size && startsOf(is) === startsOf(was);
  if (unheardCount === 0 || isEachInPlace) return [];
  const { startBeat, contentOffsetBeats, lengthBeats } = edited;
  const [inText, inSong] = [contentOffsetBeats, startBeat].map(
    (beat) => `from ${beatsToBarBeat(beat, meter)} to ${beatsToBarBeat(beat + lengthBeats, meter)}`,
  );
  return [
    `Not heard: ${unheardCount} of ${written.length} new or changed notes. The clip plays its text ${inText} alone, which is ${inSong} in the song. That is right for notes of a part that was cut off before.`,
  ];
}

/** Such as a verse that is written behind the fade-out. Notes that only change where it was silent before are no news. */
function silencedText(
  lanes: readonly AutomationLaneRecord[],
  before: ClipRecord,
  after: ClipRecord,
  meter: string,
): readonly string[] {
  const silencing = lanes.filter(hasSilence);
  if (silencing.length === 0) return [];
  const [was, is] = [notesByText(before.ravoscript, meter), notesByText(after.ravoscript, meter)];
  const placesOf = (clip: ClipRecord, notes: typeof is, others: typeof is) =>
    [...notes]
      .filter(([text, note]) => !others.has(text) && isHeardIn(clip, note))
      .map(([, { startBeats, durationBeats: lengthBeats }]) => {
        return { trackId: clip.trackId, startBeat: clip.startBeat + startBeats - clip.contentOffsetBeats, lengthBeats };
      });
  const [added, removed] = [placesOf(after, is, was), placesOf(before, was, is)];
  return silencing.flatMap((lane) => {
    const countIn = (places: typeof added) => places.filter((place) => isSilentIn(lane, place)).length;
    const count = countIn(added) - countIn(removed);
    if (count <= 0) return [];
    return `Lane "${lane.id}" is silent where ${count} of the new notes lie, so they aren't heard: edit its points.`;
  });
}

const leftOutText = (count: number): string =>
  `${count === 1 ? "1 note was" : `${count} notes were`} left out: another of the same pitch begins at the same time, or right after.`;

/** For a call that comes a second time: told from what the store kept of the first. */
export function replayedMidiResult(tool: MidiEditTool, receipt: ProjectMutationReceipt): MidiMutationExtras {
  const { affected, revert } = receipt;
  const { beforeSnapshots: earlier, afterSnapshots: later } = revert;
  const clipId = [
    ...[affected.clipIds, affected.deletedClipIds].flat(),
    ...[later.clips, earlier.clips].flatMap(Object.keys),
  ][0];
  if (clipId === undefined) {
    return unsummarizedMidiResult(
      tool,
      "Original MIDI clip identity is unavailable on the durable receipt; re-inspect before further MIDI edits.",
    );
  }
  const before: ClipRecord | undefined = earlier.clips[clipId];
  const after: ClipRecord | undefined = later.clips[clipId];
  if (!before || !after) {
    return unsummarizedMidiResult(
      tool,
      "Original MIDI before/after clip snapshots are unavailable on the durable receipt; re-inspect before further MIDI edits.",
    );
  }

  const track = earlier.tracks[before.trackId] ?? later.tracks[before.trackId];
  const names = { trackName: track?.name ?? "", clipName: before.name || after.name };
  const sourceDiff = diffClipSource(before.ravoscript, after.ravoscript);
  return {
    ...namesOf(names),
    ...pickDefined({ version: decodeEntityVersion(after.version) ?? undefined }),
    sourceDiff,
    musicalSummary: summarizeClipEdit(tool, names, sourceDiff) + REINSPECT,
    tool,
    reinspectRequired: true,
    warnings: ["Replayed from durable receipt snapshots; baseSnapshot omitted. Re-inspect before further MIDI edits."],
  };
}

/** Says no more than that the change stands. */
const unsummarizedMidiResult = (tool: MidiEditTool, warning: string): MidiMutationExtras => ({
  ...namesOf({ trackName: "", clipName: "" }),
  musicalSummary: MUTATION_ALREADY_COMMITTED_MESSAGE,
  tool,
  reinspectRequired: true,
  warnings: [warning, MUTATION_ALREADY_COMMITTED_MESSAGE],
});

export const unenrichedMidiResult = (tool: MidiEditTool, error: unknown): MidiMutationExtras =>
  unsummarizedMidiResult(
    tool,
    `Post-commit MIDI result enrichment failed (${messageOf(error, "unknown post-commit error")}).`,
  );

const messageOf = (error: unknown, otherwise: string): string => (error instanceof Error && error.message) || otherwise;

interface ClipNames {
  readonly trackName: string;
  readonly clipName: string;
}

const namesOf = ({ trackName, clipName }: ClipNames) => ({
  trackName,
  clipName,
  trackNames: trackName ? [trackName] : [],
  clipNames: clipName ? [clipName] : [],
  clipSelectors: trackName && clipName ? [{ trackName, clipName }] : [],
});

function summarizeClipEdit(tool: MidiEditTool, { trackName, clipName }: ClipNames, diff: SourceDiff): string {
  const { removedChars, addedChars, changeStart, beforeLength, afterLength } = diff;
  const verb = tool === "edit_ravoscript" ? "Patched" : "Transformed";
  const edit = `${verb} ${trackName || "track"} / ${clipName || "clip"}`;
  if (removedChars === 0 && addedChars === 0) return `${edit}: no source change`;
  return `${edit}: Δ@${changeStart} −${removedChars}/+${addedChars} chars, ${beforeLength}→${afterLength} total`;
}
