import { isRecord } from "@corvane/sound-catalog";
import { sanitizePreferenceId } from "./preferenceId.ts";

const RIGHT_PANEL_TABS = ["diffs", "workspace"] as const;
const VIEW_MODES = ["workspace", "falling-notes"] as const;

export interface StoredProjectView {
  rightPanelOpen: boolean;
  rightPanelTab: (typeof RIGHT_PANEL_TABS)[number];
  viewMode: (typeof VIEW_MODES)[number];
}

/** What a user had open last. Without a project, that was the home screen. */
export type LastOpenProjectRecord =
  { projectId: string; view: StoredProjectView | null } | { projectId: null; view: null };

const HOME: LastOpenProjectRecord = Object.freeze({ projectId: null, view: null });

/** The record, or nothing when it names no project that could be opened. */
export function resolveLastOpenProject(value: unknown): LastOpenProjectRecord | undefined {
  if (!isRecord(value)) return undefined;
  if (value.projectId === null) return HOME;
  const projectId = sanitizePreferenceId(value.projectId);
  return projectId === undefined ? undefined : { projectId, view: sanitizeStoredView(value.view) };
}

/** A view that isn't whole counts as none. */
export function sanitizeStoredView(value: unknown): StoredProjectView | null {
  if (!isRecord(value)) return null;
  const { rightPanelOpen } = value;
  const rightPanelTab = RIGHT_PANEL_TABS.find((tab) => tab === value.rightPanelTab);
  const viewMode = VIEW_MODES.find((mode) => mode === value.viewMode);
  if (typeof rightPanelOpen !== "boolean" || !rightPanelTab || !viewMode) return null;
  return { rightPanelOpen, rightPanelTab, viewMode };
}

/** By the id of the user. Entries that make no sense are left out. */
export function readLastOpenProjectMap(stored: unknown): Map<string, LastOpenProjectRecord> {
  const records = new Map<string, LastOpenProjectRecord>();
  for (const [key, value] of Object.entries(isRecord(stored) ? stored : {})) {
    const userId = sanitizePreferenceId(key);
    const record = resolveLastOpenProject(value);
    if (userId !== undefined && record) records.set(userId, record);
  }
  return records;
}
