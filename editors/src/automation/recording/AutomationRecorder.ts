import { type HistoryPlace, isNewestGesture, isNextToUndo, reserveHistoryPlace } from "@corvane/page/project/core";
import type { AutomationLaneRecord } from "@corvane/project-ops";
import type { AutomationPoint, AutomationRecordingMode } from "@corvane/sound-catalog";
import { automationTargetKey } from "../targets/automationTargetKey.ts";
import {
  applyLatchHold,
  automationPointsValueAt,
  HOLD_BEATS,
  linearPoint,
  simplifyAutomationPoints,
  sortAutomationPoints,
  spliceGesturePoints,
  spliceLatchedGesture,
  truncateAutomationPointsAt,
  upsertAutomationPoint,
} from "./automationPoints.ts";
import { addRecordedSpan, type RecordedSpan } from "./recordedSpans.ts";

/** A hand that hasn't moved for longer has held its value, instead of sliding to the next one. */
const PAUSE_BEATS = 0.25;

export interface RecordingTarget {
  readonly targetKey: string;
  readonly laneId: string;
  readonly trackId: string;
  readonly mode: AutomationRecordingMode;
  readonly projectId: string;
}

type RecordedLane = Pick<AutomationLaneRecord, "points"> & Partial<Pick<AutomationLaneRecord, "target">>;

interface RecordingSession extends RecordingTarget {
  readonly takeId: string;
  readonly target: AutomationLaneRecord["target"] | undefined;
  /** The lane as the recording goes. */
  basePoints: readonly AutomationPoint[];
  gesturePoints: readonly AutomationPoint[];
  gestureActive: boolean;
  gestureStartBeat: number | null;
  /** What a finished latch gesture goes on holding until the stop. */
  latchHold: { readonly beat: number; readonly value: number } | null;
  hasWriteActivity: boolean;
  /** Where the old value before the next recording has been written down. */
  joinBeat: number | null;
  spans: readonly RecordedSpan[];
}

export interface FinalizedLane {
  /** Names what was recorded, so that it gets into the project only once. */
  readonly takeId: string;
  readonly laneId: string;
  readonly projectId: string;
  readonly points: readonly AutomationPoint[];
  /** All that was recorded. Elsewhere, the points are those that the lane had when its recording began. */
  readonly spans: readonly RecordedSpan[];
  /** What the lane moved when its recording began. */
  readonly target: AutomationLaneRecord["target"] | undefined;
}

/** Collects by target what hands do while the song plays. Nothing is written before the song stops. */
export class AutomationRecorder {
  #sessions = new Map<string, RecordingSession>();
  /**
   * Of each take. It is an edit only when the song stops, but what the user does after it is undone before it, and can be
   * redone after the stop.
   */
  #historyPlaces = new Map<string, HistoryPlace>();

  reset(): void {
    this.#sessions.clear();
    for (const place of this.takeHistoryPlaces().values()) place.release();
  }

  /** For whoever writes the takes. */
  takeHistoryPlaces(): ReadonlyMap<string, HistoryPlace> {
    const places = this.#historyPlaces;
    this.#historyPlaces = new Map();
    return places;
  }

  /** Ends the recording of some lanes, and goes on with the others. Answers what was recorded, for whoever writes it. */
  takeOut(isTaken: (recording: RecordingTarget) => boolean): AutomationRecorder {
    const taken = new AutomationRecorder();
    for (const [key, session] of this.#sessions) {
      if (!isTaken(session)) continue;
      this.#sessions.delete(key);
      taken.#sessions.set(key, session);
      const place = this.#historyPlaces.get(session.takeId);
      this.#historyPlaces.delete(session.takeId);
      if (place) taken.#historyPlaces.set(session.takeId, place);
    }
    return taken;
  }

