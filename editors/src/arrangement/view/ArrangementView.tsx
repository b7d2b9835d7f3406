/*
 * Joins the project, the stores and the measured sizes into one picture of tracks over time. Rows
 * and a scale in pixels per beat are worked out first; the scroll, pointer, drag, drop and command
 * hooks take these as input, and two virtual lists, headers and lanes, draw from the same rows.
 * Horizontal positions are in beats, vertical ones in pixels. Both scroll positions live in stores
 * rather than in React state, so the lane layers, the playhead and the scrollbars follow them
 * without a render of the whole view. Handlers that are kept for long read late values through
 * refs or stores.
 */
import "./arrangement.css";
import { clampArrangementVerticalZoom, LAYOUT_ZOOM_TOLERANCE } from "@corvane/api-contracts";
import { barsToBeats } from "@corvane/midi-shared";
import { type ArrangementCursor, compositionStore, selectionStore, shellStore } from "@corvane/page/appState";
import { EDITOR, isGoingByTab, takesKeys } from "@corvane/page/keyboard";
import { useProjectView, useSelectedTrackIds } from "@corvane/page/project/read";
import { useAgentTheme } from "@corvane/page/theme";
import { RESIZE_SEPARATOR_SIZE, ResizeSeparator, useLatest } from "@corvane/page/ui";
import { transportStore } from "@corvane/playback/host";
import {
  type FocusEvent,
  type MouseEvent,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import { useArrangementFileDrop } from "../../media/index.ts";
import { MetersInLine } from "../../mixer/index.ts";
import { useThemeColors } from "../../timeline/colors/useThemeColors.ts";
import { arrangementGridBeats, arrangementSnapBeats } from "../../timeline/grid/gridLines.ts";
import { placeInWords, ReadAloud } from "../../timeline/ReadAloud.tsx";
import { enterInView } from "../../timeline/scroll/enterInView.ts";
import { isFollowingPlayback } from "../../timeline/scroll/followingView.ts";
import { HorizontalOverlayScrollbar, VerticalOverlayScrollbar } from "../../timeline/scroll/OverlayScrollbar.tsx";
import { ZoomControl } from "../../timeline/scroll/ZoomControl.tsx";
import { readClipFont } from "../clips/ClipsPicture.tsx";
import { useChosenClipId } from "../clips/chosenClip.ts";
import { useClipDragState } from "../clips/drag/clipDragState.ts";
import { useClipDragController } from "../clips/drag/useClipDragController.ts";
import { useClipsReadAhead } from "../clips/useClipsReadAhead.ts";
import { isByMenuKey, readChosenPlace, useMenuKey } from "../clips/useMenuKey.ts";
import { arrangementStore } from "../layout/arrangementSlice.ts";
import type { ScrollValueStore } from "../layout/scrollValueStore.ts";
import {
  computeArrangementContentEnd,
  computeNavigationLimitBeats,
  displayedBeatsForZoom,
} from "../layout/timelineView.ts";
import type { TrackRow } from "../layout/trackRows.ts";
import { useRowTracks } from "../layout/useRowTracks.ts";
import { createLaneLayers } from "../scroll/laneLayers.ts";
import { useArrangementScrollX } from "../scroll/useArrangementScrollX.ts";
import { useArrangementScrollY } from "../scroll/useArrangementScrollY.ts";
import { useArrangementWheel } from "../scroll/useArrangementWheel.ts";
import { useEarlyPress } from "../scroll/useEarlyPress.ts";
import { useRevealPlace } from "../scroll/useRevealPlace.ts";
import { VirtualRows } from "../scroll/VirtualRows.tsx";
import { takeKeys } from "../takeKeys.ts";
import { useMissingSoundsLookout } from "../waveform/missingSounds.ts";
import { ArrangementLaneRow, type LaneHost } from "./ArrangementLaneRow.tsx";
import { ArrangementTimeline } from "./ArrangementTimeline.tsx";
import type { ArrangementCommands, ArrangementParts } from "./arrangementParts.ts";
import { LaneGrid } from "./LaneGrid.tsx";
import { TimelinePlayhead } from "./TimelinePlayhead.tsx";
import { useArrangementLanePointer } from "./useArrangementLanePointer.ts";
import { useArrangementSizes } from "./useArrangementSizes.ts";
import { useTrackHeightResize } from "./useTrackHeightResize.ts";
import { useTrackListWidth } from "./useTrackListWidth.ts";
import { useTrackRows } from "./useTrackRows.ts";

/** The whole project over time: a row for each track, its header at the left and its clips at the right. */
export function ArrangementView({ parts }: { readonly parts: ArrangementParts }) {
  const project = useProjectView();
  const { projectId } = project;
  const settings = compositionStore.use.activeCompositionSettings();
  const { quantization, tempo } = settings;
  const timeSignature = settings.timeSignature || "4/4";
  // Taken without a selector, so a write to this store renders the whole view again. What moves in
  // every frame belongs in the scroll stores instead.
  const viewport = arrangementStore();
  const { arrangementZoomBars: zoomBars, arrangementVerticalZoom: verticalZoom } = viewport;
  const { use: transport } = transportStore;
  const loopEnd = transport.loopEnd();
  const isTracksPanelVisible = shellStore.use.tracksPanelVisible();
  const { base } = useAgentTheme();
  const clipFont = useThemeColors(readClipFont);

  const rootRef = useRef<HTMLElement>(null);
  const lanesViewportRef = useRef<HTMLDivElement>(null);
  // Has to come before `useTrackRows`, which takes the running resize as input: that is how a
  // height that is being pulled shows in the rows.
  const { trackHeightResizeState, handleTrackHeightResizeStart } = useTrackHeightResize(
    projectId,
    verticalZoom,
    rootRef,
  );
  // The one list of rows that the scroll, the pointer, the drag, the drop and both virtual lists
  // work with. They must share it, or a y position would mean one track to the pointer and another
  // on the screen.
  const { rows, contentHeight, isTrackAutomationVisible } = useTrackRows(project, verticalZoom, trackHeightResizeState);
  // Breaks a circle: the scroll hook needs the height of the body, but the ref by which that is
  // measured comes from the same hook. It starts at 0 and gets the measured height from the layout
  // effect below.
  const [bodyHeightForRows, setBodyHeightForRows] = useState(0);
  const { bodyRef, scrollY, scrollTo, headerRows, laneRows } = useArrangementScrollY({
    projectId,
    rows,
    viewportHeight: bodyHeightForRows,
    contentHeight,
    storedScrollY: viewport.arrangementScrollY,
  });
  const { rootWidth, laneWidth, bodyHeight } = useArrangementSizes({ rootRef, lanesViewportRef, bodyRef });
  // A layout effect, so the second render with the real height comes before the browser paints.
  // Setting the same height again changes nothing, which ends the circle.
  useLayoutEffect(() => setBodyHeightForRows(bodyHeight), [bodyHeight]);
  // With few tracks the rows' box still fills the body: 240 px of rows in a body of 600 give 600.
  // The vertical scrollbar then has a content as large as its viewport, and nothing to scroll.
  const innerHeight = Math.max(contentHeight, bodyHeight);
  const { trackHeaderWidth, isTrackListResizing, beginTrackListResize } = useTrackListWidth(
    rootWidth,
    isTracksPanelVisible,
  );

  const displayedBeats = displayedBeatsForZoom(zoomBars, timeSignature);
  const compositionEndBeats = barsToBeats(settings.compositionLength, timeSignature);
  const { clips, automationLanes } = project;
  useMissingSoundsLookout(projectId, clips);
  // Goes through the clips and automation lanes, so it is kept until one of its inputs changes.
  // The iterators from `values()` can be used up only once and are therefore made inside.
  const contentEnd = useMemo(
    () =>
      computeArrangementContentEnd({
        compositionEndBeats,
        loopEndBeats: loopEnd,
        clips: clips.values(),
        automationLanes: automationLanes.values(),
      }),
    [compositionEndBeats, loopEnd, clips, automationLanes],
  );
  // Depends on the zoom as well as on the content, so the horizontal scrollbar's range may change
  // when only the zoom does.
  const navigationLimit = computeNavigationLimitBeats(contentEnd, displayedBeats);
  // Lanes of 1280 px that show 32 beats give 40 px a beat. While the lanes have no width this is
  // 0, which is why the grid and the playhead below wait for a width and a height above 0.
  const pixelsPerBeat = laneWidth / displayedBeats;
  const scroll = useArrangementScrollX({
    projectId,
    persistedScrollX: viewport.arrangementScrollX,
    zoomBars,
    contentEndBeats: contentEnd,
    displayedBeats,
    navigationLimit,
    timeSignature,
    followPlayback: transport.followPlayback(),
    isPlaying: transport.isPlaying(),
  });
  // A store and not a number. Calling `get()` while rendering would hold on to a position that the
  // next scroll makes stale; whoever needs it reads or subscribes when the time comes.
  const scrollX = scroll.arrangementScrollX;
  useArrangementWheel({ rootRef, lanesViewportRef, scroll, contentEndBeats: contentEnd, timeSignature });

  const glassRef = useRef<HTMLElement>(null);
  const latestLaneWidth = useLatest(laneWidth);
  const { readDisplayedBeats } = scroll;
  // Kept through zooms and changes of size, as the width is read from a ref. New layers would mean
  // a new connection, a new `host` and with it new props for every lane that is rendered.
  const layers = useMemo(() => {
    // Both numbers come from one reading of the beats shown, so they agree even when a zoom is
    // ahead of the last render. With 1200 px and 30 beats read, the scale is 40, whatever
    // `pixelsPerBeat` was rendered with.
    const readScale = () => {
      const shown = readDisplayedBeats();
      return { pixelsPerBeat: latestLaneWidth.current / shown, displayedBeats: shown };
    };
    return createLaneLayers(scrollX, scrollY, glassRef, readScale);
  }, [scrollX, scrollY, readDisplayedBeats, latestLaneWidth]);
  // What `connect` returns becomes the effect's cleanup, for when the layers are replaced or the
  // view goes.
  useEffect(() => layers.connect(), [layers]);
  useEarlyPress(lanesViewportRef, layers);
  useMenuKey(lanesViewportRef);

  const gridBeats = arrangementGridBeats(pixelsPerBeat, timeSignature);
  // For the pointer in the lanes, no grid is one of whole beats.
  const pointerGrid = quantization || 1;
  // May come out coarser than the grid that was chosen, depending on the scale. `isFarOut` below
  // tells the drag so: with a grid of 0.25 and a snap of 1, it is true.
  const snapBeats = arrangementSnapBeats(pointerGrid, pixelsPerBeat, timeSignature);
  const pointer = useArrangementLanePointer({
    bodyRef,
    lanesViewportRef,
    scrollX,
    pixelsPerBeat,
    snapBeats,
    gridBeats: arrangementSnapBeats(gridBeats, pixelsPerBeat, timeSignature),
    rows,
  });
  const { getArrangementBeatFromClientX, handleArrangementLanePointer, handleLaneDoubleClick } = pointer;
  const drag = useClipDragState();
  const controller = useClipDragController(drag, {
    lanesViewportRef,
    scrollXRef: useMemo(() => currentOf(scrollX), [scrollX]),
    // The view may scroll while the pointer stands still, and the place under it changes all the
    // same. One listener hears both directions, and the function returned has to end both
    // subscriptions.
    subscribeToScroll(listener) {
      const endings = [scrollX, scrollY].map((position) => position.subscribe(listener));
      return () => {
        for (const end of endings) end();
      };
    },
    pixelsPerBeat,
    tempo,
    snapBeat: pointer.snapBeat,
    isFarOut: snapBeats > pointerGrid,
    resolveTrackIdFromClientY: pointer.resolveTrackIdFromClientY,
    orderedTrackIds: rows.map(({ trackId }) => trackId),
  });
  const reveal = useRevealPlace({ projectId, rows, bodyHeight, scrollX: scroll, scrollY: { scrollY, scrollTo } });
  // While playback is followed the first half is true and nothing is revealed, so an edit doesn't
  // pull the view away from the song. Otherwise the place is brought into view.
  const editedPlace = useCallback((place: ArrangementCursor) => isFollowingPlayback() || reveal.place(place), [reveal]);
  // The track whose header has the keyboard's focus, as the header rows report it. It is separate
  // from the selected track.
  const [focusedHeader, setFocusedHeader] = useState<string | null>(null);
  // A header that is taken off the page may not report that it lost the focus. Without this,
  // `readTabbedTrackId` could name a track of another project or of a hidden list.
  useEffect(() => setFocusedHeader(null), [projectId, isTracksPanelVisible]);
  // A hook that arrives as a prop. The same `parts` must be given for as long as the view stands:
  // another `useCommands` could call other hooks and break React's order of them.
  const commands = parts.useCommands({
    cancelClipDrag: drag.cancelClipDrag,
    readGridBeats: () => gridBeats,
    // Null unless the user is going by Tab and the focus isn't being moved by a reveal. A header
    // in the list comes first, then a strip in the mixer, which is looked up in the page at the
    // moment of asking.
    readTabbedTrackId: () => (isGoingByTab() && !reveal.isFocusOnItsWay() ? (focusedHeader ?? focusedStrip()) : null),
    reveal: editedPlace,
    revealClips: reveal.clips,
    // Moves the view even while playback is followed, since it calls `reveal.place` and not
    // `editedPlace`. The focus is set with `preventScroll`, so the browser doesn't scroll on its
    // own before the reveal does.
    goTo(place) {
      // Moves the focus off the button that was used last, which Enter would press.
      lanesViewportRef.current?.focus({ preventScroll: true, focusVisible: isGoingByTab() });
      takeKeys("arrangement");
      reveal.place(place);
    },
  });
  // `tracks` and `metrics` must match index by index, so the tracks are looked up in the order of
  // the rows. The `!` relies on each row's track being in the project.
  const drop = useArrangementFileDrop({
    tracks: useMemo(() => rows.map(({ trackId }) => project.tracks.get(trackId)!), [rows, project.tracks]),
    metrics: rows,
    locateDropPoint: pointer.locateDropPoint,
    // A drag asks for it when it is over the lanes, long after this was rendered.
    get scrollX() {
      return scrollX.get();
    },
    pixelsPerBeat,
    timeSignature,
  });

  const latestBodyHeight = useLatest(bodyHeight);
  // Also when rows or the window change: other lanes may have come into view.
  useLayoutEffect(() => layers.refresh(), [layers, pixelsPerBeat, displayedBeats, rows, bodyHeight]);
  // The commands may be new objects in each render. Callbacks that go through this ref can stay
  // the same and still reach the newest ones.
  const latestCommands = useLatest(commands);
  // One object for all lanes. If it changes, `renderLane` changes and every rendered lane gets new
  // props, so things that change often, such as the scroll position, the body's height and the
  // commands, are read through stores and refs. Whatever is added here should keep its identity
  // between renders.
  const host = useMemo<LaneHost>(
    () => ({
      projectId,
      layers,
      drag,
      controller,
      base,
      tempo,
      clipFont,
      // `reach` widens the view on both sides, and a row that only touches the limit is out.
      // Scrolled to 200 in a body of 600 with a reach of 100, the limits are 100 and 900: a row
      // from 880 to 960 counts, one that begins at 900 doesn't.
      isRowInView: ({ top, bottom }, reach) =>
        bottom > scrollY.get() - reach && top < scrollY.get() + latestBodyHeight.current + reach,
      getArrangementBeatFromClientX,
      onContextMenu: (event, payload) => latestCommands.current.handleArrangementContextMenu(event, payload),
      onLanePointer: handleArrangementLanePointer,
      onLaneDoubleClick: handleLaneDoubleClick,
      onResizeStart: handleTrackHeightResizeStart,
    }),
    [
      projectId,
      layers,
      drag,
      controller,
      base,
      tempo,
      clipFont,
      scrollY,
      latestBodyHeight,
      latestCommands,
      getArrangementBeatFromClientX,
      handleArrangementLanePointer,
      handleLaneDoubleClick,
      handleTrackHeightResizeStart,
    ],
  );

  const selected = useSelectedTrackIds();
  const { use: selection } = selectionStore;
  const [focusedTrackId, cursor] = [selection.trackId(), selection.arrangementCursor()];
  const chosenClipId = useChosenClipId();
  const chosenClipTrackId = clips.get(chosenClipId ?? "")?.trackId;
  const { tracks } = project;
  // `areTracksMeant` stands first because it is a hook and must run in each render; behind `cursor
  // &&` it would be skipped whenever there is no cursor. The result is falsy when the tracks are
  // meant, without a cursor, or when its track is no longer in the project.
  const cursorTrack = !shellStore.use.areTracksMeant() && cursor && tracks.get(cursor.trackId);
  // For a track named Drums without a chosen clip it begins with "Drums" and ends with "no clip
  // chosen". Without a cursor track the text is empty.
  const whereKeysAre = cursorTrack
    ? `${cursorTrack.name}, ${placeInWords(cursor.beat, timeSignature)}, ${clips.get(chosenClipId ?? "")?.name ?? "no clip chosen"}`
    : "";
  const trackOfRow = useRowTracks(tracks);
  // The rows stay as they are while the view is zoomed.
  const rowState = useCallback(
    ({ trackId }: TrackRow) => ({
      track: trackOfRow(trackId),
      isAutomationShown: isTrackAutomationVisible(trackId),
      isSelected: selected.includes(trackId),
      isResizing: trackHeightResizeState?.trackIds.includes(trackId) ?? false,
    }),
    [trackOfRow, isTrackAutomationVisible, selected, trackHeightResizeState],
  );
  const openTracksMenu = useCallback<ArrangementCommands["handleTracksContextMenu"]>(
    (event, trackId) => latestCommands.current.handleTracksContextMenu(event, trackId),
    [latestCommands],
  );
  const openRulerMenu = useCallback(
    (event: MouseEvent) => {
      // The ruler belongs to no track, so the beat comes from the pointer and the track from the
      // selection. That is read at the click, which keeps this callback the same when the
      // selection changes.
      const place = { trackId: selectionStore.getState().trackId, beat: getArrangementBeatFromClientX(event.clientX) };
      latestCommands.current.handleArrangementContextMenu(event, place);
    },
    [latestCommands, getArrangementBeatFromClientX],
  );
  const renderHeader = useCallback(
    (row: TrackRow) => (
      <parts.TrackHeaderRow
        {...rowState(row)}
        row={row}
        projectId={projectId}
        trackListWidth={trackHeaderWidth}
        onContextMenu={openTracksMenu}
        onFocusChange={setFocusedHeader}
        onResizeStart={handleTrackHeightResizeStart}
      />
    ),
    [parts, rowState, projectId, trackHeaderWidth, openTracksMenu, handleTrackHeightResizeStart],
  );
  useClipsReadAhead(rows, project);
  // Only for a project without clips: the first row whose track isn't audio. With two audio tracks
  // above an instrument track it is the third; with audio tracks alone it stays undefined, and no
  // row matches.
  const firstToFill =
    clips.size === 0 ? rows.find(({ trackId }) => tracks.get(trackId)?.trackKind !== "audio")?.trackId : undefined;
  // The cursor and the chosen clip go only to the row they are on, and the others get null. When
  // they move within a track, the other lanes' props stay equal.
  const renderLane = useCallback(
    (row: TrackRow, slot: number) => (
      <ArrangementLaneRow
        {...rowState(row)}
        host={host}
        row={row}
        slot={slot}
        isFocused={row.trackId === focusedTrackId}
        isFirstToFill={row.trackId === firstToFill}
        arrangementCursor={cursor?.trackId === row.trackId ? cursor : null}
        chosenClipId={chosenClipTrackId === row.trackId ? chosenClipId : null}
      />
    ),
    [rowState, host, focusedTrackId, firstToFill, cursor, chosenClipTrackId, chosenClipId],
  );
  // Here `focusedTrackId` is the header with the keyboard's focus, not the selected track that
  // `renderLane` compares with. The check is needed because the effect that clears `focusedHeader`
  // runs only after the render in which the list is hidden.
  const virtual = { drag, focusedTrackId: isTracksPanelVisible ? focusedHeader : null };

  // The tools above the list, the list itself and the inset of the horizontal scrollbar all use
  // this width, so they end where the lanes begin.
  const leading = isTracksPanelVisible ? trackHeaderWidth + RESIZE_SEPARATOR_SIZE : 0;
  // Placed twice, beside the tools and along the list. React makes an instance for each, and both
  // pull the same width.
  const separator = (
    <ResizeSeparator
      label="Resize track list"
      orientation="vertical"
      isDragging={isTrackListResizing}
      onPointerDown={beginTrackListResize}
      hairline="end"
    />
  );
  /** By Tab. Who presses something there may choose a track with it, and then that is meant. */
  const noteTrackList = (event: FocusEvent) => takesKeys(event) && selectContextArea("tracks");
  // Goes to the ruler and the playhead alike, so that both place a beat by the same scale.
  const timeView = { scrollX, displayedBeats, readDisplayedBeats, navigationLimit };
  const hasTracks = rows.length > 0;
  return (
    <section
      ref={rootRef}
      className="arrangement"
      aria-label="Arrangement"
      onPointerDownCapture={(event) => event.button === 0 && takesKeys(event) && takeKeys("arrangement")}
      onDropCapture={() => takeKeys("arrangement")}
      onFocusCapture={(event) => {
        if (!takesKeys(event)) return;
        // Runs in the capture phase, so for a focus inside the track list `noteTrackList` comes
        // later and sets "tracks" instead. As a bubbling handler this would run last and undo
        // that.
        selectContextArea("arrangement");
        // A screen reader gives the focus to a track or the clips without a key: the next one would change the notes.
        if (isGoingByTab() && event.target.matches(EDITOR))
          shellStore.getState().setWorkspaceFocusTarget("arrangement");
      }}
      onKeyUp={({ key }) => key === "Tab" && shellStore.getState().setWorkspaceFocusTarget("arrangement")}
    >
      <header className="arrangement-header" data-tools="">
        {isTracksPanelVisible && (
          // biome-ignore lint/a11y/noStaticElementInteractions: it only notes where the user is.
          <div
            className="track-list-tools"
            style={{ width: leading }}
            onContextMenu={(event) => commands.handleTracksContextMenu(event)}
            onFocus={noteTrackList}
          >
            <div>{commands.toolbar}</div>
            {separator}
          </div>
        )}
        <ArrangementTimeline
          {...timeView}
          layers={layers}
          projectId={projectId}
          laneWidth={laneWidth}
          contentEnd={contentEnd}
          quantization={quantization && snapBeats}
          meter={timeSignature}
          snapBeat={pointer.snapBeat}
          onContextMenu={openRulerMenu}
        />
      </header>
      <div ref={bodyRef} className="arrangement-body" data-page-keys="">
        <div className="arrangement-rows" style={{ height: innerHeight }}>
          {isTracksPanelVisible && (
            // biome-ignore lint/a11y/noStaticElementInteractions: it only notes where the user is.
            <div
              className="track-list"
              data-tools=""
              style={{ width: leading }}
              onContextMenu={(event) => commands.handleTracksContextMenu(event)}
              ref={followTabIntoList}
              onFocus={noteTrackList}
            >
              <MetersInLine line="down" order={rows}>
                <VirtualRows {...virtual} source={headerRows}>
                  {renderHeader}
                </VirtualRows>
              </MetersInLine>
              <div className="track-list-edge" style={{ height: bodyHeight }}>
                {separator}
              </div>
            </div>
          )}
          <div
            ref={lanesViewportRef}
            className="arrangement-lanes"
            // A screen reader would keep the keys to itself.
            role="application"
            aria-label="Clips"
            // Beside its list, a track is reached by its name there.
            tabIndex={isTracksPanelVisible || !hasTracks ? -1 : 0}
            data-own-focus=""
            data-editor-keys=""
            data-testid="arrangement-drop-zone"
            onKeyUp={reveal.keyed}
            onContextMenu={(event) => {
              // The menu key gives no useful pointer position, so the chosen place stands in for
              // it. Menus opened with the pointer reach the commands through `host.onContextMenu`,
              // with a payload of their own.
              if (isByMenuKey(event)) commands.handleArrangementContextMenu(event, readChosenPlace());
            }}
            {...drop.zoneProps}
          >
            {hasTracks && laneWidth > 0 && bodyHeight > 0 && (
              <>
                <div className="lanes-pinned">
                  <LaneGrid layers={layers} width={laneWidth} height={bodyHeight} meter={timeSignature} />
                </div>
                <div className="lanes-pinned over">
                  <TimelinePlayhead {...timeView} width={laneWidth} height={bodyHeight} />
                  <i className="lanes-ring" style={{ height: bodyHeight }} />
                </div>
              </>
            )}
            <VirtualRows {...virtual} source={laneRows}>
              {renderLane}
            </VirtualRows>
            <i ref={glassRef} className="lanes-glass" hidden />
            {drop.overlay}
          </div>
        </div>
      </div>
      {!hasTracks && <div className="arrangement-empty">{commands.emptyState(drop.zoneProps)}</div>}
      {commands.dialog}
      <ReadAloud text={whereKeysAre} />
      <div data-tools="">
        <ScrollbarOf scroll={scrollX}>
          {(offset) => (
            <HorizontalOverlayScrollbar
              viewportSize={displayedBeats}
              contentSize={navigationLimit}
              offset={offset}
              leadingInset={leading}
              revealKey={`${zoomBars}:${verticalZoom}`}
              onChange={scroll.handleArrangementHorizontalScrollChange}
            />
          )}
        </ScrollbarOf>
        <ScrollbarOf scroll={scrollY}>
          {(offset) => (
            <VerticalOverlayScrollbar
              viewportSize={bodyHeight}
              contentSize={innerHeight}
              offset={offset}
              startInset={HEADER_HEIGHT}
              revealKey={`${zoomBars}:${verticalZoom}`}
              onChange={scrollTo}
            />
          )}
        </ScrollbarOf>
        <ZoomControl
          surface="arrangement"
          displayedBars={zoomBars}
          verticalZoom={verticalZoom}
          onDisplayedBarsChange={scroll.applyArrangementZoomBars}
          onVerticalZoomChange={zoomRows}
          onReset={scroll.handleArrangementZoomReset}
        />
      </div>
    </section>
  );
}

/**
 * In pixels, where the vertical scrollbar begins below the header. It is written here and not
 * measured, so it has to be changed together with the header's height.
 */
const HEADER_HEIGHT = 36;

/** The track whose control in the mixer has the focus. */
const focusedStrip = (): string | null =>
  document.activeElement?.parentElement?.closest<HTMLElement>(".channel-strip")?.dataset.trackId ?? null;

/**
 * Reads the store when called and doesn't subscribe, so handlers can use it outside a render.
 */
const selectContextArea = (area: "arrangement" | "tracks") => shellStore.getState().setSelectedContextArea(area);

function zoomRows(wanted: number): void {
  const { arrangementVerticalZoom, setArrangementViewport } = arrangementStore.getState();
  const next = clampArrangementVerticalZoom(wanted);
  // Zooming past a limit is clamped back to the value already stored; the difference is then 0 and
  // nothing is written. This also drops steps too small to matter, which would render the view for
  // nothing.
  if (Math.abs(next - arrangementVerticalZoom) < LAYOUT_ZOOM_TOLERANCE) return;
  setArrangementViewport({ arrangementVerticalZoom: next });
}

/**
 * Dresses a scroll store as a ref for code that reads `.current`. Each reading asks the store, so
 * it can't be stale. There is no setter: assigning to `current` throws in a module.
 */
const currentOf = (scroll: ScrollValueStore) => ({
  get current() {
    return scroll.get();
  },
});

/** Renders with the scroll, and nothing around it does. */
function ScrollbarOf({
  scroll,
  children,
}: {
  readonly scroll: ScrollValueStore;
  readonly children: (offset: number) => React.ReactNode;
}) {
  // The store's functions are passed on without the store, so they must work without `this`. They
  // also have to stay the same between renders, or React would subscribe anew each time.
  return children(useSyncExternalStore(scroll.subscribe, scroll.get));
}

/**
 * Stands outside the component so that its identity never changes; an inline ref would be detached
 * and attached again in each render. The list must lie inside `.arrangement-body`, which the `!`
 * takes for granted. What `enterInView` returns is passed on to React, which takes a function from
 * a ref as its cleanup.
 */
const followTabIntoList = (list: HTMLElement | null) =>
  list ? enterInView(list, list.closest(".arrangement-body")!) : undefined;
