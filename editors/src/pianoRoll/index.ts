export { installNoteEditHistoryRefocus } from "./commands/refocusAfterHistory.ts";
export { buildGridLines } from "./model/geometry/gridLines.ts";
export { isBlackKey } from "./model/geometry/pitches.ts";
export {
  pianoRollLayoutLifecycle,
  pianoRollLayoutSlice,
  pianoRollLayoutStore,
} from "./model/layout/pianoRollLayoutSlice.ts";
export { usePianoRollLayout } from "./model/layout/usePianoRollLayout.ts";
export { readProjectionSnapshot } from "./model/selection/currentNotes.ts";
export { editingSlice } from "./model/selection/editingSlice.ts";
export { selectNoteIds } from "./model/selection/noteSelectionState.ts";
export { readPianoRollPalette } from "./view/colors/palette.ts";
export { useThemeColors } from "./view/colors/useThemeColors.ts";
export { CanvasLayer } from "./view/drawing/CanvasLayer.tsx";
export { canvasFont } from "./view/drawing/canvasFont.ts";
export { gridLineColors } from "./view/drawing/drawNoteGrid.ts";
export { drawTimeRuler } from "./view/drawing/drawTimeRuler.ts";
export { PianoRoll, type PianoRollProps } from "./view/PianoRoll.tsx";
export { PianoRollToolbar, type PianoRollToolbarData } from "./view/toolbar/PianoRollToolbar.tsx";
export { usePianoRollToolbarState } from "./view/toolbar/usePianoRollToolbarState.ts";
