/*
 * Draws the changed regions of an arrangement as a bar ruler with a row for each side, and lets
 * the user hear either side. The model supplies lanes, note counts and the time range; ruler and
 * rows get the same range, so that a beat has the same relative place in each. Each row takes its
 * own status out of the one shared audition state, which decides its icon, its label and whether a
 * click counts. Clicks go back up through a single callback that carries the side.
 */
import { BareButton, Icon, Spinner } from "@corvane/page/ui";
import type { MouseEvent } from "react";
import type { PreviewSide } from "../model/clipPreviews.ts";
import { ArrangementPreviewLanes } from "./ArrangementPreviewLanes.tsx";
import type { ArrangementPreviewModel, PreviewLane } from "./arrangementPreview.ts";
import { ARRANGEMENT_AUDITION_KEYS, type AuditionState, type AuditionStatus, auditionStatusFor } from "./audition.ts";
import {
  ARRANGEMENT_RULER_HEIGHT,
  arrangementBarTicks,
  arrangementPreviewHeight,
  beatPercent,
  previewCanvasHeight,
  previewPanelHeight,
} from "./previewScale.ts";

interface ArrangementPreviewProps {
  readonly model: ArrangementPreviewModel;
  readonly auditionState: AuditionState;
  /**
   * Called for a side that is already playing too, where the button reads Stop, so the handler has
   * to toggle rather than just start.
   */
  onPlayArrangement(side: PreviewSide): void;
}

/** The changed clips of several tracks, before and after, on one ruler. */
export function ArrangementPreview({ model, auditionState, onPlayArrangement }: ArrangementPreviewProps) {
  const { timeStart, timeEnd, beatsPerBar, beforeLanes, afterLanes, hasBeforeContent } = model;
  // Both rows are sized for the side with more lanes: with one lane before and three after, each
  // gets the height for three, and the two stay comparable.
  const laneCount = Math.max(beforeLanes.length, afterLanes.length);
  const shared = {
    timeStart,
    timeEnd,
    panelHeight: previewPanelHeight(laneCount),
    canvasHeight: previewCanvasHeight(laneCount),
  };
  // The audition keys say old and new where the preview says before and after. A side without
  // notes gets no handler, and so neither a button nor a clickable row.
  const row = (side: PreviewSide, noteCount: number) => ({
    ...shared,
    variant: side,
    noteCount,
    auditionStatus: auditionStatusFor(auditionState, ARRANGEMENT_AUDITION_KEYS[side === "before" ? "old" : "new"]),
    onPlay: noteCount > 0 ? () => onPlayArrangement(side) : undefined,
  });
  return (
    // A group, since an image would hide its buttons from assistive technology.
    <fieldset
      className="arrangement-preview"
      aria-label="Arrangement preview of changed regions"
      style={{ minHeight: arrangementPreviewHeight(laneCount, { includeBefore: hasBeforeContent }) }}
    >
      <div className="preview-ruler" style={{ height: ARRANGEMENT_RULER_HEIGHT }} aria-hidden="true">
        {arrangementBarTicks(timeStart, timeEnd, beatsPerBar).map(({ beat, bar, showLabel }) => (
          <span key={bar} style={{ left: `${beatPercent(beat, timeStart, timeEnd)}%` }}>
            {showLabel && bar}
          </span>
        ))}
      </div>
      {hasBeforeContent && (
        <ArrangementPreviewRow title="Before" lanes={beforeLanes} {...row("before", model.beforeNoteCount)} />
      )}
      <ArrangementPreviewRow title="After" lanes={afterLanes} {...row("after", model.afterNoteCount)} />
    </fieldset>
  );
}

interface ArrangementPreviewRowProps {
  readonly title: string;
  readonly variant: PreviewSide;
  readonly lanes: readonly PreviewLane[];
  /**
   * At zero the row shows Empty instead of its lanes, even if these hold clips.
   */
  readonly noteCount: number;
  readonly timeStart: number;
  readonly timeEnd: number;
  readonly panelHeight: number;
  readonly canvasHeight: number;
  readonly auditionStatus: AuditionStatus;
  readonly onPlay?: () => void;
}

export function ArrangementPreviewRow(props: ArrangementPreviewRowProps) {
  const { title, variant, lanes, noteCount, timeStart, timeEnd, canvasHeight, auditionStatus, onPlay } = props;
  // Checked again here because the row is exported and can be given a handler along with a count
  // of zero. When false, the data attribute is left out altogether, since React would otherwise
  // write it as the text "false".
  const canPlay = onPlay !== undefined && noteCount > 0;
  const playFromRow = ({ target }: MouseEvent) => {
    // A click on the button bubbles up to the row, which would call the handler a second time for
    // the same click. The target may be the icon inside the button, hence the search through its
    // ancestors.
    const isOnButton = target instanceof Element && target.closest("button, [role='button']");
    if (canPlay && !isOnButton && auditionStatus !== "preparing") onPlay();
  };
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the button in it does the same for the keyboard.
    // biome-ignore lint/a11y/noStaticElementInteractions: it only makes the button's target larger.
    <div
      className="preview-row"
      data-playable={canPlay || undefined}
      style={{ minHeight: props.panelHeight }}
      onClick={playFromRow}
    >
      <div className="preview-side">
        <b>{title}</b>
        {canPlay ? <PlayButton variant={variant} status={auditionStatus} onPlay={onPlay} /> : <i />}
        <span>{noteCountText(noteCount)}</span>
      </div>
      <div className="preview-canvas" style={{ height: canvasHeight }}>
        {noteCount > 0 ? (
          <ArrangementPreviewLanes
            lanes={lanes}
            timeStart={timeStart}
            timeEnd={timeEnd}
            variant={variant}
            laneAreaHeight={canvasHeight}
          />
        ) : (
          <span className="label">Empty</span>
        )}
      </div>
    </div>
  );
}

export const noteCountText = (count: number): string => (count === 1 ? "1 note" : `${count} notes`);

/**
 * An idle side has no entry and falls back to Play, which gives labels such as "Play before" and
 * "Stop after".
 */
const VERBS = { preparing: "Preparing", playing: "Stop" };

function PlayButton(props: { variant: PreviewSide; status: AuditionStatus; onPlay: () => void }) {
  const { variant, status, onPlay } = props;
  const label = `${status ? VERBS[status] : "Play"} ${variant}`;
  return (
    <BareButton
      className="icon-btn"
      aria-label={label}
      title={label}
      disabled={status === "preparing"}
      onClick={onPlay}
    >
      <AuditionIcon status={status} />
    </BareButton>
  );
}

/**
 * Any status other than preparing or playing, including none, shows the play icon.
 */
export function AuditionIcon({ status }: { readonly status: AuditionStatus }) {
  if (status === "preparing") return <Spinner />;
  return <Icon name={status === "playing" ? "square" : "play"} size={14} />;
}
