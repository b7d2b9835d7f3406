// A small song, so that the page shows music: notes are [pitch, start, length, velocity].
import { serializePitchNote } from "@corvane/midi-shared";
import { type ClipRecord, type EngineProjectSnapshot, entityVersion, type TrackRecord } from "@corvane/project-ops";

type Note = readonly [pitch: number, start: number, length: number, velocity: number];

/**
 * One chord for each of four bars. MELODY has to have as many entries, since both are looked up by
 * the same bar.
 */
const CHORDS = [
  [56, 60, 63, 67],
  [53, 56, 60, 63],
  [55, 58, 60, 63],
  [58, 60, 64, 68],
];
const MELODY: readonly (readonly (readonly [number, number, number])[])[] = [
  [
    [72, 2.5, 0.5],
    [70, 3, 1],
  ],
  [
    [68, 2.75, 0.25],
    [67, 3, 0.75],
  ],
  [
    [70, 1.5, 0.5],
    [72, 2, 0.5],
    [75, 2.5, 1.25],
  ],
  [
    [73, 2, 0.5],
    [72, 2.5, 0.5],
    [70, 3, 0.5],
    [68, 3.5, 0.5],
  ],
];

/**
 * Each bar has the chord spread by 0.02 beats a tone, its three lowest tones again two beats
 * later, and the melody. In the second bar the tone 60 starts at 4 + 2 × 0.02 = 4.04 with velocity
 * 92 + 14 = 106.
 */
const chords = (): Note[] =>
  CHORDS.flatMap((pitches, bar) => [
    ...pitches.map((pitch, index): Note => [pitch, bar * 4 + index * 0.02, 1.75, 92 + index * 7]),
    ...pitches.slice(0, 3).map((pitch, index): Note => [pitch, bar * 4 + 2, 0.45, 52 + index * 6]),
    ...MELODY[bar]!.map(([pitch, start, length]): Note => [pitch, bar * 4 + start, length, 100 + bar * 6]),
  ]);

/**
 * Root, root again, fifth and octave in each bar: root 41 gives 41, 41, 48 and 53 at beats 0,
 * 1.75, 2 and 3.
 */
const bass = (): Note[] =>
  [41, 37, 44, 36].flatMap((root, bar): Note[] => [
    [root, bar * 4, 1.4, 104],
    [root, bar * 4 + 1.75, 0.25, 70],
    [root + 7, bar * 4 + 2, 0.9, 88],
    [root + 12, bar * 4 + 3, 0.45, 80],
  ]);

const drums = (): Note[] =>
  Array.from({ length: 16 }, (_, beat): Note[] => [
    [beat % 2 ? 38 : 36, beat, 0.25, 108],
    [42, beat, 0.2, 84],
    [42, beat + 0.5, 0.2, 44],
  ]).flat();

/** As many notes as asked for, in a view of 16 beats and 85 rows. */
export const manyNotes = (count: number): Note[] =>
  Array.from({ length: count }, (_, index): Note => {
    const [row, column] = [index % 85, Math.floor(index / 85)];
    // Columns fill from pitch 12 up to 96 before the next one begins. 850 notes make 10 columns,
    // 1.6 beats apart with notes 1.28 long, so neighbours in a row don't touch.
    const step = 16 / Math.ceil(count / 85);
    // The remainder runs from 0 to 126, so velocities stay within 1 to 127 however many notes
    // there are.
    return [12 + row, column * step, step * 0.8, 1 + ((index * 37) % 127)];
  });

export const scriptOf = (notes: readonly Note[]): string =>
  notes
    .map(([pitch, startBeats, durationBeats, velocity]) =>
      serializePitchNote({ pitch, startBeats, durationBeats, velocity }),
    )
    .join("\n");

/**
 * Ids are the same in each run: id(403) ends in 000000000403. Tracks count from 1, clips from 101
 * and assets from 900, so that they don't collide.
 */
