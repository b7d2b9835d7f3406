import type { NavigateToProject } from "@corvane/page/project/catalog";
import { createCurrentValue, createEventChannel } from "@corvane/page/store";

/** How the studio goes to another project. There is one only while the workspace is shown. */
export const projectNavigation = createCurrentValue<NavigateToProject>();
const changed = createEventChannel("projectNavigation");
export const onProjectNavigationChanged = changed.on;

export function bindProjectNavigation(navigate: NavigateToProject): () => void {
  const unbind = projectNavigation.bind(navigate);
  changed.emit();
  return () => {
    unbind();
    changed.emit();
  };
}

export const navigateToProject: NavigateToProject = async (...target) => {
  const navigate = projectNavigation.current();
  if (!navigate) throw new Error("Open the workspace first");
  return navigate(...target);
};
