/*
 * Shows what floats above a page, both as still specimens that stand in the flow and as working
 * ones that open on a press. In Menus a press stores a point that opens the context menu, and
 * picks from the menus are written to one output. Dialogs builds one panel and places it in the
 * flow or in the modal, according to a single flag. Notices turns a short table into fixed markup.
 */
import { type MouseEvent, useState } from "react";
import {
  type AnchorPoint,
  Button,
  Checkbox,
  ContextMenu,
  DropdownSelect,
  Icon,
  IconButton,
  MENU_ITEM_ICON_CLASS,
  MENU_PANEL_CLASS,
  MENU_SECTION_LABEL_CLASS,
  MENU_SEPARATOR_CLASS,
  MENU_SHORTCUT_CLASS,
  MENU_TRAILING_ICON_CLASS,
  MenuButton,
  MenuSubmenuItem,
  Modal,
  ModalBackdrop,
  ModalBody,
  ModalFooter,
  ModalHeader,
  ModalPanel,
  ModalViewport,
  menuItemClassName,
} from "../../ui/index.ts";

/**
 * The first menu is put together by hand from the exported class names, so it stands open without
 * an anchor, and its plain items have no handlers. The controls below it work: their actions write
 * to `chosen`, while a grid choice goes to `grid`.
 */
export function Menus() {
  // The point of the press while the context menu is open, and null while it is closed. `onClose`
  // has to set null, or the menu would keep its anchor.
  const [anchor, setAnchor] = useState<AnchorPoint | null>(null);
  const [grid, setGrid] = useState("1/16");
  // Keeps only the latest pick. "nothing" is an ordinary string that stands there until the first
  // one.
  const [chosen, setChosen] = useState("nothing");
  // Handles both a right press and a plain click. Without `preventDefault` the browser would open
  // its own menu on the right press.
  const openMenu = (event: MouseEvent) => {
    event.preventDefault();
    // `clientX` and `clientY` count from the corner of the viewport, not of the page. The object
    // is new each time, so a second press at the same point is still a change of state.
    setAnchor({ x: event.clientX, y: event.clientY });
  };
  // In the checkbox item, `aria-checked` and the trailing check icon are written separately, so
  // unticking it means changing both.
  return (
    <div className="stack">
      <div role="menu" aria-label="Clip" className={MENU_PANEL_CLASS} style={{ width: 232 }}>
        <div className={MENU_SECTION_LABEL_CLASS}>Arrangement</div>
        <button type="button" role="menuitem" className={menuItemClassName()}>
          <Icon name="pencil" size={14} className={MENU_ITEM_ICON_CLASS} />
          Rename clip
        </button>
        <button type="button" role="menuitem" className={menuItemClassName()} data-state="hover">
          <Icon name="copy" size={14} className={MENU_ITEM_ICON_CLASS} />
          Copy clip
          <span className={MENU_SHORTCUT_CLASS}>⌘C</span>
        </button>
        <MenuSubmenuItem icon="palette" label="Change color">
          <button type="button" role="menuitem" tabIndex={-1} className={menuItemClassName()}>
            Grey
          </button>
          <button type="button" role="menuitem" tabIndex={-1} className={menuItemClassName()}>
            Red
          </button>
        </MenuSubmenuItem>
        <button type="button" role="menuitem" className={menuItemClassName()} disabled>
          <Icon name="clipboard-paste" size={14} className={MENU_ITEM_ICON_CLASS} />
          Paste clip here
          <span className={MENU_SHORTCUT_CLASS}>⌘V</span>
        </button>
        <button type="button" role="menuitemcheckbox" aria-checked className={menuItemClassName()}>
          <Icon name="eye" size={14} className={MENU_ITEM_ICON_CLASS} />
          Velocity lane
          <Icon name="check" size={14} className={MENU_TRAILING_ICON_CLASS} />
        </button>
        <hr className={MENU_SEPARATOR_CLASS} />
        <button type="button" role="menuitem" className={menuItemClassName({ tone: "danger" })} data-state="hover">
          <Icon name="trash-2" size={14} className={MENU_ITEM_ICON_CLASS} />
          Delete clip
          <span className={MENU_SHORTCUT_CLASS}>⌫</span>
        </button>
      </div>
      <div className="flow">
        <Button onContextMenu={openMenu} onClick={openMenu} title="A press here opens a menu">
          Context menu
        </Button>
        <DropdownSelect
          label="Grid"
          value={grid}
          onSelect={setGrid}
          options={["1/4", "1/8", "1/16"].map((value) => ({ value, label: value }))}
          actions={[{ label: "Triplets", onSelect: () => setChosen("Triplets") }]}
        />
        <MenuButton label="More" items={[{ label: "Export", onSelect: () => setChosen("Export") }]}>
          <Icon name="ellipsis" />
        </MenuButton>
        <output data-testid="chosen">{chosen}</output>
      </div>
      <ContextMenu
        label="Track"
        title="Rhodes"
        anchor={anchor}
        onClose={() => setAnchor(null)}
        items={[
          { id: "rename", label: "Rename", icon: "pencil", onSelect: () => setChosen("Rename") },
          { id: "freeze", label: "Freeze", icon: "pause", onSelect: () => setChosen("Freeze"), disabled: true },
          { id: "delete", label: "Delete", icon: "trash-2", onSelect: () => setChosen("Delete"), danger: true },
        ]}
      />
    </div>
  );
}

