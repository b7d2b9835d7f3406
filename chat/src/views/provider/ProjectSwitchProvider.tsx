/*
 * Holds one project switch per chat session registry and shares it with the views below through a
 * context. A view calls `requestProjectSwitch`; while the switch's state holds a request, the
 * provider renders the dialog, whose buttons go back to the same switch. The navigation hook
 * builds on that request function, so it too works only inside the provider.
 */
import type { NavigateToProject } from "@corvane/page/project/catalog";
import { sessionStore } from "@corvane/page/session";
import { createContext, type ReactNode, useContext, useEffect, useMemo } from "react";
import { useStore } from "zustand";
import { useChatSessionRegistry } from "../../state/ChatRuntimeProvider.tsx";
import { useChatStreamCapacity } from "../../state/useChatStreamCapacity.ts";
import { GenerationCancelDialog } from "./GenerationCancelDialog.tsx";
import { createProjectNavigation, createProjectSwitch, type RequestProjectSwitch } from "./projectSwitch.ts";

const ProjectSwitchContext = createContext<{ readonly requestProjectSwitch: RequestProjectSwitch } | null>(null);

/** Asks the user before a project is left in which the agent still works. */
export function ProjectSwitchProvider({ children }: { children?: ReactNode }) {
  const registry = useChatSessionRegistry();
  const projectSwitch = useMemo(() => createProjectSwitch(registry), [registry]);
  // `close` is returned as the effect's cleanup, so it runs on unmount and when a new registry
  // replaces the switch.
  useEffect(() => projectSwitch.close, [projectSwitch]);
  const { request, isSwitching } = useStore(projectSwitch.state);
  const { activeGenerationsForProject } = useChatStreamCapacity();
  const projectId = sessionStore.use.projectId();
  // The children stay mounted while the dialog is open. The count is that of the session's current
  // project, whereas the name is that of the target.
  return (
    <ProjectSwitchContext value={projectSwitch}>
      {children}
      {request && (
        <GenerationCancelDialog
          generationCount={activeGenerationsForProject(projectId).length}
          targetProjectName={request.targetProjectName}
          isSwitching={isSwitching}
          onStay={projectSwitch.stay}
          onSwitch={projectSwitch.switchAnyway}
        />
      )}
    </ProjectSwitchContext>
  );
}

export function useProjectSwitch(): { readonly requestProjectSwitch: RequestProjectSwitch } {
  const projectSwitch = useContext(ProjectSwitchContext);
  if (!projectSwitch) throw new Error("useProjectSwitch must be used within ProjectSwitchProvider");
  return projectSwitch;
}

export function useProjectNavigation(): { readonly navigateToProject: NavigateToProject } {
  const registry = useChatSessionRegistry();
  const { requestProjectSwitch } = useProjectSwitch();
  // Memoized so that callers can list the result as a dependency without their effects running on
  // every render.
  return useMemo(
    () => ({ navigateToProject: createProjectNavigation(registry, requestProjectSwitch) }),
    [registry, requestProjectSwitch],
  );
}
