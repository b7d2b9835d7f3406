// Lanes as a track's header makes and changes them. Where there is one already, it is shown in place of a second one.
import { getAppView, selectionStore } from "@corvane/page/appState";
import { trackDeviceKind } from "@corvane/page/project/read";
import { readPlayheadBeats } from "@corvane/playback/host";
import { type AutomationLaneRecord, isAudioTrack, type TrackRecord } from "@corvane/project-ops";
import {
  type AutomationTargetOption,
  createAutomationLane,
  findLaneForTargetOption,
  laneContext,
  listAutomationTargets,
  replaceAutomationLaneTarget,
  saveRecordedLanes,
} from "../../../automation/index.ts";
import { arrangementLayoutStore } from "../../layout/arrangementLayoutSlice.ts";
import type { Warn } from "../../useWarning.ts";

/**
 * An audio track has no instrument, so its targets are listed without a device kind.
 */
export const trackTargetOptions = (track: TrackRecord): readonly AutomationTargetOption[] =>
  listAutomationTargets(track, isAudioTrack(track) ? undefined : trackDeviceKind(track));

/** What is on its way to the store, by the target or by the lane: a second click asks for nothing more. */
const running = new Set<string>();

/**
 * Held under the target's key, as there is no lane id yet. Lanes are read when the edit runs, not
 * taken from the header, whose last render may be older.
 */
export function addAutomationTarget(track: TrackRecord, option: AutomationTargetOption, warn: Warn): Promise<void> {
  return once(option.key, "Could not create automation lane", warn, async (projectId) => {
    const existing = findLaneForTargetOption(currentLanesOf(track.id), option);
    if (existing) return existing.id;
    // Chosen here and not by the store, so that the new lane can be shown by its id as soon as the
    // creation is done.
    const laneId = crypto.randomUUID();
    await createAutomationLane({
      projectId,
      laneId,
      target: option.target,
      playheadBeat: readPlayheadBeats(selectionStore.getState().arrangementCursor?.beat),
      staticValue: option.staticValue,
      context: contextOf(option),
    });
    return laneId;
  });
}

/**
 * Held under the lane's id, so one lane takes one change of target at a time, whichever target is
 * asked for.
 */
export function retargetAutomationLane(
  track: TrackRecord,
  laneId: string,
  option: AutomationTargetOption,
  warn: Warn,
): Promise<void> {
  return once(laneId, "Could not change automation target", warn, async (projectId) => {
    const existing = findLaneForTargetOption(currentLanesOf(track.id), option);
    // Choosing the target the lane already has does nothing. If another lane has it, that one is
    // shown and this one stays as it was.
    if (existing) return existing.id === laneId ? null : existing.id;
    // What is recorded goes along.
    saveRecordedLanes(({ id }) => id === laneId);
    // Read after the save, as the record taken before it could lack the points just recorded. The
    // lane may also be gone by now, and then there is nothing to show.
    const lane = getAppView().entities.automationLanes.get(laneId);
    if (!lane) return null;
    await replaceAutomationLaneTarget({
      projectId,
      lane,
      fromContext: laneContext(lane, track),
      target: option.target,
      context: contextOf(option),
    });
    return laneId;
  });
}

/** Shows the lane that the edit answers. */
async function once(
  key: string,
  failure: string,
  warn: Warn,
  edit: (projectId: string) => Promise<string | null>,
): Promise<void> {
  const { projectId } = getAppView();
  // The check and the add below run with no await between them, so two clicks can't both get
  // through.
  if (!projectId || running.has(key)) return;
  running.add(key);
  try {
    const laneId = await edit(projectId);
    // The project may have changed during the wait, and then the lane belongs to one that isn't on
    // the screen.
    if (laneId && getAppView().projectId === projectId) revealLane(projectId, laneId);
  } catch (error) {
    // The error ends here, which lets the callers drop the promise.
    warn(error, failure);
  } finally {
    // Also after a failure, or the same target or lane could not be tried again.
    running.delete(key);
  }
}

function currentLanesOf(trackId: string): readonly AutomationLaneRecord[] {
  const { entities, lists } = getAppView();
  // An id without a record is left out, and a track without a list has no lanes.
  return (lists.automationLanesByTrack.get(trackId) ?? []).flatMap((id) => entities.automationLanes.get(id) ?? []);
}

const contextOf = ({ effectKind, deviceKind }: AutomationTargetOption) => ({ effectKind, deviceKind });

/**
 * Used with a lane's id for its row, and with “new-” and the track's id for the row that adds one.
 */
export const laneControlElementId = (controlId: string): string => `automation-lane-control-${controlId}`;

/** For the last track in view, whose lanes open below it. */
export function revealAutomation(trackId: string): void {
  // The rows are drawn after the layout changes, so they are looked for a frame later. The parent
  // of the adding row holds all of the track's lane rows.
  requestAnimationFrame(() => {
    const controls = document.getElementById(laneControlElementId(`new-${trackId}`))?.parentElement;
    controls?.scrollIntoView({ block: "nearest" });
  });
}

function revealLane(projectId: string, laneId: string): void {
  const trackId = getAppView().entities.automationLanes.get(laneId)?.trackId;
  arrangementLayoutStore.getState().setTrackAutomationVisible(projectId, trackId, true);
  requestAnimationFrame(() => {
    const row = document.getElementById(laneControlElementId(laneId));
    row?.scrollIntoView({ block: "nearest" });
    // The scrolling is done by now, so the focus must not move the view again.
    row?.querySelector<HTMLElement>("[aria-haspopup=menu]")?.focus({ preventScroll: true });
  });
}
