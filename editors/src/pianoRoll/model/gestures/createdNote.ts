import { DEFAULT_VELOCITY } from "@corvane/midi-shared";
import type { NoteValues } from "@corvane/page/project/read";
import { defaultNoteLength, snapStartDown } from "../../../timeline/grid/gridSnapping.ts";
import { snapPitchToScale } from "../geometry/pitches.ts";
import { type Point, positionToTimeAndPitch, type RollView } from "./rollView.ts";

export interface EditingGrid {
  /** In beats; 0 is no grid. */
  readonly quantization: number;
  readonly selectedKey: string;
  readonly selectedScale: string;
}

/** The note that a double click or the pencil puts there. Folded rows are all wanted pitches, in the scale or not. */
export function noteForPosition(point: Point, view: RollView, grid: EditingGrid): NoteValues {
  const { time, pitch } = positionToTimeAndPitch(point, view);
  return {
    pitch: view.rowLayout.folded ? pitch : snapPitchToScale(pitch, grid.selectedKey, grid.selectedScale),
    startBeats: snapStartDown(time, grid.quantization),
    durationBeats: defaultNoteLength(grid.quantization),
    velocity: DEFAULT_VELOCITY,
  };
}
