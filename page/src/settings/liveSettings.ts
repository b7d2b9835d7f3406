// Some settings are at work all the time: the transport, the recording and new clips follow them.
import { compositionStore } from "../appState/compositionSlice.ts";
import { type TransportSettings, transportPort } from "../appState/ports.ts";
import { sessionStore } from "../session/sessionSlice.ts";
import { defineStorePort } from "../store/storePort.ts";
import type { UserSettings, UserSettingsPatch } from "./userSettings.ts";

export interface RecordingSettings {
  readonly quantizeRecording: boolean;
  readonly loopRecordMode: UserSettings["loop_record_mode"];
  /** Notes are played on the computer's keyboard. */
  readonly typingEnabled: boolean;
}

interface RecordingPort {
  read(): RecordingSettings;
  apply(change: Partial<RecordingSettings>): void;
}

export const recordingPort = defineStorePort<RecordingPort>("recording", "page/agentStore");

/** For when the settings have been read. */
export function applyUserSettingsToStores(settings: UserSettings): void {
  transportPort.read().apply({
    countInEnabled: settings.count_in_enabled,
    metronomeEnabled: settings.metronome_enabled,
  });
  applyUserSettingsPatchToStores(settings);
  if (!sessionStore.getState().projectId) applyEmptyClipBars(settings.default_empty_clip_bars);
}

/** Count-in and metronome are missing here: their own commands switch them while the transport runs. */
export function applyUserSettingsPatchToStores(patch: UserSettingsPatch): void {
  const transport: Partial<TransportSettings> = given({
    monitorEnabled: patch.monitor_enabled,
    returnPlayheadOnStop: patch.return_playhead_on_stop,
  });
  const recording: Partial<RecordingSettings> = given({
    quantizeRecording: patch.quantize_recording,
    loopRecordMode: patch.loop_record_mode,
    typingEnabled: patch.typing_enabled,
  });
  if (Object.keys(transport).length > 0) transportPort.read().apply(transport);
  if (Object.keys(recording).length > 0) recordingPort.read().apply(recording);
  const { default_empty_clip_bars: bars } = patch;
  if (bars === undefined) return;
  compositionStore.getState().setCompositionDefaults({ defaultEmptyClipBars: bars });
  if (sessionStore.getState().projectId) applyEmptyClipBars(bars);
}

const applyEmptyClipBars = (defaultEmptyClipBars: number) =>
  compositionStore.getState().setCompositionSettings({ defaultEmptyClipBars });

const given = <Values extends object>(values: Values): Partial<Values> =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined)) as Partial<Values>;
