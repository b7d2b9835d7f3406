/*
 * Keeps MIDI state for the page in a store slice: device records, the chosen ones, the permission,
 * the last event and the pitches that are down. The plain setters store what they are given
 * without checking it, while the actions for active notes write only when the list really changes.
 * Selections are ids that are looked up in the device lists at the time of reading, so a chosen
 * device that is missing reads as null and is found again when its record returns.
 */
import { defineStoreSlice } from "@corvane/page/store";

export interface MidiDeviceRecord {
  readonly id: string;
  readonly name: string;
  readonly manufacturer?: string;
  readonly type: "input" | "output";
  readonly connected: boolean;
}

export interface MidiEvent {
  readonly data: Uint8Array;
  readonly timeStamp: number;
}

interface MidiState {
  availableInputs: readonly MidiDeviceRecord[];
  availableOutputs: readonly MidiDeviceRecord[];
  /** Only this input is heard; without one, all are. */
  selectedInputId: string | null;
  selectedOutputId: string | null;
  /**
   * Knows "prompt" besides the three states that the shared MIDI access reports.
   */
  midiPermissionStatus: "unknown" | "prompt" | "granted" | "denied";
  midiAccess: MIDIAccess | null;
  lastMidiEvent: MidiEvent | null;
  isMidiEnabled: boolean;
  /** The keys that are down on any instrument. */
  activeNotePitches: readonly number[];
  setMidiAccess(access: MIDIAccess | null): void;
  setMidiPermissionStatus(status: MidiState["midiPermissionStatus"]): void;
  setAvailableInputs(inputs: readonly MidiDeviceRecord[]): void;
  setAvailableOutputs(outputs: readonly MidiDeviceRecord[]): void;
  selectInput(id: string | null): void;
  selectOutput(id: string | null): void;
  setLastMidiEvent(event: MidiEvent): void;
  clearLastMidiEvent(): void;
  enableMidi(): void;
  disableMidi(): void;
  addActiveNote(pitch: number): void;
  removeActiveNote(pitch: number): void;
  clearActiveNotes(): void;
  getSelectedInput(): MidiDeviceRecord | null;
  getSelectedOutput(): MidiDeviceRecord | null;
  isMidiReady(): boolean;
}

export const { slice: midiSlice, store: midiStore } = defineStoreSlice<MidiState>("midi", (set, get) => ({
  availableInputs: [],
  availableOutputs: [],
  selectedInputId: null,
  selectedOutputId: null,
  midiPermissionStatus: "unknown",
  midiAccess: null,
  lastMidiEvent: null,
  isMidiEnabled: false,
  activeNotePitches: [],
  setMidiAccess: (midiAccess) => set({ midiAccess }),
  setMidiPermissionStatus: (midiPermissionStatus) => set({ midiPermissionStatus }),
  setAvailableInputs: (availableInputs) => set({ availableInputs }),
  setAvailableOutputs: (availableOutputs) => set({ availableOutputs }),
  selectInput: (selectedInputId) => set({ selectedInputId }),
  selectOutput: (selectedOutputId) => set({ selectedOutputId }),
  setLastMidiEvent: (lastMidiEvent) => set({ lastMidiEvent }),
  clearLastMidiEvent: () => set({ lastMidiEvent: null }),
  enableMidi: () => set({ isMidiEnabled: true }),
  disableMidi: () => set({ isMidiEnabled: false }),
  addActiveNote(pitch) {
    const { activeNotePitches } = get();
    // A pitch is listed once however often it is pressed: 60 twice gives [60], and a single
    // release empties the list. The array is replaced, not changed, so whoever holds the old one
    // keeps it as it was.
    if (!activeNotePitches.includes(pitch)) set({ activeNotePitches: [...activeNotePitches, pitch] });
  },
  removeActiveNote(pitch) {
    const { activeNotePitches } = get();
    if (activeNotePitches.includes(pitch)) {
      set({ activeNotePitches: activeNotePitches.filter((active) => active !== pitch) });
    }
  },
  clearActiveNotes() {
    if (get().activeNotePitches.length > 0) set({ activeNotePitches: [] });
  },
  getSelectedInput: () => withId(get().availableInputs, get().selectedInputId),
  getSelectedOutput: () => withId(get().availableOutputs, get().selectedOutputId),
  // Needs all three: enabled, granted, and at least one connected input. Outputs and the selected
  // input have no say in it.
  isMidiReady() {
    const { isMidiEnabled, midiPermissionStatus, availableInputs } = get();
    return isMidiEnabled && midiPermissionStatus === "granted" && availableInputs.some(({ connected }) => connected);
  },
}));

/**
 * Ids are strings, so a null id matches no record and gives null. It may stand below the slice
 * because the getters use it only when they are called.
 */
const withId = (devices: readonly MidiDeviceRecord[], id: string | null): MidiDeviceRecord | null =>
  devices.find((device) => device.id === id) ?? null;
