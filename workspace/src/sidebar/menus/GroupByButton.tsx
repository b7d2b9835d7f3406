/*
 * Shows a button whose menu switches the sidebar's grouping between projects and recency. The
 * grouping itself is kept by useSidebarGroupBy; only the menu's place is state here.
 */
import {
  Icon,
  IconButton,
  MENU_SECTION_LABEL_CLASS,
  MENU_TRAILING_ICON_CLASS,
  menuItemClassName,
} from "@corvane/page/ui";
import { useState } from "react";
import { useSidebarGroupBy } from "../useSidebarGroupBy.ts";
import { anchorBelow, type MenuAnchor, SidebarMenu } from "./SidebarMenu.tsx";

/**
 * The ids are the very values that setGroupBy takes; "as const" keeps them literal types instead
 * of plain strings.
 */
const GROUPINGS = [
  { id: "project", label: "Project" },
  { id: "recency", label: "Recency" },
] as const;

export function GroupByButton() {
  const { groupBy, setGroupBy } = useSidebarGroupBy();
  // Serves as the open state as well: null means closed. The anchor carries the button along, so
  // the menu can tell a press on it from one outside, and the button's own click does the closing.
  const [anchor, setAnchor] = useState<MenuAnchor | null>(null);
  const close = () => setAnchor(null);
  return (
    <>
      <IconButton
        icon="list-filter"
        size="row"
        label="Group by"
        aria-haspopup="menu"
        aria-expanded={anchor !== null}
        data-testid="studio-sidebar-group-by"
        onClick={({ currentTarget }) => setAnchor(anchor ? null : anchorBelow(currentTarget))}
      />
      {anchor && (
        <SidebarMenu label="Group by" anchor={anchor} onClose={close}>
          <div className={MENU_SECTION_LABEL_CLASS}>Group by</div>
          {GROUPINGS.map(({ id, label }) => (
            <button
              key={id}
              type="button"
              role="menuitemradio"
              aria-checked={id === groupBy}
              tabIndex={-1}
              className={menuItemClassName()}
              onClick={() => {
                setGroupBy(id);
                close();
              }}
            >
              <span className="cut grow">{label}</span>
              {id === groupBy && <Icon name="check" size={14} className={MENU_TRAILING_ICON_CLASS} />}
            </button>
          ))}
        </SidebarMenu>
      )}
    </>
  );
}
