import { midiToNoteName } from "@corvane/midi-shared";
import { SYNTH_FACTORY_PRESET_CATALOG } from "@corvane/sound-catalog";
import { z } from "zod";

/** Instruments can be asked for by these names, and the ids say nothing. */
const SYNTH_SOUND_NAMES = new Map<string | null | undefined, string>(
  SYNTH_FACTORY_PRESET_CATALOG.map(({ id, name }) => [id, name]),
);

/** The whole song, if it has no more clips than this. */
const MAX_CLIPS = 200;
const CLIPS_NEAR_SELECTION = 60;

const clipSchema = z.object({
  name: z.string().optional(),
  startBeat: z.number().default(0),
  lengthBeats: z.number().optional(),
  isSelected: z.boolean().optional(),
});
type Clip = z.infer<typeof clipSchema>;

/** As much of what the studio's page tells as a model can use. */
const clientContextSchema = z.object({
  project: z.record(z.string(), z.unknown()).default({}),
  availableTracks: z.array(
    z.object({
      id: z.string(),
      name: z.string().optional(),
      // Null where a track plays a sound of its own.
      instrumentId: z.string().nullish(),
      deviceKind: z.string().optional(),
      trackKind: z.string().optional(),
    }),
  ),
  availableClipsByTrack: z.record(z.string(), z.array(clipSchema)).default({}),
  currentTrackId: z.string().optional(),
  drumTrackMaps: z
    .array(
      z.object({
        trackName: z.string().optional(),
        pads: z.array(z.object({ midiNote: z.number(), label: z.string(), userSample: z.boolean().optional() })),
      }),
    )
    .default([]),
  agentTaskList: z.object({ tasks: z.array(z.unknown()) }).optional(),
  agentCanDownloadInstruments: z.boolean().optional(),
  installedPresetIds: z.array(z.string()).optional(),
});
type ClientContext = z.infer<typeof clientContextSchema>;

/**
 * What a model is told of the studio with each request: names, places and the ids that tools take. It is read with every
 * call of a turn, so a large song comes down to what lies near the selection.
 */
export function studioStateOf(clientContext: object): object {
  const { data: context } = clientContextSchema.safeParse(clientContext);
  if (!context) return clientContext;
  const { availableTracks, availableClipsByTrack, currentTrackId, agentTaskList } = context;
  const all = availableTracks.flatMap(({ id }) => availableClipsByTrack[id] ?? []);
  const told = all.length > MAX_CLIPS ? clipsNearSelection(all) : new Set(all);
  return {
    project: settingsOf(context),
    tracks: availableTracks.map(({ id, name, instrumentId, deviceKind, trackKind }) => {
      const clips = availableClipsByTrack[id] ?? [];
      const shown = clips.filter((clip) => told.has(clip));
      return {
        id,
        name,
        kind: trackKind === "audio" ? trackKind : deviceKind,
        ...(trackKind !== "audio" && { instrumentId: SYNTH_SOUND_NAMES.get(instrumentId) ?? instrumentId }),
        ...(id === currentTrackId && { isSelected: true }),
        ...((shown.length > 0 || clips.length === 0) && { clips: shown.map(placeOf) }),
      };
    }),
    ...(told.size < all.length && {
      otherClips: `There are ${all.length} clips. Only the ${told.size} nearest to the selection are listed; inspect_tracks names the others by startBeat and endBeat.`,
    }),
    ...(context.drumTrackMaps.length > 0 && { drumPads: drumPadsOf(context) }),
    ...(agentTaskList && { tasks: agentTaskList.tasks }),
    agentCanDownloadInstruments: context.agentCanDownloadInstruments,
    installedPresetIds: context.installedPresetIds?.map((id) => id.replace(/:default$/, "")),
  };
}

/** The agent's changes that are no longer in the project, by the ids that their results hold. */
export function takenBackOperations(clientContext: object | undefined): ReadonlySet<string> {
  const ids = clientContext && "revertedOperationIds" in clientContext && clientContext.revertedOperationIds;
  return new Set(Array.isArray(ids) ? ids : []);
}

const settingsOf = ({ project: { name, tempo, key, scale, timeSignature } }: ClientContext) => ({
  name,
  tempo,
  timeSignature,
  ...(key !== "Any" && { key }),
  ...(scale !== "Any" && { scale }),
});

const placeOf = ({ name, startBeat, lengthBeats, isSelected }: Clip) => ({
  name,
  startBeat,
  lengthBeats,
  ...(isSelected && { isSelected }),
});

/** Without a selection, those at the song's start. */
function clipsNearSelection(clips: readonly Clip[]): ReadonlySet<Clip> {
  const beat = clips.find(({ isSelected }) => isSelected)?.startBeat ?? 0;
  const distance = ({ startBeat }: Clip) => Math.abs(startBeat - beat);
  return new Set(clips.toSorted((a, b) => distance(a) - distance(b)).slice(0, CLIPS_NEAR_SELECTION));
}

/** A pad by the note that plays it: "C2 Kick, D2 Snare". Most tracks with drums have the same. */
function drumPadsOf({ drumTrackMaps }: ClientContext) {
  const tracksByPads = new Map<string, string[]>();
  for (const { trackName = "", pads } of drumTrackMaps) {
    const text = pads.map(padText).join(", ");
    tracksByPads.set(text, [...(tracksByPads.get(text) ?? []), trackName]);
  }
  return [...tracksByPads].map(([pads, trackNames]) => ({ trackNames, pads }));
}

const padText = ({ midiNote, label, userSample }: ClientContext["drumTrackMaps"][number]["pads"][number]) =>
  `${midiToNoteName(midiNote)} ${label}${userSample ? " (the user's own sample)" : ""}`;
