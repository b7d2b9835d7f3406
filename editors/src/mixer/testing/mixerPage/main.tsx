// The mixer over a real project, with levels and a clock that the test sets.
import "./page.css";
import { getAppView } from "@corvane/page/appState";
import { setTrackAutomationMode, undoLastChange } from "@corvane/page/project/edit";
import { selectTrack, useProjectTracks } from "@corvane/page/project/read";
import { mountTestPage } from "@corvane/page/testing/mount";
import { trackStyle } from "@corvane/page/theme";
import { bindPlayheadClock, transportStore } from "@corvane/playback/host";
import { session as engine } from "@corvane/playback/player/testing";
import type { ProjectOperation } from "@corvane/project-ops";
import { useEffect } from "react";
import {
  finishAutomationRecording,
  setAutomationWriteEnabled,
  submitAutomationOps,
  useAutomationTransportRecorder,
} from "../../../automation/index.ts";
import {
  type AutomatedRackControl,
  useRackAutomationBinding,
} from "../../../effects/automationBinding/useRackAutomationBinding.ts";
import { editorsState } from "../../../testing/editorsState.ts";
import {
  MasterVolumeControl,
  MetersInLine,
  MixSection,
  PanSlider,
  TrackOutputMeter,
  useTrackMixer,
  VolumeSlider,
} from "../../index.ts";

/**
 * In beats. The clock reads the variable at each call, so assigning it is enough to move the time.
 */
let beat = 0;
bindPlayheadClock({ getCurrentTime: () => beat });

/** Linear, by the place of the track. */
let levelOf: (index: number) => number = () => 0;
/**
 * A track's index in this list serves as its engine id, in the routing as in the diagnostics. A
 * track that isn't listed gets -1, for which the diagnostics have no entry.
 */
const trackIds = () => getAppView().lists.tracksByProject.get(getAppView().projectId) ?? [];
// Only these three calls are provided, and the cast keeps the type check from asking for more.
// Commands are swallowed.
engine.bridge = {
  getRoutingForTrack: (trackId: string) => ({ engineTrackId: trackIds().indexOf(trackId) }),
  sendCommands: () => {},
  // Worked out at each call, so new levels count from the next reading on. The RMS is 0.6 of the
  // peak: a level of 0.5 gives 0.3. The output as a whole has the level of the first track.
  getDiagnostics: () => ({
    tracks: trackIds().map((_, trackId) => ({ trackId, peak: levelOf(trackId), rms: levelOf(trackId) * 0.6 })),
    peakOutput: levelOf(0),
    rmsOutput: levelOf(0) * 0.6,
  }),
} as never;

/**
 * The rack probe pushes into the same array that the test reads through the probe, so it must be
 * emptied in place and not replaced.
 */
const changes: number[] = [];

const probe = {
  changes,
  // A function, because the variable is declared further down and is set only after a render: read
  // right here, it would throw.
  cutoff: () => filterCutoff,
  select: selectTrack,
  undo: undoLastChange,
  // A track that is listed but has no entity shows up as undefined in its place.
  view: () => {
    const { entities } = getAppView();
    return {
      tracks: trackIds().map((id) => entities.tracks.get(id)),
      lanes: [...entities.automationLanes.values()],
      masterVolumeDb: transportStore.getState().masterVolumeDb,
    };
  },
  submit: (...ops: ProjectOperation[]) => submitAutomationOps(getAppView().projectId, ops),
  setMode: setTrackAutomationMode,
  setWrite: setAutomationWriteEnabled,
  finish: finishAutomationRecording,
  setLevels: (level: typeof levelOf) => {
    levelOf = level;
  },
  /** As the player does: the clock first, then the state. */
  at(next: number) {
    // Subscribers run within setState and may ask the clock at once: in the other order they would
    // still get the old beat.
    beat = next;
    transportStore.setState({ playheadPosition: next });
  },
  play: () => transportStore.setState({ isPlaying: true }),
  /** The playhead is back at the start by the time that everybody hears of it. */
  stop() {
    beat = 0;
    // Both fields go in one call, so that no subscriber sees a stopped transport at the old
    // position.
    transportStore.setState({ isPlaying: false, playheadPosition: 0 });
  },
  loop: (loopStart: number, loopEnd: number) => transportStore.setState({ isLooping: true, loopStart, loopEnd }),
};

/**
 * The hook keeps the hand's value in its own state, so a strip of the same track elsewhere on the
 * page doesn't share it: the two agree only through the stores.
 */
function HeaderControls({ trackId }: { trackId: string }) {
  const mixer = useTrackMixer(trackId);
  return (
    <>
      <VolumeSlider
        {...mixer.volumeGesture}
        value={mixer.displayVolume}
        ariaLabel="Header volume"
        variant="header"
        automationPresence={mixer.volumePresence}
        onReenableAutomation={mixer.reenableVolumeAutomation}
      />
      <PanSlider {...mixer.panGesture} value={mixer.displayPan} ariaLabel="Header pan" variant="header" />
      <TrackOutputMeter trackId={trackId} color="red" compact />
    </>
  );
}

const RACK = ["filter"] as const;
let filterCutoff: AutomatedRackControl;

/** One control of the first track's rack, which the test moves by hand. */
function RackProbe({ trackId }: { trackId: string }) {
  const rack = useRackAutomationBinding(trackId, RACK, "synth");
  const onChange = (position: number) => void changes.push(position);
  const control = { label: "Cutoff", value: 0.5, valueLabel: "", onChange };
  // Without a dependency list, this runs after each render of the component, so the test gets the
  // binding of the latest one and not a handler that closes over old state.
  useEffect(() => {
    filterCutoff = rack.bindAutomatableControl("filter", "cutoffHz", 632, control);
  });
  return null;
}

function MixerPage() {
  useAutomationTransportRecorder();
  // Undefined as long as the project has no track: the header then holds just the master volume.
  const [track] = useProjectTracks();
  return (
    <main>
      <header style={trackStyle(track?.colorIndex ?? 0)}>
        {track && (
          <MetersInLine line="down" order={null}>
            <HeaderControls trackId={track.id} />
          </MetersInLine>
        )}
        {track && <RackProbe trackId={track.id} />}
        <MasterVolumeControl />
      </header>
      <MixSection />
    </main>
  );
}

mountTestPage({ ...editorsState, probe, view: <MixerPage /> });
