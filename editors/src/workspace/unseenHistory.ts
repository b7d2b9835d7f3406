/*
 * Posts a notice when an undo or redo changes a track's setting or automation out of the user's
 * sight. Each applied step brings the entities from before it, which are compared with the current
 * ones to find what changed and where that would show. The page's DOM then tells whether such a
 * place is really visible, unless the caller passes its own check.
 */
import { type AppView, getAppView } from "@corvane/page/appState";
import { postHistoryNotice } from "@corvane/page/project/core";
import { onHistoryApplied } from "@corvane/page/project/edit";
import { type TrackRecord, valuesEqual } from "@corvane/project-ops";

interface SettingChange {
  readonly trackId: string;
  /** As the user calls it. */
  readonly name: string;
  /**
   * Picks the selector in `isInView`.
   */
  readonly seenIn: "header" | "instrument" | "devices" | "lanes";
}

const SETTINGS = [
  { field: "volume", name: "level", seenIn: "header" },
  { field: "pan", name: "pan", seenIn: "header" },
  { field: "muted", name: "mute", seenIn: "header" },
  { field: "solo", name: "solo", seenIn: "header" },
  { field: "name", name: "name", seenIn: "header" },
  { field: "colorIndex", name: "color", seenIn: "header" },
  { field: "effects", name: "effects", seenIn: "devices" },
  // Another one often has other settings, too: the first that differs tells where it is seen.
  { field: "instrumentId", name: "instrument", seenIn: "instrument" },
  { field: "presetId", name: "instrument", seenIn: "instrument" },
  { field: "instrumentSource", name: "instrument", seenIn: "devices" },
] as const satisfies readonly (Omit<SettingChange, "trackId"> & { readonly field: keyof TrackRecord })[];

/**
 * Whoever sees nothing happen presses again, and takes back something else as well. Once for the life of the page; answers
 * how to stop it.
 */
export const tellOfUnseenHistory = (isSeen: (change: SettingChange) => boolean = isInView): (() => void) =>
  onHistoryApplied(({ label, direction, before }) => {
    // What a whole project has, the window always shows.
    if (label === "project" || label === "meter") return;
    const changes = findSettingChanges(before.entities, getAppView().entities);
    const [change] = changes;
    // One visible change is enough to stay quiet. Otherwise only the first is named, however many
    // there are.
    if (!change || changes.some(isSeen)) return;
    // Found for each change, since `findSettingChanges` reports only tracks that are still there
    // after the step.
    const track = getAppView().entities.tracks.get(change.trackId)!;
    const done = direction === "undo" ? "Undone" : "Redone";
    postHistoryNotice({ type: "info", message: `${done}: a change to the ${change.name} of “${track.name}”.` });
  });

function findSettingChanges(before: AppView["entities"], after: AppView["entities"]): readonly SettingChange[] {
  const changes: SettingChange[] = [];
  for (const [trackId, track] of after.tracks) {
    const old = before.tracks.get(trackId);
    // A track that has just come back has nothing to compare with, and the same object can't
    // differ.
    if (!old || old === track) continue;
    // Missing and null count as equal. A track gives one setting at most: if volume and effects
    // both differ, only the level is reported.
    const setting = SETTINGS.find(({ field }) => !valuesEqual(old[field] ?? null, track[field] ?? null));
    if (setting) changes.push({ trackId, name: setting.name, seenIn: setting.seenIn });
  }
  // Ids from both sides, so that lanes that were added and lanes that were removed are found, each
  // once.
  for (const id of new Set([...before.automationLanes.keys(), ...after.automationLanes.keys()])) {
    const [old, lane] = [before, after].map(({ automationLanes }) => automationLanes.get(id));
    const { trackId } = (lane ?? old)!;
    // Others came or went with their track.
    if (old !== lane && trackId && before.tracks.has(trackId) && after.tracks.has(trackId))
      changes.push({ trackId, name: "automation", seenIn: "lanes" });
  }
  return changes;
}

function isInView({ trackId, seenIn }: SettingChange): boolean {
  const track = `[data-track-id="${CSS.escape(trackId)}"]`;
  const devices = getAppView().trackId === trackId ? ".detail-devices" : "";
  const places = {
    header: `.track-header${track}, .channel-strip${track}`,
    instrument: [`.track-header${track}`, devices].filter(Boolean).join(", "),
    devices,
    lanes: `.track-header${track} .track-automation`,
  };
  const selector = places[seenIn];
  // `querySelectorAll` throws on an empty selector, hence the check before it. One visible match
  // will do.
  return selector !== "" && [...document.querySelectorAll(selector)].some(isOnTop);
}

/**
 * Tests the middle point only: for a left of 100 and a width of 40, x is 120. Outside the window
 * `elementFromPoint` gives null, which no element contains; under a dialog it gives the dialog's
 * element.
 */
function isOnTop(element: Element): boolean {
  const { left, top, width, height } = element.getBoundingClientRect();
  return element.contains(document.elementFromPoint(left + width / 2, top + height / 2));
}
