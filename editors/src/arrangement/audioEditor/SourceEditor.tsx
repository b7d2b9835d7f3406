/*
 * Draws one audio source twice, the whole file in a strip above and the zoomed part in a detail
 * view below, and veils in both what the clip doesn't play. Wheel, zoom buttons, slider and
 * presses on the strip all change the one view in source, through its scrollTo and zoomTo. While a
 * handle is dragged, the drag's preview takes the stored clip's place in the drawing, so veils,
 * handles, readings and playhead move together before anything is saved. Pointer presses on a
 * handle go to beginDrag, arrow keys straight to runEdit.
 */
import { audioSourceWindowMetrics } from "@corvane/page/appState";
import { isGoingByTab } from "@corvane/page/keyboard";
import { nudgeAudioTrimEdge, slipAudioSourceOps } from "@corvane/page/project/edit";
import { trackColorRgba, useAgentTheme } from "@corvane/page/theme";
import { formatGestureShortcut, IconButton, RangeSlider, useGesture } from "@corvane/page/ui";
import {
  AUDIO_CLIP_TIME_EPSILON_SECONDS,
  type AudioClipStateV1,
  type ClipRecord,
  type ProjectTempo,
} from "@corvane/project-ops";
import { type CSSProperties, type PointerEvent, type Ref, type RefObject, useEffect, useMemo, useRef } from "react";
import { type AudioClipPreview, unlessAtLimit } from "../clips/audioClipEdit.ts";
import { useMissingSounds } from "../waveform/missingSounds.ts";
import { EMPTY_PEAKS, slicePeaksForRange } from "../waveform/peaks.ts";
import type { PeakCacheView } from "../waveform/usePeakCacheEntry.ts";
import { WaveformView } from "../waveform/WaveformView.tsx";
import type { AudioEditMode } from "./AudioClipEditorHeader.tsx";
import {
  canZoomIn,
  canZoomOut,
  formatSecondsFixed3,
  formatZoomLabel,
  isInView,
  LIGHT_WAVEFORM_TINT,
  MIN_CLIP_ZOOM,
  nextZoomStep,
  secondsToPixels,
  TRIM_HANDLE_LINE_WIDTH_PX,
  TRIM_HANDLE_WIDTH_PX,
} from "./clipView.ts";
import { SourcePlayhead } from "./SourcePlayhead.tsx";
import type { RunAudioClipEdit } from "./useAudioClipEdits.ts";
import type { SourceDrag, SourceDragMode, useSourceDrag } from "./useSourceDrag.ts";
import { type SourceView, useSourceWheel } from "./useSourceView.ts";

interface SourceEditorProps {
  readonly clip: ClipRecord & { readonly audioState: AudioClipStateV1 };
  readonly colorIndex: number;
  readonly tempo: ProjectTempo;
  readonly editMode: AudioEditMode;
  readonly peaks: PeakCacheView;
  readonly source: SourceView;
  /**
   * Made by the caller and filled here with the detail view's element.
   */
  readonly viewport: RefObject<HTMLDivElement | null>;
  /**
   * Null while no handle is dragged.
   */
  readonly drag: SourceDrag | null;
  readonly beginDrag: ReturnType<typeof useSourceDrag>["begin"];
  readonly showsRange: boolean;
  readonly runEdit: RunAudioClipEdit;
}

