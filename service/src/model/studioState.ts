import { midiToNoteName } from "@corvane/midi-shared";
import { SYNTH_FACTORY_PRESET_CATALOG } from "@corvane/sound-catalog";
import type { UIMessage } from "ai";
import { z } from "zod";

/** Instruments can be asked for by these names, and the ids say nothing. */
const SYNTH_SOUND_NAMES = new Map<string | null | undefined, string>(
  SYNTH_FACTORY_PRESET_CATALOG.map(({ id, name }) => [id, name]),
);

/** The whole song, if it has no more clips than this. */
const MAX_CLIPS = 200;
const CLIPS_NEAR_SELECTION = 60;

const clipSchema = z.object({
  id: z.string().optional(),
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
 * call of a turn, so a large song comes down to what lies near the selection. What the message's own selection says is
 * from when it was written; the rest from when it was sent, which may be much later.
 */
export function studioStateOf(clientContext: object, selected?: object): object {
  const { data: context } = clientContextSchema.safeParse(clientContext);
  if (!context) return clientContext;
  const { availableTracks, availableClipsByTrack, currentTrackId, agentTaskList } = context;
  const all = availableTracks.flatMap(({ id }) => availableClipsByTrack[id] ?? []);
  const told = all.length > MAX_CLIPS ? clipsNearSelection(all) : new Set(all);
  return {
    project: settingsOf(context),
    ...(selected && { selected }),
    tracks: availableTracks.map(({ id, name, instrumentId, deviceKind, trackKind }) => {
      const clips = availableClipsByTrack[id] ?? [];
      const shown = clips.filter((clip) => told.has(clip));
      return {
        id,
        name,
        kind: trackKind === "audio" ? trackKind : deviceKind,
        ...(trackKind !== "audio" && { instrumentId: SYNTH_SOUND_NAMES.get(instrumentId) ?? instrumentId }),
        ...(!selected && id === currentTrackId && { isSelected: true }),
        ...((shown.length > 0 || clips.length === 0) && {
          clips: shown.map((clip) => placeOf(clip, !selected && clip.isSelected)),
        }),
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

const pointedAtSchema = z.looseObject({
  said: z.string(),
  trackId: z.string().optional(),
  otherTracks: z.array(z.looseObject({ trackId: z.string() })).optional(),
  clips: z.array(z.looseObject({ clipId: z.string().optional() })).optional(),
});
const messageMetadataSchema = z.object({ pointedAt: z.array(pointedAtSchema).min(1) });

/** What tracks and clips are called, by their ids. */
type SongNames = ReadonlyMap<string, { readonly trackName?: string; readonly clipName?: string }>;

export function songNamesOf(clientContext: object): SongNames | undefined {
  const { data: context } = clientContextSchema.safeParse(clientContext);
  return (
    context &&
    new Map(
      context.availableTracks.flatMap(({ id: trackId, name: trackName }) => [
        [trackId, { trackName }],
        ...(context.availableClipsByTrack[trackId] ?? []).flatMap(({ id, name: clipName }) =>
          id ? [[id, { trackName, clipName }] as const] : [],
        ),
      ]),
    )
  );
}

/**
 * What the user had selected as they wrote the message; a list where it was joined of several. With the names of a later
 * time, it has these: another track may have taken the one that was read then.
 */
export function selectionOf({ metadata }: Pick<UIMessage, "metadata">, names?: SongNames): object | undefined {
  const { data } = messageMetadataSchema.safeParse(metadata);
  if (!data) return undefined;
  const named = (id: string | undefined) => names && id && (names.get(id) ?? { isDeleted: true });
  const selections = data.pointedAt.map(({ trackId, otherTracks, clips, ...own }) => ({
    ...own,
    ...named(trackId),
    ...(otherTracks && { otherTracks: otherTracks.map(({ trackId: id, ...track }) => ({ ...track, ...named(id) })) }),
    ...(clips && { clips: clips.map(({ clipId, ...clip }) => ({ ...clip, ...named(clipId) })) }),
  }));
  const [{ said: _, ...selection } = {}, ...others] = selections;
  return others.length === 0 ? selection : selections;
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

const placeOf = ({ name, startBeat, lengthBeats }: Clip, isSelected = false) => ({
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
