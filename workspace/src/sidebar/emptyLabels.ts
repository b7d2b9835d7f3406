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

export function emptyRecencyLabel(state: ListState & { readonly areChatsLoaded: boolean }): string | null {
  if (!state.hasProjects) return noProjectsLabel(state);
  if (state.hasCards) return null;
  if (state.isSearching) return "No matching agents";
  return state.areChatsLoaded ? "No agents yet" : "Loading chats…";
}

const noProjectsLabel = ({ isLoading }: ListState) => (isLoading ? "Loading projects…" : "No projects yet");