/** The whole file above, a part of it below, and in both what of it the clip plays. */
export function SourceEditor(props: SourceEditorProps) {
  const { clip, tempo, source, viewport, drag, showsRange } = props;
  const missing = useMissingSounds().get(clip.asset?.assetId ?? "");
  // A missing sound gives up its peaks even if there are some, and its own status takes the place
  // of theirs, so the detail view can tell why it is blank.
  const peaks = missing ? { entry: null, status: missing } : props.peaks;
  const { view, visible, width, scrollTo } = source;
  const editor = useRef<HTMLDivElement>(null);
  const overview = useRef<HTMLDivElement>(null);
  // One listener on the root serves both strips. The other two elements are only measured, to find
  // the second under the pointer.
  useSourceWheel({ editor, overview, viewport }, source);

  // Only the drawing uses the preview. Handles still gets the stored clip through props, so an
  // edit never starts from a half-done drag.
  const shown: AudioClipPreview = drag?.preview ?? clip;
  const window = audioSourceWindowMetrics(shown.audioState, view.assetSeconds);
  const playhead = { audio: shown.audioState, startBeat: shown.startBeat, tempo };
  const colors = useWaveformColors(props.colorIndex);
  // view stays the same object until file length, zoom or scroll changes, so renders caused by a
  // drag alone reuse the slice.
  const shownPeaks = useMemo(
    () => (peaks.entry ? slicePeaksForRange(peaks.entry, view.assetSeconds, view.viewStart, visible) : EMPTY_PEAKS),
    [peaks.entry, view, visible],
  );
  // For the detail view, and not clamped: with the view at 2 s, 5 s visible and 500 px wide,
  // second 3 is at 100 and second 1 at -100. Who uses it has to clip the result or test it.
  const toPixels = (seconds: number) => secondsToPixels(seconds, view.viewStart, visible, width);
  // For the strip above, which always spans the whole file: second 2.5 of 10 is 0.25. A file
  // without length gives 0 instead of dividing by zero.
  const shareOf = (seconds: number) => (view.assetSeconds > 0 ? seconds / view.assetSeconds : 0);
  const isZoomed = view.zoom > MIN_CLIP_ZOOM;

  // A press inside the frame holds it where it was taken; one outside centres it on the pointer
  // first. With 40 s at zoom 4, 10 s are visible. If they begin at 10, a press at 14 has an offset
  // of 4 and moves nothing, while a press at 30 has an offset of 5 and scrolls to 25. At zoom 1
  // there is nowhere to scroll, so no gesture begins.
  const scrollOverview = useGesture((press) => {
    const box = overview.current!.getBoundingClientRect();
    if (!isZoomed || view.assetSeconds <= 0 || press.button !== 0) return undefined;
    const secondsAt = (clientX: number) => ((clientX - box.left) / Math.max(1, box.width)) * view.assetSeconds;
    const inView = secondsAt(press.clientX) - view.viewStart;
    const offset = inView >= 0 && inView <= visible ? inView : visible / 2;
    // The start at the time of the press, to which a cancelled gesture returns.
    const { viewStart } = view;
    // scrollTo keeps the view inside the file: in the same example a press at 39 asks for 34 and
    // gets 30.
    scrollTo(secondsAt(press.clientX) - offset);
    return {
      move: ({ clientX }) => scrollTo(secondsAt(clientX) - offset),
      end: () => {},
      cancel: () => scrollTo(viewStart),
    };
  });

  return (
    <div ref={editor} className="source-editor">
      <InfoRow source={source} window={window} showsRange={showsRange} />
      <div
        ref={overview}
        className="source-overview"
        data-zoomed={isZoomed || undefined}
        onPointerDown={scrollOverview}
      >
        <WaveformView
          peaks={peaks.entry ?? EMPTY_PEAKS}
          status={missing ? "idle" : peaks.status}
          visualWidth={width}
          visualHeight={32}
          color={colors.overview}
          showCenterLine={false}
          isFlush
        />
        <Veils from={shareOf(window.startSeconds)} to={shareOf(window.endSeconds)} />
        {isZoomed && (
          <i
            className="source-frame"
            style={{ left: percent(shareOf(view.viewStart)), width: percent(shareOf(visible)) }}
          />
        )}
        <SourcePlayhead clip={playhead} width={width} toPixels={(seconds) => shareOf(seconds) * width} />
      </div>
      <div ref={viewport} className="source-detail">
        <WaveformView
          peaks={shownPeaks}
          status={peaks.status}
          visualWidth={width}
          visualHeight={96}
          color={colors.detail}
          isFlush
        />
        {/* Without a picture, it would only lie over the words that say why. */}
        {peaks.entry && <Veils from={toPixels(window.startSeconds) / width} to={toPixels(window.endSeconds) / width} />}
        <SourcePlayhead clip={playhead} width={width} toPixels={toPixels} label="Audio clip playhead" />
        <Handles {...props} window={window} toPixels={toPixels} />
      </div>
      <div className="source-footer num">
        <span role="status" className="grow label">
          {drag?.hint}
        </span>
        {isZoomed && (
          <>
            <RangeSlider
              label="Scroll audio source"
              min={0}
              max={Math.max(0, view.assetSeconds - visible)}
              step={0.001}
              value={view.viewStart}
              onChange={scrollTo}
            />
            <span className="label">
              {`${formatSecondsFixed3(view.viewStart)}–${formatSecondsFixed3(view.viewStart + visible)} s`}
            </span>
          </>
        )}
      </div>
    </div>
  );
}

type SourceWindow = ReturnType<typeof audioSourceWindowMetrics>;

/**
 * On a dark base the track's colour is made translucent, more so in the strip (0.55) than in the
 * detail view (0.7). Otherwise both get one mix with the theme's text colour.
 */
function useWaveformColors(colorIndex: number) {
  const { base } = useAgentTheme();
  if (base === "dark") return { detail: trackColorRgba(colorIndex, 0.7), overview: trackColorRgba(colorIndex, 0.55) };
  const color = `color-mix(in srgb, ${trackColorRgba(colorIndex)} ${LIGHT_WAVEFORM_TINT * 100}%, var(--agent-text-1))`;
  return { detail: color, overview: color };
}

