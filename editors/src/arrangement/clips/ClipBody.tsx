/*
 * Draws one clip as a title strip with a picture below it: notes, a waveform or a short label.
 * `ClipBody` decides from the height whether there is a picture at all, and `ClipPicture` takes
 * the first content that applies. Notes go through `useClipNoteBoxes`, which lays them out, and
 * `NotePicture`, which turns them into a few SVG paths. `ClipsPicture` shares the sizes and
 * `useNoteColor`, so a change to them alters its drawing too.
 */
import "./clipBody.css";
import { visibleAudioWindow } from "@corvane/page/appState";
import { getActiveTimeSignature, useAppViewSelector } from "@corvane/page/project/read";
import { useAgentTheme } from "@corvane/page/theme";
import { Icon } from "@corvane/page/ui";
import type { ClipRecord } from "@corvane/project-ops";
import { memo, useMemo } from "react";
import { clipThumbnailNotes, isAudioContentClip } from "../../pianoRoll/model/selection/clipThumbnailNotes.ts";
import { recordingStore } from "../../recording/recordingSlice.ts";
import { ClipWaveform } from "../waveform/ClipWaveform.tsx";
import { useMissingSounds } from "../waveform/missingSounds.ts";
import type { ClipAppearance } from "./clipAppearance.ts";
import { layOutClipNotes } from "./layOutClipNotes.ts";
import type { NoteThumbnail } from "./layoutNoteThumbnail.ts";

/**
 * In pixels. Together with `LOWEST_BODY` it sets where the picture begins to show: a clip 26 px
 * high has one, a clip of 25 px has only its title.
 */
export const CLIP_TITLE_HEIGHT = 18;
/** With less room below its title, a clip shows only that. */
export const LOWEST_BODY = 8;
/** A narrower clip doesn't say that it is empty: the word would be cut off. */
export const NARROWEST_LABEL = 32;
/**
 * These texts are longer than "Empty", so a narrower clip shows the icon alone.
 */
const NARROWEST_MISSING_LABEL = 80;
/**
 * Keyed by the state that `useMissingSounds` gives for an asset; a further state there needs an
 * entry here.
 */
const MISSING_LABELS = {
  awaited: { text: "Not here yet", icon: "cloud" },
  gone: { text: "Sound missing", icon: "triangle-alert" },
} as const;
/**
 * Multiplied with each note's own opacity in `NotePicture`.
 */
const DEFAULT_NOTE_OPACITY = { active: 0.96, inactive: 0.88 };

interface ClipBodyProps extends Pick<ClipAppearance, "noteFillColor" | "noteVelocityOpacityRange" | "titleTextShadow"> {
  readonly clip: ClipRecord;
  readonly isActive: boolean;
  /** What of the clip's content is shown. */
  readonly viewportStartBeats: number;
  readonly viewportLengthBeats: number;
  readonly pixelsPerBeat: number;
  readonly visualWidthPx: number;
  readonly visualHeightPx: number;
  readonly noteOpacity?: number;
  readonly depthOverlay?: string | null;
  readonly titleStripColor: string;
}

/** A clip's name over a picture of what is in it. */
export const ClipBody = memo(function ClipBody(props: ClipBodyProps) {
  const { clip, isActive, visualHeightPx, titleStripColor, titleTextShadow, depthOverlay } = props;
  // `data-active` is left out for an inactive clip, since React would write `false` as the text
  // "false" and the attribute would still be present.
  return (
    <div className="clip-body">
      <span
        className="clip-title"
        data-active={isActive || undefined}
        style={{ background: titleStripColor, textShadow: titleTextShadow }}
      >
        <span>{clip.name}</span>
      </span>
      {visualHeightPx - CLIP_TITLE_HEIGHT >= LOWEST_BODY && <ClipPicture {...props} />}
      {depthOverlay && <span className="clip-depth" style={{ background: depthOverlay }} />}
    </div>
  );
});

/** On pale clips the track's colour alone would be too pale. */
export function useNoteColor(noteFillColor: string): string {
  const { effectiveThemeId } = useAgentTheme();
  return effectiveThemeId === "paper"
    ? `color-mix(in srgb, ${noteFillColor} 75%, var(--agent-core-ink))`
    : noteFillColor;
}

