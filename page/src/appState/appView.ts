import type { AudioGeneration } from "@corvane/project-ops";
import { createEventChannel } from "../store/eventChannel.ts";
import { joint, type RootStore } from "../store/sliceStore.ts";
import { currentAudioGeneration } from "./audioProjection.ts";
import { type AppState, appStorePort } from "./ports.ts";
import { getProjectReplica, subscribeProjectReplica } from "./projectReplica.ts";
import type { ProjectReplicaState } from "./projectView.ts";

/** The page's state and the open project in one: what editors read. */
export type AppView = AppState &
  Omit<ProjectReplicaState, "session"> & {
    readonly audioGeneration: AudioGeneration;
  };

interface BuiltView {
  readonly appState: AppState;
  readonly replica: ProjectReplicaState;
  readonly view: AppView;
}

let latest: BuiltView | null = null;

/** The same object for as long as nothing in it has changed. */
export function getAppView(): AppView {
  const appState = appStorePort.read().getState();
  const replica = getProjectReplica();
  const audioGeneration = currentAudioGeneration();
  if (latest?.replica !== replica || latest.view.audioGeneration !== audioGeneration) latest = null;
  if (latest && latest.appState !== appState && looksAlike(appState, latest.appState)) latest = { ...latest, appState };
  if (latest?.appState !== appState) {
    const { session, ...project } = replica;
    latest = { appState, replica, view: { ...appState, ...project, audioGeneration } };
  }
  return latest.view;
}

type ViewMember = {
  [Key in keyof AppState]: AppState[Key] extends (...args: never[]) => unknown ? never : Key;
}[keyof AppState];

/** All that views hold of the page's state. */
const VIEW_MEMBERS = Object.keys({
  activeClipId: true,
  activeCompositionSettings: true,
  arrangementClipboard: true,
  arrangementCursor: true,
  bootstrapStatus: true,
  catalog: true,
  clipOpenWithTrack: true,
  compositionDefaults: true,
  compositionSettingsByProject: true,
  editorTarget: true,
  pickedClipIds: true,
  projectId: true,
  projectLoading: true,
  projectName: true,
  projects: true,
  selectedTrackIds: true,
  trackId: true,
  trackSelectionAnchorId: true,
  trackToPlay: true,
} satisfies Record<ViewMember, true>) as ViewMember[];

let compared: { readonly state: AppState; readonly previous: AppState; readonly isAlike: boolean } | null = null;

/**
 * Playback and a zoom change the page's state in every frame, and hundreds of listeners would look for what is new in their
 * view. All of them ask for the same two states.
 */
function looksAlike(state: AppState, previous: AppState): boolean {
  if (compared?.state !== state || compared.previous !== previous) {
    compared = { state, previous, isAlike: VIEW_MEMBERS.every((name) => state[name] === previous[name]) };
  }
  return compared.isAlike;
}

export const readAppView = getAppView;

let openBatches = 0;
const heldBack = new Set<() => void>();

/** Who follows the app view hears of all the changes in it once, when the outermost batch has ended. */
export function batchAppViewUpdates<Result>(update: () => Result): Result {
  openBatches += 1;
  try {
    return update();
  } finally {
    openBatches -= 1;
    if (openBatches === 0) deliver();
  }
}

/** For whoever reads the view when something else has changed: within a batch, it is only half of what it will be. */
export function afterAppViewUpdates(run: () => void): void {
  if (openBatches > 0) heldBack.add(run);
  else run();
}

function deliver(): void {
  for (const notify of heldBack) {
    heldBack.delete(notify);
    notify();
  }
}

interface Audience {
  readonly members: Set<() => void>;
  readonly join: () => () => void;
}

const audiences = new WeakMap<RootStore<AppState>, Audience>();

/** All who follow the view hear of the page's state through one listener: playback changes it thirty times a second. */
function audienceOf(store: RootStore<AppState>): Audience {
  const known = audiences.get(store);
  if (known) return known;
  const members = new Set<() => void>();
  const join = joint(store, (state, previous) => {
    if (looksAlike(state, previous)) return;
    for (const hear of members) hear();
  });
  const audience = { members, join };
  audiences.set(store, audience);
  return audience;
}

export function subscribeAppViewChanges(listener: () => void): () => void {
  // A channel for each: a listener that fails is reported, and keeps no other from hearing.
  const channel = createEventChannel("appView");
  channel.on(listener);
  const notify = () => channel.emit();
  const hear = () => afterAppViewUpdates(notify);
  const { members, join } = audienceOf(appStorePort.read());
  members.add(hear);
  const unsubscribes = [join(), subscribeProjectReplica(hear)];
  return () => {
    members.delete(hear);
    for (const unsubscribe of unsubscribes) unsubscribe();
    heldBack.delete(notify);
  };
}

export const subscribeAppView = (listener: (view: AppView) => void): (() => void) =>
  subscribeAppViewChanges(() => listener(getAppView()));
