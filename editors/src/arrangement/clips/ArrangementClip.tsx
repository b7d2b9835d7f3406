import "./arrangementClip.css";
import { batchAppViewUpdates, selectionStore, shellStore } from "@corvane/page/appState";
import { selectTrack } from "@corvane/page/project/read";
import type { ThemeBase } from "@corvane/page/theme";
import { transportStore } from "@corvane/playback/host";
import type { ClipRecord } from "@corvane/project-ops";
import { type CSSProperties, type MouseEvent, memo, useMemo } from "react";
import { MIN_CLIP_WIDTH_PX } from "../layout/renderWindow.ts";
import { AudioEdgeTransitions } from "./AudioEdgeTransitions.tsx";
import { ClipBody } from "./ClipBody.tsx";
import { readChosenClipId } from "./chosenClip.ts";
import { clipAppearance } from "./clipAppearance.ts";
import type { ClipMenuPayload } from "./clipContextMenu.ts";
import { clearClipGroup, leaveClipGroupFor, toggleInClipGroup } from "./clipGroup.ts";
import { findAdjacentAudioClips } from "./clipNeighbours.ts";
import type { ClipDragController } from "./drag/useClipDragController.ts";

/** On the grid. Where a clip is given that can't be cut there, on the nearest whole beat. */
export type BeatAtPointer = (clientX: number, clip?: ClipRecord) => number | null;

interface ArrangementClipProps {
  readonly clip: ClipRecord;
  /** Of the lane in which it is drawn. */
  readonly trackId: string;
  readonly trackColorIndex: number;
  /** Empty for a clip with notes: it has nothing to do with the others. */
  readonly trackClips: readonly ClipRecord[];
  /** While the clip is trimmed. */
  readonly previewAudioState?: ClipRecord["audioState"];
  readonly startBeat: number;
  /** What of the clip's content is shown. */
  readonly viewportStartBeats: number;
  readonly viewportLengthBeats: number;
  readonly isActive: boolean;
  /** Together with the active one. */
  readonly isPicked?: boolean;
  readonly isDragged?: boolean;
  readonly base: ThemeBase;
  /**
   * Null when the lane's picture shows the clip: then this is only what can be done to it, on a ground that is as wide as
   * `CLIP_GROUND_BEATS`. A zoom changes only the ground's width.
   */
  readonly pixelsPerBeat: number | null;
  readonly clipLaneHeight: number;
  readonly tempoBpm: number;
  /** On the grid. */
  readonly getBeatFromClientX: BeatAtPointer;
  readonly onContextMenu: (event: MouseEvent, payload: ClipMenuPayload) => void;
  readonly onBeginResize: ClipDragController["beginClipResize"];
  readonly onBeginMove: ClipDragController["beginClipMove"];
  readonly onTrimKeyDown: ClipDragController["handleAudioTrimKeyDown"];
  readonly onCommitAudioEdit: ClipDragController["commitAudioEdit"];
}

/**
 * Were the ground much wider than the view, the browser would paint it anew in every frame of a zoom. Were it much
 * narrower, clips far into the song would lie beside their pictures.
 */
export const CLIP_GROUND_BEATS = 128;

const EDGES = [
  { edge: "start", mode: "resize-start" },
  { edge: "end", mode: "resize-end" },
] as const;

