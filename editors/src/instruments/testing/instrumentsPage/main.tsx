// A track's instrument as its header and its device show it, over a real project.
import "./page.css";
import { getAppView, shellStore } from "@corvane/page/appState";
import { isWindowHeld } from "@corvane/page/desktop";
import { undoLastChange } from "@corvane/page/project/edit";
import { selectTrack, useProjectView } from "@corvane/page/project/read";
import { mountTestPage } from "@corvane/page/testing/mount";
import { trackStyle } from "@corvane/page/theme";
import { bindPlaybackControls, transportStore } from "@corvane/playback/host";
import { instrumentInstallService } from "@corvane/playback/library";
import { DEFAULT_SYNTH_PATCH, normalizeTrackInstrumentSource } from "@corvane/sound-catalog";
import { useState } from "react";
import { flushSync } from "react-dom";
import { beginSoundChoice, dispatchDriverDrop } from "../../../media/index.ts";
import { createStudioBridge } from "../../../media/testing/studioBridge.ts";
import { midiStore } from "../../../recording/index.ts";
import { editorsState } from "../../../testing/editorsState.ts";
import { startMadeEngine } from "../../../testing/madeEngine.ts";
import * as room from "../../index.ts";

/**
 * The whole namespace is kept as well, because tests reach it through probe.room.
 */
const { InstrumentSelector, persistDeviceEdit } = room;

const studio = createStudioBridge();
/**
 * The input of each asset clean-up that was scheduled, in the order of the calls.
 */
const released: object[] = [];
const audioImport: typeof studio.audioImport = {
  ...studio.audioImport,
  // Notes the input and then passes the call on, so the studio bridge still does its work.
  scheduleUnreferencedAssetGc(input) {
    released.push(input);
    return studio.audioImport.scheduleUnreferencedAssetGc(input);
  },
};

/** What the engine tells of the modulation of its seventh track, and what it was told. */
const engine = { synthModulation: undefined as object | undefined, commands: [] as unknown[] };

/**
 * One list for preset auditions, notes, transport and automation gestures, so a test can check
 * their order across kinds. Named calls put their name first: noteOn(60) is noted as ["on", 60].
 * An audition is noted as its bare arguments.
 */
const auditions: unknown[] = [];
const played =
  (name: string) =>
  (...call: unknown[]) =>
    void auditions.push([name, ...call]);
bindPlaybackControls({
  auditionPreset: async (...call: unknown[]) => void auditions.push(call),
  noteOn: played("on"),
  noteOff: played("off"),
  togglePlay: played("toggle"),
} as never);

const recorder = {
  onPunchOut: played("punch"),
  onGestureStart: played("start"),
  onGestureMove: played("move"),
  onGestureEnd: played("end"),
  onPassValue: played("pass"),
};

/**
 * Shows the first track of the project's order twice, in the compact picker and in the device
 * panel. Both save through the same persistDeviceEdit, so a change made in one comes back to the
 * other through the project view.
 */
function InstrumentsPage() {
  const project = useProjectView();
  // Undefined, and so without automation, until a test calls probe.automate.
  const [automation, setAutomation] = useState<room.BindInstrumentAutomation>();
  // Added during rendering because automate needs this component's state setter, so
  // globalThis.probe must exist by then. The binding is wrapped in a further function, since a
  // setter would call a bare one instead of storing it. flushSync makes the panel show the new
  // binding before automate returns. Fields of the given binding win over the recorder's.
  Object.assign(globalThis.probe, {
    automate: (binding: Partial<room.InstrumentParameterAutomation>) =>
      flushSync(() =>
        setAutomation(() => (_: string, displayValue: number) => ({ displayValue, ...recorder, ...binding }) as never),
      ),
  });
  const track = project.tracks.get(project.trackOrder[0] ?? "");
  // A project without tracks still renders main, which openInstrumentsPage waits for.
  if (!track) return <main />;
  const change: room.ChangeSound = (choice, gesture) => persistDeviceEdit(track.id, choice, gesture);
  // A track that names no device kind is shown as a synth.
  const deviceKind = track.deviceKind ?? "synth";
  const device = {
    trackId: track.id,
    selectedPresetId: track.presetId ?? "",
    instrumentSource: normalizeTrackInstrumentSource(track.instrumentSource),
    onSoundChange: change,
  };
  return (
    <main style={trackStyle(3)}>
      <section aria-label="Track" style={{ width: 130 }}>
        <InstrumentSelector
          compact
          trackId={track.id}
          trackDeviceKind={deviceKind}
          selectedInstrument={track.presetId || track.instrumentId}
          onInstrumentChange={change}
        />
      </section>
      <section aria-label="Device">
        <room.TrackDeviceEditProvider trackId={track.id}>
          <room.InstrumentSourcePanel {...device} deviceKind={deviceKind} instrumentAutomation={automation} />
        </room.TrackDeviceEditProvider>
      </section>
      <room.MissingProjectSamplersPrompt />
    </main>
  );
}

mountTestPage({
  ...editorsState,
  bridge: { ...studio, audioImport },
  probe: {
    room,
    engine,
    // Started by the test and not at mounting. The engine object is handed over through a
    // function, and the commands that arrive are collected in it.
    startEngine: () =>
      startMadeEngine(
        () => engine,
        (command) => engine.commands.push(command),
      ),
    auditions,
    released,
    beginSoundChoice,
    isWindowHeld,
    undo: undoLastChange,
    install: (instrumentId: string) => instrumentInstallService.install(instrumentId),
    selectTrack,
    transport: transportStore,
    midi: midiStore,
    // Aims a drop of files at the element with this test id; hover stays false unless the test
    // sets it.
    drop: (paths: string[], testid: string, hover = false) =>
      dispatchDriverDrop({ paths, target: { kind: "testid", testid }, mod: false, hover }, document),
    patch: DEFAULT_SYNTH_PATCH,
    // Read anew at each call, so a test sees the track as its last edit left it. This is the first
    // track that the map yields, while the page goes by trackOrder.
    track: () => getAppView().entities.tracks.values().next().value,
    desktopPage: () => shellStore.getState().activeDesktopPage,
  },
  view: <InstrumentsPage />,
});
