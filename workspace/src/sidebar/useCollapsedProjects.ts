import { useUserSetting, useUserSettingsActions } from "@corvane/page/settings";
import { useEffect, useEffectEvent, useRef } from "react";

export interface CollapsedProjects {
  readonly collapsedIds: readonly string[];
  readonly toggle: (projectId: string) => void;
}

interface CollapsedProjectsInput {
  readonly openProjectId: string;
  readonly projects: readonly { readonly id: string }[];
  /** For the user who is signed in. */
  readonly areProjectsLoaded: boolean;
}

/** Opening a project unfolds it. Once the user has folded it by hand, it stays so until another one is opened. */
export function useCollapsedProjects(input: CollapsedProjectsInput): CollapsedProjects {
  const { openProjectId, projects, areProjectsLoaded } = input;
  const collapsedIds = useUserSetting("sidebar_collapsed_project_ids");
  const { updateUserSettings } = useUserSettingsActions();
  const foldedByHand = useRef<string | null>(null);

  function save(ids: readonly string[]): void {
    const known = areProjectsLoaded ? ids.filter((id) => projects.some((project) => project.id === id)) : [...ids];
    updateUserSettings({ sidebar_collapsed_project_ids: known });
  }
  const without = (projectId: string) => collapsedIds.filter((id) => id !== projectId);

  const unfoldOpenProject = useEffectEvent(() => {
    if (foldedByHand.current !== openProjectId) foldedByHand.current = null;
    if (openProjectId && !foldedByHand.current && collapsedIds.includes(openProjectId)) save(without(openProjectId));
  });
  // A list that has only now been read may have it folded.
  useEffect(() => unfoldOpenProject(), [openProjectId, collapsedIds]);

  return {
    collapsedIds,
    toggle(projectId) {
      const isCollapsed = collapsedIds.includes(projectId);
      if (projectId === openProjectId) foldedByHand.current = isCollapsed ? null : projectId;
      save(isCollapsed ? without(projectId) : [...collapsedIds, projectId]);
    },
  };
}
