import { createStore } from "zustand/vanilla";
import { bindingTo, createSliceStore, type SliceStore } from "./sliceStore.ts";
import type { StoreSliceDefinition } from "./storeSlice.ts";

// biome-ignore lint/suspicious/noExplicitAny: slices of any state make up one store
type AnySlice = StoreSliceDefinition<any>;

type StateOf<Slices extends readonly AnySlice[]> = Slices extends readonly [
  StoreSliceDefinition<infer State>,
  ...infer Others extends readonly AnySlice[],
]
  ? State & StateOf<Others>
  : object;

interface ComposedStore<State> {
  api: SliceStore<State>;
  /** Answers the operation that unbinds all of them. */
  bind(): () => void;
}

/** The one store that all slices are part of. */
export function composeStoreSlices<const Slices extends readonly AnySlice[]>(
  ...slices: Slices
): ComposedStore<StateOf<Slices>> {
  const store = createStore<StateOf<Slices>>()((set, get) => {
    const state = {};
    for (const slice of slices) {
      const own = slice.create(set, get);
      const taken = Object.keys(own).find((key) => Object.hasOwn(state, key));
      if (taken) throw new Error(`Slice "${slice.name}" has "${taken}", which another slice has too`);
      Object.assign(state, own);
    }
    return state as StateOf<Slices>;
  });
  const binding = bindingTo<StateOf<Slices>>(store, Object.keys(store.getInitialState()));
  return { api: createSliceStore(() => binding), bind: () => bindAll(slices, store) };
}

/** What a slice does when it connects may need any other slice. When one of them fails, none stays bound. */
function bindAll(slices: readonly AnySlice[], store: Parameters<AnySlice["bind"]>[0]): () => void {
  const connects: (() => void)[] = [];
  const unbinds: (() => void)[] = [];
  const unbindAll = () => {
    for (const unbind of unbinds.splice(0).reverse()) unbind();
  };
  try {
    for (const slice of slices) unbinds.push(slice.bind(store, (connect) => connects.push(connect)));
    for (const connect of connects) connect();
  } catch (error) {
    unbindAll();
    throw error;
  }
  return unbindAll;
}
