import type { MidiFileImport, MidiPartSound } from "@corvane/midi-shared";
import { effectiveTrackDeviceKind, type TrackRecord } from "@corvane/project-ops";
import { clampTempoBpm } from "../../../api/tempo.ts";
import type { InstrumentAssignment } from "../parameters/instrumentChange.ts";

/** Less is only how a MIDI file rounds its tempo. */
const OTHER_TEMPO_BPM = 0.05;

/** What of a MIDI file a project can't hold, for the user. The project's tempo is the one after the import. */
export function midiImportNotices(
  projectTempo: number,
  fileName: string,
  {
    tempo,
    changesTempo,
    changesMeter,
    usesPedalOrWheel,
    mixesParts,
    changesProgram,
    hasLyrics,
    skippedNoteCount,
    tracks,
    firstBeat = 1,
  }: Omit<MidiFileImport, "merged" | "timeSignature" | "tracks"> & {
    readonly tracks: readonly { readonly noteCount: number }[];
  },
): readonly string[] {
  const isEmpty = skippedNoteCount === 0 && tracks.every(({ noteCount }) => noteCount === 0);
  const left = skippedNoteCount === 1 ? "1 note was" : `${skippedNoteCount} notes were`;
  // A project that keeps a tempo of its own has another reason for that, which the user knows.
  const isNearest = projectTempo === clampTempoBpm(tempo);
  const isOtherTempo = !changesTempo && isNearest && Math.abs(projectTempo - tempo) > OTHER_TEMPO_BPM;
  return [
    ...(isEmpty ? [`“${fileName}” has no notes, so its clip is empty.`] : []),
    ...(firstBeat > 1
      ? [
          `“${fileName}” begins with an upbeat, so it starts at beat ${firstBeat} of its first bar. Place recordings of the same song there, too.`,
        ]
      : []),
    ...(changesTempo
      ? [`“${fileName}” changes its tempo. A project has one tempo, so it plays at that throughout.`]
      : []),
    ...(changesMeter
      ? [`“${fileName}” changes its time signature. A project has one, so its bars are counted in that throughout.`]
      : []),
    ...(isOtherTempo
      ? [
          `“${fileName}” is at ${Number(tempo.toFixed(2))} BPM. A project's tempo is a whole number from 20 to 300, so it plays at another speed.`,
        ]
      : []),
    ...(usesPedalOrWheel
      ? [`“${fileName}” uses the sustain pedal or bends notes. Clips can't, so its notes sound without that.`]
      : []),
    ...(mixesParts
      ? [`“${fileName}” has volumes or pans of its own, which were left out. Set them in the mixer.`]
      : []),
    ...(changesProgram
      ? [`“${fileName}” changes instruments within a part. A track has one sound, so it plays with the part's first.`]
      : []),
    ...(hasLyrics ? [`“${fileName}” has lyrics, which were left out. Keep that file for them.`] : []),
    ...(skippedNoteCount > 0 ? [`${left} left out of “${fileName}”: no clip can hold a note below C0.`] : []),
  ];
}

interface ImportedPart extends MidiPartSound {
  readonly ravoscript: string;
  /** What was chosen for it. */
  readonly device?: InstrumentAssignment;
}

/**
 * Whether a part plays with another sound than its own because its track had one, and nobody meant that. A single part is
 * meant for the track, but not where a drum kit plays a melody, or the other way round. One that names no sound may be a
 * beat, too: many drum loops come so.
 */
export function playsOtherSound(
  { instrument, percussion, ravoscript, device }: ImportedPart,
  track: TrackRecord,
  isOneOfSeveral: boolean,
): boolean {
  if (!device || device.presetId === track.presetId || !ravoscript.trim()) return false;
  const isNamed = percussion || instrument !== "";
  return isOneOfSeveral || (isNamed && percussion !== (effectiveTrackDeviceKind(track) === "drums"));
}

/** For whoever has once chosen one track for all files with several parts, and isn't asked any more. */
export function mergedPartsNotice(
  files: readonly { readonly name: string; readonly midi: { readonly tracks: readonly MidiPartSound[] } }[],
): readonly string[] {
  const soundOf = ({ instrument, percussion }: MidiPartSound) => (percussion ? "drums" : instrument);
  const merged = files.find(({ midi }) => new Set(midi.tracks.map(soundOf).filter(Boolean)).size > 1);
  if (!merged) return [];
  return [
    `All parts of “${merged.name}” have come onto one track, and play with its sound. To be asked before, open Settings, Editor.`,
  ];
}

/** Of several files that are imported together, the user has heard only of the first one's tempo. */
export function otherTemposNotice(
  projectTempo: number,
  [first, ...others]: readonly { readonly name: string; readonly midi: Pick<MidiFileImport, "tempo"> }[],
): readonly string[] {
  const known = [projectTempo, first && clampTempoBpm(first.midi.tempo)];
  const [other, ...more] = others.filter(({ midi }) => !known.includes(clampTempoBpm(midi.tempo)));
  if (!other) return [];
  const place = `${projectTempo} BPM here: a project has one tempo`;
  return more.length > 0
    ? [
        `${more.length + 1} of the files have other tempos, and play at ${place}. Import each into a project of its own to keep them.`,
      ]
    : [
        `“${other.name}” is at ${clampTempoBpm(other.midi.tempo)} BPM, and plays at ${place}. Import it into a project of its own to keep its tempo.`,
      ];
}
