// The clips of a real project over the notes of one of them, to look at and to drag.
import { COMMAND_IDS, COMMANDS } from "@corvane/agent";
import { compositionStore, getAppView, selectionStore, shellStore } from "@corvane/page/appState";
import { bindKeyboardCommandContext } from "@corvane/page/keyboard";
import { undoLastChange, updateTrack, writeClipScript } from "@corvane/page/project/edit";
import { listProjectTracks } from "@corvane/page/project/read";
import { mountTestPage, openSong } from "@corvane/page/testing/mount";
import { ThemePicker } from "@corvane/page/theme";
import { bindPlaybackControls, type PlaybackControls, transportStore } from "@corvane/playback/host";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { useState } from "react";
import { editorsState } from "../../../testing/editorsState.ts";
import { readProjectionSnapshot, selectNoteIds } from "../../index.ts";
import { drawnVoice, SHOWN_CLIP } from "../song.ts";
import { ArrangementPicture } from "./ArrangementPicture.tsx";
import { layOutRoll, RollPicture, type RollPictureLayout } from "./RollPicture.tsx";

// Starting positions go straight into the store, where startPosition in the probe reads them. The
// cast lets this one control pass for the whole set, so a call of another finds no function.
bindPlaybackControls({
  setPlaybackStartPosition: (beats: number | null) => transportStore.getState().setPlaybackStartPosition(beats),
} as PlaybackControls);
bindKeyboardCommandContext({
  bindings: Object.fromEntries(
    COMMAND_IDS.map((id) => [id, { id, ...COMMANDS[id], ...(id === "edit.undo" && { run: () => undoLastChange() }) }]),
  ),
  // The scope is fixed: keys count as meant for the piano roll, wherever the focus is.
  readScope: () => ({ workspace: true, editors: true, focusTarget: "piano-roll" }),
  isFlagEnabled: () => true,
  context: { navigateToProject: async () => {}, notify: () => {}, nativeEdit: async () => {} },
});

/**
 * The query picks both the layout and what SongPage renders. It includes its question mark, as do
 * the keys of LAYOUTS; a query that isn't among them gets the defaults of layOutRoll.
 */
const view = location.search;
const LAYOUTS: Readonly<Record<string, RollPictureLayout>> = {
  "?scale": { highlightsScale: true },
  "?many": { noteZoom: 0.5, velocityLaneHeight: 80 },
  "?edit": { velocityLaneHeight: 100, hasInspector: true },
  "?panel": { velocityLaneHeight: 68 },
};
const WITH_INSPECTOR = 812 + 208;

/** Since it was asked last. */
function countDrawings(): number {
  // Reading sets the count back to zero, so a test calls it once before what it measures and once
  // after.
  const count = drawings;
  drawings = 0;
  return count;
}
let drawings = 0;
/**
 * Taken before the method is replaced, since the replacement has to call the platform's own and
 * would otherwise call itself without end.
 */
const { clearRect } = CanvasRenderingContext2D.prototype;
// Counts calls of clearRect on the 2D canvases of the page, so a layer that clears twice counts
// twice and one that doesn't clear isn't counted.
CanvasRenderingContext2D.prototype.clearRect = function (...area) {
  drawings += 1;
  clearRect.apply(this, area);
};

/**
 * The order matters: the song has to be open before one of its clips or tracks can be chosen, and
 * the layout is set before show lets the roll appear, so that its first drawing already has it.
 */
async function open(song: EngineProjectSnapshot): Promise<void> {
  await openSong(song);
  // Without the shown clip, or without clips at all, the last track is chosen instead, so such a
  // song needs at least one track.
  const hasClip = song.clips?.some(({ id }) => id === SHOWN_CLIP);
  if (hasClip) selectionStore.getState().switchClip(SHOWN_CLIP);
  else selectionStore.getState().switchTrack(song.tracks.at(-1)!.id);
  layOutRoll(song.projectId, LAYOUTS[view] ?? {});
  shellStore.getState().setSelectedContextArea("piano-roll");
  show();
}

/** Once the song is laid out. */
let show = () => {};

function SongPage() {
  const [isShown, setShown] = useState(false);
  // Rendering hands the setter to open, which runs outside React. Until the first render, show
  // does nothing.
  show = () => setShown(true);
  if (!isShown) return null;
  return (
    <main style={{ background: "var(--agent-surface-chrome)" }}>
      {view === "?many" && <RollPicture width={1400} height={800} />}
      {view === "?edit" && <RollPicture width={WITH_INSPECTOR} height={428} hasToolbar />}
      {view === "?panel" && <RollPicture width="100vw" height="calc(100vh - 32px)" hasToolbar />}
      {(view === "" || view === "?scale") && (
        <>
          <ArrangementPicture />
          <RollPicture width={812} height={348} />
          <ThemePicker />
        </>
      )}
    </main>
  );
}

mountTestPage({
  ...editorsState,
  bridge: drawnVoice,
  probe: {
    open,
    // Takes the first clip of that name: "Groove" stands for two, and the earlier one in the map
    // wins. A name that no clip has throws.
    showClip: (name: string) =>
      selectionStore
        .getState()
        .switchClip([...getAppView().entities.clips.values()].find((clip) => clip.name === name)!.id),
    showTrack: (name: string) =>
      selectionStore.getState().switchTrack(listProjectTracks(getAppView()).find((track) => track.name === name)!.id),
    /** How many each track has that has clips. */
    notesByTrack: () =>
      [...getAppView().entities.clips.values()].map(({ trackId, ravoscript }) => [
        getAppView().entities.tracks.get(trackId)!.name,
        ravoscript.split("\n").filter((line) => line.trim()).length,
      ]),
    leaveClip: () => selectionStore.getState().switchClip(null),
    clipCount: () => getAppView().entities.clips.size,
    // A blank script gives a list with one empty string, not an empty list.
    script: () => readProjectionSnapshot().activeScript.trim().split("\n"),
    writeScript: (script: string) => writeClipScript(SHOWN_CLIP, script),
    // Takes the first notes in the order of the projection; a count beyond their number selects
    // them all.
    select: (count: number) =>
      selectNoteIds(
        readProjectionSnapshot()
          .notes.slice(0, count)
          .map(({ id }) => id),
      ),
    focus: () => shellStore.getState().requestPianoRollFocus(selectionStore.getState().trackId!),
    chooseInstrument: (presetId: string) => updateTrack(selectionStore.getState().trackId!, { presetId }),
    chooseScale: (selectedKey: string, selectedScale: string) =>
      compositionStore.getState().setCompositionSettings({ selectedKey, selectedScale }),
    loop: () => [transportStore.getState().loopStart, transportStore.getState().loopEnd],
    movePlayhead: (playheadPosition: number) => transportStore.setState({ playheadPosition }),
    follow: (isPlaying: boolean) => transportStore.setState({ isPlaying, followPlayback: isPlaying }),
    countDrawings,
    startPosition: () => transportStore.getState().playbackStartPosition,
    chooseGrid: (quantization: number) => compositionStore.getState().setCompositionSettings({ quantization }),
    zoom: (displayedBars: number) => compositionStore.getState().setCompositionSettings({ displayedBars }),
  },
  view: <SongPage />,
});