function ClipPicture(props: ClipBodyProps) {
  const { clip, isActive, visualWidthPx, noteFillColor } = props;
  const color = useNoteColor(noteFillColor);
  const tempo = useAppViewSelector(({ activeCompositionSettings }) => activeCompositionSettings.tempo);
  // A picture is drawn from 8 px of room on, but laid out at no less than 12 px.
  const height = Math.max(12, Math.round(props.visualHeightPx - CLIP_TITLE_HEIGHT));
  const width = Math.max(1, visualWidthPx);
  const missingSounds = useMissingSounds();
  // Stays above the early returns, because React needs the same hooks in each render.
  const { notes, span } = useClipNoteBoxes(props, width, height);
  // A given opacity of 0 counts; only a missing one falls back to the defaults.
  const opacity = props.noteOpacity ?? (isActive ? DEFAULT_NOTE_OPACITY.active : DEFAULT_NOTE_OPACITY.inactive);
  // Notes come before everything else, even where the clip also has a sound.
  if (notes.length > 0) {
    return <NotePicture notes={notes} width={width} height={height} color={color} opacity={opacity} />;
  }
  const { asset, audioState } = clip;
  const missing = asset && missingSounds.get(asset.assetId);
  if (missing) {
    const { text, icon } = MISSING_LABELS[missing];
    return (
      <span className="clip-empty">{width >= NARROWEST_MISSING_LABEL ? text : <Icon name={icon} size={14} />}</span>
    );
  }
  // Without a content hash there is nothing to ask a waveform for, so an audio clip gets just a
  // word.
  if (!isAudioContentClip(clip) || !asset?.contentHash) {
    if (width < NARROWEST_LABEL) return null;
    return <span className="clip-empty">{isAudioContentClip(clip) ? "Audio" : "Empty"}</span>;
  }
  // The start comes from the laid-out `span`, the length from the props. A tempo of 0 counts as
  // 120.
  return (
    <span className="clip-picture" style={{ height }}>
      <ClipWaveform
        contentHash={asset.contentHash}
        durationSeconds={asset.durationSeconds}
        tempoBpm={tempo || 120}
        viewportStartBeats={span.startBeats}
        viewportLengthBeats={props.viewportLengthBeats}
        region={audioState ? visibleAudioWindow({ audio: audioState }) : null}
        visualWidth={width}
        visualHeight={height}
        color={color}
      />
    </span>
  );
}

function useClipNoteBoxes(props: ClipBodyProps, width: number, height: number) {
  const { clip, viewportStartBeats, viewportLengthBeats, pixelsPerBeat, noteVelocityOpacityRange } = props;
  const timeSignature = useAppViewSelector(getActiveTimeSignature);
  const isRecording = recordingStore(({ recordingPreviewClipId }) => recordingPreviewClipId === clip.id);
  // For other clips this stays undefined whatever is being recorded, so their memoized boxes are
  // kept.
  const recorded = recordingStore((state) => (isRecording ? state.recordingPreviewNotes : undefined));
  const replaced = recordingStore((state) => (isRecording ? state.recordingReplaced : undefined));
  // Lists the single values, because `props` is a new object in each render.
  return useMemo(() => {
    const all = clipThumbnailNotes(clip, {
      meterOrUnits: timeSignature,
      recordingPreviewNotes: recorded,
      recordingPreviewClipId: isRecording ? clip.id : null,
      replaced,
    });
    return layOutClipNotes(clip, all, {
      width,
      height,
      viewportStartBeats,
      viewportLengthBeats,
      pixelsPerBeat,
      velocityOpacityRange: noteVelocityOpacityRange,
    });
  }, [
    clip,
    timeSignature,
    recorded,
    isRecording,
    replaced,
    viewportStartBeats,
    viewportLengthBeats,
    pixelsPerBeat,
    noteVelocityOpacityRange,
    width,
    height,
  ]);
}

interface NotePictureProps {
  readonly notes: readonly NoteThumbnail[];
  readonly width: number;
  readonly height: number;
  readonly color: string;
  readonly opacity: number;
}

/** Shades that differ by less look the same. */
export const OPACITY_STEPS = 16;

/** One path for each shade. */
function NotePicture({ notes, width, height, color, opacity }: NotePictureProps) {
  // Rounds to sixteenths: at 0.88, notes of 0.8 and 0.78 give 0.704 and 0.686, and both land on
  // 11/16. Products from 0 to 1 thus need at most 17 paths.
  const shades = useMemo(
    () => [...Map.groupBy(notes, (note) => Math.round(note.opacity * opacity * OPACITY_STEPS) / OPACITY_STEPS)],
    [notes, opacity],
  );
  // Overlapping notes of one shade don't darken each other, since a path is filled once.
  return (
    <svg className="clip-picture" style={{ width, height, fill: color }} aria-hidden="true">
      {shades.map(([shade, shaded]) => (
        <path key={shade} fillOpacity={shade} d={shaded.map(notePath).join("")} />
      ))}
    </svg>
  );
}

/** A rectangle whose corners are a little blunt. */
export function notePath({ x, y, width, height }: Omit<NoteThumbnail, "id" | "opacity">): string {
  // Narrow notes get smaller corners, so that half of their width stays straight: 1 px wide gives
  // a cut of 0.25.
  const cut = Math.min(0.6, width / 4);
  const [across, down] = [width - 2 * cut, height - 2 * cut].map((side) => side.toFixed(2));
  // The only absolute position, which lets paths be joined into one string. A 10 by 4 note at 0, 0
  // starts at 0.60 0.00, runs 8.80 across and 2.80 down, and `z` draws the last corner.
  const start = `M${(x + cut).toFixed(2)} ${y.toFixed(2)}`;
  return `${start}h${across}l${cut} ${cut}v${down}l-${cut} ${cut}h-${across}l-${cut}-${cut}v-${down}z`;
}
