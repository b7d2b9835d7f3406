// The project's master volume. It has a fader in the mixer and a slider in the header, which are one when dragged.
import { getAppView } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import {
  beginHistoryGesture,
  commitProjectSettingDraft,
  discardProjectSettingDraft,
  type HistoryGesture,
  queueProjectMetadataUpdate,
  stageProjectSettingDraft,
} from "@corvane/page/project/core";
import type { ParameterCommitResult } from "@corvane/page/project/read";
import { sessionStore } from "@corvane/page/session";
import { clamp01, PlatformAdapterContext } from "@corvane/page/ui";
import { transportStore } from "@corvane/playback/host";
import { useContext, useEffect, useState } from "react";
import {
  beginValueGesture,
  isLaneHeard,
  listMasterAutomationLanes,
  useUnsavedWarning,
} from "../../automation/index.ts";
import { MASTER_FLOOR_DB, MASTER_SCALE } from "../meters/meterScales.ts";

/**
 * The project is kept with the drag, because another one may be open by the time it ends.
 */
interface MasterDrag {
  readonly projectId: string;
  readonly history: HistoryGesture;
}

/** The page has one master, and so one drag of it at most. */
let openDrag: MasterDrag | null = null;

/**
 * Read anew at each call, so that a handler from an earlier render still acts on the project that
 * is open now.
 */
const openProjectId = () => sessionStore.getState().projectId;

/**
 * The floor and anything below it read as silence. Other levels get one decimal and a true minus
 * sign: −6.04 gives "−6.0".
 */
function formatMasterDb(db: number): string {
  return db <= MASTER_FLOOR_DB ? "−∞" : db.toFixed(1).replace("-", "−");
}

/** Ends when the project has a change, or refuses it. */
type Saving = Promise<readonly ParameterCommitResult[]> | undefined;

/**
 * The position is linear in decibels: if the floor were −60, 0.75 would give −60 + 0.75 × 60 =
 * −15. During a drag the level is only staged and nothing is returned, as the save comes at the
 * end. A single step, such as a key press, is saved at once in a gesture of its own.
 */
function setMasterPosition(position: number): Saving {
  const projectId = openProjectId();
  if (!projectId) return undefined;
  const masterVolumeDb = MASTER_FLOOR_DB + clamp01(position) * -MASTER_FLOOR_DB;
  // A drag that began in another project does not take this level.
  if (openDrag?.projectId === projectId) {
    stageProjectSettingDraft(projectId, "master", { masterVolumeDb });
    return undefined;
  }
  // An unchanged level makes neither a save nor a history gesture.
  if (masterVolumeDb === transportStore.getState().masterVolumeDb) return undefined;
  const history = beginValueGesture("mixer");
  // Reserved before the save is queued and released when it settles, whether it succeeds or fails.
  // The seal below does not wait for that.
  const release = history.reserve();
  const options = { history: { label: history.label, gesture: history } };
  const saving = resultOf(queueProjectMetadataUpdate(projectId, { masterVolumeDb }, options).finally(release));
  history.seal();
  return saving;
}

type Submission = ReturnType<typeof queueProjectMetadataUpdate>;

/**
 * Catches a failed submission, so that those who wait get a result and not a rejection. A refusal
 * keeps its error as "failed", while a throw or another status counts as "unknown".
 */
async function resultOf(submission: Submission): Promise<readonly ParameterCommitResult[]> {
  try {
    const outcome = await submission;
    if (outcome.status === "accepted") return ["committed"];
    pageLogger.error("[Mixer] The master volume was not saved", outcome.error);
    return [outcome.status === "rejected" ? { status: "failed", error: outcome.error } : "unknown"];
  } catch (error) {
    pageLogger.error("[Mixer] The master volume was not saved", error);
    return ["unknown"];
  }
}

function endMasterDrag(how: "commit" | "cancel"): Saving {
  const drag = openDrag;
  // Cleared before the work begins, so that a second end finds no drag and does nothing.
  openDrag = null;
  if (!drag) return undefined;
  const { projectId, history } = drag;
  // If the project has changed since the drag began, even a commit is treated as a cancel, and the
  // draft of the old project is dropped.
  if (how === "cancel" || openProjectId() !== projectId) {
    discardProjectSettingDraft(projectId, "master");
    history.seal(true);
    return undefined;
  }
  const release = history.reserve();
  const options = { history: { label: history.label, gesture: history } };
  const submission = commitProjectSettingDraft(projectId, "master", options);
  // Null means that no save was started. The history is then sealed as for a cancelled drag, and
  // the reservation is released below, since there is no promise to do it.
  history.seal(submission === null);
  if (submission) return resultOf(submission.finally(release));
  release();
  return undefined;
}

const AUTOMATED =
  "The song plays the master's automation and not this level. Ask the agent to change or remove that automation.";

/** Only the agent draws lanes of the master, and no view shows them. */
const isAutomated = () => listMasterAutomationLanes(getAppView()).some(({ lane }) => isLaneHeard(lane));

interface MasterVolume {
  readonly db: number;
  /** From 0 to 1. */
  readonly sliderValue: number;
  readonly dbLabel: string;
  readonly setSliderValue: (position: number) => void;
  readonly beginGesture: () => void;
  readonly endGesture: () => void;
  readonly cancelGesture: () => void;
}

/**
 * Each control calls this for itself. The level comes from the shared store and the open drag is
 * shared by the module, but the right to end that drag belongs to the control that began it.
 */
export function useMasterVolume(): MasterVolume {
  const db = transportStore.use.masterVolumeDb();
  // Created once for each control, so that its ownership of a drag outlives the renders in
  // between.
  const [gesture] = useState(createMasterGesture);
  // A control that disappears in the middle of its drag takes it back. Otherwise `openDrag` would
  // stay set and block later drags.
  useEffect(() => () => void gesture.cancelGesture(), [gesture]);
  const warnIfUnsaved = useUnsavedWarning();
  const notices = useContext(PlatformAdapterContext);
  function watch(saving: Saving) {
    // Moves during a drag return nothing, so the warnings come once, when the drag is saved, and
    // not at each step.
    if (!saving) return;
    warnIfUnsaved(saving);
    if (isAutomated()) notices?.notify("warn", AUTOMATED);
  }
  return {
    db,
    sliderValue: MASTER_SCALE.positionOf(db),
    dbLabel: formatMasterDb(db),
    setSliderValue: (position) => watch(setMasterPosition(position)),
    beginGesture: gesture.beginGesture,
    endGesture: () => watch(gesture.endGesture()),
    cancelGesture: () => watch(gesture.cancelGesture()),
  };
}

/** One control's share in the drag. */
function createMasterGesture() {
  // True from this control's successful begin until its first end or cancel.
  let isOwner = false;
  // The header's slider also ends its gesture when it loses the focus, which may be to the fader that is being dragged.
  const end = (how: "commit" | "cancel") => (): Saving => {
    if (!isOwner) return undefined;
    isOwner = false;
    return endMasterDrag(how);
  };
  return {
    beginGesture() {
      const projectId = openProjectId();
      // A refused begin leaves `isOwner` false, so the end that follows it does not touch the
      // other control's drag.
      if (openDrag || !projectId) return;
      isOwner = true;
      openDrag = { projectId, history: beginHistoryGesture("mixer") };
    },
    endGesture: end("commit"),
    cancelGesture: end("cancel"),
  };
}
