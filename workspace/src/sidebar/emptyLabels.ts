// What the sidebar says where it has nothing to list.

interface ListState {
  /** The first load of the projects runs. */
  readonly isLoading: boolean;
  readonly isSearching: boolean;
  readonly hasProjects: boolean;
  readonly hasCards: boolean;
}

export function emptyProjectsLabel(state: ListState): string | null {
  if (!state.hasProjects) return noProjectsLabel(state);
  return state.isSearching && !state.hasCards ? "No matching projects" : null;
}

/** In place of chats that the hosted service has. */
export const awaitedChatsLabel = (isOffline: boolean): string =>
  isOffline ? "Chats come once you are online" : "Loading chats…";

interface RecencyState extends ListState {
  readonly areChatsLoaded: boolean;
  readonly isOffline: boolean;
}

export function emptyRecencyLabel(state: RecencyState): string | null {
  if (!state.hasProjects) return noProjectsLabel(state);
  if (state.hasCards) return null;
  if (state.isSearching) return "No matching agents";
  return state.areChatsLoaded ? "No agents yet" : awaitedChatsLabel(state.isOffline);
}

const noProjectsLabel = ({ isLoading }: ListState) => (isLoading ? "Loading projects…" : "No projects yet");
