export { AudioClipEditor, type AudioNormalize } from "./audioEditor/AudioClipEditor.tsx";
export {
  AudioClipEditorHeader,
  type AudioEditMode,
  useAudioClipEditorHeader,
} from "./audioEditor/AudioClipEditorHeader.tsx";
export { ArrangementClip } from "./clips/ArrangementClip.tsx";
export { runWaitingAudioClipEdits } from "./clips/AudioClipEditQueue.ts";
export { validateAudioClipEdit } from "./clips/audioClipEdit.ts";
export { ClipBody } from "./clips/ClipBody.tsx";
export { clipAppearance } from "./clips/clipAppearance.ts";
export { readPickedClips } from "./clips/clipGroup.ts";
export { type ClipDragState, useClipDragState, useLaneClips } from "./clips/drag/clipDragState.ts";
export { type ClipDragController, useClipDragController } from "./clips/drag/useClipDragController.ts";
export { layoutNoteThumbnail, type NoteThumbnailOptions } from "./clips/layoutNoteThumbnail.ts";
export {
  arrangementLayoutLifecycle,
  arrangementLayoutSlice,
  arrangementLayoutStore,
} from "./layout/arrangementLayoutSlice.ts";
export { arrangementSlice, arrangementStore } from "./layout/arrangementSlice.ts";
export { ArrangementRowFrame } from "./view/ArrangementRowFrame.tsx";
export { ArrangementView } from "./view/ArrangementView.tsx";
export type { ArrangementParts } from "./view/arrangementParts.ts";
export { type Peaks, peakColumnCount, slicePeaksForRange } from "./waveform/peaks.ts";
export { type PeakCacheView, usePeakCacheEntry } from "./waveform/usePeakCacheEntry.ts";
export { WaveformCanvas } from "./waveform/WaveformCanvas.tsx";
