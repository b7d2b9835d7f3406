/*
 * Shows a button that opens two lists side by side: the groups of a track's parameters, and the
 * entries of the group that is active. Hovering, focusing or clicking a group makes it active, and
 * the second list follows. Picking an entry closes the menu and hands its key to `onSelect`; the
 * selection itself belongs to the parent and comes back through the props. The component keeps
 * only whether it is open, the active group and the position, which is worked out from the
 * trigger's box when the menu opens.
 */
import {
  focusCheckedOrFirstMenuItem,
  handleMenuKeyNavigation,
  Icon,
  MENU_ITEM_ICON_CLASS,
  MENU_PANEL_CLASS,
  MENU_SECTION_LABEL_CLASS,
  MENU_SHORTCUT_CLASS,
  MENU_TRAILING_ICON_CLASS,
  menuItemClassName,
  ThemedPortal,
  useDismissOnOutsidePress,
  useReturnFocus,
} from "@corvane/page/ui";
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from "react";
import type { AutomationTargetOption } from "../targets/listAutomationTargets.ts";
import { ENTRY_LIST_WIDTH, GROUP_LIST_WIDTH, placeAutomationMenu } from "./automationMenuPlacement.ts";
import "./menu.css";

interface AddAutomationMenuProps {
  /** What the button says while nothing is selected. */
  readonly label: string;
  /**
   * Their order is also that of the groups and entries. Keys have to be unique across all groups,
   * since the selected one is looked up among all options.
   */
  readonly options: readonly AutomationTargetOption[];
  /** What the lane moves now. */
  readonly selectedKey?: string;
  /** What has a lane already. */
  readonly usedKeys: ReadonlySet<string>;
  /**
   * Changes only how the button looks and is named; what a pick leads to is up to `onSelect`.
   */
  readonly mode?: "retarget" | "add";
  readonly onSelect: (key: string) => void;
}

