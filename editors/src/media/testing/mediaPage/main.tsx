// Lanes and an instrument's slot that take files, over a real project.
import "./page.css";
import { type DriverDrop, fileBrowserEvents } from "@corvane/agent";
import { selectionStore } from "@corvane/page/appState";
import { onHistoryNotice } from "@corvane/page/project/core";
import { deleteTrack, undoLastChange } from "@corvane/page/project/edit";
import { selectTrack, useProjectView } from "@corvane/page/project/read";
import { mountTestPage } from "@corvane/page/testing/mount";
import { useState } from "react";
import { createStore, useStore } from "zustand";
import { recordingStore } from "../../../recording/recordingSlice.ts";
import { editorsState } from "../../../testing/editorsState.ts";
import { heldViewStore } from "../../../timeline/scroll/heldView.ts";
import {
  beginSoundChoice,
  createFileBrowserClient,
  runImportAudioCommand,
  startBrowserFileDrag,
  useArrangementFileDrop,
  useAudioImport,
  useDocumentFileDropGuard,
  useFileBrowserImport,
  useSampleDrop,
  useSampleImport,
  waitForImports,
} from "../../index.ts";
import { createStudioBridge } from "../studioBridge.ts";

/**
 * Notices of the page and of the imports end up here in the order they came, without their level.
 */
const notices: string[] = [];
const notify = (_: string, message: string) => void notices.push(message);
/** What an import that takes long says, for as long as it does: how long it takes is up to the machine. */
const news = new Set<string>();
// A message stays in the set until its promise resolves; one that comes without a promise stays
// for good. As this is a set, equal messages share one entry, which goes when the first of them is
// done.
onHistoryNotice(({ message, until }) => {
  news.add(message);
  void until?.then(() => news.delete(message));
});
/**
 * Stands in for an instrument: Slot writes here what it was given, and a test reads it through the
 * probe.
 */
const assigned: string[] = [];

const LANE_HEIGHT = 64;
const PIXELS_PER_BEAT = 40;

function Arrangement() {
  const { tracks, trackOrder, clips, clipsByTrack } = useProjectView();
  // Relies on each id in the track order having a track in the same view.
  const rows = trackOrder.map((id) => tracks.get(id)!);
  const { zoneProps, overlay } = useArrangementFileDrop({
    tracks: rows,
    metrics: rows.map(({ id }, index) => {
      // Rows lie under each other without gaps: the third one, index 2, reaches from 128 to 192.
      const top = index * LANE_HEIGHT;
      return { trackId: id, top, bottom: top + LANE_HEIGHT, clipLaneHeight: LANE_HEIGHT };
    }),
    locateDropPoint: (x, y) => {
      // A point at x 130, y 150 gives row 2, as 150 / 64 is 2.34, and beat 3, as 130 / 40 is 3.25.
      // Below the last row the index is null, which means no track there.
      const row = Math.floor(y / LANE_HEIGHT);
      return { trackIndex: row < rows.length ? row : null, beat: Math.round(x / PIXELS_PER_BEAT) };
    },
    scrollX: 0,
    pixelsPerBeat: PIXELS_PER_BEAT,
    timeSignature: "4/4",
  });
  return (
    <section className="lanes arrangement-lanes" tabIndex={-1} data-testid="lanes" {...zoneProps}>
      {rows.map(({ id, name }) => (
        <article key={id}>
          {[name, ...(clipsByTrack.get(id) ?? []).map((clipId) => clipText(clips.get(clipId)!))].join(" | ")}
        </article>
      ))}
      {overlay}
    </section>
  );
}

/**
 * A clip that starts at beat 2 and is 4 beats long ends in "2+4", so a test can read its place
 * from the lane's text.
 */
const clipText = ({ name, startBeat, lengthBeats }: { name: string; startBeat: number; lengthBeats: number }) =>
  `${name} ${startBeat}+${lengthBeats}`;

