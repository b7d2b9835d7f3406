/*
 * Carries the window's panel layout over a restart through one JSON entry in localStorage. Reading
 * and writing pass sizes through the same filter, so unlisted panels and unusable numbers are
 * dropped in both directions.
 */
import { isRecord } from "@corvane/sound-catalog";

const STORAGE_KEY = "ravo.agent.panelLayout";
const PERSISTED_PANEL_SIZES = ["fileBrowserWidth", "sidebarWidth"];

export type PanelSizes = Readonly<Record<string, number>>;

/** What of the window's layout is there again after a restart. */
export interface PanelLayout {
  readonly fileBrowserOpen: boolean;
  readonly chatPanelVisible: boolean;
  readonly panelSizes: PanelSizes;
}

export const isPersistedPanelSize = (key: string): boolean => PERSISTED_PANEL_SIZES.includes(key);

export function readPanelLayout(): PanelLayout {
  // The two flags lean opposite ways when nothing usable is stored: the file browser starts
  // closed, the chat panel visible.
  const stored = readStored();
  return {
    fileBrowserOpen: stored.fileBrowserOpen === true,
    chatPanelVisible: stored.chatPanelVisible !== false,
    panelSizes: persistedSizes(isRecord(stored.panelSizes) ? stored.panelSizes : {}),
  };
}

/** A layout that can't be stored holds until the page is closed. */
export function writePanelLayout({ fileBrowserOpen, chatPanelVisible, panelSizes }: PanelLayout): void {
  const layout: PanelLayout = { fileBrowserOpen, chatPanelVisible, panelSizes: persistedSizes(panelSizes) };
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(layout));
  } catch {}
}

function readStored(): Record<string, unknown> {
  try {
    // Storage that throws and text that isn't JSON both end in the catch, so callers get an empty
    // record, never an exception.
    const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? "");
    return isRecord(stored) ? stored : {};
  } catch {
    return {};
  }
}

/**
 * From a fileBrowserWidth of 240 and a sidebarWidth of "300" only the first is kept, since
 * Number.isFinite doesn't convert strings.
 */
const persistedSizes = (sizes: Readonly<Record<string, unknown>>): PanelSizes =>
  Object.fromEntries(
    Object.entries(sizes).filter(
      (entry): entry is [string, number] => isPersistedPanelSize(entry[0]) && Number.isFinite(entry[1]),
    ),
  );