interface InfoRowProps {
  readonly source: SourceView;
  readonly window: SourceWindow;
  readonly showsRange: boolean;
}

function InfoRow({ source: { view, zoomTo }, window, showsRange }: InfoRowProps) {
  const zoomHint = `Pinch or ${formatGestureShortcut("scroll-zoom")} to zoom. Swipe or ${formatGestureShortcut("scroll-sideways")} to pan.`;
  // A button has no pointer to zoom around, so the middle of the played range keeps its place, as
  // far as the file's ends allow. From a wheel zoom of 3, "in" goes to 4 and "out" to 2.
  const zoom = (direction: "in" | "out") => zoomTo(nextZoomStep(view.zoom, direction), window.centerSeconds);
  return (
    <div className="source-info num">
      {showsRange && (
        <>
          <Reading label="Start" seconds={window.startSeconds} />
          <Reading label="Duration" seconds={window.durationSeconds} />
        </>
      )}
      <Reading label="Full source" seconds={view.assetSeconds} />
      <span className="grow" />
      <span className="source-zoom" title={zoomHint}>
        <IconButton
          icon="zoom-out"
          size="toolbar"
          label="Zoom out audio source"
          disabled={!canZoomOut(view.zoom)}
          onClick={() => zoom("out")}
        />
        <span>{formatZoomLabel(view.zoom)}</span>
        <IconButton
          icon="zoom-in"
          size="toolbar"
          label="Zoom in audio source"
          disabled={!canZoomIn(view.zoom)}
          onClick={() => zoom("in")}
        />
      </span>
    </div>
  );
}

/**
 * A number that isn't finite reads as 0.000 s.
 */
function Reading({ label, seconds }: { label: string; seconds: number }) {
  const value = `${formatSecondsFixed3(seconds)} s`;
  return (
    <span className="cut" title={`${label} ${value}`}>
      <span className="label">{label}</span> {value}
    </span>
  );
}

/** What the clip doesn't play. Both ends are shares of the width. */
const Veils = ({ from, to }: { from: number; to: number }) => (
  <>
    {from > 0 && <i className="source-veil" style={{ left: 0, width: percent(from) }} />}
    {to < 1 && <i className="source-veil" style={{ left: percent(to), right: 0 }} />}
  </>
);

/**
 * Clamped because an edge may lie outside the view. A range wholly to the right of it gives a
 * share of, say, 1.3, and its veil covers 100%; -0.2 becomes 0%.
 */
const percent = (share: number): string => `${Math.min(1, Math.max(0, share)) * 100}%`;

/**
 * The last digit that the readings show, so that a single step can be seen there.
 */
const KEY_STEP_SECONDS = 0.001;
const LARGE_KEY_STEP_SECONDS = 0.1;

interface HandlesProps extends SourceEditorProps {
  /**
   * Worked out from the preview during a drag, whereas clip stays the stored one.
   */
  readonly window: SourceWindow;
  readonly toPixels: (seconds: number) => number;
}

/**
 * In slip mode one handle covers the played range; otherwise each edge has its own. What lies
 * outside the detail view gets no handle.
 */
