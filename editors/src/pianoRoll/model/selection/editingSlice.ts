import type { NoteValues } from "@corvane/page/project/read";
import { defineStoreSlice } from "@corvane/page/store";
import { EMPTY_NOTE_SELECTION, type NoteSelection } from "./noteSelection.ts";

/** What a running gesture shows in place of the notes' own values, by their ids. */
export interface EphemeralTransforms {
  readonly notes: ReadonlyMap<string, Partial<NoteValues>>;
  /** These win over a velocity among the notes' values. */
  readonly velocities: ReadonlyMap<string, number>;
}

export const NO_TRANSFORMS: EphemeralTransforms = Object.freeze({ notes: new Map(), velocities: new Map() });

interface EditingState {
  noteSelection: NoteSelection;
  ephemeralTransforms: EphemeralTransforms;
  setNoteSelection(selection: NoteSelection): void;
  clearSelection(): void;
  /** A note's new entry takes the place of its old one. */
  setEphemeralTransforms(transforms: Partial<EphemeralTransforms>): void;
  clearEphemeralTransforms(): void;
}

export const { slice: editingSlice, store: editingStore } = defineStoreSlice<EditingState>("editing", (set) => ({
  noteSelection: EMPTY_NOTE_SELECTION,
  ephemeralTransforms: NO_TRANSFORMS,
  setNoteSelection: (noteSelection) => set({ noteSelection }),
  clearSelection: () => set({ noteSelection: EMPTY_NOTE_SELECTION }),
  setEphemeralTransforms: ({ notes, velocities }) =>
    set(({ ephemeralTransforms: held }) => ({
      ephemeralTransforms: {
        notes: notes ? new Map([...held.notes, ...notes]) : held.notes,
        velocities: velocities ? new Map([...held.velocities, ...velocities]) : held.velocities,
      },
    })),
  clearEphemeralTransforms: () => set({ ephemeralTransforms: NO_TRANSFORMS }),
}));
