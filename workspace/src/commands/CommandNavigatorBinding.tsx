import type { NavigateToProject } from "@corvane/page/project/catalog";
import { useEffect } from "react";
import { bindProjectNavigation } from "./projectNavigation.ts";

/** While it stands, there is a workspace, and shortcuts work. It shows nothing. */
export function CommandNavigatorBinding({ navigate }: { navigate: NavigateToProject }): null {
  useEffect(() => bindProjectNavigation(navigate), [navigate]);
  return null;
}