const id = (number: number): string => `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;
export const VOICE_HASH = "a".repeat(64);

const TRACKS: readonly (readonly [name: string, colorIndex: number, clips: readonly string[], notes: () => Note[]])[] =
  [
    ["Drums", 0, ["Intro hats", "Groove", "Groove", "Groove + fill"], drums],
    ["Bass", 5, ["", "Verse bass", "Verse answer", "Walk up"], bass],
    ["Vocals", 1, ["", "Verse 1 take 3", "Verse 2 take 1", ""], () => []],
    ["Rhodes", 2, ["Intro chords", "Verse chords", "Verse chords 2", "Lift"], chords],
  ];
/** The clip that the piano roll shows. */
export const SHOWN_CLIP = id(403);

export function songProject(projectId: string, shownNotes?: readonly Note[]): EngineProjectSnapshot {
  const tracks = TRACKS.map(
    ([name, colorIndex, , notes], index): TrackRecord => ({
      id: id(index + 1),
      name,
      colorIndex,
      ravoscript: "",
      version: entityVersion(1),
      orderIndex: index,
      recordArmed: false,
      monitorEnabled: false,
      trackKind: notes().length > 0 ? "midi" : "audio",
    }),
  );
  const clips = TRACKS.flatMap(([, , names, notes], track) =>
    names.flatMap((name, place): ClipRecord[] => {
      // An empty name leaves a gap: the place has no clip, yet the later ones keep their ids and
      // starts.
      if (!name) return [];
      // The third place of the fourth track gives (3 + 1) × 100 + 2 + 1 = 403, which is
      // SHOWN_CLIP. Reordering TRACKS or the names in it would show another clip.
      const clipId = id((track + 1) * 100 + place + 1);
      // An empty shownNotes counts as given: the clip then has no notes and gets a voice.
      const written = clipId === SHOWN_CLIP && shownNotes ? shownNotes : notes();
      return [
        {
          id: clipId,
          trackId: id(track + 1),
          name,
          ravoscript: scriptOf(written),
          version: entityVersion(1),
          startBeat: place * 16,
          lengthBeats: 16,
          contentOffsetBeats: 0,
          ...(written.length === 0 && voice(place)),
        },
      ];
    }),
  );
  const revision = 5;
  const project = { id: projectId, name: "Harbour Lights", revision, tempo: 120, timeSignature: "4/4" };
  return { projectId, revision, project, tracks, clips };
}

/**
 * 8 seconds at the song's tempo of 120 are the 16 beats of a clip. Place 1 plays seconds 4 to 12
 * and place 2 seconds 8 to 16, which is the end of the asset.
 */
const voice = (place: number): Partial<ClipRecord> => ({
  asset: {
    assetId: id(900 + place),
    contentHash: VOICE_HASH,
    byteLength: 1000,
    mediaType: "audio/wav",
    durationSeconds: 16,
    channels: 1,
    sampleRate: 48_000,
  },
  audioState: {
    version: 1,
    sourceStartSeconds: place * 4,
    sourceDurationSeconds: 8,
    gainDb: 0,
    reversed: false,
    fadeInSeconds: 0,
    fadeOutSeconds: 0,
  },
});

/** A voice-like outline: phrases that swell and fade. */
export function voicePeaks(columns = 4000) {
  // With 4000 columns, ten phrases of 400 each rise within their first twelfth and then fall off,
  // and none goes below 0.015. Column 200 is halfway through a phrase: 0.5 ** 0.6 × 0.94 ≈ 0.62.
  const loudness = Array.from({ length: columns }, (_, column) => {
    const phrase = (column / columns) * 10;
    const within = phrase % 1;
    return Math.max(
      0.015,
      (1 - within) ** 0.6 * Math.min(1, within * 12) * (0.5 + 0.5 * Math.abs(Math.sin(phrase * 21))),
    );
  });
  return {
    version: 3,
    contentHash: VOICE_HASH,
    min: loudness.map((value) => -value * 0.9),
    max: loudness,
    channels: 1,
    sampleRate: 48_000,
    frameCount: 768_000,
    durationSeconds: 16,
    createdAt: 1,
  };
}

/** For a page that has the song and no files: its voice is drawn all the same. */
export const drawnVoice = { audioImport: { readPeakCache: async () => ({ ok: true, entry: voicePeaks() }) } };
