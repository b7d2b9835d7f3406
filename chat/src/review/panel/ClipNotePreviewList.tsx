/*
 * Shows what a change did to each clip's notes: a thumbnail per side, a note count and a button to
 * hear that side. The list looks up the track colour and hands the rest down; each clip section
 * then works out from its two scripts whether the clip was added, removed or edited. Both
 * thumbnails take one layout from layoutSides, so a note that stayed where it was is drawn in the
 * same place twice. Nothing is played here: a click passes the performed notes to the caller, and
 * the button's state comes back through auditionState.
 */
import {
  clipTimelineSpan,
  type PerformedNoteView,
  type ProjectedNote,
  toTimelineNotes,
} from "@corvane/page/project/read";
import { trackStyle } from "@corvane/page/theme";
import { BareButton } from "@corvane/page/ui";
import { useMemo } from "react";
import { NOTE_THUMBNAIL_LAYOUT, NoteThumbnail } from "../../views/index.ts";
import { type ClipNotePreview, isBlankText, type PreviewSide } from "../model/clipPreviews.ts";
import { clipPreviewNoteViews } from "../model/previewNotes.ts";
import { AuditionIcon, noteCountText } from "../previews/ArrangementPreview.tsx";
import { type AuditionState, auditionStatusFor } from "../previews/audition.ts";

export type AuditionClip = (
  preview: ClipNotePreview,
  side: PreviewSide,
  performed: PerformedNoteView<ProjectedNote>,
) => void;

interface ClipNotePreviewListProps {
  readonly auditionKeyPrefix: string;
  readonly previews: readonly ClipNotePreview[];
  readonly auditionState: AuditionState;
  readonly onAudition?: AuditionClip;
  readonly trackColorById: ReadonlyMap<string, number>;
}

/**
 * The share of the accent colour in each fill, the rest being transparent, so the old notes look
 * fainter than the new ones.
 */
const NOTE_STRENGTH = { before: "40%", after: "92%" };

/**
 * A track that isn't in the map gives an undefined colorIndex, and its clip is then drawn without
 * a track style or a fill colour.
 */
export function ClipNotePreviewList({ previews, trackColorById, ...shared }: ClipNotePreviewListProps) {
  return previews.map((preview) => (
    <ClipPreview key={preview.clipId} {...shared} preview={preview} colorIndex={trackColorById.get(preview.trackId)} />
  ));
}

interface ClipPreviewProps extends Omit<ClipNotePreviewListProps, "previews" | "trackColorById"> {
  readonly preview: ClipNotePreview;
  readonly colorIndex?: number;
}

/** One clip's notes on both sides, drawn on one scale. */
function ClipPreview({ preview, colorIndex, auditionKeyPrefix, auditionState, onAudition }: ClipPreviewProps) {
  const wasEmpty = isBlankText(preview.beforeRavoscript);
  const isEmpty = isBlankText(preview.afterRavoscript);
  // Both flags follow from the preview, so the layout is worked out again when the preview object
  // changes. A caller that builds new previews for each render loses this saving.
  const { sides, layout } = useMemo(() => layoutSides(preview, wasEmpty, isEmpty), [preview, wasEmpty, isEmpty]);
  const { clipId, name } = preview;
  // An added clip has no Before row. A removed one keeps both rows, so that its old notes can
  // still be seen and heard.
  const shown = wasEmpty ? (["after"] as const) : (["before", "after"] as const);
  return (
    <section className="clip-preview" style={colorIndex === undefined ? undefined : trackStyle(colorIndex)}>
      <header>
        <i />
        <span className="cut grow">{name}</span>
        <span>{wasEmpty ? "Added" : isEmpty ? "Removed" : "Edited"}</span>
      </header>
      {shown.map((side) => {
        const { notes, performed } = sides[side];
        // The caller must file the audition under this same key, for example "turn:c1:before" for
        // the prefix "turn" and the clip "c1". Otherwise the button goes on offering Play while
        // that side sounds.
        const status = auditionStatusFor(auditionState, `${auditionKeyPrefix}:${clipId}:${side}`);
        const label = `${status ? "Stop" : "Play"} ${side} ${name}`;
        return (
          <div key={side} className="clip-side">
            <span>{side === "before" ? "Before" : "After"}</span>
            {notes.length > 0 && onAudition ? (
              <BareButton
                className="icon-btn tool"
                aria-label={label}
                title={label}
                disabled={status === "preparing"}
                onClick={() => onAudition(preview, side, performed)}
              >
                <AuditionIcon status={status} />
              </BareButton>
            ) : (
              <i />
            )}
            <div className="grow">
              {notes.length > 0 ? (
                <NoteThumbnail
                  notes={notes}
                  layoutOptions={layout}
                  fillColor={
                    colorIndex === undefined
                      ? undefined
                      : `color-mix(in srgb, var(--accent) ${NOTE_STRENGTH[side]}, transparent)`
                  }
                />
              ) : (
                <span className="label">Empty</span>
              )}
            </div>
            <span className="clip-note-count">{noteCountText(notes.length)}</span>
          </div>
        );
      })}
    </section>
  );
}

function layoutSides(preview: ClipNotePreview, wasEmpty: boolean, isEmpty: boolean) {
  const [before, after] = (["before", "after"] as const).map((side) => {
    const { visible, performed } = clipPreviewNoteViews(preview, side);
    return { notes: toTimelineNotes(visible), span: clipTimelineSpan(visible.window), performed };
  }) as [SideLayout, SideLayout];
  // A blank side doesn't stretch the time range: an added clip with a window from 32 to 48 is
  // drawn over just those beats, whatever window its blank side reports.
  const scaled = wasEmpty ? [after] : isEmpty ? [before] : [before, after];
  const start = Math.min(...scaled.map(({ span }) => span.startBeats));
  // At least one beat wide, so a span from 32 to 32 becomes 32 to 33 and the range is never zero.
  const end = Math.max(start + 1, ...scaled.map(({ span }) => span.endBeats));
  // Pitches of both sides make one range: 60 to 64 before and 67 after give 60 to 67. Without
  // pitches the range isn't set here, since reduce throws on an empty array that has no start
  // value.
  const pitches = [before, after].flatMap(({ notes }) => notes.map(({ pitch }) => pitch));
  const layout = {
    ...NOTE_THUMBNAIL_LAYOUT,
    timeRange: { start, end },
    ...(pitches.length > 0 && {
      pitchRange: {
        min: pitches.reduce((low, pitch) => Math.min(low, pitch)),
        max: pitches.reduce((high, pitch) => Math.max(high, pitch)),
      },
    }),
  };
  return { sides: { before, after }, layout };
}

interface SideLayout {
  readonly notes: readonly ProjectedNote[];
  readonly span: ReturnType<typeof clipTimelineSpan>;
  readonly performed: PerformedNoteView<ProjectedNote>;
}
