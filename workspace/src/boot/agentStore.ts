/*
 * Joins the slices of all features into one store and connects the packages through ports. The
 * store is composed when the module loads, but nothing is bound until bindAgentStore runs. That
 * function binds the store first, then fills the ports, then installs the project hooks, and
 * starts the migrations at the end. Several ports get functions rather than values, so that they
 * read the state of the moment they are used.
 */
import { chatActivitySlice, chatSlice, composerAttachmentsSlice } from "@corvane/chat/state";
import { agentTransport } from "@corvane/chat/tools";
import {
  arrangementLayoutLifecycle,
  arrangementLayoutSlice,
  arrangementLayoutStore,
  arrangementSlice,
} from "@corvane/editors/arrangement";
import { automationRecordingSlice } from "@corvane/editors/automation";
import { drumPadGridSlice, presetLabel } from "@corvane/editors/instruments";
import {
  editingSlice,
  installNoteEditHistoryRefocus,
  pianoRollLayoutLifecycle,
  pianoRollLayoutSlice,
} from "@corvane/editors/pianoRoll";
import { finishRecordingBeforeLeaving, midiSlice, recordingSlice, recordingStore } from "@corvane/editors/recording";
import { getTransportCommandSnapshot, runTransportCommand } from "@corvane/editors/transport";
import { tellOfUnseenHistory } from "@corvane/editors/workspace";
import {
  appStorePort,
  arrangementLayoutPort,
  compositionSlice,
  selectionSlice,
  shellSlice,
  soundNamePort,
  transportPort,
} from "@corvane/page/appState";
import { featureFlagsSlice } from "@corvane/page/flags";
import { modelPresetsSlice } from "@corvane/page/models";
import { type ProjectLifecycleHooks, projectSlice, registerProjectLifecycleHooks } from "@corvane/page/project/catalog";
import { startLegacySixEightMigration, startOwnNotesMigration } from "@corvane/page/project/core";
import { commitActiveScript } from "@corvane/page/project/edit";
import {
  entityIntentSlice,
  parameterInteractionSlice,
  parameterInteractionStore,
  projectionSlice,
  scriptCommitPort,
} from "@corvane/page/project/read";
import { syncSlice } from "@corvane/page/project/sync";
import { catalogSlice, initializationSlice, sessionSlice, sessionStore } from "@corvane/page/session";
import { prepareForRestart, recordingPort } from "@corvane/page/settings";
import { bindEventChannelPolicy, composeStoreSlices } from "@corvane/page/store";
import { telemetryStorePort } from "@corvane/page/telemetry";
import { createPlaybackBridge } from "@corvane/playback/bridge";
import { desktopAudioAnalysisPort, transportSlice, transportStore } from "@corvane/playback/host";
import { AudioAnalysisSessionCache, audioAnalysisServicesPort } from "@corvane/playback/plans";
import { playbackBridgeFactory } from "@corvane/playback/player";
import { storeUnfinishedWork } from "./storeUnfinishedWork.ts";

/**
 * The slices end up behind a single api; the root also keeps the bind step that bindAgentStore has
 * to call.
 */
const root = composeStoreSlices(
  sessionSlice,
  syncSlice,
  projectSlice,
  initializationSlice,
  catalogSlice,
  chatSlice,
  chatActivitySlice,
  composerAttachmentsSlice,
  selectionSlice,
  projectionSlice,
  editingSlice,
  modelPresetsSlice,
  featureFlagsSlice,
  recordingSlice,
  automationRecordingSlice,
  entityIntentSlice,
  parameterInteractionSlice,
  arrangementSlice,
  arrangementLayoutSlice,
  pianoRollLayoutSlice,
  shellSlice,
  drumPadGridSlice,
  transportSlice,
  midiSlice,
  compositionSlice,
);

/** All state of the page. */
export const agentStore = root.api;

/**
 * Leaving a project starts the storing but hands no promise back, so the caller can't wait for it
 * here. Opening needs no work, yet the hooks must still supply both handlers.
 */
const unfinishedWork: ProjectLifecycleHooks = {
  leave: () => void storeUnfinishedWork(),
  open: () => ({ localFirst() {}, loaded() {} }),
};

/** A drag that is cut off by closing its project must not hold the track's values when the project is opened again. */
const controlsInHand: ProjectLifecycleHooks = {
  leave: () => parameterInteractionStore.getState().clearParameterOverlays(),
  // Nothing to bring back on opening: the overlays were dropped on leaving.
  open: () => ({ localFirst() {}, loaded() {} }),
};

/** Once, before anything is shown. What is bound here stays for as long as the page lives. */
export function bindAgentStore(): void {
  // Comes before the ports below, which give the store to others.
  root.bind();
  bindEventChannelPolicy("report");
  // Passes the getter itself; calling it here would hand over a single snapshot.
  telemetryStorePort.bind(agentStore.getState);
  appStorePort.bind(agentStore);
  // The port gets just a way to read and a way to write, not the whole store. Recording is bound
  // in the same manner.
  transportPort.bind({ read: transportStore.getState, apply: transportStore.setState });
  recordingPort.bind({ read: recordingStore.getState, apply: recordingStore.setState });
  scriptCommitPort.bind({ commitActiveScript });
  soundNamePort.bind(presetLabel);
  arrangementLayoutPort.bind({
    // The action is looked up at each call and the arguments pass through untouched, so this
    // binding needn't change when their number does.
    rememberSelectedTrack: (...track) => arrangementLayoutStore.getState().setArrangementLayoutSelectedTrack(...track),
    pruneTracks: (...tracks) => arrangementLayoutStore.getState().pruneArrangementLayout(...tracks),
  });
  // The session cache is created once here, so whoever uses this port shares the same one.
  audioAnalysisServicesPort.bind({
    audioAnalysisPort: desktopAudioAnalysisPort,
    audioAnalysisSessionCache: new AudioAnalysisSessionCache(),
  });
  // Binds the factory; no playback bridge is created at this point.
  playbackBridgeFactory.bind(createPlaybackBridge);
  agentTransport.bind({
    snapshot: getTransportCommandSnapshot,
    run: runTransportCommand,
    // A function, because the status changes while the page runs; a plain value would stay as it
    // was at binding.
    recordingStatus: () => recordingStore.getState().recordingStatus,
  });
  // The project's id is read when a restart is being prepared, as another project may be open by
  // then.
  prepareForRestart.bind(() => finishRecordingBeforeLeaving(sessionStore.getState().projectId));
  installNoteEditHistoryRefocus();
  tellOfUnseenHistory();
  registerProjectLifecycleHooks(unfinishedWork);
  registerProjectLifecycleHooks(arrangementLayoutLifecycle);
  registerProjectLifecycleHooks(pianoRollLayoutLifecycle);
  registerProjectLifecycleHooks(controlsInHand);
  // The migrations start last, once the ports are filled and the project hooks registered.
  startOwnNotesMigration();
  startLegacySixEightMigration();
}