/**
 * The same `panel` serves as a still picture and as the content of the modal. While the dialog is
 * open the copy in the flow is taken out, so the id "remove-effect", which `aria-labelledby` looks
 * up, does not stand in the document twice.
 */
export function Dialogs() {
  const [isOpen, setOpen] = useState(false);
  // Kept here and not in the panel, so the tick survives when the panel moves between the flow and
  // the modal, where React mounts it anew.
  const [isSilenced, setSilenced] = useState(false);
  // Shared by the header, both footer buttons, the backdrop and the modal itself. "Remove effect"
  // does no more than close, and in the still picture, where the flag is already false, a press
  // changes nothing.
  const close = () => setOpen(false);
  // `autoFocus` follows `isOpen`, so the still panel does not take the focus when the page loads,
  // while the dialog starts on "Keep effect", the choice that loses nothing.
  const panel = (
    <ModalPanel>
      <ModalHeader
        title="Remove effect?"
        titleId="remove-effect"
        description="This permanently removes Reverb from this track’s rack. You can add it again later, but current settings will be lost."
        onClose={close}
      />
      <ModalBody>
        <div className="flow">
          <Checkbox label="Don’t show again" checked={isSilenced} onChange={setSilenced} />
          Don’t show again
        </div>
      </ModalBody>
      <ModalFooter>
        <Button autoFocus={isOpen} onClick={close}>
          Keep effect
        </Button>
        <Button variant="destructive" onClick={close}>
          Remove effect
        </Button>
      </ModalFooter>
    </ModalPanel>
  );
  return (
    <div className="stack">
      {isOpen ? null : panel}
      <Button onClick={() => setOpen(true)}>Open dialog</Button>
      <Modal open={isOpen} onClose={close} aria-labelledby="remove-effect">
        <ModalBackdrop onClose={close} />
        <ModalViewport>{panel}</ModalViewport>
      </Modal>
    </div>
  );
}

export function Notices() {
  // The middle entry is the bare name of a custom property, which the markup wraps, so
  // "--agent-accent" becomes `var(--agent-accent)`. The icon doubles as the React key, so two
  // notices may not share one. `as const` keeps the icon names literal for the `Icon` prop.
  const notices = [
    ["info", "--agent-accent", "Publishing project. Uploads will continue in the background."],
    ["triangle-alert", "--agent-text-2", "Tempo change was not saved."],
    ["circle-alert", "--agent-alert-error-text", "Could not sign out."],
  ] as const;
  // The dismiss buttons have no handler, so the notices stay in place for the picture.
  return (
    <div className="stack">
      {notices.map(([icon, color, text]) => (
        <div key={icon} className="float notice" style={{ width: "100%" }}>
          <span style={{ color: `var(${color})`, marginTop: 2 }}>
            <Icon name={icon} />
          </span>
          <span className="grow">{text}</span>
          <IconButton icon="x" size="row" label="Dismiss" />
        </div>
      ))}
    </div>
  );
}
