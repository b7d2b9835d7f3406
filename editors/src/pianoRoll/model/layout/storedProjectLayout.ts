// How a user left a project's editors is kept on this device, and with the project where it lies on the hosted service.

import {
  type ArrangementLayout,
  hasArrangementLayoutFields,
  hasPianoRollLayoutFields,
  isNonEmptyRecord,
  type PianoRollLayout,
  PROJECT_LAYOUT_VERSION,
  type ProjectLayoutSnapshot,
  readArrangementLayout,
  readPianoRollLayout,
} from "@corvane/api-contracts";
import { pageLogger } from "@corvane/page/log";
import { sendProjectLayout } from "./sendProjectLayout.ts";

const STORAGE_KEY = "ravo.projectLayout:";
/** Older studios kept the two editors apart. These are read and left alone. */
const LEGACY_ARRANGEMENT_KEY = "ravo.arrangementLayout:";
const LEGACY_PIANO_ROLL_KEY = "ravo.pianoRollLayout:";

type ProjectId = string | null | undefined;
type StoredLayout = Readonly<Record<string, unknown>>;
type LayoutFields = Partial<Omit<ProjectLayoutSnapshot, "version">>;

/**
 * A usable record under the current key wins whole, even if it has only some of the fields; the
 * two legacy records are read only without one. Those are merged, and the piano roll's value wins
 * where both have the same key. Null means that nothing usable is stored.
 */
export function readStoredProjectLayout(projectId: ProjectId): StoredLayout | null {
  if (!projectId) return null;
  const current = readRecord(STORAGE_KEY + projectId);
  if (current) return current;
  const arrangement = readRecord(LEGACY_ARRANGEMENT_KEY + projectId);
  const pianoRoll = readRecord(LEGACY_PIANO_ROLL_KEY + projectId);
  return arrangement || pianoRoll ? { ...arrangement, ...pianoRoll } : null;
}

export function writeStoredProjectLayout(projectId: ProjectId, fields: LayoutFields): void {
  if (!projectId) return;
  // The read falls back to the legacy records, so the first write carries their fields over to the
  // current key. The old version is taken out here, so that a record holding nothing else counts
  // as empty below.
  const { version, ...stored } = readStoredProjectLayout(projectId) ?? {};
  // An undefined value would otherwise replace a stored one and then vanish in JSON.stringify.
  // With pianoRollFoldEnabled true in storage, the fields { pianoRollFoldEnabled: undefined,
  // pianoRollVelocityLaneHeight: 80 } leave the fold at true and set the height to 80.
  const given = Object.entries(fields).filter(([key, value]) => key !== "version" && value !== undefined);
  const layout = { ...stored, ...Object.fromEntries(given) };
  if (Object.keys(layout).length === 0) return;
  try {
    localStorage.setItem(STORAGE_KEY + projectId, JSON.stringify({ ...layout, version: PROJECT_LAYOUT_VERSION }));
  } catch (error) {
    pageLogger.debug("[ProjectLayout] The layout could not be stored", error);
  }
}

export const readStoredPianoRollLayout = (projectId: ProjectId): PianoRollLayout | null =>
  readStoredPart(projectId, LEGACY_PIANO_ROLL_KEY, hasPianoRollLayoutFields, readPianoRollLayout);

export const readStoredArrangementLayout = (projectId: ProjectId): ArrangementLayout | null =>
  readStoredPart(projectId, LEGACY_ARRANGEMENT_KEY, hasArrangementLayoutFields, readArrangementLayout);

export const persistArrangementLayout = (projectId: ProjectId, layout: Partial<ArrangementLayout>): void =>
  persistProjectLayout(projectId, layout);

export function persistPianoRollLayout(
  projectId: ProjectId,
  layout: Partial<PianoRollLayout>,
  { persistViewports }: { readonly persistViewports: boolean },
): void {
  // Writes merge into the stored record, so leaving the viewports out keeps those already there
  // instead of erasing them.
  const { pianoRollViewportByClip, pianoRollViewportByTrack, ...withoutViewports } = layout;
  persistProjectLayout(projectId, persistViewports ? layout : withoutViewports);
}

function persistProjectLayout(projectId: ProjectId, layout: LayoutFields): void {
  if (!projectId) return;
  writeStoredProjectLayout(projectId, layout);
  sendProjectLayout(projectId, layout);
}

/** An editor's part of the record; where that has nothing of it, what an older studio left. */
function readStoredPart<Part>(
  projectId: ProjectId,
  legacyKey: string,
  hasFields: (value: unknown) => boolean,
  read: (value: unknown) => Part,
): Part | null {
  if (!projectId) return null;
  // A current record with arrangement fields alone keeps readStoredProjectLayout from looking at
  // the legacy keys, so the editor's own legacy record is tried second.
  const found = [readStoredProjectLayout(projectId), readRecord(legacyKey + projectId)].find(hasFields);
  return found ? read(found) : null;
}

function readRecord(key: string): StoredLayout | null {
  try {
    // A key that was never set is parsed as the text "null"; broken JSON or unreadable storage
    // throws. Both end as null.
    const stored: unknown = JSON.parse(localStorage.getItem(key) ?? "null");
    return isNonEmptyRecord(stored) ? stored : null;
  } catch {
    return null;
  }
}
