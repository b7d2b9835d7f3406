/*
 * Turns the clips whose notes changed into two sets of track lanes, before and after, that can be
 * drawn one above the other. Changes are grouped by track, and each group becomes one lane per
 * side. While the lanes are built, every change shown reports the stretch of timeline it covers.
 * The union of these stretches, widened to bar lines, is the time range that both sides share. The
 * pitch range is joined last, since it needs the finished lanes of both sides.
 */
import { parseMeterInfo } from "@corvane/midi-shared";
import { clipTimelineSpan, toTimelineNotes } from "@corvane/page/project/read";
import type { ClipRecord, TrackRecord } from "@corvane/project-ops";
import type { ClipNotePreview, PreviewSide } from "../model/clipPreviews.ts";
import { type ClipNoteViews, clipNoteViews, clipPreviewWindow } from "../model/previewNotes.ts";

/** A clip whose notes changed, with its text on either side; empty where there was none. */
export interface PreviewEditChange extends Omit<ClipNotePreview, "name" | "beforeRavoscript" | "afterRavoscript"> {
  readonly before: string;
  readonly after: string;
}

/**
 * Each group becomes one lane on either side, in the order given, so a track must not appear in
 * two groups.
 */
interface PreviewEditGroup {
  readonly trackId: string;
  readonly changes: readonly PreviewEditChange[];
}

interface PreviewClip extends ClipNoteViews {
  readonly clipId: string;
  /** On the timeline, in beats. */
  readonly arrangementStart: number;
  readonly arrangementEnd: number;
}

/** One track on one side of the changes. */
export interface PreviewLane {
  readonly trackId: string;
  /** Missing when the track is gone. */
  readonly colorIndex?: number;
  readonly clips: readonly PreviewClip[];
  /** Of both sides, so that a part that was transposed stands higher or lower than before. */
  readonly pitchRange?: ClipNoteViews["visible"]["pitchRange"];
}

export interface ArrangementPreviewModel {
  /** Both on bar lines, in beats. */
  readonly timeStart: number;
  readonly timeEnd: number;
  readonly beatsPerBar: number;
  readonly beforeLanes: readonly PreviewLane[];
  readonly afterLanes: readonly PreviewLane[];
  readonly beforeNoteCount: number;
  readonly afterNoteCount: number;
  readonly hasBeforeContent: boolean;
}

/**
 * Where the clip stands in the working project. It is handed on as a substitute for places and
 * lengths, and is missing for a clip that is no longer there.
 */
type ClipPlace = Pick<ClipRecord, "startBeat" | "contentOffsetBeats" | "lengthBeats">;

/** What the preview takes from the working project. */
export interface PreviewEntities {
  readonly tracks: ReadonlyMap<string, Pick<TrackRecord, "colorIndex">>;
  readonly clips: ReadonlyMap<string, ClipPlace>;
}

interface Extent {
  readonly start: number;
  readonly end: number;
}

/**
 * The order matters: buildArrangementPreviewModel unpacks the mapped result as before, then after.
 */
const SIDES = ["before", "after"] as const;

export function arrangementPreviewFromClipPreviews(input: {
  readonly previews: readonly ClipNotePreview[];
  readonly entities: PreviewEntities;
  readonly timeSignature: string;
}): ArrangementPreviewModel | null {
  // A missing text becomes an empty one, which isOnSide relies on to tell that a clip has no text
  // on that side.
  const changes = input.previews.map(
    ({ name: _name, beforeRavoscript, afterRavoscript, ...place }): PreviewEditChange => ({
      ...place,
      before: beforeRavoscript ?? "",
      after: afterRavoscript ?? "",
    }),
  );
  // Map.groupBy keeps the order in which tracks first appear, so lanes follow the order of the
  // previews.
  const groups = [...Map.groupBy(changes, ({ trackId }) => trackId)].map(([trackId, changes]) => ({
    trackId,
    changes,
  }));
  return buildArrangementPreviewModel(groups, input.entities, input.timeSignature);
}

export function buildArrangementPreviewModel(
  groups: readonly PreviewEditGroup[],
  entities: PreviewEntities,
  meter: string,
): ArrangementPreviewModel | null {
  if (groups.length === 0) return null;
  const { absoluteUnitsPerBar: beatsPerBar, timeSignature } = parseMeterInfo(meter);
  // Filled through the callback while the lanes are built, so it may be read only after both sides
  // are done. A change shown on both sides reports twice, which leaves the union as it is.
  const extents: Extent[] = [];
  const [before, after] = SIDES.map((side) =>
    buildPreviewLanes(groups, entities, timeSignature, side, (extent) => extents.push(extent)),
  ) as [readonly PreviewLane[], readonly PreviewLane[]];
  // Pairs lanes by index. This holds because buildPreviewLanes returns a lane for every group,
  // even when none of its clips is on that side; leaving out empty lanes would join the pitches of
  // different tracks.
  const onOneScale = (lanes: readonly PreviewLane[]) =>
    lanes.map((lane, index) => ({
      ...lane,
      pitchRange: jointPitchRange([...before[index]!.clips, ...after[index]!.clips]),
    }));
  const [beforeLanes, afterLanes] = [onOneScale(before), onOneScale(after)];
  return {
    ...snapToBars(unionOf(extents), beatsPerBar),
    beatsPerBar,
    beforeLanes,
    afterLanes,
    beforeNoteCount: countLaneNotes(beforeLanes),
    afterNoteCount: countLaneNotes(afterLanes),
    hasBeforeContent: groups.some(({ changes }) => changes.some(({ before }) => before.trim() !== "")),
  };
}

