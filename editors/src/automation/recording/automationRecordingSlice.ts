import { defineStoreSlice } from "@corvane/page/store";

interface AutomationRecordingState {
  /** By the page's key of a target. Nothing is written unless it has been switched on since the page was opened. */
  automationWriteEnabled: ReadonlyMap<string, boolean>;
  isAutomationWriteEnabled(targetKey: string): boolean;
  setAutomationWriteEnabled(targetKey: string, isEnabled: boolean): void;
}

export const { slice: automationRecordingSlice, store: automationRecordingStore } =
  defineStoreSlice<AutomationRecordingState>("automationRecording", (set, get) => ({
    automationWriteEnabled: new Map(),
    isAutomationWriteEnabled: (targetKey) => get().automationWriteEnabled.get(targetKey) ?? false,
    setAutomationWriteEnabled(targetKey, isEnabled) {
      if (!targetKey || get().isAutomationWriteEnabled(targetKey) === isEnabled) return;
      set({ automationWriteEnabled: new Map(get().automationWriteEnabled).set(targetKey, isEnabled) });
    },
  }));

export const setAutomationWriteEnabled = (targetKey: string, isEnabled: boolean): void =>
  automationRecordingStore.getState().setAutomationWriteEnabled(targetKey, isEnabled);
