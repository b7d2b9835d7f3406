import { createContext, type ReactNode, useContext, useEffect, useState } from "react";
import { createStore, type StoreApi } from "zustand/vanilla";
import type { ContextArea } from "../../../appState/shellSlice.ts";
import type { ContextMenuSection } from "./contextMenuItems.ts";
import { WorkspaceContextMenu } from "./WorkspaceContextMenu.tsx";

/** "workspace" is everything around the areas that have items of their own. */
export type ContextMenuArea = ContextArea | "workspace";

export interface ContextMenuRequest {
  readonly area: ContextMenuArea;
  /** The pointer, in pixels of the window. */
  readonly x: number;
  readonly y: number;
  /** What was clicked, for the area's builder. */
  readonly payload?: unknown;
}

/** Makes an area's sections for one right-click. What takes long calls `closeMenu` first. */
export type ContextMenuBuilder = (click: {
  readonly closeMenu: () => void;
  readonly payload: unknown;
}) => readonly ContextMenuSection[];

export interface ContextMenuState {
  readonly menu: ContextMenuRequest | null;
  /** Another map after each registration. */
  readonly builders: ReadonlyMap<ContextMenuArea, ContextMenuBuilder>;
}

interface WorkspaceContextMenuOperations {
  readonly openMenu: (request: ContextMenuRequest) => void;
  readonly closeMenu: () => void;
  /** Answers how to take the builder back, as long as no other has taken its place. */
  readonly registerArea: (area: ContextMenuArea, builder: ContextMenuBuilder) => () => void;
}

const ContextMenuContext = createContext<WorkspaceContextMenuOperations | null>(null);

/** The one menu of all right-clicks in the workspace. */
export function WorkspaceContextMenuProvider({ children }: { children?: ReactNode }) {
  const [{ state, operations }] = useState(createContextMenu);
  return (
    <ContextMenuContext value={operations}>
      {children}
      <WorkspaceContextMenu state={state} closeMenu={operations.closeMenu} />
    </ContextMenuContext>
  );
}

function createContextMenu(): { state: StoreApi<ContextMenuState>; operations: WorkspaceContextMenuOperations } {
  const state = createStore<ContextMenuState>(() => ({ menu: null, builders: new Map() }));
  const operations: WorkspaceContextMenuOperations = {
    openMenu: (menu) => state.setState({ menu }),
    closeMenu: () => state.setState({ menu: null }),
    registerArea(area, builder) {
      state.setState(({ builders }) => ({ builders: new Map(builders).set(area, builder) }));
      return () => {
        const builders = new Map(state.getState().builders);
        if (builders.get(area) !== builder) return;
        builders.delete(area);
        state.setState({ builders });
      };
    },
  };
  return { state, operations };
}

export function useWorkspaceContextMenu(): WorkspaceContextMenuOperations {
  const operations = useContext(ContextMenuContext);
  if (!operations) throw new Error("useWorkspaceContextMenu must be used within WorkspaceContextMenuProvider");
  return operations;
}

/** The area's items come from this builder for as long as the view is there. */
export function useContextMenuArea(area: ContextMenuArea, builder: ContextMenuBuilder): void {
  const { registerArea } = useWorkspaceContextMenu();
  useEffect(() => registerArea(area, builder), [registerArea, area, builder]);
}
