/*
 * Turns the arrow keys on a project's header into moves by one place, with a message and a focus
 * request for the caller to use. The hook keeps no order itself: it reads positions from the
 * current `groups`, calls `onMove` and expects the new order in a later render.
 */
import { type KeyboardEvent, useState } from "react";
import type { ReorderableProject } from "./ProjectReorderList.tsx";

interface KeyboardMoves {
  /** For the live region. */
  readonly message: string;
  /** The project whose header is to take the focus; another record for each request. */
  readonly focusRequest: { readonly projectId: string } | null;
  /**
   * Doesn't look at `canReorder`; only the key handler does, so other callers have to check it
   * first.
   */
  readonly moveProjectWithKeyboard: (projectId: string, step: -1 | 1) => void;
  /** For the header's button. */
  readonly onHeaderKeyDown: (event: KeyboardEvent, projectId: string) => void;
}

interface KeyboardMovesInput {
  readonly groups: readonly ReorderableProject[];
  readonly canReorder: boolean;
  readonly onMove: (projectId: string, visibleIds: readonly string[], step: -1 | 1) => void;
}

const STEPS: Readonly<Record<string, -1 | 1 | undefined>> = { ArrowUp: -1, ArrowDown: 1 };

/** Moves projects by one place, and says what became of it. */
export function useKeyboardMoves({ groups, canReorder, onMove }: KeyboardMovesInput): KeyboardMoves {
  const [message, setMessage] = useState("");
  const [focusRequest, setFocusRequest] = useState<KeyboardMoves["focusRequest"]>(null);

  function moveProjectWithKeyboard(projectId: string, step: -1 | 1): void {
    const visibleIds = groups.map((group) => group.projectId);
    const from = visibleIds.indexOf(projectId);
    const to = from + step;
    const name = groups[from]?.projectName || "Project";
    if (from < 0 || to < 0 || to >= groups.length) {
      setMessage(`${name} is already ${step < 0 ? "first" : "last"}.`);
      return;
    }
    onMove(projectId, visibleIds, step);
    // A new object each time, so moving the same project twice still counts as two requests.
    setFocusRequest({ projectId });
    // Positions are spoken from 1: moving index 3 of four up gives `to` 2 and "Position 3 of 4".
    setMessage(`Moved ${name} ${step < 0 ? "up" : "down"}. Position ${to + 1} of ${groups.length}.`);
  }

  return {
    message,
    focusRequest,
    moveProjectWithKeyboard,
    onHeaderKeyDown(event, projectId) {
      const step = STEPS[event.key];
      const isHeld = event.metaKey || event.ctrlKey || event.altKey || event.shiftKey;
      // Returning before `preventDefault` leaves other keys and shortcuts their usual effect.
      if (!step || isHeld || !canReorder || event.defaultPrevented) return;
      event.preventDefault();
      moveProjectWithKeyboard(projectId, step);
    },
  };
}
