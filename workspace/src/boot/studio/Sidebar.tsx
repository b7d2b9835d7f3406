import { shellStore } from "@corvane/page/appState";
import { isGoingByTab } from "@corvane/page/keyboard";
import { Icon, IconButton } from "@corvane/page/ui";
import { useWorkspaceContextMenu, WorkspaceContextMenuProvider } from "@corvane/page/ui/menu/contextMenu";
import { useState } from "react";
import { AccountMenu } from "../../chrome/index.ts";
import { useSidebarLoading } from "../../sidebar/activity/useSidebarLoading.ts";
import { SidebarLists } from "../../sidebar/SidebarLists.tsx";
import { Wordmark } from "./Wordmark.tsx";

interface SidebarProps {
  /** Takes the place for the navigation of the page that covers the workspace; undefined while none does. */
  readonly pageSlot?: (slot: HTMLElement | null) => void;
}

export const Sidebar = (props: SidebarProps) => (
  <WorkspaceContextMenuProvider>
    <StudioSidebar {...props} />
  </WorkspaceContextMenuProvider>
);

function StudioSidebar({ pageSlot }: SidebarProps) {
  const isOpen = !shellStore.use.sidebarCollapsed() || pageSlot !== undefined;
  const { isLoading, hasLoaded } = useSidebarLoading(isOpen);
  const { openMenu } = useWorkspaceContextMenu();
  const [isSearchShown, setSearchShown] = useState(false);
  const [searchText, setSearchText] = useState("");
  return (
    <nav
      className="studio-side"
      aria-label="Studio"
      data-testid="studio-workspace"
      data-projects-loaded={hasLoaded}
      data-beside-clips="The list of chats was clicked last, and no clip or notes. Click those first. A chat is deleted with the bin in its row."
      onContextMenu={(event) => {
        // What a menu or a dialog gets comes here too, though it lies elsewhere on the page.
        const isInside = event.currentTarget.contains(event.target as Node);
        if (pageSlot || !isInside || event.defaultPrevented) return;
        event.preventDefault();
        openMenu({ area: "workspace", x: event.clientX, y: event.clientY });
      }}
    >
      <header data-desktop-caption-inset>
        <SidebarToggle />
        <Wordmark />
        <span className="grow" />
        {!pageSlot && (
          <IconButton
            icon="search"
            size="toolbar"
            label="Search"
            aria-expanded={isSearchShown}
            // What is typed goes on leaving rows out while the field is hidden: without a sign, they would seem to be lost.
            aria-pressed={searchText.trim() !== "" || undefined}
            onClick={() => setSearchShown(!isSearchShown)}
          />
        )}
      </header>
      {pageSlot && <div ref={pageSlot} className="studio-side-slot scroll" />}
      {/* It stays as it is while another page has its place. */}
      <div className="studio-side-lists" hidden={pageSlot !== undefined}>
        {isSearchShown && (
          <label className="field sidebar-search">
            <Icon name="search" size={14} />
            <input
              ref={focus}
              type="search"
              placeholder="Search"
              aria-label="Search agents"
              value={searchText}
              onChange={({ target }) => setSearchText(target.value)}
              onKeyDown={({ key }) => {
                // The first one clears what was typed.
                if (key === "Escape" && searchText === "") setSearchShown(false);
              }}
            />
          </label>
        )}
        <SidebarLists isOpen={isOpen} isLoading={isLoading} searchText={searchText} />
        <footer>
          <AccountMenu />
        </footer>
      </div>
    </nav>
  );
}

const focus = (field: HTMLElement | null) => field?.focus();

/** The open sidebar has one, and the header in its absence. The same key folds the sidebar and unfolds it again. */
export function SidebarToggle() {
  const { sidebarCollapsed, setSidebarCollapsed } = shellStore();
  const toggle = () => {
    setSidebarCollapsed(!sidebarCollapsed);
    if (isGoingByTab()) requestAnimationFrame(focusShownToggle);
  };
  return (
    <IconButton
      icon="panel-left"
      size="toolbar"
      className="sidebar-toggle"
      label={sidebarCollapsed ? "Expand sidebar" : "Collapse sidebar"}
      // Who makes room for the song goes on with what is chosen there.
      data-beside-clips=""
      onClick={toggle}
    />
  );
}

/** The folded sidebar's own stays in front of it, unseen. */
const focusShownToggle = () => [...document.querySelectorAll<HTMLElement>(".sidebar-toggle")].at(-1)?.focus();