function Slot({ trackId }: { trackId: string }) {
  const { errors, dropSamples } = useSampleImport<string>({
    trackId,
    // Nothing is put into the project here; the target and the sample names are only noted. As
    // maxFiles is left out, one drop brings one sample at most.
    assign: (target, samples) => assigned.push(`${target}: ${samples.map(({ name }) => name).join()}`),
    // The same key at all times, so an error isn't dropped for a changed sample. It still goes
    // when the track changes or the user presses a key or the pointer.
    sampleKey: () => null,
    skippedMessage: (names) => (names.length > 0 ? `Left out: ${names.join(", ")}` : null),
  });
  const { state, dropProps } = useSampleDrop({ onSamples: (dropped) => void dropSamples("pad", dropped) });
  return (
    <div className="slot" data-testid="slot" data-state={state} {...dropProps}>
      {errors.get("pad")}
    </div>
  );
}

/**
 * Paths relative to the added folder, so the files have to lie directly in it. The kind is stated
 * here and not read from the file.
 */
const FILES = [
  ["tone.wav", "audio"],
  ["long.wav", "audio"],
  ["Duo.mid", "midi"],
] as const;

function Browser() {
  const [rootId, setRootId] = useState("");
  // Created in the state initializer, so the client stays the same across renders. The bridge has
  // to be there by the first render, as a null client isn't handled.
  const [client] = useState(() => createFileBrowserClient()!);
  const { activate, dialog } = useFileBrowserImport(client);
  const addRoot = async () => {
    const added = await client.addRoot();
    // A cancelled choice leaves the earlier folder and its files in place.
    if (!added.cancelled) setRootId(added.root.id);
  };
  return (
    <>
      <button type="button" onClick={addRoot}>
        Add folder
      </button>
      {rootId &&
        FILES.map(([relPath, kind]) => (
          <button
            key={relPath}
            type="button"
            role="treeitem"
            draggable
            onDragStart={({ dataTransfer }) => startBrowserFileDrag(dataTransfer, [{ rootId, relPath, kind }])}
            onDoubleClick={() => activate([{ rootId, relPath, kind, name: relPath }])}
          >
            {relPath}
          </button>
        ))}
      {dialog}
    </>
  );
}

/**
 * The count is the key of Arrangement. Raising it makes React discard that component and mount a
 * new one, while Slot and Browser keep their state.
 */
const editors = createStore(() => ({ opened: 0 }));

function MediaPage() {
  const { trackOrder } = useProjectView();
  const opened = useStore(editors, (state) => state.opened);
  const { importAudioToTrack, isImporting, error } = useAudioImport();
  useDocumentFileDropGuard();
  return (
    <main>
      <Arrangement key={opened} />
      <Slot trackId={trackOrder[0] ?? ""} />
      <Browser />
      <button type="button" disabled={isImporting} onClick={() => importAudioToTrack(trackOrder[0]!)}>
        Import onto the first track
      </button>
      <p role="alert">{error}</p>
    </main>
  );
}

mountTestPage({
  ...editorsState,
  bridge: createStudioBridge(),
  adapter: { notify },
  probe: {
    notices,
    // A copy as of the call, which doesn't change as messages come and go.
    news: () => [...news],
    assigned,
    selectTrack,
    deleteTrack,
    selectedTrack: () => selectionStore.getState().trackId,
    undo: undoLastChange,
    waitForImports,
    openEditorsAnew: () => editors.setState(({ opened }) => ({ opened: opened + 1 })),
    isViewHeld: () => heldViewStore.getState().isHeld,
    record: () => recordingStore.getState().setRecordingStatus("recording"),
    // A rejected import becomes a notice, so the probe's call still resolves and the test finds
    // the message among the others.
    importAudio: () => runImportAudioCommand({ notify }).catch((error: Error) => notify("", error.message)),
    // Hands the drop to the listener that also hears the studio's own events, so it takes the same
    // way through the page.
    drop: (drop: DriverDrop) => globalThis.hearStudio!(fileBrowserEvents.driverDrop.name, drop),
    // Begun and settled at once, like a preset that needs no loading. Without a slot it is for the
    // whole sound, so a sample still being imported for "pad" on that track is outdated: its own
    // settle returns false and it is discarded.
    choosePreset: (trackId: string) => beginSoundChoice(trackId).settle(),
  },
  view: <MediaPage />,
});
