/*
 * Shows the depth of one route as a number and a bar, and edits it by drag, arrow keys or
 * clearing. A drag keeps its own preview for drawing while the changes for the owner pass through
 * a coalescer; the release then sends the final depth directly. The edit is opened by the first
 * real movement and closed by the end or cancel of the gesture, so the changes of one drag lie
 * within one edit.
 */
import "./values.css";
import { type KeyboardEvent, type PointerEvent, type SyntheticEvent, useRef, useState } from "react";
import { type Gesture, type GesturePress, useGesture } from "../gesture.ts";
import { Icon } from "../Icon.tsx";
import { centerCursorOnControl } from "./centerCursorOnControl.ts";
import { clampModDepth, dragModDepth, formatModDepth, isNegligibleModDepth } from "./curves/modMatrixModel.ts";
import { useDeviceEditGesture } from "./editGesture.ts";
import { createFrameCoalescer } from "./frameCoalescer.ts";
import { useLatest } from "./useLatest.ts";
import { DEAD_ZONE_PX } from "./useValueControl.ts";

interface ModMatrixCellProps {
  /** From -1 to 1; null when the pair has no route. */
  readonly depth: number | null;
  readonly highlighted?: boolean;
  readonly disabled?: boolean;
  readonly sourceLabel: string;
  readonly targetLabel: string;
  /** Why the route can't be heard, and what the button beside it does about that. */
  readonly warning?: string;
  readonly warningAction?: string;
  readonly onResolveWarning?: () => void;
  readonly onChange: (depth: number) => void;
  readonly onClear: () => void;
}

