import {
  type Defaults,
  indexById,
  normalizeDisplayName,
  readEffects,
  TRACK_GROUPS,
  type TrackRecord,
  threeWay,
  withTrackDefaults,
} from "@corvane/project-ops";
import { planEntities, type RestoreStep, type Wanted } from "./planEntities.ts";
import { restoreEffects } from "./restoreEffects.ts";

const PLAIN_GROUPS = TRACK_GROUPS.filter(({ isDeep }) => !isDeep);

export function planTracks({ live, from, to, tally }: RestoreStep, defaults: Defaults): Wanted<TrackRecord> {
  const present = indexById(live.tracks);
  const returning: TrackRecord[] = [];
  const wanted = planEntities<TrackRecord>(
    {
      groups: TRACK_GROUPS,
      live: live.tracks.map(readTrack),
      from: Object.values(from.tracks).map(readTrack),
      to: Object.values(to.tracks).map(readTrack),
      merge: (current, expected, target) => {
        const { id } = current;
        const merged = threeWay(current, expected, target, PLAIN_GROUPS, tally, defaults);
        const effects = restoreEffects(
          present.get(id)?.effects,
          from.tracks[id]?.effects,
          to.tracks[id]?.effects,
          tally,
        );
        return { ...merged, effects };
      },
      recreate: ({ id }) => {
        returning.push(to.tracks[id]!);
        return undefined;
      },
    },
    tally,
  );

  const standing = live.tracks.filter(({ id }) => wanted.get(id) !== null);
  const names = new Set(standing.map((track) => trackNameKey(wanted.get(track.id) ?? track)));
  for (const track of returning) {
    const isFree = !names.has(trackNameKey(track));
    names.add(trackNameKey(track));
    if (isFree) wanted.set(track.id, track);
    if (isFree) tally.restored += 1;
    else tally.skipped += 1;
  }
  return wanted;
}

/** What removed effects left behind is no change, nor is a default that is written out. */
function readTrack(track: TrackRecord): TrackRecord {
  return { ...withTrackDefaults(track), effects: readEffects(track.effects) };
}

export function trackNameKey({ name }: TrackRecord): string {
  return normalizeDisplayName(name)?.key ?? name;
}
