import { attemptOrTell } from "@corvane/page/log";
import type { ProjectItem } from "@corvane/page/project/catalog";
import { usePlatformAdapter } from "@corvane/page/ui";
import { useProjectNavigation } from "../../provider/ProjectSwitchProvider.tsx";

/** Never fails: the user is told why the project couldn't be opened. */
export function useOpenProject(): (project: Pick<ProjectItem, "id" | "name">) => Promise<void> {
  const { notify } = usePlatformAdapter();
  const { navigateToProject } = useProjectNavigation();
  return ({ id, name }) => attemptOrTell(notify, "The project couldn’t be opened.", () => navigateToProject(id, name));
}
