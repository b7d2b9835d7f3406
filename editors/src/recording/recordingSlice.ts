import { clearRecordArms, setTrackRecordArmed, toggleTrackRecordArm } from "@corvane/page/project/edit";
import type { BeatSpan, NoteValues } from "@corvane/page/project/read";
import { defineStoreSlice } from "@corvane/page/store";
import { valuesEqual } from "@corvane/project-ops";

export type RecordingStatus = "idle" | "count-in" | "starting" | "recording" | "committing";
export type LoopRecordMode = "merge" | "replace";

/** A note of the running take, as the piano roll draws notes. */
export interface RecordingPreviewNote extends NoteValues {
  readonly id: string;
  readonly track: number;
  readonly sourceLineIndex: number;
  readonly isPreview: boolean;
  readonly previewType: string | null;
}

interface RecordingState {
  recordingStatus: RecordingStatus;
  /** Notes are played on the computer's keyboard. */
  typingEnabled: boolean;
  typingOctaveOffset: number;
  quantizeRecording: boolean;
  loopRecordMode: LoopRecordMode;
  recordingPreviewNotes: readonly RecordingPreviewNote[];
  recordingPreviewTrackId: string | null;
  recordingPreviewClipId: string | null;
  /** What the take has replaced of its loops so far, on the timeline. */
  recordingReplaced: readonly BeatSpan[];
  setRecordingStatus(status: RecordingStatus): void;
  toggleTrackArm(trackId: string): Promise<void>;
  setTrackArm(trackId: string, armed: boolean): Promise<void>;
  clearArmedTracks(): Promise<void>;
  setTypingEnabled(enabled: boolean): void;
  toggleTyping(): void;
  setTypingOctaveOffset(offset: number): void;
  shiftTypingOctave(delta: number): void;
  setQuantizeRecording(enabled: boolean): void;
  toggleQuantizeRecording(): void;
  setLoopRecordMode(mode: LoopRecordMode): void;
  setRecordingPreviewNotes(
    trackId: string,
    notes: readonly RecordingPreviewNote[],
    clipId?: string | null,
    replaced?: readonly BeatSpan[],
  ): void;
  /** Leaves the preview of another track than the given one alone. */
  clearRecordingPreviewNotes(trackId?: string): void;
}

const NO_PREVIEW = {
  recordingPreviewNotes: [],
  recordingPreviewTrackId: null,
  recordingPreviewClipId: null,
  recordingReplaced: [],
} satisfies Partial<RecordingState>;

export const { slice: recordingSlice, store: recordingStore } = defineStoreSlice<RecordingState>(
  "recording",
  (set, get) => ({
    recordingStatus: "idle",
    typingEnabled: true,
    typingOctaveOffset: 0,
    quantizeRecording: false,
    loopRecordMode: "merge",
    ...NO_PREVIEW,
    setRecordingStatus: (recordingStatus) => set({ recordingStatus }),
    toggleTrackArm: toggleTrackRecordArm,
    setTrackArm: setTrackRecordArmed,
    clearArmedTracks: clearRecordArms,
    setTypingEnabled: (typingEnabled) => set({ typingEnabled }),
    toggleTyping: () => set({ typingEnabled: !get().typingEnabled }),
    setTypingOctaveOffset: (offset) => set({ typingOctaveOffset: clampTypingOctaveOffset(offset) }),
    shiftTypingOctave: (delta) => get().setTypingOctaveOffset(get().typingOctaveOffset + delta),
    setQuantizeRecording: (quantizeRecording) => set({ quantizeRecording }),
    toggleQuantizeRecording: () => set({ quantizeRecording: !get().quantizeRecording }),
    setLoopRecordMode: (loopRecordMode) => set({ loopRecordMode }),
    setRecordingPreviewNotes(trackId, notes, clipId = null, replaced = []) {
      const preview = {
        recordingPreviewTrackId: trackId,
        recordingPreviewClipId: clipId,
        recordingReplaced: replaced,
        recordingPreviewNotes: notes,
      };
      // It is set for every picture, and seldom differs from the one before.
      if (!valuesEqual(previewOf(get()), preview)) set(preview);
    },
    clearRecordingPreviewNotes(trackId) {
      const { recordingPreviewTrackId } = get();
      if (recordingPreviewTrackId && (!trackId || trackId === recordingPreviewTrackId)) set(NO_PREVIEW);
    },
  }),
);

const previewOf = (state: RecordingState) => ({
  recordingPreviewTrackId: state.recordingPreviewTrackId,
  recordingPreviewClipId: state.recordingPreviewClipId,
  recordingReplaced: state.recordingReplaced,
  recordingPreviewNotes: state.recordingPreviewNotes,
});

export const clampTypingOctaveOffset = (offset: number): number =>
  Number.isFinite(offset) ? Math.min(3, Math.max(-3, Math.round(offset))) : 0;

/** Whether a take would be lost if the studio ended now. */
export const isRecordingBusy = (status: RecordingStatus): boolean => status !== "idle";

/** A take of sound gets its clip only when it has ended, and is sung to the song's tempo until then. */
export const isTakeInProject = (): boolean => isRecordingBusy(recordingStore.getState().recordingStatus);

/** Whether a take goes with the song. While it is only being saved, the song is free for everything else. */
export const isTakeRunning = (status: RecordingStatus): boolean => status !== "idle" && status !== "committing";
