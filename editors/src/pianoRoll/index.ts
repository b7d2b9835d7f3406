export { CanvasLayer } from "../timeline/canvas/CanvasLayer.tsx";
export { canvasFont } from "../timeline/canvas/canvasFont.ts";
export { readPianoRollPalette } from "../timeline/colors/palette.ts";
export { useThemeColors } from "../timeline/colors/useThemeColors.ts";
export { buildGridLines } from "../timeline/grid/gridLines.ts";
export { drawTimeRuler } from "../timeline/ruler/drawTimeRuler.ts";
export { installNoteEditHistoryRefocus } from "./commands/refocusAfterHistory.ts";
export { isBlackKey } from "./model/geometry/pitches.ts";
export {
  pianoRollLayoutLifecycle,
  pianoRollLayoutSlice,
  pianoRollLayoutStore,
} from "./model/layout/pianoRollLayoutSlice.ts";
export { usePianoRollLayout } from "./model/layout/usePianoRollLayout.ts";
export { readProjectionSnapshot } from "./model/selection/currentNotes.ts";
export { editingSlice } from "./model/selection/editingSlice.ts";
export { readSelectedNoteLines, selectNoteIds } from "./model/selection/noteSelectionState.ts";
export { gridLineColors } from "./view/drawing/drawNoteGrid.ts";
export { PianoRoll, type PianoRollProps } from "./view/PianoRoll.tsx";
export { PianoRollToolbar, type PianoRollToolbarData } from "./view/toolbar/PianoRollToolbar.tsx";
export { scopeToRedo, usePianoRollToolbarState } from "./view/toolbar/usePianoRollToolbarState.ts";
