import { useSyncExternalStore } from "react";
import { useStore } from "zustand";
import { useShallow } from "zustand/react/shallow";

export type StoreChange<State> = Partial<State> | ((state: State) => Partial<State>);

/** The page's one store, as a slice of it sees it. */
export interface RootStore<State> {
  getState(): State;
  getInitialState(): State;
  subscribe(listener: (state: State, previous: State) => void): () => void;
  /** Merges the change into the state. */
  setState(change: StoreChange<State>): void;
}

/** A hook for views, and for everybody else the store itself. */
export interface SliceStore<State> extends RootStore<State> {
  /** All members of the slice. What changes elsewhere in the store renders nobody who asks for them. */
  (): State;
  <Selected>(selector: (state: State) => Selected): Selected;
  /** A hook for each member: `sessionStore.use.projectId()`. */
  readonly use: MemberHooks<State>;
}

type MemberHooks<State> = { readonly [Key in keyof State]: () => State[Key] };

export interface StoreBinding<State> {
  readonly store: RootStore<State>;
  /** The same for views, which hear only of the slice's own members. */
  readonly viewed: Omit<RootStore<State>, "setState">;
  readonly use: MemberHooks<State>;
}

export function bindingTo<State extends object>(store: RootStore<State>, keys: readonly string[]): StoreBinding<State> {
  const follow = memberChannels(store);
  const hooks = (keys as (keyof State)[]).map((key) => {
    const subscribe = follow(key);
    return [
      key,
      () =>
        useSyncExternalStore(
          subscribe,
          () => store.getState()[key],
          () => store.getInitialState()[key],
        ),
    ];
  });
  const { getState, getInitialState } = store;
  const viewed = { getState, getInitialState, subscribe: ownChanges(store, keys as (keyof State)[]) };
  return { store, viewed, use: Object.fromEntries(hooks) };
}

type Hear<State> = Parameters<RootStore<State>["subscribe"]>[0];

/** The whole page has one store, and playback changes it thirty times a second: whose slice stays as it is isn't asked. */
function ownChanges<State extends object>(store: RootStore<State>, keys: readonly (keyof State)[]) {
  const listeners = new Set<Hear<State>>();
  const join = joint(store, (state, previous) => {
    if (keys.every((key) => Object.is(state[key], previous[key]))) return;
    for (const listener of listeners) listener(state, previous);
  });
  return (listener: Hear<State>) => {
    listeners.add(listener);
    const leave = join();
    return () => {
      listeners.delete(listener);
      leave();
    };
  };
}

/** Answers how to follow one member. Who doesn't read what has changed isn't asked. */
function memberChannels<State extends object>(store: RootStore<State>) {
  const followers = new Map<keyof State, Set<() => void>>();
  const join = joint(store, (state, previous) => {
    for (const [key, listeners] of followers) {
      if (Object.is(state[key], previous[key])) continue;
      for (const listener of listeners) listener();
    }
  });
  return (key: keyof State) => (listener: () => void) => {
    const listeners = followers.get(key) ?? new Set();
    followers.set(key, listeners.add(listener));
    const leave = join();
    return () => {
      listeners.delete(listener);
      if (listeners.size === 0 && followers.get(key) === listeners) followers.delete(key);
      leave();
    };
  };
}

/** Many who follow the store as one, for as long as any of them does. */
export function joint<State>(store: RootStore<State>, hear: Hear<State>): () => () => void {
  let members = 0;
  let stop = () => {};
  return () => {
    members += 1;
    if (members === 1) stop = store.subscribe(hear);
    let isMember = true;
    return () => {
      if (!isMember) return;
      isMember = false;
      members -= 1;
      if (members === 0) stop();
    };
  };
}

/** The binding is looked up on every use: it may come late, and go again. */
export function createSliceStore<State extends object>(read: () => StoreBinding<State>): SliceStore<State> {
  const useSelected = (selector?: (state: State) => unknown) => {
    const { viewed, use } = read();
    const ownMembers = useShallow((state: State) =>
      Object.fromEntries(Object.keys(use).map((key) => [key, state[key as keyof State]])),
    );
    return useStore(viewed, selector ?? ownMembers);
  };
  const members: RootStore<State> = {
    getState: () => read().store.getState(),
    getInitialState: () => read().store.getInitialState(),
    subscribe: (listener) => read().store.subscribe(listener),
    setState: (change) => read().store.setState(change),
  };
  const accessor = Object.assign(useSelected, members);
  return Object.defineProperty(accessor, "use", { get: () => read().use }) as unknown as SliceStore<State>;
}
