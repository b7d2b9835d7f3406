import type { CommandId } from "@corvane/agent";
import type { IconName } from "../../iconShapes.ts";

export interface ContextMenuItem {
  /** Unique within the menu. It also says which icon the row has. */
  readonly id: string;
  readonly label: string;
  readonly onSelect?: () => void;
  /** Runs unless there is an `onSelect`; its shortcut is shown in either case. */
  readonly command?: CommandId;
  /** Given, the item is one of several to choose from. */
  readonly checked?: boolean;
  readonly danger?: boolean;
  readonly disabled?: boolean;
  readonly swatchColor?: string;
  /** What the item opens instead of doing something. */
  readonly submenu?: readonly ContextMenuItem[];
}

export interface ContextMenuSection {
  readonly id: string;
  readonly title: string;
  readonly items: readonly ContextMenuItem[];
}

const ITEM_ICONS: Readonly<Record<string, IconName>> = {
  "global-undo": "undo-2",
  "global-redo": "redo-2",
  "global-workspace-view": "layout-panel-left",
  "tracks-new": "plus",
  "arrangement-create": "plus",
  "tracks-new-midi": "music",
  "tracks-new-audio": "audio-waveform",
  "tracks-bounce-wav": "audio-waveform",
  "tracks-import-midi": "upload",
  "tracks-import-audio": "upload",
  "tracks-rename": "pencil",
  "arrangement-rename": "pencil",
  "tracks-duplicate": "copy",
  "arrangement-duplicate": "copy",
  "tracks-color": "palette",
  "tracks-reset-height": "grip-horizontal",
  "tracks-download-midi": "download",
  "tracks-delete": "trash-2",
  "arrangement-delete": "trash-2",
  "arrangement-open-clip-view": "arrow-up-right",
  "arrangement-split": "split",
  "arrangement-copy": "copy",
  "arrangement-cut": "scissors",
  "arrangement-paste": "clipboard-paste",
};

export const contextMenuIcon = ({ id }: ContextMenuItem): IconName | undefined =>
  Object.hasOwn(ITEM_ICONS, id) ? ITEM_ICONS[id] : undefined;

const BEGINS_GROUP: ReadonlySet<string> = new Set(["tracks-rename", "tracks-download-midi", "arrangement-split"]);

/** Whether a line parts the item from the one above it. */
export const hasSeparatorBefore = ({ id, danger }: ContextMenuItem, index: number): boolean =>
  index > 0 && (danger === true || BEGINS_GROUP.has(id));

/** Colours alone stand side by side. */
export const isSwatchGrid = (items: readonly ContextMenuItem[]): boolean =>
  items.length > 0 && items.every(({ swatchColor }) => swatchColor !== undefined);
