import {
  type EditorSessionTarget,
  type ProjectionSnapshot,
  projectionStore,
  useAppViewSelector,
} from "@corvane/page/project/read";
import { editingStore } from "./editingSlice.ts";
import { resolveNoteSelection } from "./noteSelection.ts";

/** The notes of a target, or of what the editor shows. */
export const readProjectionSnapshot = (target?: EditorSessionTarget | null): ProjectionSnapshot =>
  projectionStore.getState().getProjectionSnapshot(target ?? undefined);

/** The same object until what the editor shows is another clip, text or meter. */
export const useProjectionSnapshot = (): ProjectionSnapshot => useAppViewSelector(readShownNotes, holdsTheSame);

const readShownNotes = () => readProjectionSnapshot();

/** Every edit anywhere in the song has the notes read anew. */
const holdsTheSame = (one: ProjectionSnapshot, other: ProjectionSnapshot): boolean =>
  one.notes === other.notes &&
  one.activeScript === other.activeScript &&
  one.revision.entityId === other.revision.entityId;

export const isNoteSelectionLost = (): boolean =>
  resolveNoteSelection(editingStore.getState().noteSelection, readProjectionSnapshot()).lost;