/**
 * Clips without a pitch range are passed over. When none has one the answer is null, as Math.min
 * and Math.max of nothing would give infinities.
 */
function jointPitchRange(clips: readonly PreviewClip[]): PreviewLane["pitchRange"] {
  const ranges = clips.flatMap(({ visible }) => visible.pitchRange ?? []);
  if (ranges.length === 0) return null;
  return { min: Math.min(...ranges.map(({ min }) => min)), max: Math.max(...ranges.map(({ max }) => max)) };
}

/**
 * Widens the extent outwards to whole bars: with 4 beats to the bar, 5 to 9.5 becomes 4 to 12.
 * Without an extent, or with one of no length, four bars from the beginning are shown, here 0 to
 * 16.
 */
function snapToBars(extent: Extent | null, bar: number): Pick<ArrangementPreviewModel, "timeStart" | "timeEnd"> {
  const { start, end } = extent && extent.end > extent.start ? extent : { start: 0, end: 4 * bar };
  const timeStart = Math.floor(start / bar) * bar;
  return { timeStart, timeEnd: Math.max(timeStart + bar, Math.ceil(end / bar) * bar) };
}

/**
 * Lays out one side. A track whose clips are all absent from it still gets its lane, with no
 * clips. Extents go out through the callback, so that one pass yields both the lanes and the time
 * range.
 */
export function buildPreviewLanes(
  groups: readonly PreviewEditGroup[],
  { tracks, clips }: PreviewEntities,
  meter: string,
  side: PreviewSide,
  reportExtent: (extent: Extent) => void,
): readonly PreviewLane[] {
  const { absoluteUnitsPerBar } = parseMeterInfo(meter);
  return groups.map(({ trackId, changes }) => ({
    trackId,
    colorIndex: tracks.get(trackId)?.colorIndex,
    clips: changes.filter(isOnSide(side)).map((change) => {
      const clip = clips.get(change.clipId);
      // Takes in both sides whatever side is being built, so a moved clip stretches the range over
      // its old and its new place. The one-bar fallback length goes to the views below but not to
      // this extent.
      const extent = editChangeExtent(change, clip, meter);
      if (extent) reportExtent(extent);
      const views = editChangeNoteViews(change, clip, meter, side, absoluteUnitsPerBar);
      // The box of the clip follows the window of its visible notes, not that of the performed
      // ones.
      const { startBeats, endBeats } = clipTimelineSpan(views.visible.window);
      return { clipId: change.clipId, arrangementStart: startBeats, arrangementEnd: endBeats, ...views };
    }),
  }));
}

/** A clip has no place before it is made, and none once it is deleted. */
const isOnSide = (side: PreviewSide) => (change: PreviewEditChange) =>
  change[side] !== "" || change[`${side}StartBeat` as const] !== null;

/**
 * Reads one side of a change within its window. The clip's present length goes before
 * fallbackLength, which therefore counts when the project no longer has the clip.
 */
export function editChangeNoteViews(
  change: PreviewEditChange,
  clip: ClipPlace | undefined,
  meter: string,
  side: PreviewSide,
  fallbackLength?: number,
): ClipNoteViews {
  const { clipId, before, after, beforeTimeSignature, afterTimeSignature } = change;
  const window = clipPreviewWindow(change, side, {
    startBeat: clip?.startBeat,
    contentOffsetBeats: clip?.contentOffsetBeats,
    lengthBeats: clip?.lengthBeats ?? fallbackLength,
  });
  // Each side is read in the meter it was written in. A missing or empty one gives way to the
  // meter passed in.
  const [script, ownMeter] = side === "before" ? [before, beforeTimeSignature] : [after, afterTimeSignature];
  return clipNoteViews({ clipId, script, meter: ownMeter || meter }, window);
}

/** Where its notes lie on the timeline; without any, where the clip does. */
export function editChangeExtent(change: PreviewEditChange, clip: ClipPlace | undefined, meter = "4/4"): Extent | null {
  // Notes of either side count together: one from 4 to 5 before and one from 10 to 12 after give 4
  // to 12.
  const views = SIDES.map((side) => editChangeNoteViews(change, clip, meter, side).visible);
  const notes = views.flatMap(toTimelineNotes);
  if (notes.length > 0) {
    return unionOf(
      notes.map(({ startBeats, durationBeats }) => ({ start: startBeats, end: startBeats + durationBeats })),
    );
  }
  // Reached when neither side has a visible note. Windows of no length are dropped, and if nothing
  // is left the result is null and no extent is reported.
  const spans = views.map(({ window }) => clipTimelineSpan(window));
  return unionOf(
    spans
      .filter(({ startBeats, endBeats }) => endBeats > startBeats)
      .map(({ startBeats, endBeats }) => ({ start: startBeats, end: endBeats })),
  );
}

/**
 * The check for an empty list comes first because reduce without a starting value throws on one.
 */
const unionOf = (extents: readonly Extent[]): Extent | null =>
  extents.length === 0
    ? null
    : extents.reduce((all, { start, end }) => ({ start: Math.min(all.start, start), end: Math.max(all.end, end) }));

/**
 * Counts the visible notes; the performed ones, which an audition plays, may differ in number.
 */
export const countLaneNotes = (lanes: readonly PreviewLane[]): number =>
  lanes.reduce((sum, { clips }) => sum + clips.reduce((notes, { visible }) => notes + visible.notes.length, 0), 0);
