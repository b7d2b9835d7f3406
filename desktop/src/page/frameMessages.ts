import type { FileFilter, MessageBox, Rectangle } from "../desktop.ts";

/** One line of a menu as the frame draws it; `id` names it when it is chosen. */
export interface MenuLine {
  id: number;
  label: string;
  type: "normal" | "separator" | "submenu" | "checkbox";
  /** In the notation of the menu's template, such as "CmdOrCtrl+Shift+Z". */
  accelerator?: string;
  /** The keystroke chooses the line when the page has no use for it. */
  isRegistered: boolean;
  isEnabled: boolean;
  isChecked: boolean;
  lines: MenuLine[];
}

export interface FileQuestion {
  kind: "file" | "files" | "folder" | "save";
  title: string;
  button?: string;
  folder: string;
  name: string;
  filters: FileFilter[];
  canCreateFolder: boolean;
}

export interface FolderPlace {
  name: string;
  path: string;
}

export interface FolderListing {
  path: string;
  /** The folders down to this one; from the user's own folder, where it lies in that. */
  way: FolderPlace[];
  places: FolderPlace[];
  /** Unknown of what can't be looked at, such as a link that leads nowhere. */
  entries: (FolderPlace & { isFolder: boolean; size?: number; changedAt?: number })[];
  /** The file, where the path was one's. */
  chosen?: string;
}

export interface SaveTarget {
  path: string;
  /** What to ask first, where there is such a file. Its first button replaces it. */
  replacing?: MessageBox;
}

/** What the frame reports of its window. */
export interface WindowReport {
  frame: Rectangle;
  content: Rectangle;
  zoom: number;
  hasFocus: boolean;
}

/** The page that a frame is to show. Without an address it is a reload, or another tab: the frame shows its own. */
export interface PageStart {
  id: string;
  address?: string;
}
