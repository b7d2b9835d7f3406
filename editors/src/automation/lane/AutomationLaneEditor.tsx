/*
 * Draws one automation lane as a curve with its points, and lets points be dragged, or added by a
 * double click. During a drag the moved point is only a preview in component state, laid over the
 * lane's own points, and the project is written once, on release. Saving starts from the project's
 * current points instead of the drawn ones, so changes made by others meanwhile are kept. Pointer
 * positions become beats and values through the same view that places the points on the drawing.
 */
import { pageLogger } from "@corvane/page/log";
import { getProjectView } from "@corvane/page/project/read";
import { type Gesture, type GesturePoint, useGesture, usePlatformAdapter } from "@corvane/page/ui";
import type { AutomationLaneRecord } from "@corvane/project-ops";
import {
  AUTOMATION_MAX_POINTS_PER_LANE,
  type AutomationPoint,
  lookupParamSpec,
  type ParamSpecContext,
} from "@corvane/sound-catalog";
import { type MouseEvent, memo, type PointerEvent, useLayoutEffect, useMemo, useRef, useState } from "react";
import { holdViewDuring } from "../../timeline/scroll/followingView.ts";
import { replaceAutomationLanePoints } from "../laneOperations.ts";
import { automationSampler } from "../sampleAutomationValue.ts";
import { formatAutomationValue } from "./formatAutomationValue.ts";
import "./lane.css";
import { AUTOMATION_LANE_HEIGHT, automationValueToLaneY, FALLBACK_LANE_SPEC } from "./laneScale.ts";
import {
  BREAKPOINT_HIT_RADIUS,
  beatToLaneX,
  isPointInView,
  type LaneView,
  laneCurve,
  laneXToBeat,
  pointAtPlace,
} from "./laneView.ts";
import { isSamePlace, type MovedPoint, movePoint } from "./movedPoint.ts";

/**
 * Target and spec are left out because they are worked out from the lane itself.
 */
interface AutomationLaneEditorProps extends Omit<LaneView, "target" | "spec"> {
  readonly lane: AutomationLaneRecord;
  readonly projectId: string;
  /** Lets what is drawn follow the arrangement's scrolling until it is drawn anew. */
  readonly transform?: string;
  readonly paramContext?: ParamSpecContext;
}

/** Below this distance a press is a click. */
const DEAD_ZONE_PX = 3;
const TIP_GAP_PX = 12;

interface Tip {
  readonly beat: number;
  readonly text: string;
  /** Beside the point, where there is more room. */
  readonly side: "left" | "right";
}

