// What clips look like for as long as nobody touches them, as paths of their lane: the same as `ClipBody` in its box.
import { visibleAudioWindow } from "@corvane/page/appState";
import type { ClipRecord } from "@corvane/project-ops";
import { clipThumbnailNotes, isAudioContentClip } from "../../pianoRoll/model/selection/clipThumbnailNotes.ts";
import { MIN_CLIP_WIDTH_PX } from "../layout/renderWindow.ts";
import { shownPeaks } from "../waveform/ClipWaveform.tsx";
import { waveformPath } from "../waveform/drawWaveform.ts";
import { cachedPeakEntry, type PeakCacheEntry } from "../waveform/peakCache.ts";
import { CLIP_TITLE_HEIGHT, notePath, OPACITY_STEPS } from "./ClipBody.tsx";
import { NOTE_OPACITY_RANGE } from "./clipAppearance.ts";
import { layOutClipNotes } from "./layOutClipNotes.ts";
import { ARRANGEMENT_THUMBNAIL, type NoteThumbnail } from "./layoutNoteThumbnail.ts";

interface ClipPictureView {
  readonly pixelsPerBeat: number;
  readonly clipLaneHeight: number;
  readonly timeSignature: string;
  readonly tempoBpm: number;
}

/** In pixels of the lane. */
export interface ClipBox {
  readonly x: number;
  readonly width: number;
}

/** Whether all is there that its picture needs. A sound's outline may still be on its way. */
export const isClipDrawable = (clip: ClipRecord): boolean =>
  !isAudioContentClip(clip) || !clip.asset?.contentHash || peaksOf(clip) !== undefined;

const DRAWN_FIELDS = [
  "name",
  "startBeat",
  "lengthBeats",
  "contentOffsetBeats",
  "ravoscript",
  "asset",
  "audioState",
] as const satisfies readonly (keyof ClipRecord)[];

/** An edit is shown before the store has it. With its answer, the clip has another version and nothing else is new. */
export const isDrawnAlike = (one: ClipRecord, other: ClipRecord): boolean =>
  one === other || DRAWN_FIELDS.every((field) => (one[field] ?? null) === (other[field] ?? null));

/** On whole pixels, as the browser places a box. */
export function clipBox({ startBeat, lengthBeats }: ClipRecord, pixelsPerBeat: number): ClipBox {
  const start = startBeat * pixelsPerBeat;
  const x = onWholePixels(start);
  return { x, width: onWholePixels(start + Math.max(MIN_CLIP_WIDTH_PX, lengthBeats * pixelsPerBeat)) - x };
}

function onWholePixels(x: number): number {
  const ratio = globalThis.devicePixelRatio || 1;
  return Math.round(x * ratio) / ratio;
}

/** All clips' notes and sounds, a path for each shade: every element more costs time in every frame. */
export function clipContentPaths(
  clips: readonly ClipRecord[],
  view: ClipPictureView,
): readonly (readonly [opacity: number, path: string])[] {
  const paths = new Map<number, string>();
  for (const { opacity, path } of clips.flatMap((clip) => contentPaths(clip, view))) {
    paths.set(opacity, (paths.get(opacity) ?? "") + path);
  }
  return [...paths];
}

function contentPaths(
  clip: ClipRecord,
  view: ClipPictureView,
): readonly { readonly opacity: number; readonly path: string }[] {
  const { x, width } = clipBox(clip, view.pixelsPerBeat);
  const height = bodyHeight(view);
  // One pixel into the title's strip.
  const [left, top, right] = [x + 1, 1 + CLIP_TITLE_HEIGHT, x + width - 1];
  const shades = clipShades(clip, height, view);
  if (shades.length > 0) {
    const { padding, minNoteWidth } = ARRANGEMENT_THUMBNAIL;
    return shades.map(({ opacity, notes }) => {
      const paths = notes.map((note) => {
        const noteX = left + padding + note.x * view.pixelsPerBeat;
        const noteWidth = Math.min(right - noteX, Math.max(minNoteWidth, note.width * view.pixelsPerBeat));
        return noteWidth > 0 ? notePath({ ...note, x: noteX, y: top + note.y, width: noteWidth }) : "";
      });
      return { opacity, path: paths.join("") };
    });
  }
  const peaks = shownPeaks(peaksOf(clip), {
    durationSeconds: clip.asset?.durationSeconds,
    tempoBpm: view.tempoBpm,
    viewportStartBeats: clip.contentOffsetBeats,
    viewportLengthBeats: clip.lengthBeats,
    region: clip.audioState ? visibleAudioWindow({ audio: clip.audioState }) : null,
  });
  return peaks.min.length > 0 ? [{ opacity: 1, path: waveformPath(peaks, width - 2, height, left, top) }] : [];
}

/** What a clip says that has nothing to draw. */
export function clipLabel(clip: ClipRecord, view: Omit<ClipPictureView, "pixelsPerBeat">): string | null {
  if (isAudioContentClip(clip)) return clip.asset?.contentHash ? null : "Audio";
  return clipShades(clip, bodyHeight(view), view).length === 0 ? "Empty" : null;
}

/** Works out what takes longest, and keeps it for when the clip is drawn. */
export function readClipForPicture(clip: ClipRecord, view: Omit<ClipPictureView, "pixelsPerBeat" | "tempoBpm">): void {
  clipShades(clip, bodyHeight(view), view);
}

const bodyHeight = ({ clipLaneHeight }: Pick<ClipPictureView, "clipLaneHeight">): number =>
  Math.max(12, Math.round(clipLaneHeight - 2 - CLIP_TITLE_HEIGHT));

/** The cache holds few sounds, and an arrangement shows many. */
const peaksByClip = new WeakMap<ClipRecord, PeakCacheEntry>();

function peaksOf(clip: ClipRecord): PeakCacheEntry | undefined {
  const known = peaksByClip.get(clip);
  if (known || !isAudioContentClip(clip) || !clip.asset?.contentHash) return known;
  const entry = cachedPeakEntry(clip.asset.contentHash);
  if (entry) peaksByClip.set(clip, entry);
  return entry;
}

interface NoteShade {
  readonly opacity: number;
  /** Along the time in beats, otherwise in pixels: they are the same at any zoom. */
  readonly notes: readonly NoteThumbnail[];
}

const shadesByClip = new WeakMap<ClipRecord, { readonly key: string; readonly shades: readonly NoteShade[] }>();

function clipShades(
  clip: ClipRecord,
  height: number,
  { timeSignature }: Pick<ClipPictureView, "timeSignature">,
): readonly NoteShade[] {
  const key = `${height}:${timeSignature}`;
  const known = shadesByClip.get(clip);
  if (known?.key === key) return known.shades;
  const { notes } = layOutClipNotes(clip, clipThumbnailNotes(clip, { meterOrUnits: timeSignature }), {
    width: 1,
    height,
    pixelsPerBeat: 1,
    minNoteWidth: 0,
    viewportStartBeats: clip.contentOffsetBeats,
    viewportLengthBeats: clip.lengthBeats,
    velocityOpacityRange: NOTE_OPACITY_RANGE,
  });
  const placed = notes.map((note) => ({ ...note, x: note.x - ARRANGEMENT_THUMBNAIL.padding }));
  const byShade = Map.groupBy(placed, ({ opacity }) => Math.round(opacity * OPACITY_STEPS) / OPACITY_STEPS);
  const shades = [...byShade].map(([opacity, shaded]) => ({ opacity, notes: shaded }));
  shadesByClip.set(clip, { key, shades });
  return shades;
}