/** A clip in its lane: what it holds, and all that can be done to it by hand. */
export const ArrangementClip = memo(function ArrangementClip(props: ArrangementClipProps) {
  const { clip, trackId, previewAudioState, startBeat, pixelsPerBeat, isActive, clipLaneHeight, getBeatFromClientX } =
    props;
  const isMarked = isActive || props.isPicked === true;
  const look = useMemo(
    () => clipAppearance({ colorIndex: props.trackColorIndex, active: isMarked, base: props.base }),
    [props.trackColorIndex, isMarked, props.base],
  );
  const shownClip = useMemo(
    () => (previewAudioState ? { ...clip, audioState: previewAudioState } : clip),
    [clip, previewAudioState],
  );
  const neighbours = useMemo(
    () => findAdjacentAudioClips(props.trackClips, clip, props.tempoBpm),
    [props.trackClips, clip, props.tempoBpm],
  );
  const isAudio = Boolean(clip.audioState);

  const show = (beat: number) =>
    batchAppViewUpdates(() => {
      selectTrack(trackId);
      selectionStore.getState().switchClip(clip.id);
      selectionStore.getState().setArrangementCursor({ trackId, beat });
    });
  const open = (beat: number) => {
    clearClipGroup();
    show(beat);
    // Also when it was chosen before, and the start has been marked elsewhere since: it is to be played, or sung anew.
    transportStore.getState().followSelectedClipStart(clip.startBeat);
  };
  const choose = (click: MouseEvent, beat: number) => {
    click.stopPropagation();
    const isAdded = click.shiftKey || click.ctrlKey || click.metaKey;
    // The first one is opened: without a chosen clip, the keys would have nothing to act on.
    if (isAdded && readChosenClipId() !== null) toggleInClipGroup(clip.id);
    else open(beat);
  };
  const left = startBeat * (pixelsPerBeat ?? 0);
  const width = Math.max(MIN_CLIP_WIDTH_PX, props.viewportLengthBeats * (pixelsPerBeat ?? 0));
  const box = {
    "--clip": look.backgroundColor,
    "--clip-border": look.borderColor,
    ...placeOf(props, left, width),
    height: clipLaneHeight - 2,
    boxShadow: look.boxShadow,
    color: look.textColor,
  } as CSSProperties;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the context menu has a command for the keyboard.
    <div
      className="arrangement-clip"
      data-clip-id={clip.id}
      data-active={isMarked || undefined}
      data-audio={isAudio || undefined}
      data-drawn={pixelsPerBeat === null || undefined}
      style={box}
      onContextMenu={(event) =>
        props.onContextMenu(event, { clipId: clip.id, trackId, beat: getBeatFromClientX(event.clientX, clip) })
      }
    >
      {pixelsPerBeat !== null && (
        <ClipBody
          clip={shownClip}
          isActive={isMarked}
          viewportStartBeats={props.viewportStartBeats}
          viewportLengthBeats={props.viewportLengthBeats}
          pixelsPerBeat={pixelsPerBeat}
          visualWidthPx={width}
          visualHeightPx={clipLaneHeight - 2}
          noteFillColor={look.noteFillColor}
          noteOpacity={look.noteOpacity}
          noteVelocityOpacityRange={look.noteVelocityOpacityRange}
          depthOverlay={look.depthOverlay}
          titleTextShadow={look.titleTextShadow}
          titleStripColor={look.midTintColor}
        />
      )}
      <button
        type="button"
        tabIndex={-1}
        className="clip-title-button"
        data-editor-keys=""
        aria-label={`Select ${clip.name}`}
        onPointerDown={(event) => props.onBeginMove(clip, event)}
        onClick={(event) => choose(event, clip.startBeat)}
        onDoubleClick={(event) => {
          event.stopPropagation();
          open(clip.startBeat);
          shellStore.getState().showDetailView("clip");
        }}
      />
      <button
        type="button"
        tabIndex={-1}
        className="clip-body-button"
        data-editor-keys=""
        aria-label={`Set cursor inside ${clip.name}`}
        onPointerDown={(event) => event.stopPropagation()}
        onClick={(event) => {
          const beat = getBeatFromClientX(event.clientX);
          // The nearest line may be the next clip's beginning, and a copy would be pasted behind that.
          const isInClip = beat !== null && beat >= clip.startBeat && beat < clip.startBeat + clip.lengthBeats;
          choose(event, isInClip ? beat : clip.startBeat);
        }}
      />
      {EDGES.map(({ edge, mode }) => {
        const label = `${isAudio ? "Trim" : "Resize"} ${clip.name} ${edge}`;
        return (
          <button
            key={edge}
            type="button"
            className="clip-edge"
            data-edge={edge}
            data-handle=""
            aria-label={label}
            title={label}
            tabIndex={isAudio && isActive ? 0 : -1}
            onPointerDown={(event) => props.onBeginResize(clip, mode, event)}
            // Who has only clicked an edge has pointed at the clip, and what is pasted takes its place.
            onClick={(event) => choose(event, clip.startBeat)}
            onKeyDown={(event) => props.onTrimKeyDown(clip, edge, event)}
          />
        );
      })}
      {isAudio && (
        <AudioEdgeTransitions
          clip={shownClip}
          previousClip={neighbours.previous}
          nextClip={neighbours.next}
          tempoBpm={props.tempoBpm}
          isActive={isActive}
          onClick={(event) => choose(event, clip.startBeat)}
          onCommit={(edit) => {
            // The next keys mean the clip that has just been faded, as after a trim.
            leaveClipGroupFor(clip.id);
            if (!isActive) show(clip.startBeat);
            return props.onCommitAudioEdit(clip.id, edit);
          }}
        />
      )}
    </div>
  );
});

function placeOf(props: ArrangementClipProps, left: number, width: number): CSSProperties {
  const { startBeat, viewportLengthBeats, pixelsPerBeat, isDragged } = props;
  if (pixelsPerBeat === null) {
    const share = (beats: number) => `${(beats / CLIP_GROUND_BEATS) * 100}%`;
    return { left: share(startBeat), width: share(viewportLengthBeats), minWidth: MIN_CLIP_WIDTH_PX };
  }
  // On a layer of its own, a clip moves without the lanes being painted again.
  if (isDragged) return { left: 0, width, transform: `translateX(${left}px)`, willChange: "transform" };
  return { left, width };
}
