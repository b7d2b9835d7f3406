// The project's master volume. It has a fader in the mixer and a slider in the header, which are one when dragged.
import { pageLogger } from "@corvane/page/log";
import {
  beginHistoryGesture,
  commitProjectSettingDraft,
  discardProjectSettingDraft,
  type HistoryGesture,
  queueProjectMetadataUpdate,
  requireAcceptedChange,
  stageProjectSettingDraft,
} from "@corvane/page/project/core";
import { sessionStore } from "@corvane/page/session";
import { clamp01 } from "@corvane/page/ui";
import { transportStore } from "@corvane/playback/host";
import { useEffect, useState } from "react";
import { MASTER_FLOOR_DB, MASTER_SCALE } from "../meters/meterScales.ts";

interface MasterDrag {
  readonly projectId: string;
  readonly history: HistoryGesture;
}

/** The page has one master, and so one drag of it at most. */
let openDrag: MasterDrag | null = null;

const openProjectId = () => sessionStore.getState().projectId;

export function formatMasterDb(db: number): string {
  return db <= MASTER_FLOOR_DB ? "−∞" : db.toFixed(1);
}

function setMasterPosition(position: number): void {
  const projectId = openProjectId();
  if (!projectId) return;
  const masterVolumeDb = MASTER_FLOOR_DB + clamp01(position) * -MASTER_FLOOR_DB;
  if (openDrag?.projectId === projectId) {
    stageProjectSettingDraft(projectId, "master", { masterVolumeDb });
    return;
  }
  if (masterVolumeDb === transportStore.getState().masterVolumeDb) return;
  const history = beginHistoryGesture("mixer");
  const release = history.reserve();
  const options = { history: { label: history.label, gesture: history } };
  keepReported(queueProjectMetadataUpdate(projectId, { masterVolumeDb }, options).finally(release));
  history.seal();
}

type Submission = ReturnType<typeof queueProjectMetadataUpdate>;

const keepReported = (submission: Submission) =>
  void submission
    .then(requireAcceptedChange)
    .catch((error) => pageLogger.error("[Mixer] The master volume was not saved", error));

function endMasterDrag(how: "commit" | "cancel"): void {
  const drag = openDrag;
  openDrag = null;
  if (!drag) return;
  const { projectId, history } = drag;
  if (how === "cancel" || openProjectId() !== projectId) {
    discardProjectSettingDraft(projectId, "master");
    history.seal(true);
    return;
  }
  const release = history.reserve();
  const options = { history: { label: history.label, gesture: history } };
  const submission = commitProjectSettingDraft(projectId, "master", options);
  history.seal(submission === null);
  if (submission) keepReported(submission.finally(release));
  else release();
}

export interface MasterVolume {
  readonly db: number;
  /** From 0 to 1. */
  readonly sliderValue: number;
  readonly dbLabel: string;
  readonly setSliderValue: (position: number) => void;
  readonly beginGesture: () => void;
  readonly endGesture: () => void;
  readonly cancelGesture: () => void;
}

export function useMasterVolume(): MasterVolume {
  const db = transportStore.use.masterVolumeDb();
  const [gesture] = useState(createMasterGesture);
  useEffect(() => gesture.dispose, [gesture]);
  return {
    db,
    sliderValue: MASTER_SCALE.positionOf(db),
    dbLabel: formatMasterDb(db),
    setSliderValue: setMasterPosition,
    ...gesture,
  };
}

/** One control's share in the drag. */
function createMasterGesture() {
  let isOwner = false;
  // The header's slider also ends its gesture when it loses the focus, which may be to the fader that is being dragged.
  const end = (how: "commit" | "cancel") => () => {
    if (!isOwner) return;
    isOwner = false;
    endMasterDrag(how);
  };
  const cancelGesture = end("cancel");
  return {
    beginGesture() {
      const projectId = openProjectId();
      if (openDrag || !projectId) return;
      isOwner = true;
      openDrag = { projectId, history: beginHistoryGesture("mixer") };
    },
    endGesture: end("commit"),
    cancelGesture,
    dispose: cancelGesture,
  };
}