function Handles(props: HandlesProps) {
  const { clip, tempo, editMode, source, window, toPixels, drag, beginDrag, runEdit } = props;
  const { width } = source;
  const [startX, endX] = [toPixels(window.startSeconds), toPixels(window.endSeconds)];
  const slipRef = useRef<HTMLSpanElement>(null);
  // The mode that the effect saw last. It starts as the present one, so the run after mounting
  // finds no change.
  const latestMode = useRef(editMode);
  // Who has clicked on "Slip" slides the sound with the next arrow key. It would choose another clip instead. A clip that is
  // opened meanwhile takes the focus from nobody.
  useEffect(() => {
    const isChosenNow = latestMode.current !== editMode;
    // Has to be noted before the return below. Otherwise going from slip to trim would be
    // forgotten, and coming back to slip would look like no change and move no focus.
    latestMode.current = editMode;
    if (!isChosenNow || editMode !== "slip" || isGoingByTab()) return;
    // There may be no handle to focus, as the played range can be scrolled out of view.
    slipRef.current?.focus({ preventScroll: true, focusVisible: false });
  }, [editMode]);

  // What the handles have in common: a pointer press begins a drag with a preview, an arrow key
  // makes an edit at once.
  const handle = (mode: SourceDragMode) => ({
    isDragged: drag?.mode === mode,
    onPointerDown: (event: PointerEvent<HTMLElement>) => beginDrag(mode, event),
    onStep(seconds: number) {
      // Works on the clip that it is handed, not on the rendered one, so the step counts from the
      // state the edit is applied to.
      const move = (current: ClipRecord) =>
        mode === "slip"
          ? slipAudioSourceOps(current, seconds, tempo)
          : nudgeAudioTrimEdge(current, mode, seconds, tempo);
      // The promise needs no handling here: a failed edit is caught in useAudioClipEdits, which
      // warns with the text given.
      runEdit(
        clip.id,
        (current) => unlessAtLimit(current, move(current)),
        `Failed to ${mode === "slip" ? "slip" : "trim"} audio source`,
      );
    },
  });
  const trimPlace = (x: number) => {
    const left = Math.max(0, x - TRIM_HANDLE_WIDTH_PX / 2);
    const lineLeft = Math.min(width - TRIM_HANDLE_LINE_WIDTH_PX, Math.max(0, x - TRIM_HANDLE_LINE_WIDTH_PX / 2));
    // The cast is needed because CSSProperties doesn't know custom properties such as --line.
    return { left, width: TRIM_HANDLE_WIDTH_PX, "--line": `${lineLeft - left}px` } as CSSProperties;
  };

  if (editMode === "slip") {
    if (endX < 0 || startX > width) return null;
    // Only the visible part of the range is covered: from -50 to 200 it becomes left 0 and width
    // 200. At least one pixel remains, so a very short range can still be focused.
    const left = Math.max(0, startX);
    return (
      <SourceHandle
        {...handle("slip")}
        ref={slipRef}
        className="source-slip"
        style={{ left, width: Math.max(1, Math.min(width, endX) - left) }}
        label="Slip selected audio source"
        title="Drag or use Arrow keys to slide the source window"
        min={0}
        max={window.latestStartSeconds}
        now={window.startSeconds}
      />
    );
  }
  // Zoomed in, one edge can be in view without the other, so each is tested by itself. The start
  // handle's value is a second of the file, the end handle's is the clip's duration, and their
  // limits differ accordingly.
  return (
    <>
      {isInView(startX, width) && (
        <SourceHandle
          {...handle("trim-left")}
          className="source-trim"
          style={trimPlace(startX)}
          label="Trim audio source start"
          title="Drag or use Arrow keys to trim the source start"
          min={0}
          max={Math.max(0, window.endSeconds)}
          now={window.startSeconds}
        />
      )}
      {isInView(endX, width) && (
        <SourceHandle
          {...handle("trim-right")}
          className="source-trim"
          style={trimPlace(endX)}
          label="Trim audio source end"
          title="Drag or use Arrow keys to trim the source end"
          min={AUDIO_CLIP_TIME_EPSILON_SECONDS}
          max={Math.max(AUDIO_CLIP_TIME_EPSILON_SECONDS, window.longestDurationSeconds)}
          now={window.durationSeconds}
        />
      )}
    </>
  );
}

interface SourceHandleProps {
  readonly ref?: Ref<HTMLSpanElement>;
  readonly className: string;
  readonly style: CSSProperties;
  readonly label: string;
  readonly title: string;
  readonly min: number;
  readonly max: number;
  /** In seconds, as the limits. */
  readonly now: number;
  readonly isDragged: boolean;
  readonly onPointerDown: (event: PointerEvent<HTMLElement>) => void;
  /**
   * Negative for ArrowLeft, positive for ArrowRight.
   */
  readonly onStep: (seconds: number) => void;
}

/**
 * A slider for assistive technology that holds no value itself: it shows now and reports presses
 * and steps to its owner.
 */
function SourceHandle(props: SourceHandleProps) {
  const { className, style, label, title, min, max, now, isDragged, onPointerDown, onStep } = props;
  return (
    <span
      ref={props.ref}
      role="slider"
      tabIndex={0}
      className={className}
      style={style}
      data-dragged={isDragged || undefined}
      title={title}
      aria-label={label}
      aria-valuemin={min}
      aria-valuemax={max}
      aria-valuenow={now}
      aria-valuetext={`${formatSecondsFixed3(now)} seconds`}
      onPointerDown={onPointerDown}
      onKeyDown={(event) => {
        // Other keys, Tab among them, go on untouched.
        if (event.key !== "ArrowLeft" && event.key !== "ArrowRight") return;
        event.preventDefault();
        // Keeps the arrow from handlers further up, where it would choose another clip.
        event.stopPropagation();
        const step = event.shiftKey ? LARGE_KEY_STEP_SECONDS : KEY_STEP_SECONDS;
        onStep(event.key === "ArrowLeft" ? -step : step);
      }}
    />
  );
}