/** The strip of one lane under its track. Whoever shows it gives it the track's colour with `trackStyle`. */
export const AutomationLaneEditor = memo(function AutomationLaneEditor(props: AutomationLaneEditorProps) {
  const { lane, projectId, transform, paramContext, width, pixelsPerBeat, scrollX, snapBeats } = props;
  const { notify } = usePlatformAdapter();
  const drawing = useRef<SVGSVGElement>(null);
  // The dragged point with its old and its new place, or null when there is no drag to show.
  const [moved, setMoved] = useState<MovedPoint | null>(null);
  const [isDragging, setDragging] = useState(false);
  const [hovered, setHovered] = useState<number | null>(null);
  const [tip, setTip] = useState<Tip | null>(null);

  const { target } = lane;
  const spec = lookupParamSpec(target, paramContext) ?? FALLBACK_LANE_SPEC;
  const view: LaneView = { target, spec, width, pixelsPerBeat, scrollX, snapBeats };
  // When the dragged point is no longer in the lane, movePoint has no result and the lane's points
  // are shown as they are.
  const points = useMemo(() => (moved && movePoint(lane.points, moved)) ?? lane.points, [lane.points, moved]);
  const valueAt = useMemo(() => automationSampler({ target, points }, paramContext), [target, points, paramContext]);
  const curve = laneCurve(view, points, valueAt);

  // A drag outlives the drawing in which it began.
  const latest = useRef({ lane, view, points });
  // Runs after each render and before the browser paints, so that a gesture already under way
  // reads the current zoom, scroll and points.
  useLayoutEffect(() => {
    latest.current = { lane, view, points };
  });

  // The beat says where the tip stands, and the last argument what it says. In a drag they differ:
  // the tip goes with the pointer while its text gives the place where the point will land.
  const tipFor = (clientX: number, beat: number, { timeBeats, value }: MovedPoint["to"]): Tip => ({
    beat,
    side: sideWithRoom(drawing.current!, clientX),
    text: `${timeBeats.toFixed(2)} beats · ${formatAutomationValue(lane, value, paramContext)}`,
  });
  function placeOf({ clientX, clientY }: Pick<GesturePoint, "clientX" | "clientY">) {
    // Only the width is corrected. A drawing 800 wide that is shown 400 wide doubles the distance
    // from its left edge, while the height is taken as it is.
    const { left, top, width: shownWidth } = drawing.current!.getBoundingClientRect();
    // While the arrangement is zoomed, the drawing is only stretched.
    return { x: (clientX - left) * (latest.current.view.width / shownWidth), y: clientY - top };
  }

  /** Shown at once, so that the next change, and the next undo, begins with this one. */
  async function save(change: (points: readonly AutomationPoint[]) => readonly AutomationPoint[] | null) {
    // Read at the moment of saving, not taken from the props, which may be older than the last
    // change.
    const current = getProjectView().automationLanes.get(lane.id);
    // It was deleted, or another project is open by now.
    if (!current) return;
    const changed = change(current.points);
    // A change gives null when the point it is about can't be found any more.
    if (!changed) return notify("warn", "This point was changed meanwhile. Drag it again.");
    if (changed.length > AUTOMATION_MAX_POINTS_PER_LANE) {
      return notify("warn", `This lane is full: it holds ${AUTOMATION_MAX_POINTS_PER_LANE} points.`);
    }
    try {
      await replaceAutomationLanePoints(projectId, lane.id, changed);
    } catch (error) {
      pageLogger.warn("[AutomationLaneEditor] Failed to save the points", error);
      notify("warn", "The automation couldn't be changed. Try again.");
    }
  }

  function dragPoint(from: AutomationPoint, press: GesturePoint): Gesture {
    let drag: MovedPoint = { from, to: from };
    let hasMoved = false;
    function follow(point: GesturePoint) {
      // Once the distance is reached it stays so: a drag that comes back to within 3 pixels still
      // follows. A move by 2 and 2 is about 2.8 and is still a click; a move by 3 and 0 is a drag.
      hasMoved ||= Math.hypot(point.clientX - press.clientX, point.clientY - press.clientY) >= DEAD_ZONE_PX;
      if (!hasMoved) return;
      const { x, y } = placeOf(point);
      drag = { from, to: pointAtPlace(latest.current.view, x, y) };
      setMoved(drag);
      setTip(tipFor(point.clientX, laneXToBeat(latest.current.view, x), drag.to));
    }
    function letGo() {
      setDragging(false);
      setTip(null);
    }
    setDragging(true);
    // From and to are the same at first, which marks the point as selected as soon as it is
    // pressed.
    setMoved(drag);
    return {
      move: follow,
      end(point) {
        // Takes in the place of the release, which may be further on than the last move.
        follow(point);
        letGo();
        // A click, or a drag back to the old place, writes nothing. The save is started before the
        // preview is cleared, so the new points are handed over before the old ones could show
        // again.
        if (!isSamePlace(drag.to, from)) void save((current) => movePoint(current, drag));
        setMoved(null);
      },
      cancel() {
        letGo();
        setMoved(null);
      },
    };
  }
  const startGesture = useGesture((press) => {
    // Off a point the index is -1, which finds nothing, so no gesture starts. The same goes for
    // buttons other than the main one.
    const point = latest.current.points[pointIndexOf(press.target) ?? -1];
    return point && press.button === 0 ? holdViewDuring(dragPoint(point, press)) : undefined;
  });

  function onPointerDown(event: PointerEvent) {
    // Otherwise the clips behind the lane would move or be selected.
    if (pointIndexOf(event.target) !== undefined) event.stopPropagation();
    startGesture(event);
  }
  // This event bubbles, so one handler on the strip serves all points. Moving from a point to the
  // bare drawing gives no index and clears the hover and the tip.
  function onPointerOver({ target: under, clientX }: PointerEvent) {
    const index = pointIndexOf(under) ?? null;
    setHovered(index);
    // During a drag the tip belongs to the dragged point, even when the pointer passes over
    // others.
    if (isDragging) return;
    const point = index === null ? undefined : points[index];
    setTip(point ? tipFor(clientX, point.timeBeats, point) : null);
  }
  function onDoubleClick(event: MouseEvent) {
    event.stopPropagation();
    // A double click on a point must not put a second one on top of it.
    if (pointIndexOf(event.target) !== undefined) return;
    const { x, y } = placeOf(event);
    const added: AutomationPoint = { ...pointAtPlace(view, x, y), curveToNext: "linear" };
    // The points are kept in order of time. The sort is stable, so a point added on a beat that is
    // already taken comes after the one there.
    void save((current) => [...current, added].sort((a, b) => a.timeBeats - b.timeBeats));
  }

  const tipX = tip ? beatToLaneX(view, tip.beat) : 0;
  // On the left, the distance counts from the right edge, so the tip's own width needn't be known.
  // At 600 of 800 pixels, it is 800 - 600 + 12 = 212.
  const tipPlace = tip?.side === "right" ? { left: tipX + TIP_GAP_PX } : { right: width - tipX + TIP_GAP_PX };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it is a drawing; its values are read in its tip.
    <div
      id={`automation-lane-${lane.id}`}
      className="automation-lane"
      style={{ width, height: AUTOMATION_LANE_HEIGHT }}
      onPointerDown={onPointerDown}
      onPointerOver={onPointerOver}
      onPointerLeave={() => {
        setHovered(null);
        if (!isDragging) setTip(null);
      }}
      onDoubleClick={onDoubleClick}
    >
      <div style={{ transform }}>
        <svg ref={drawing} width={width} height={AUTOMATION_LANE_HEIGHT} aria-hidden="true">
          {curve.length > 0 && (
            <>
              <polygon points={[...curve, `${width},${AUTOMATION_LANE_HEIGHT}`, areaStart(curve)].join(" ")} />
              <polyline points={curve.join(" ")} />
            </>
          )}
          {points.map((point, index) => {
            // Compared by place because a point's index can change as it is dragged past others.
            // The dragged point is drawn even when it is out of view.
            const isDragged = isDragging && moved !== null && isSamePlace(point, moved.to);
            if (!isDragged && !isPointInView(view, point)) return null;
            const place = {
              cx: beatToLaneX(view, point.timeBeats),
              cy: automationValueToLaneY(target, point.value, spec),
            };
            const state = isDragged ? "selected" : index === hovered ? "hover" : "idle";
            return (
              <g key={index}>
                <circle {...place} r={3} data-testid="automation-breakpoint-mark" data-breakpoint-state={state} />
                <circle
                  {...place}
                  r={BREAKPOINT_HIT_RADIUS}
                  data-testid="automation-breakpoint-hit"
                  data-point={index}
                />
              </g>
            );
          })}
        </svg>
        {tip && (
          <span className="float tip" role="status" style={tipPlace}>
            {tip.text}
          </span>
        )}
      </div>
    </div>
  );
});

/** In the arrangement, the drawing reaches far beyond what is in view. */
function sideWithRoom(drawing: Element, clientX: number): Tip["side"] {
  // Without such a window around it, the drawing's own middle decides. For a window from 100 to
  // 700 that is 400, so a pointer at 250 has its tip on the right.
  const { left, width } = (drawing.closest(".lane-window") ?? drawing).getBoundingClientRect();
  return clientX < left + width / 2 ? "right" : "left";
}

function pointIndexOf(element: EventTarget | null): number | undefined {
  // The larger, hit circles alone carry the index, so the small marks, the curve and the bare
  // strip all give undefined.
  const index = element instanceof SVGElement ? element.dataset.point : undefined;
  return index === undefined ? undefined : Number(index);
}

/** Under the curve's first vertex, which may lie left of the lane. */
const areaStart = (curve: readonly string[]) => `${curve[0]!.split(",", 1)[0]},${AUTOMATION_LANE_HEIGHT}`;
