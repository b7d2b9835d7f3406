// The file browser beside a song that takes its files, over real folders and the real audio host.
import "./page.css";
import { useProjectView } from "@corvane/page/project/read";
import { mountTestPage } from "@corvane/page/testing/mount";
import { HoverTooltipLayer } from "@corvane/page/ui";
import { createPlaybackBridge } from "@corvane/playback/bridge";
import { getEngineDiagnostics } from "@corvane/playback/host";
import { ensurePlaybackEngine, playbackBridgeFactory } from "@corvane/playback/player";
import { createStore, useStore } from "zustand";
import { useArrangementFileDrop } from "../../../media/index.ts";
import { createStudioBridge } from "../../../media/testing/studioBridge.ts";
import { editorsState } from "../../../testing/editorsState.ts";
import { acquireSharedPlayback } from "../../../transport/index.ts";
import { FileBrowserDockHost, searchFileBrowserCommand, toggleFileBrowserCommand } from "../../index.ts";

/**
 * Lanes are stacked from y = 0 without gaps, and the metrics and the drop point both count on this
 * height: y = 130 gives floor(130 / 64) = 2, the third track.
 */
const LANE_HEIGHT = 64;
const PIXELS_PER_BEAT = 40;

function Song() {
  const { tracks, trackOrder, clips, clipsByTrack } = useProjectView();
  const { zoneProps, overlay } = useArrangementFileDrop({
    tracks: trackOrder.map((id) => tracks.get(id)!),
    metrics: trackOrder.map((trackId, index) => {
      const top = index * LANE_HEIGHT;
      return { trackId, top, bottom: top + LANE_HEIGHT, clipLaneHeight: LANE_HEIGHT };
    }),
    locateDropPoint: (x, y) => {
      const row = Math.floor(y / LANE_HEIGHT);
      // Below the last lane there is no track to name, so the index is null. The beat is rounded
      // to the nearest whole one: x = 95 gives 2.375, and so beat 2.
      return { trackIndex: row < trackOrder.length ? row : null, beat: Math.round(x / PIXELS_PER_BEAT) };
    },
    scrollX: 0,
    pixelsPerBeat: PIXELS_PER_BEAT,
    timeSignature: "4/4",
  });
  return (
    <section data-testid="song" {...zoneProps}>
      {trackOrder.map((id) => (
        <article key={id}>{(clipsByTrack.get(id) ?? []).map((clipId) => clips.get(clipId)!.name).join()}</article>
      ))}
      {overlay}
    </section>
  );
}

/**
 * The number serves only as the dock's React key. Raising it unmounts the dock and mounts a new
 * one, as when the editors are opened anew, while what keepFileBrowser holds in its module stays.
 */
const editors = createStore(() => ({ opened: 0 }));

const Dock = () => <FileBrowserDockHost key={useStore(editors, ({ opened }) => opened)} sampleTargets={{}} />;

// Bound before the page is mounted, so that nothing rendered there can run ahead of it.
playbackBridgeFactory.bind(createPlaybackBridge);
mountTestPage({
  ...editorsState,
  bridge: createStudioBridge(),
  probe: {
    startEngine: () => ensurePlaybackEngine(acquireSharedPlayback()),
    engine: getEngineDiagnostics,
    // The commands get an empty object for a context, so this works only as long as they read
    // nothing they need from it.
    search: () => searchFileBrowserCommand.run!({} as never),
    openEditorsAnew: () => editors.setState(({ opened }) => ({ opened: opened + 1 })),
    toggle: () => toggleFileBrowserCommand.run!({} as never),
  },
  view: (
    <>
      <main>
        <Song />
        <Dock />
      </main>
      <HoverTooltipLayer isEnabled />
    </>
  ),
});
