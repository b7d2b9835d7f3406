import { createRegistry } from "./registry.ts";
import {
  bindingTo,
  createSliceStore,
  type RootStore,
  type SliceStore,
  type StoreBinding,
  type StoreChange,
} from "./sliceStore.ts";

export interface StoreSliceDefinition<State extends object> {
  readonly name: string;
  /** The slice's first state and its actions. */
  create(set: (change: StoreChange<State>) => void, get: () => State): State;
  /** Whoever binds several slices connects them later, when all are there. */
  bind(store: RootStore<State>, connectWhenReady?: (connect: () => void) => void): () => void;
  /** For a store of its own that begins with this state. */
  seed(state: State): { definition: StoreSliceDefinition<State>; state: State };
}

interface SliceOptions {
  /** Runs whenever the slice has been bound. What it answers runs when the slice is unbound. */
  connect?: () => (() => void) | undefined;
}

interface SliceBinding<State> extends StoreBinding<State> {
  disconnect?: () => void;
}

/** For each slice that there is: takes it off the store, and answers the operation that puts it back. */
export const suspendableSlices = createRegistry<() => () => void>();

/**
 * A part of the page's state, with the actions that change it. Nobody can read it until the root store has bound it.
 *
 *     const { slice: zoomSlice, store: zoomStore } = defineStoreSlice("zoom", (set) => ({
 *       zoom: 1,
 *       setZoom: (zoom: number) => set({ zoom }),
 *     }));
 */
export function defineStoreSlice<State extends object>(
  name: string,
  createState: StoreSliceDefinition<State>["create"],
  { connect }: SliceOptions = {},
): { slice: StoreSliceDefinition<State>; store: SliceStore<State> } {
  let keys: string[] | null = null;
  let binding: SliceBinding<State> | null = null;

  function unbind(bound: SliceBinding<State>): void {
    if (binding !== bound) return;
    binding = null;
    bound.disconnect?.();
  }

  const slice: StoreSliceDefinition<State> = {
    name,
    create(set, get) {
      const state = createState(set, get);
      keys = Object.keys(state);
      return state;
    },
    bind(store, connectWhenReady = (connectNow) => connectNow()) {
      if (binding) throw new Error(`Slice "${name}" is already bound`);
      if (!keys) throw new Error(`Slice "${name}" was bound before it was created`);
      const bound: SliceBinding<State> = bindingTo(store, keys);
      binding = bound;
      connectWhenReady(() => {
        if (binding !== bound) return;
        try {
          bound.disconnect = connect?.();
        } catch (error) {
          unbind(bound);
          throw error;
        }
      });
      return () => unbind(bound);
    },
    seed: (state) => ({ definition: slice, state }),
  };

  suspendableSlices.add(() => {
    const suspended = binding;
    if (!suspended) return () => {};
    unbind(suspended);
    return () => {
      if (!binding) slice.bind(suspended.store);
    };
  });

  const store = createSliceStore<State>(() => {
    if (!binding) throw new Error(`Slice "${name}" is not bound. page/agentStore binds every slice.`);
    return binding;
  });
  return { slice, store };
}
