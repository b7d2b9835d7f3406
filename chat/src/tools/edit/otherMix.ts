import { faderPositionToDb, faderPositionToDisplayDb } from "@corvane/page/project/read";
import { type EngineProjectSnapshot, findTrack, isAudioTrack, type ProjectOperation } from "@corvane/project-ops";
import { isTrackEffectKindEnabled, normalizeInsertOrder, normalizeTrackEffects } from "@corvane/sound-catalog";
import { formerPlaces } from "./formerPlaces.ts";

type Track = NonNullable<ReturnType<typeof findTrack>>;

/** Level, pan and effects belong to the track: a chorus that gets one of its own would come out dry, and at full level. */
export function otherMix(
  ops: readonly ProjectOperation[],
  after: EngineProjectSnapshot,
  before: EngineProjectSnapshot,
): string[] {
  const places = formerPlaces(ops, before);
  const sources = new Map(ops.flatMap((op) => (op.type === "clip.duplicate" ? [[op.newClipId, op.sourceClipId]] : [])));
  return after.clips.flatMap(({ id, trackId }) => {
    const formerId = places.get(sources.get(id) ?? id)?.trackId;
    if (!formerId || formerId === trackId) return [];
    const [track, former] = [findTrack(after, trackId), findTrack(after, formerId)];
    if (!track || !former) return [];
    // Notes that another instrument plays are meant to sound different.
    if (!isAudioTrack(track) && track.instrumentId !== former.instrumentId) return [];
    const [mix, formerMix] = [mixOf(track), mixOf(former)];
    // A track with a mix of its own lends it to what joins it, such as the best lines of other takes.
    const lost = [...formerMix].filter(
      ([name, value]) => value !== PLAIN.get(name) && mix.get(name) === PLAIN.get(name),
    );
    if (lost.length === 0) return [];
    const had = lost.map(([name, value]) => (name === "volumeDb" || name === "pan" ? `${name} ${value}` : name));
    return `What has come from "${former.name}" sounds different on "${track.name}". There it had ${had.join(", ")}: to sound as before, it needs a track with the same.`;
  });
}

/** In dB, also where the fader is all the way down. */
export const faderLevel = (volume: number | undefined): number =>
  volume === undefined ? 0 : (faderPositionToDisplayDb(volume) ?? faderPositionToDb(0));

function mixOf({ volume, pan = 0, effects }: Pick<Track, "volume" | "pan" | "effects">): ReadonlyMap<string, string> {
  const settings = normalizeTrackEffects(effects);
  const heard = normalizeInsertOrder(effects?.insertOrder).filter(
    (kind) => isTrackEffectKindEnabled(kind) && settings[kind].enabled,
  );
  return new Map([
    ["volumeDb", String(faderLevel(volume))],
    ["pan", String(Number(pan.toFixed(2)))],
    ...heard.map((kind) => [kind, JSON.stringify(settings[kind])] as const),
  ]);
}

const PLAIN = mixOf({});