/** How far one source of modulation moves one target: dragged, stepped, or cleared with a double click. */
export function ModMatrixCell(props: ModMatrixCellProps) {
  const { depth, highlighted = false, disabled = false, sourceLabel, targetLabel, warning } = props;
  // A drag outlasts the render in which it began, so it reads the depth and its callbacks from
  // here, not from the props it started with.
  const latest = useLatest(props);
  const edit = useDeviceEditGesture();
  const cell = useRef<HTMLDivElement>(null);
  const [preview, setPreview] = useState<number | null>(null);

  function drag(press: GesturePress): Gesture {
    // A pair without a route is dragged from 0.
    let anchor = { clientY: press.clientY, depth: latest.current.depth ?? 0, shiftKey: press.shiftKey };
    let reached = anchor.depth;
    let hasMoved = false;
    const changes = createFrameCoalescer((next: number) => latest.current.onChange(next));

    function move({ clientY, shiftKey }: Pick<GesturePress, "clientY" | "shiftKey">) {
      if (!hasMoved) {
        // A press that stays within the dead zone opens no edit and changes nothing, which leaves
        // clicks and double clicks free. Once it is passed, the whole distance from the anchor
        // counts.
        if (Math.abs(anchor.clientY - clientY) <= DEAD_ZONE_PX) return;
        hasMoved = true;
        edit.begin();
      }
      // Pressing or releasing Shift starts anew from the depth reached, so the distance already
      // covered isn't counted again under the other setting.
      if (anchor.shiftKey !== shiftKey) anchor = { clientY, depth: reached, shiftKey };
      reached = dragModDepth(anchor.depth, anchor.clientY - clientY, shiftKey);
      setPreview(reached);
      changes.queue(reached);
    }
    return {
      move,
      // The release point is taken in first, as it may differ from the last move. What is still
      // queued is then dropped, because the final depth goes out directly, and must do so before
      // the commit. A drag that ends at practically zero removes the route instead of leaving one
      // without effect.
      end(point) {
        move(point);
        changes.cancel();
        setPreview(null);
        if (!hasMoved) return;
        if (isNegligibleModDepth(reached)) latest.current.onClear();
        else latest.current.onChange(reached);
        edit.commit();
        centerCursorOnControl(cell.current, point);
      },
      // Sends no depth of its own: what was already passed on is left to `edit.cancel()`.
      cancel() {
        changes.cancel();
        setPreview(null);
        edit.cancel();
      },
    };
  }
  const beginDrag = useGesture(drag);

  function onPointerDown(event: PointerEvent) {
    if (disabled || event.button !== 0) return;
    cell.current?.focus({ preventScroll: true });
    // Alt is for a hand on the keyboard; two clicks come to the same.
    if (event.altKey) props.onClear();
    else beginDrag(event);
  }
  function onKeyDown(event: KeyboardEvent) {
    if (disabled) return;
    // Other keys give undefined and go on untouched. From an empty cell ArrowUp gives 0.1, or 0.01
    // with Shift. Stepping from 0.1 down to 0 passes on 0 and doesn't clear the route; only Delete
    // and Backspace do that here.
    const step = { ArrowRight: 1, ArrowUp: 1, ArrowLeft: -1, ArrowDown: -1 }[event.key];
    const isClearing = event.key === "Delete" || event.key === "Backspace";
    if (!step && !isClearing) return;
    event.preventDefault();
    // Three steps up and three down would end beside zero otherwise.
    if (step) props.onChange(clampModDepth(Number(((depth ?? 0) + step * (event.shiftKey ? 0.01 : 0.1)).toFixed(4))));
    else props.onClear();
  }

  // `??` keeps a preview of 0, which `||` would replace with the old depth.
  const shown = preview ?? depth;
  // A route of practically no depth shows no warning, and the preview counts too, so the warning
  // can come and go during a drag.
  const hasWarning = warning !== undefined && shown !== null && !isNegligibleModDepth(shown);
  const name = `${sourceLabel} to ${targetLabel}`;
  const state = [shown !== null && "routed", (highlighted || preview !== null) && "ringed", hasWarning && "silent"];
  return (
    // biome-ignore lint/a11y/useSemanticElements: the grid is laid out by its view, not as a table.
    <div
      ref={cell}
      role="gridcell"
      tabIndex={disabled ? -1 : 0}
      aria-disabled={disabled || undefined}
      aria-label={shown === null ? name : `${name}, ${formatModDepth(shown)}`}
      data-highlighted={highlighted || undefined}
      data-own-arrows=""
      className={["mod-cell ring-in", ...state].filter(Boolean).join(" ")}
      onPointerDown={onPointerDown}
      onDoubleClick={disabled ? undefined : props.onClear}
      onKeyDown={onKeyDown}
    >
      {shown !== null && <Depth depth={shown} />}
      {shown === null && !disabled && <i className="empty-dot" />}
      {hasWarning && (
        <Warning text={warning} action={props.warningAction ?? "Switch on"} onResolve={props.onResolveWarning} />
      )}
    </div>
  );
}

function Depth({ depth }: { depth: number }) {
  // Half the cell stands for a full depth of 1. A depth of -0.4 gives a width of 20 and starts at
  // 30%, so it ends at the centre; 0.4 starts at 50%.
  const width = Math.abs(clampModDepth(depth)) * 50;
  return (
    <>
      <span>{formatModDepth(depth)}</span>
      <i className="center" data-testid="matrix-depth-center" />
      <i
        className="fill"
        data-testid="matrix-depth-fill"
        style={{ left: `${depth < 0 ? 50 - width : 50}%`, width: `${width}%` }}
      />
    </>
  );
}

function Warning({ text, action, onResolve }: { text: string; action: string; onResolve?: () => void }) {
  // The button lies inside the cell, whose handlers would otherwise start a drag on its press,
  // clear the route on a double click, or take Delete and the arrows.
  const keep = (event: SyntheticEvent) => event.stopPropagation();
  return (
    <button
      type="button"
      data-testid="synth-matrix-cell-warning"
      title={`${text}. Click to ${action.toLowerCase()}.`}
      aria-label={`${text}. ${action}`}
      onPointerDown={keep}
      onKeyDown={keep}
      onDoubleClick={keep}
      onClick={(event) => {
        keep(event);
        onResolve?.();
      }}
    >
      <Icon name="circle-alert" size={12} />
    </button>
  );
}
