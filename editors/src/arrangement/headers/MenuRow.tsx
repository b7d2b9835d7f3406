/*
 * Draws one menu row as a button, with the optional shortcut and chevron after the label.
 */
import {
  Icon,
  type IconName,
  MENU_ITEM_ICON_CLASS,
  MENU_SHORTCUT_CLASS,
  MENU_TRAILING_ICON_CLASS,
  menuItemClassName,
} from "@corvane/page/ui";

interface MenuRowProps {
  readonly icon: IconName;
  readonly label: string;
  readonly shortcut?: string;
  readonly danger?: boolean;
  readonly disabled?: boolean;
  /** Whether what the row unfolds below itself is shown. */
  readonly isExpanded?: boolean;
  readonly onSelect: () => void;
}

/**
 * An undefined isExpanded means that the row unfolds nothing, and leaves out the chevron and
 * aria-expanded; false is a closed row and still shows its chevron. With a tabIndex of -1 the row
 * is skipped by Tab, so the focus has to be set on it from code.
 */
export function MenuRow({ icon, label, shortcut, danger, disabled, isExpanded, onSelect }: MenuRowProps) {
  return (
    <button
      type="button"
      role="menuitem"
      tabIndex={-1}
      disabled={disabled}
      aria-expanded={isExpanded}
      className={menuItemClassName({ tone: danger ? "danger" : "default" })}
      onClick={onSelect}
    >
      <Icon name={icon} size={14} className={MENU_ITEM_ICON_CLASS} />
      <span className="grow cut">{label}</span>
      {shortcut && <span className={MENU_SHORTCUT_CLASS}>{shortcut}</span>}
      {isExpanded !== undefined && (
        <Icon name={isExpanded ? "chevron-up" : "chevron-down"} size={12} className={MENU_TRAILING_ICON_CLASS} />
      )}
    </button>
  );
}