  /** Whether Undo would take back what is being recorded. */
  isNextToUndo(): boolean {
    return [...this.#historyPlaces.values()].some(({ gesture }) => isNextToUndo(gesture));
  }

  hasSessions(): boolean {
    return this.#sessions.size > 0;
  }

  /** All sessions belong to one project. */
  getBoundProjectId(): string | null {
    return this.#sessions.values().next().value?.projectId ?? null;
  }

  get laneIds(): readonly string[] {
    return [...this.#sessions.values()].map(({ laneId }) => laneId);
  }

  /** What has been recorded into the lane for this beat. Undefined where nothing was: there, the lane goes on as before. */
  recordedValueAt({ id, target }: Pick<AutomationLaneRecord, "id" | "target">, beat: number): number | undefined {
    const session = this.#sessions.values().find(({ laneId }) => laneId === id);
    // An undo may let the lane move something else, which has other values.
    const isSame = !session?.target || automationTargetKey(session.target) === automationTargetKey(target);
    if (!session || !isSame) return undefined;
    const { gestureActive, gesturePoints, latchHold, spans, basePoints } = session;
    if (gestureActive) return gesturePoints.at(-1)?.value;
    if (latchHold) return latchHold.value;
    const isRecorded = spans.some(({ from, to }) => from <= beat && beat < to);
    return isRecorded ? automationPointsValueAt(basePoints, beat) : undefined;
  }

  isRecording(takeId: string): boolean {
    return [...this.#sessions.values()].some((session) => session.takeId === takeId);
  }

  isGestureActive(key: string): boolean {
    return this.#sessions.get(key)?.gestureActive === true;
  }

  ensureSession(target: RecordingTarget, lane: RecordedLane): void {
    const { targetKey, projectId, mode, laneId } = target;
    const present = this.#sessions.get(targetKey);
    if (present) {
      if (present.projectId !== projectId) return;
      Object.assign(present, { mode, laneId });
      this.#comeLast(present.takeId);
      return;
    }
    if (this.getBoundProjectId() !== projectId) this.reset();
    const takeId = crypto.randomUUID();
    this.#comeLast(takeId);
    this.#sessions.set(targetKey, {
      ...target,
      takeId,
      target: lane.target,
      basePoints: sortAutomationPoints(lane.points),
      gesturePoints: [],
      gestureActive: false,
      gestureStartBeat: null,
      latchHold: null,
      hasWriteActivity: false,
      joinBeat: null,
      spans: [],
    });
  }

  #comeLast(takeId: string): void {
    const place = this.#historyPlaces.get(takeId);
    if (place && isNextToUndo(place.gesture) && isNewestGesture(place.gesture)) return;
    place?.release();
    this.#historyPlaces.set(takeId, reserveHistoryPlace("automation"));
  }

  beginGesture(key: string, beat: number, value: number): void {
    const session = this.#sessions.get(key);
    if (!session) return;
    const start = Math.max(0, beat);
    session.gesturePoints = [linearPoint(start, value)];
    session.gestureActive = true;
    session.gestureStartBeat = start;
    session.latchHold = null;
  }

  recordGesturePoint(key: string, beat: number, value: number): void {
    const session = this.#sessions.get(key);
    if (session?.gestureActive) session.gesturePoints = upsertAutomationPoint(session.gesturePoints, beat, value);
  }

  recordWritePoint(key: string, beat: number, value: number): void {
    const session = this.#sessions.get(key);
    if (!session) return;
    if (!session.hasWriteActivity) {
      session.hasWriteActivity = true;
      session.basePoints = truncateAutomationPointsAt(session.basePoints, beat);
      markRecorded(session, beat, Number.POSITIVE_INFINITY);
    }
    session.basePoints = upsertAutomationPoint(session.basePoints, beat, value);
  }

  /**
   * Call it before a value is recorded: it writes down what was there until now. Otherwise the line from the point
   * before, however long ago that was, would be bent towards the new value.
   */
  holdValue(key: string, beat: number): void {
    const session = this.#sessions.get(key);
    const until = beat - HOLD_BEATS;
    if (!session || until <= 0) return;
    const { gestureActive, latchHold } = session;
    const points = gestureActive ? session.gesturePoints : session.basePoints;
    const recordedBeat = points.at(-1)?.timeBeats ?? 0;
    const isContinued = (gestureActive || session.hasWriteActivity) && beat >= recordedBeat;
    if (isContinued && beat - recordedBeat <= PAUSE_BEATS) return;
    if (latchHold && latchHold.beat < until) {
      layLatchHold(session, latchHold, until);
      return;
    }
    const value = automationPointsValueAt(points, until);
    if (value === undefined) return;
    const held = upsertAutomationPoint(points, until, value);
    if (gestureActive) session.gesturePoints = held;
    else session.basePoints = held;
    if (!isContinued) session.joinBeat = until;
  }

  /** Only with a release does a latch gesture end by itself; without one, it holds its value until the stop. */
  endGesture(key: string, beat: number, value: number, mode: AutomationRecordingMode, releaseBeat?: number): void {
    const session = this.#sessions.get(key);
    if (!session?.gestureActive) return;
    const { basePoints, gesturePoints } = session;
    const end = Math.max(0, beat);
    const start = session.gestureStartBeat ?? end;
    if (mode === "touch") {
      const oldValue = automationPointsValueAt(basePoints, end);
      session.basePoints = spliceGesturePoints(basePoints, gesturePoints, { start, end }, oldValue);
      session.latchHold = null;
      markRecorded(session, start, end, oldValue !== undefined);
    } else if (mode === "latch") {
      const release = Math.max(end, releaseBeat ?? end);
      const latched = spliceLatchedGesture(basePoints, gesturePoints, { start, end, release }, value);
      layLatched(session, latched, { start, end: release, value });
      session.latchHold = releaseBeat === undefined ? { beat: end, value } : null;
    }
    endActiveGesture(session);
  }

