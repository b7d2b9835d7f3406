/*
 * Gives a test page the slices that the editors share, with ways to read and change their state
 * from a test. For `transport` and `recording` these are the stores' own `getState` and
 * `setState`, so a test works on the stores themselves and not on copies. `arrangementLayout`
 * offers two of its store's actions instead of a free hand over the state.
 */
import type { TestPage } from "@corvane/page/testing/mount";
import { transportSlice, transportStore } from "@corvane/playback/host";
import { arrangementLayoutSlice, arrangementLayoutStore } from "../arrangement/layout/arrangementLayoutSlice.ts";
import { arrangementSlice } from "../arrangement/layout/arrangementSlice.ts";
import { automationRecordingSlice } from "../automation/recording/automationRecordingSlice.ts";
import { drumPadGridSlice } from "../instruments/drums/drumPadGridSlice.ts";
import { pianoRollLayoutSlice } from "../pianoRoll/model/layout/pianoRollLayoutSlice.ts";
import { editingSlice } from "../pianoRoll/model/selection/editingSlice.ts";
import { midiSlice } from "../recording/midi/midiSlice.ts";
import { recordingSlice, recordingStore } from "../recording/recordingSlice.ts";

/** The state that the editors share, bound as in the studio: `mountTestPage({ ...editorsState, view: <MixSection /> })`. */
export const editorsState = {
  slices: [
    transportSlice,
    recordingSlice,
    midiSlice,
    automationRecordingSlice,
    drumPadGridSlice,
    editingSlice,
    arrangementSlice,
    arrangementLayoutSlice,
    pianoRollLayoutSlice,
  ],
  transport: { read: transportStore.getState, apply: transportStore.setState },
  recording: { read: recordingStore.getState, apply: recordingStore.setState },
  arrangementLayout: {
    // The action is looked up at each call, so it is the one in the store's current state, not one
    // kept from when the module loaded.
    rememberSelectedTrack: (...track) => arrangementLayoutStore.getState().setArrangementLayoutSelectedTrack(...track),
    pruneTracks: (...tracks) => arrangementLayoutStore.getState().pruneArrangementLayout(...tracks),
  },
} satisfies Partial<TestPage>;
