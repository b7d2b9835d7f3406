/*
 * Binds two sources of commands for as long as the component is mounted: the keyboard, and the
 * desktop's main menu where there is one. Keys are matched against the registry in a scope that is
 * read from the navigation, the shell and the view, while menu events arrive by id and are
 * dispatched directly. Each binding answers a function that ends it, and unmounting calls them
 * all.
 */
import {
  appMenuEdge,
  appMenuEvents,
  type CommandContext,
  createEdgeClient,
  isCommandId,
  subscribeEdgeEvent,
} from "@corvane/agent";
import { getAppView, shellStore } from "@corvane/page/appState";
import { desktopBridge } from "@corvane/page/desktop";
import { bindKeyboardCommandContext, dispatchCommand, type KeyboardScope } from "@corvane/page/keyboard";
import type { PlatformAdapter } from "@corvane/page/session";
import { usePlatformAdapter } from "@corvane/page/ui";
import { useEffect, useRef } from "react";
import { commandRegistry } from "./commandRegistry.ts";
import { editorForKeys } from "./editorForKeys.ts";
import { isFlagEnabled } from "./isFlagEnabled.ts";
import { publishMenuState } from "./menuState.ts";
import { navigateToProject, projectNavigation } from "./projectNavigation.ts";

/** Lets keys and the main menu run commands. It shows nothing. */
export function CommandListener(): null {
  const adapter = useRef(usePlatformAdapter());
  // The effect below runs once, so it reads the adapter through this ref, which each render
  // renews; otherwise it would keep notifying through the first one.
  adapter.current = usePlatformAdapter();
  useEffect(() => {
    const stops = [listenToKeys(adapter), ...followMenu()];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
  return null;
}

/**
 * Commands speak of four tones, the adapter of three levels: a success is shown as plain info.
 */
const NOTICE_LEVELS = { info: "info", success: "info", warning: "warn", error: "error" } as const;

function listenToKeys(adapter: { readonly current: Pick<PlatformAdapter, "notify"> }): () => void {
  const menu = createEdgeClient(appMenuEdge, () => desktopBridge()!.appMenu.invoke);
  const notify: CommandContext["notify"] = (tone, message, action) =>
    adapter.current.notify(NOTICE_LEVELS[tone], message, action);
  return bindKeyboardCommandContext({
    bindings: commandRegistry,
    readScope,
    isFlagEnabled,
    context: {
      notify,
      async navigateToProject(projectId, projectName, then) {
        await navigateToProject(projectId, projectName, then);
      },
      async nativeEdit(action) {
        // In a browser there is no bridge to call, so the edit is skipped there without an error.
        if (hasMenu()) await menu.nativeEdit(action);
      },
    },
  });
}

function followMenu(): (() => void)[] {
  if (!hasMenu()) return [];
  const onCommand = ({ id, viaAccelerator }: { id: string; viaAccelerator: boolean }) => {
    // The menu sends a plain string, and an id that isn't a known command is dropped.
    if (isCommandId(id)) void dispatchCommand(id, viaAccelerator ? "menu-accelerator" : "menu");
  };
  return [publishMenuState(), subscribeEdgeEvent(desktopBridge()!.appMenu.on, appMenuEvents.command, onCommand)];
}

/** Outside the studio there is no main menu. */
const hasMenu = (): boolean => typeof desktopBridge()?.appMenu?.invoke === "function";

/** Null while there is no workspace to work in. */
function readScope(): KeyboardScope | null {
  // No navigation is bound until a workspace is mounted.
  if (!projectNavigation.current()) return null;
  const shell = shellStore.getState();
  const { activeDesktopPage, viewMode, workspaceFocusTarget } = shell;
  const workspace = activeDesktopPage === "workspace";
  const focusTarget = editorForKeys(workspaceFocusTarget, getAppView(), shell);
  // On the workspace page with the view mode "falling-notes", workspace is true but editors is
  // false.
  return { workspace, editors: workspace && viewMode === "workspace", focusTarget };
}