  finalizeLanePoints(key: string, stopBeat?: number): readonly AutomationPoint[] | null {
    const session = this.#sessions.get(key);
    if (!session) return null;
    const { gestureActive, latchHold, mode } = session;
    if (stopBeat !== undefined) {
      if (gestureActive) {
        const held = session.gesturePoints.at(-1)?.value ?? session.basePoints[0]?.value ?? 0;
        this.endGesture(key, stopBeat, held, mode, stopBeat);
      } else if (mode === "latch" && latchHold) {
        layLatchHold(session, latchHold, stopBeat);
        session.latchHold = null;
      }
    }
    if (mode === "write" && !session.hasWriteActivity && !gestureActive) return null;
    return simplifyAutomationPoints(session.basePoints);
  }

  collectFinalizedLanes(stopBeat: number, filter: { readonly projectId?: string } = {}): readonly FinalizedLane[] {
    const lanes: FinalizedLane[] = [];
    for (const [key, session] of this.#sessions) {
      const { takeId, laneId, projectId, target } = session;
      if (filter.projectId !== undefined && filter.projectId !== projectId) continue;
      const points = this.finalizeLanePoints(key, stopBeat);
      if (points) lanes.push({ takeId, laneId, projectId, points, spans: session.spans, target });
    }
    return lanes;
  }

  /** What is to be written if the studio ends at this beat, after which nothing can be undone. The recording goes on. */
  collectLanesSoFar(beat: number): readonly FinalizedLane[] {
    const stopped = new AutomationRecorder();
    for (const [key, session] of this.#sessions) stopped.#sessions.set(key, { ...session });
    stopped.closeGestures(beat);
    stopped.keepWhatFollows(beat);
    return stopped.collectFinalizedLanes(beat);
  }

  /** Leaves the lanes of write passes as they are behind this beat, and behind what has been written. */
  keepWhatFollows(beat: number): void {
    for (const session of this.#sessions.values()) {
      const end = Math.max(beat, session.basePoints.at(-1)?.timeBeats ?? 0);
      session.spans = session.spans.map((span) => ({ ...span, to: Number.isFinite(span.to) ? span.to : end }));
    }
  }

  /** Ends what hands are doing at this moment, with the values that they hold. */
  closeGestures(beat: number): void {
    for (const [key, { gestureActive, gesturePoints, mode }] of this.#sessions) {
      if (!gestureActive) continue;
      this.holdValue(key, beat);
      // A write pass that has come round the loop replaces what it has played over, and not its own first round.
      this.endGesture(key, beat, gesturePoints.at(-1)!.value, mode === "write" ? "touch" : mode, beat);
    }
  }

  /** The song has jumped: whatever was going on ends there and goes on here, and what lies between stays. */
  continueAt(beat: number, lastBeat: number): void {
    const isBack = beat < lastBeat;
    const held = [...this.#sessions].flatMap(([key, session]) => {
      const { gestureActive, gesturePoints, latchHold, hasWriteActivity, basePoints } = session;
      const isLatched = !gestureActive && latchHold !== null;
      const value = gestureActive
        ? gesturePoints.at(-1)?.value
        : // A write pass has cut off all that comes later anyway.
          (latchHold?.value ?? (hasWriteActivity && isBack ? basePoints.at(-1)?.value : undefined));
      return value === undefined ? [] : [{ key, value, isLatched }];
    });
    this.closeGestures(lastBeat);
    for (const { key, value, isLatched } of held) {
      this.finalizeLanePoints(key, lastBeat);
      this.holdValue(key, beat);
      this.beginGesture(key, beat, value);
      if (isLatched) this.endGesture(key, beat, value, "latch");
    }
  }
}

function endActiveGesture(session: RecordingSession): void {
  session.gestureActive = false;
  session.gestureStartBeat = null;
  session.gesturePoints = [];
}

const layLatchHold = (
  session: RecordingSession,
  hold: { readonly beat: number; readonly value: number },
  until: number,
) =>
  layLatched(session, applyLatchHold(session.basePoints, hold, until), {
    start: hold.beat,
    end: until,
    value: hold.value,
  });

function layLatched(
  session: RecordingSession,
  latched: RecordingSession["basePoints"],
  { start, end, value }: { readonly start: number; readonly end: number; readonly value: number },
): void {
  // A straight line to what follows may pass through the end, and have made it needless. The next move would bend it.
  let points = upsertAutomationPoint(latched, end, value);
  // In a loop, what was recorded the time before goes on right after it, and not on a slide from here.
  const next = end + HOLD_BEATS;
  const earlier = automationPointsValueAt(session.basePoints, next);
  const isRecorded = session.spans.some(({ from, to }) => from < next && to > next);
  if (isRecorded && earlier !== undefined) points = upsertAutomationPoint(points, next, earlier);
  session.basePoints = points;
  markRecorded(session, start, end);
}

function markRecorded(session: RecordingSession, start: number, end: number, joinsAfter = false): void {
  const from = session.joinBeat ?? Math.max(0, start);
  const joinsBefore = session.joinBeat !== null;
  session.spans = addRecordedSpan(session.spans, { from, to: Math.max(from, end), joinsBefore, joinsAfter });
  session.joinBeat = null;
}

/** The page has one song, and one recorder. */
export const automationRecorder = new AutomationRecorder();
