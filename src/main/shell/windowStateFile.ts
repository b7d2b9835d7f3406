/*
 * Keeps window placements as records by key in one JSON file in the user data folder. Reads go
 * through a cache held per file path, and a write changes the cached document, then puts all of it
 * back on disk. What comes from disk passes a parser that drops records that don't hold up, so a
 * missing or damaged file gives an empty document, not a failed call.
 */
import { mkdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { replaceFile } from "../userPreferences/replaceFile.ts";
import type { SavedWindowState } from "./windowPlacement.ts";

export const MAIN_WINDOW_STATE_KEY = "main";

interface WindowStateDocument {
  windows: Record<string, SavedWindowState>;
}

const documents = new Map<string, WindowStateDocument>();

export const windowStateFilePath = (userData: string): string => join(userData, "window-state.json");

export function readSavedWindowState(file: string, key: string): SavedWindowState | null {
  return loadDocument(file).windows[key] ?? null;
}

export function writeSavedWindowState(file: string, key: string, state: SavedWindowState): void {
  if (key === "") return;
  const document = loadDocument(file);
  // This changes the cached document itself, so later reads see the new state even if writing the
  // file fails.
  document.windows[key] = state;
  mkdirSync(dirname(file), { recursive: true });
  replaceFile(file, `${JSON.stringify(document, null, 2)}\n`);
}

/** Read once; from then on this process is the only one that changes the file. */
export function loadDocument(file: string): WindowStateDocument {
  const known = documents.get(file);
  if (known) return known;
  const document = readDocument(file);
  documents.set(file, document);
  return document;
}

function readDocument(file: string): WindowStateDocument {
  try {
    return parseWindowStateDocument(JSON.parse(readFileSync(file, "utf8")));
  } catch (error) {
    // A first run has no file, so ENOENT stays quiet. Bad JSON throws an error without that code
    // and is logged.
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") {
      console.warn("[ravo-desktop] Ignoring unreadable window state:", error);
    }
    return { windows: {} };
  }
}

/** Keeps the records that make sense. */
export function parseWindowStateDocument(content: unknown): WindowStateDocument {
  const records = (content as Partial<WindowStateDocument> | null)?.windows;
  const windows: WindowStateDocument["windows"] = {};
  // An array is skipped, as its indexes would otherwise pass for window keys.
  for (const [key, record] of Array.isArray(records) ? [] : Object.entries(records ?? {})) {
    const state = parseSavedWindowState(record);
    if (state && key !== "") windows[key] = state;
  }
  return { windows };
}

export function parseSavedWindowState(record: unknown): SavedWindowState | null {
  const { x, y, width, height, maximized } = (record ?? {}) as SavedWindowState;
  // Number.isFinite converts nothing, so "800" and null fail. Only the size must be positive: x
  // may be -1920.
  const isPlace = [x, y, width, height].every(Number.isFinite) && width > 0 && height > 0;
  return isPlace && typeof maximized === "boolean" ? { x, y, width, height, maximized } : null;
}
