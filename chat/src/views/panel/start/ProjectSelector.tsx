/*
 * Shows the open project on a menu button and lets the user move to another one or make a new one.
 * Both ways end in openProject; the second first asks for a name, creates the project and reloads
 * the list. The button and the list read shared stores, so they follow changes made elsewhere.
 */
import { attemptOrTell } from "@corvane/page/log";
import { newProjectNameHost, type ProjectItem, projectStore } from "@corvane/page/project/catalog";
import { sessionStore } from "@corvane/page/session";
import {
  Icon,
  MENU_ITEM_ICON_CLASS,
  MENU_SECTION_LABEL_CLASS,
  MENU_SEPARATOR_CLASS,
  MENU_TRAILING_ICON_CLASS,
  menuItemClassName,
  usePlatformAdapter,
} from "@corvane/page/ui";
import { useEffect } from "react";
import { AnchoredMenu } from "../../composer/AnchoredMenu.tsx";
import { useOpenProject } from "./useOpenProject.ts";

/** Where the conversation will take place. */
export function ProjectSelector({ disabled }: { readonly disabled: boolean }) {
  const openId = sessionStore.use.projectId();
  const openName = sessionStore.use.projectName();
  const { notify } = usePlatformAdapter();
  const openProject = useOpenProject();

  async function createProject() {
    const answer = await newProjectNameHost.read().request({});
    // Any other answer ends here, before anything has been created.
    if (answer.action !== "create" && answer.action !== "skip") return;
    // Skipping and a blank name both give undefined, so createProject never receives an empty
    // string. "  Demo " becomes "Demo".
    const name = answer.action === "create" ? answer.name.trim() || undefined : undefined;
    // The order matters: the project must exist before the list is reloaded and before it can be
    // opened. A failure in one step skips those after it.
    await attemptOrTell(notify, "The project couldn’t be created.", async () => {
      const project = await projectStore.getState().createProject(name);
      await projectStore.getState().loadProjects();
      await openProject(project);
    });
  }

  // Falls back to "New project" when no project is open, and also when the open one has an empty
  // name.
  const shownName = (openId && openName) || "New project";
  return (
    <AnchoredMenu
      label="Select project"
      description={shownName}
      menuLabel="Project"
      side="below"
      className="btn quiet start-project"
      disabled={disabled}
      face={
        <>
          <Icon name="folder" size={14} />
          <span className="cut">{shownName}</span>
          <Icon name="chevron-down" size={12} />
        </>
      }
    >
      {(close) => (
        <>
          <button
            type="button"
            role="menuitem"
            tabIndex={-1}
            className={menuItemClassName()}
            onClick={() => {
              // The menu closes first, so it isn't left open while the name is being asked for.
              close();
              void createProject();
            }}
          >
            <Icon name="plus" size={14} className={MENU_ITEM_ICON_CLASS} />
            New project
          </button>
          <ProjectItems
            openId={openId}
            onChoose={(project) => {
              close();
              void openProject(project);
            }}
          />
        </>
      )}
    </AnchoredMenu>
  );
}

interface ProjectItemsProps {
  /**
   * When null or empty, no item matches and none is checked.
   */
  readonly openId: string | null;
  readonly onChoose: (project: ProjectItem) => void;
}

function ProjectItems({ openId, onChoose }: ProjectItemsProps) {
  // The list held so far is shown at once and replaced when the load below is done. The "void"
  // there makes the effect return undefined, as React would take a returned promise for a cleanup
  // function.
  const projects = projectStore.use.projects();
  // Another device may have published one since.
  useEffect(() => void projectStore.getState().loadProjects(), []);
  // Leaves out the separator and the heading too, so that "New project" stands alone.
  if (projects.length === 0) return null;
  return (
    <>
      <hr className={MENU_SEPARATOR_CLASS} />
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset has no place in a menu. */}
      <div role="group" aria-label="Projects" className="start-projects scroll">
        <div className={MENU_SECTION_LABEL_CLASS}>Projects</div>
        {projects.map((project) => (
          <button
            key={project.id}
            type="button"
            role="menuitemradio"
            aria-checked={project.id === openId}
            tabIndex={-1}
            className={menuItemClassName()}
            onClick={() => onChoose(project)}
          >
            <Icon name="folder" size={14} className={MENU_ITEM_ICON_CLASS} />
            <span className="cut">{project.name}</span>
            {project.id === openId && <Icon name="check" size={14} className={MENU_TRAILING_ICON_CLASS} />}
          </button>
        ))}
      </div>
    </>
  );
}
