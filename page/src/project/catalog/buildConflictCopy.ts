/*
 * Builds the operations that recreate tracks with their mix and clips. Creating a track can bring
 * one clip along, so the earliest clip travels that way and is then corrected, while the others
 * are created with their final values. Operations of a track follow its creation, because they
 * refer to the ids chosen for it. Nothing is applied here: the caller gets a plain list.
 */
import { type ClipRecord, entityVersion, type ProjectOperation, type TrackRecord } from "@corvane/project-ops";
import { DEFAULT_EDIT_INSTRUMENT } from "../read/selectors/activeEditTarget.ts";
import { trackDeviceKind } from "../read/selectors/trackRecords.ts";

/** A new track's first clip is counted in bars of four beats, whatever the project's meter. */
const BEATS_PER_BAR = 4;
/**
 * A longer first clip is created at this length and then resized: 100 beats would be 25 bars, is
 * made as 16, and grows from 64 beats to 100.
 */
const MAX_BARS = 16;
/**
 * For a track that has a script but no clips, whose script goes into an initial clip of this
 * length.
 */
const BARS_WITHOUT_CLIPS = 4;
/** What a new track has by itself. */
const MIX_DEFAULTS = { volume: 0.8, pan: 0, muted: false, solo: false } as const;

/**
 * The operations that make the given tracks and clips again in a new project, under new ids. For where no store can copy the
 * project as a whole.
 */
export function buildConflictCopy(
  trackIds: readonly string[],
  tracksById: ReadonlyMap<string, TrackRecord>,
  clipsByTrackId: ReadonlyMap<string, readonly ClipRecord[]>,
): { readonly ops: readonly ProjectOperation[] } {
  // The given order is kept, and ids without a track are dropped.
  const tracks = trackIds.map((id) => tracksById.get(id)).filter((track) => track !== undefined);
  return { ops: tracks.flatMap((track) => copyTrack(track, clipsByTrackId.get(track.id) ?? [])) };
}

function copyTrack(track: TrackRecord, clips: readonly ClipRecord[]): ProjectOperation[] {
  const trackId = crypto.randomUUID();
  // Sorting a copy leaves the caller's list alone. The earliest clip becomes the one made with the
  // track.
  const [lead, ...others] = clips.toSorted((one, other) => one.startBeat - other.startBeat);
  if (!lead) {
    const hasScript = track.ravoscript.trim() !== "";
    const initialClip = hasScript && { initialClipId: crypto.randomUUID(), initialClipLengthBars: BARS_WITHOUT_CLIPS };
    return [createTrack(track, trackId, track.ravoscript, initialClip || {}), ...copyMix(track, trackId)];
  }
  const leadId = crypto.randomUUID();
  // Whole bars, at least one: 10 beats are 2.5 bars and give 3, while 1 beat would round to 0 and
  // gives 1. The difference is made up by the resize below.
  const bars = Math.min(MAX_BARS, Math.max(1, Math.round(lead.lengthBeats / BEATS_PER_BAR)));
  const initialClip = { initialClipId: leadId, initialClipLengthBars: bars };
  return [
    createTrack(track, trackId, lead.ravoscript, initialClip),
    ...copyMix(track, trackId),
    ...fitLeadClip(lead, leadId, { name: `${track.name} Clip 1`, lengthBeats: bars * BEATS_PER_BAR }),
    ...others.map((clip) => createClip(clip, trackId)),
  ];
}

/**
 * The script is passed separately because it is the first clip's where there is one, and otherwise
 * the track's own.
 */
function createTrack(
  track: TrackRecord,
  id: string,
  ravoscript: string,
  initialClip: { readonly initialClipId?: string; readonly initialClipLengthBars?: number },
): ProjectOperation {
  const { name, instrumentId, presetId, colorIndex, effects = {}, instrumentSource = {} } = track;
  return {
    type: "track.create",
    track: {
      id,
      name,
      ravoscript,
      instrumentId: instrumentId ?? presetId ?? DEFAULT_EDIT_INSTRUMENT,
      deviceKind: trackDeviceKind(track),
      colorIndex,
      effects,
      instrumentSource,
      ...initialClip,
    },
  };
}

/**
 * One update with the fields that differ from a new track's, or nothing. A field the track doesn't
 * have counts as being at its default.
 */
function copyMix(track: TrackRecord, trackId: string): ProjectOperation[] {
  const changed = Object.entries(MIX_DEFAULTS).filter(([field, value]) => {
    const own = track[field as keyof typeof MIX_DEFAULTS];
    return own !== undefined && own !== value;
  });
  if (changed.length === 0) return [];
  const mix = Object.fromEntries(changed.map(([field]) => [field, track[field as keyof typeof MIX_DEFAULTS]]));
  return [{ type: "track.update", trackId, updates: { version: entityVersion(1), ...mix } }];
}

/** The track comes with its first clip, which isn't yet as long, as named and where it should be. */
function fitLeadClip(
  { name, startBeat, lengthBeats, contentOffsetBeats }: ClipRecord,
  clipId: string,
  made: Pick<ClipRecord, "name" | "lengthBeats">,
): ProjectOperation[] {
  const ops: ProjectOperation[] = [];
  // The new clip starts at version 1 and each operation raises it by one. Counting those pushed so
  // far keeps the numbers right when one is skipped: a resize and a move expect 1 and 2.
  const expectedVersion = () => entityVersion(ops.length + 1);
  if (lengthBeats !== made.lengthBeats) {
    ops.push({ type: "clip.resize", clipId, expectedVersion: expectedVersion(), lengthBeats });
  }
  if (name !== made.name) {
    ops.push({ type: "clip.update", clipId, patch: { name, expectedVersion: expectedVersion() } });
  }
  // A missing content offset means 0, so it is no reason for a move.
  if (startBeat !== 0 || (contentOffsetBeats ?? 0) !== 0) {
    ops.push({ type: "clip.move", clipId, expectedVersion: expectedVersion(), startBeat, contentOffsetBeats });
  }
  return ops;
}

const createClip = (
  { name, ravoscript, startBeat, lengthBeats, contentOffsetBeats = 0 }: ClipRecord,
  trackId: string,
): ProjectOperation => ({
  type: "clip.create",
  clip: { id: crypto.randomUUID(), trackId, name, ravoscript, startBeat, lengthBeats, contentOffsetBeats },
});