/** Lets the user pick one of a track's parameters, for a new lane or for one that is there. */
export function AddAutomationMenu(props: AddAutomationMenuProps) {
  const { label, options, selectedKey, usedKeys, mode = "retarget", onSelect } = props;
  const [isOpen, setOpen] = useState(false);
  const [activeGroup, setActiveGroup] = useState<string | null>(null);
  const [position, setPosition] = useState({ left: 10, top: 10 });
  const triggerRef = useRef<HTMLButtonElement>(null);
  const flyoutRef = useRef<HTMLDivElement>(null);
  const groupListRef = useRef<HTMLDivElement>(null);
  const entryListRef = useRef<HTMLDivElement>(null);

  const groups = Map.groupBy(options, ({ group }) => group);
  // A key that is not among the options counts as no selection, and the button falls back to
  // `label`.
  const selected = options.find(({ key }) => key === selectedKey);
  const text = selected ? `${selected.group} · ${selected.label}` : label;
  // Empty when the active group has gone from the options while the menu was open.
  const entries = (activeGroup !== null && groups.get(activeGroup)) || [];

  const close = () => setOpen(false);
  // The trigger is listed too because its own click closes the menu: if the press had closed it
  // already, `toggle` would open it again.
  useDismissOnOutsidePress(isOpen, close, [triggerRef, flyoutRef]);
  useReturnFocus(isOpen, flyoutRef);

  // Counts the longest list of all, not the active one, so that the menu stays in place while the
  // user goes through the groups. Three groups with 2, 9 and 4 entries give 9.
  const rowCount = Math.max(groups.size, ...Array.from(groups.values(), (group) => group.length));
  // A layout effect runs before the browser paints, so the menu isn't seen at its earlier position
  // first.
  useLayoutEffect(() => {
    if (!isOpen) return;
    const trigger = triggerRef.current!.getBoundingClientRect();
    const viewport = { width: window.innerWidth, height: window.innerHeight };
    setPosition(placeAutomationMenu({ trigger, rowCount, viewport }));
  }, [isOpen, rowCount]);
  // Finds the group by the `aria-expanded` that its button carries, so that attribute has to stay
  // in step with `activeGroup`.
  const focusActiveGroup = () =>
    groupListRef.current?.querySelector<HTMLElement>("[aria-expanded=true]")?.focus({ preventScroll: true });
  // Brings the focus into the menu on opening, so that the keys work at once. It leaves out
  // `activeGroup`, as a later change of group comes from the pointer or from the focus itself.
  useLayoutEffect(() => {
    if (isOpen) focusActiveGroup();
  }, [isOpen]);

  /** In each list the keys go up and down; this one leads to the other. */
  const withKeyTo = (key: string, goToOther: () => void) => (event: KeyboardEvent<HTMLElement>) => {
    if (event.key !== key) return void handleMenuKeyNavigation(event);
    event.preventDefault();
    // React passes events on to a portal's parents in the component tree, so the arrow would
    // otherwise reach key handlers around the trigger.
    event.stopPropagation();
    goToOther();
  };
  const enterGroup = () => focusCheckedOrFirstMenuItem(entryListRef.current);

  function toggle() {
    // Each opening starts at the selected entry's group, or else at the first, whatever was looked
    // at before. Without options it is null, and the second list isn't rendered.
    if (!isOpen) setActiveGroup(selected?.group ?? options[0]?.group ?? null);
    setOpen(!isOpen);
  }

  const isAdding = mode === "add";
  return (
    <>
      <button
        ref={triggerRef}
        type="button"
        className="pick automation-trigger"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        aria-label={isAdding ? "Add automation" : "Automation target"}
        title={isAdding ? undefined : text}
        data-testid={isAdding ? "automation-add-target" : "automation-lane-target"}
        onClick={toggle}
      >
        {isAdding && <Icon name="plus" size={14} />}
        {isAdding || !selected ? (
          <span className="cut">{text}</span>
        ) : (
          <span className="cut">
            <span className="group">{selected.group} ·</span> {selected.label}
          </span>
        )}
        {!isAdding && <Icon name="chevron-down" size={12} />}
      </button>
      {isOpen && (
        <ThemedPortal>
          {/* biome-ignore lint/a11y/useSemanticElements: a fieldset belongs into a form. */}
          {/* biome-ignore lint/a11y/useKeyWithClickEvents: it only keeps clicks from the track below. */}
          <div
            ref={flyoutRef}
            className="popup automation-flyout"
            role="group"
            aria-label="Automation target"
            style={position}
            onClick={(event) => event.stopPropagation()}
          >
            <div
              ref={groupListRef}
              role="menu"
              aria-label="Automation target"
              className={MENU_PANEL_CLASS}
              style={{ width: GROUP_LIST_WIDTH }}
              onKeyDown={withKeyTo("ArrowRight", enterGroup)}
              tabIndex={-1}
            >
              <div className={MENU_SECTION_LABEL_CLASS}>Automation</div>
              {Array.from(groups, ([group, members]) => {
                // Shared by pointer and focus, so that the arrow keys switch the second list just
                // as hovering does.
                const activate = () => setActiveGroup(group);
                // Marks a group from outside, so that lanes can be found without opening each one.
                const isUsed = members.some(({ key }) => key === selectedKey || usedKeys.has(key));
                return (
                  <button
                    key={group}
                    type="button"
                    role="menuitem"
                    aria-haspopup="menu"
                    aria-expanded={group === activeGroup}
                    className={menuItemClassName({ active: group === activeGroup })}
                    onPointerEnter={activate}
                    onFocus={activate}
                    onClick={({ detail }) => {
                      // This update is not rendered yet when `enterGroup` runs below. Enter still
                      // lands in the right list, because the focus on this button has made its
                      // group active before.
                      activate();
                      // No pointer has clicked: it was Enter.
                      if (detail === 0) enterGroup();
                    }}
                  >
                    {group}
                    {isUsed && <i className="used" />}
                    <Icon name="chevron-right" size={12} className={MENU_TRAILING_ICON_CLASS} />
                  </button>
                );
              })}
            </div>
            {activeGroup !== null && (
              <div
                ref={entryListRef}
                role="menu"
                aria-label={activeGroup}
                className={MENU_PANEL_CLASS}
                style={{ width: ENTRY_LIST_WIDTH }}
                onKeyDown={withKeyTo("ArrowLeft", focusActiveGroup)}
                tabIndex={-1}
              >
                <div className={MENU_SECTION_LABEL_CLASS}>{activeGroup}</div>
                {entries.map(({ key, label: name }) => {
                  const isSelected = key === selectedKey;
                  // The selected key may be among the used ones as well; then it gets the check
                  // mark alone. Other used entries are marked but can still be picked. `||
                  // undefined` leaves the attribute off instead of writing "false".
                  const isUsed = !isSelected && usedKeys.has(key);
                  return (
                    <button
                      key={key}
                      type="button"
                      role="menuitemradio"
                      aria-checked={isSelected}
                      data-in-use={isUsed || undefined}
                      className={menuItemClassName()}
                      onClick={() => {
                        // A click inside the flyout is no outside press, so the menu has to be
                        // closed here.
                        close();
                        onSelect(key);
                      }}
                    >
                      {name}
                      {isUsed && <span className={MENU_SHORTCUT_CLASS}>In use</span>}
                      {isSelected && (
                        <Icon
                          name="check"
                          size={14}
                          className={`${MENU_ITEM_ICON_CLASS} ${MENU_TRAILING_ICON_CLASS}`}
                        />
                      )}
                    </button>
                  );
                })}
              </div>
            )}
          </div>
        </ThemedPortal>
      )}
    </>
  );
}
