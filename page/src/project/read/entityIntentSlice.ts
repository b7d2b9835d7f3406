import { defineStoreSlice } from "../../store/storeSlice.ts";

type IntentEntityKind = "track" | "clip";

interface EntityIntentState {
  entityIntentGenerations: ReadonlyMap<string, number>;
  /** Announces an edit of the entity, and answers the number by which it is known. */
  beginEntityIntent(kind: IntentEntityKind, id: string): number;
  /** False once a later edit of the same entity has begun. */
  isEntityIntentCurrent(kind: IntentEntityKind, id: string, generation: number): boolean;
}

export const { slice: entityIntentSlice, store: entityIntentStore } = defineStoreSlice<EntityIntentState>(
  "entityIntent",
  (set, get) => ({
    entityIntentGenerations: new Map(),
    beginEntityIntent(kind, id) {
      const { entityIntentGenerations } = get();
      const generation = (entityIntentGenerations.get(keyOf(kind, id)) ?? 0) + 1;
      set({ entityIntentGenerations: new Map([...entityIntentGenerations, [keyOf(kind, id), generation]]) });
      return generation;
    },
    isEntityIntentCurrent: (kind, id, generation) => get().entityIntentGenerations.get(keyOf(kind, id)) === generation,
  }),
);

const keyOf = (kind: IntentEntityKind, id: string): string => `${kind}:${id}`;
